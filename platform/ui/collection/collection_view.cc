/*
 * Joins the general list to a layout, which says where things are, and a data source, which says
 * what they are. The list calls the overrides here when it needs counts, places or views, and they
 * pass the question on. View and layout refer to each other: the view owns a share of the layout,
 * while the layout has only a way back, which must be cleared when they part. The layout has to be
 * prepared before its places are read.
 */
#include "platform/ui/collection/collection_view.h"

#include "platform/base/result.h"

namespace dulm {

std::shared_ptr<UICollectionView> UICollectionViewLayout::collectionView() const { return backTo(collectionView_); }

void UICollectionViewLayout::invalidateLayout() {
    // A layout may be changed while no view has it; then there is nothing to invalidate.
    if (collectionView_) collectionView_->invalidateLayout();
}

UICollectionView::UICollectionView(const CGRect& frame, std::shared_ptr<UICollectionViewLayout> layout) : UIListView(frame) {
    setCollectionViewLayout(std::move(layout));
}

void UICollectionView::setCollectionViewLayout(std::shared_ptr<UICollectionViewLayout> layout) {
    if (!layout) throw NSException("NSInvalidArgumentException", "a collection needs a layout");
    // The old layout is cut loose first, or it would go on invalidating a view that no longer uses
    // it. Setting the same layout again works too: its way back is cleared and then set anew.
    if (layout_) layout_->collectionView_ = nullptr;
    layout_ = std::move(layout);
    layout_->collectionView_ = this;
    invalidateLayout();
}

void UICollectionView::setDataSource(std::weak_ptr<UICollectionViewDataSource> dataSource) {
    dataSource_ = std::move(dataSource);
    // Named with its class, this runs the list's own reloadData even if a subclass has another.
    UIListView::reloadData();
}

void UICollectionView::setContentInset(const UIEdgeInsets& inset) {
    // Compared before the list stores the new inset; afterwards the two would be equal and the
    // layout would stay as it was.
    if (inset != contentInset()) invalidateLayout();
    UIListView::setContentInset(inset);
}

// Where things are

ListUpdate::Counts UICollectionView::askCounts() {
    // Held for the whole count, so that one data source answers throughout and can't go away
    // between two questions. Two sections with 3 and 5 items give {3, 5}.
    const auto asked = source();
    ListUpdate::Counts items(asked->numberOfSectionsInCollectionView(*this));
    for (size_t section = 0; section < items.size(); ++section)
        items[section] = asked->collectionViewNumberOfItemsInSection(*this, section);
    return items;
}

CGSize UICollectionView::prepareLayout() {
    layout_->prepareLayout();
    return layout_->collectionViewContentSize();
}

bool UICollectionView::needsNewLayout(const CGRect& oldBounds) {
    // A new size needs a new layout without asking; when only the origin moves, as in scrolling,
    // the layout decides.
    return oldBounds.size() != bounds().size() || layout_->shouldInvalidateLayoutForBoundsChange(bounds());
}

std::optional<UIListView::Attributes> UICollectionView::layoutAttributesForItemAtIndexPath(const NSIndexPath& path) {
    prepareIfNeeded();
    return layout_->layoutAttributesForItemAtIndexPath(path);
}

void UICollectionView::scrollToItemAtIndexPath(const NSIndexPath& path, unsigned position, bool animated) {
    requireItem(path);
    const auto alignment = [&](unsigned start, unsigned middle, unsigned end) {
        // Bits are tested in order, so start wins over middle and middle over end. Top | Right is
        // 1 | 32 = 33: Start vertically, End horizontally. Top alone leaves the horizontal
        // direction at Nearest.
        if (position & start) return Alignment::Start;
        if (position & middle) return Alignment::Middle;
        return position & end ? Alignment::End : Alignment::Nearest;
    };
    const auto horizontal = alignment(UICollectionViewScrollPositionLeft, UICollectionViewScrollPositionCenteredHorizontally,
                                      UICollectionViewScrollPositionRight);
    const auto vertical = alignment(UICollectionViewScrollPositionTop, UICollectionViewScrollPositionCenteredVertically,
                                    UICollectionViewScrollPositionBottom);
    if (const auto attributes = layoutAttributesForItemAtIndexPath(path)) scrollTo(attributes->frame, horizontal, vertical, animated);
}

// Views

std::shared_ptr<UICollectionReusableView> UICollectionView::dequeueInItsSize(const std::string& kind, const std::string& identifier,
                                                                             const NSIndexPath& path) {
    const auto view = dequeue(kind, identifier);
    if (!view) throw NSException("NSInternalInconsistencyException", "no class is registered for " + identifier);
    prepareIfNeeded();
    const auto attributes =
        kind.empty() ? layout_->layoutAttributesForItemAtIndexPath(path) : layout_->layoutAttributesForSupplementaryViewOfKind(kind, path);
    // The view has its size before the data source fills it; its place isn't set here. The size
    // mustn't animate, even when an animation is under way. Without attributes from the layout it
    // stays as it is.
    if (attributes) performWithoutAnimation([&] { view->setBounds({{}, attributes->frame.size()}); });
    return view;
}

std::shared_ptr<UIView> UICollectionView::viewFor(const Attributes& attributes) {
    if (!attributes.isCell())
        return source()->collectionViewViewForSupplementaryElement(*this, attributes.representedElementKind, attributes.indexPath);
    requireItem(attributes.indexPath);
    const auto cell = source()->collectionViewCellForItem(*this, attributes.indexPath);
    // Null is an error only while there is a data source; without one it goes back to the caller.
    if (!cell && dataSource()) throw NSException("NSInternalInconsistencyException", "a collection's data source has given no cell");
    return cell;
}

std::shared_ptr<UICollectionViewCell> UICollectionView::cellForItemAtIndexPath(const NSIndexPath& path) {
    // The static cast relies on viewFor, which for cells passes on only what the data source
    // returned as UICollectionViewCell.
    return std::static_pointer_cast<UICollectionViewCell>(supplementaryViewForElementKind("", path));
}

std::shared_ptr<UIView> UICollectionView::supplementaryViewForElementKind(const std::string& kind, const NSIndexPath& path) {
    tile();
    return shownView(kind, path);
}

// Changes

void UICollectionView::performBatchUpdates(const Changes& updates, Completion completion) {
    // Comes before the block, while the data source still has its old content.
    tile();
    beginChanges();
    try {
        if (updates) updates();
    } catch (const NSException&) {
        // The block may have stopped halfway, with the data changed and not all of it reported, so
        // everything is reloaded. endChanges still has to match beginChanges, but here it gets no
        // completion.
        reloadData();
        endChanges();
        throw;
    }
    endChanges(std::move(completion));
}

static UICollectionViewLayoutAttributes fadedOut(UICollectionViewLayoutAttributes attributes) {
    attributes.alpha = 0;
    return attributes;
}

UIListView::Attributes UICollectionView::beforeAppearing(const Attributes& attributes) {
    // If the layout has no wish, the item starts in its final place with alpha 0 and so fades in.
    return layout_->initialLayoutAttributesForAppearingElement(attributes).value_or(fadedOut(attributes));
}

UIListView::Attributes UICollectionView::afterDisappearing(const Attributes& attributes) {
    return layout_->finalLayoutAttributesForDisappearingElement(attributes).value_or(fadedOut(attributes));
}

// Selection

void UICollectionView::selectItemAtIndexPath(const std::optional<NSIndexPath>& path, bool animated, unsigned position) {
    select(path, animated);
    // None means no scrolling here, although scrollToItemAtIndexPath takes it as just into view.
    if (path && position != UICollectionViewScrollPositionNone) scrollToItemAtIndexPath(*path, position, animated);
}

// The path goes back unchanged, for selecting and deselecting alike: the delegate isn't asked,
// only told afterwards.
std::optional<NSIndexPath> UICollectionView::willChangeSelection(const NSIndexPath& path, bool) { return path; }

void UICollectionView::didChangeSelection(const NSIndexPath& path, bool selected) {
    if (selected)
        answers()->collectionViewDidSelectItem(*this, path);
    else
        answers()->collectionViewDidDeselectItem(*this, path);
}

}  // namespace dulm

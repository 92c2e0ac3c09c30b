/*
 * Shows items in sections on top of a general list: the data source gives counts and views, the
 * layout gives places, and the delegate hears what the user does. Many public methods only give
 * the list's own functions their collection names, while the private overrides are the questions
 * that the list asks back. Cells and supplementary views take the same path and are told apart by
 * a kind, which is empty for cells.
 */
#pragma once
#include "platform/ui/collection/collection_view_layout.h"

namespace dulm {

// Adds nothing to the list's cell but a type of its own, by which data source and view can tell
// collection cells from other views.
class UICollectionViewCell : public UIListCell {
public:
    using UIListCell::UIListCell;
};

// As they stand, these answers describe one section without items. A data source that reports
// items must also override collectionViewCellForItem, since a null cell from it raises
// NSInternalInconsistencyException.
class UICollectionViewDataSource {
public:
    virtual ~UICollectionViewDataSource() = default;
    virtual size_t numberOfSectionsInCollectionView(UICollectionView&) { return 1; }
    virtual size_t collectionViewNumberOfItemsInSection(UICollectionView&, size_t /*section*/) { return 0; }
    virtual std::shared_ptr<UICollectionViewCell> collectionViewCellForItem(UICollectionView&, const NSIndexPath&) { return nullptr; }
    virtual std::shared_ptr<UICollectionReusableView> collectionViewViewForSupplementaryElement(UICollectionView&,
                                                                                                const std::string& /*kind*/,
                                                                                                const NSIndexPath&) {
        return nullptr;
    }
};

/// What the user does. What is selected in code isn't told.
class UICollectionViewDelegate : public virtual UIScrollViewDelegate {
public:
    virtual bool collectionViewShouldHighlightItem(UICollectionView&, const NSIndexPath&) { return true; }
    virtual void collectionViewDidSelectItem(UICollectionView&, const NSIndexPath&) {}
    virtual void collectionViewDidDeselectItem(UICollectionView&, const NSIndexPath&) {}
};

// Each value is a bit of its own, so that one for each direction can be joined: CenteredVertically
// | Left is 2 | 8 = 10. The methods take an unsigned for that reason, as such a sum is no value of
// the enum.
enum UICollectionViewScrollPosition : unsigned {  // one for each direction; none: just into view
    UICollectionViewScrollPositionNone = 0,
    UICollectionViewScrollPositionTop = 1,
    UICollectionViewScrollPositionCenteredVertically = 2,
    UICollectionViewScrollPositionBottom = 4,
    UICollectionViewScrollPositionLeft = 8,
    UICollectionViewScrollPositionCenteredHorizontally = 16,
    UICollectionViewScrollPositionRight = 32
};

/// Items in sections, wherever its layout puts them. Its delegate is a `UICollectionViewDelegate`. After `reloadData` it asks its data
/// source only when it needs to know. Main thread.
class UICollectionView : public UIListView {
public:
    UICollectionView(const CGRect& frame, std::shared_ptr<UICollectionViewLayout> layout);
    // The layout is shared and may outlive the view, so its way back is cleared. There is always a
    // layout to clear it in: a null one makes the constructor throw, and then no destructor runs.
    ~UICollectionView() override { layout_->collectionView_ = nullptr; }

    const std::shared_ptr<UICollectionViewLayout>& collectionViewLayout() const { return layout_; }
    void setCollectionViewLayout(std::shared_ptr<UICollectionViewLayout> layout);
    // Null when none was set and also once the data source is gone, for the view doesn't keep it
    // alive.
    std::shared_ptr<UICollectionViewDataSource> dataSource() const { return dataSource_.lock(); }
    virtual void setDataSource(std::weak_ptr<UICollectionViewDataSource> dataSource);
    void setContentInset(const UIEdgeInsets& inset) override;

    // Views. To dequeue one whose class hasn't been registered raises NSInternalInconsistencyException.
    template <class View>
    void registerClass(const std::string& identifier, const std::string& supplementaryKind = "") {
        // The kind goes with the identifier, here as when dequeuing, so a view registered for a
        // kind has to be asked for with that same kind. Empty stands for cells.
        registerMaker(supplementaryKind, identifier, [] { return make<View>(); });
    }
    template <class Cell = UICollectionViewCell>
    std::shared_ptr<Cell> dequeueReusableCellWithReuseIdentifier(const std::string& identifier, const NSIndexPath& path) {
        // An empty kind makes this a cell, and dequeueInItsSize then takes the size from the
        // item's attributes and not from a supplementary view's.
        return dequeueReusableSupplementaryViewOfKind<Cell>("", identifier, path);
    }
    template <class View = UICollectionReusableView>
    std::shared_ptr<View> dequeueReusableSupplementaryViewOfKind(const std::string& kind, const std::string& identifier,
                                                                 const NSIndexPath& path) {
        // The cast is checked, so asking for a class that the registered view isn't gives null and
        // no exception. The path must be that of the item being made, since the layout's size for
        // it becomes the view's.
        return std::dynamic_pointer_cast<View>(dequeueInItsSize(kind, identifier, path));
    }
    std::shared_ptr<UICollectionViewCell> cellForItemAtIndexPath(const NSIndexPath& path);  // null when it isn't on the screen
    std::shared_ptr<UIView> supplementaryViewForElementKind(const std::string& kind, const NSIndexPath& path);
    std::vector<std::shared_ptr<UICollectionViewCell>> visibleCells() { return shownCells<UICollectionViewCell>(); }
    NSIndexPaths indexPathsForVisibleItems() { return shownItems(); }

    size_t numberOfItemsInSection(size_t section) { return numberOfItems(section); }
    // Asks the layout and not the views that are shown, so the item needn't be on the screen. It
    // may prepare the layout first, which is why it isn't const.
    std::optional<Attributes> layoutAttributesForItemAtIndexPath(const NSIndexPath& path);
    std::optional<NSIndexPath> indexPathForItemAtPoint(CGPoint point) { return itemAtPoint(point); }
    void scrollToItemAtIndexPath(const NSIndexPath& path, unsigned position, bool animated);

    const NSIndexPaths& indexPathsForSelectedItems() const { return selection(); }
    /// None ends the selection. With the position None it doesn't scroll.
    void selectItemAtIndexPath(const std::optional<NSIndexPath>& path, bool animated,
                               unsigned position = UICollectionViewScrollPositionNone);
    void deselectItemAtIndexPath(const NSIndexPath& path, bool animated) { deselect(path, animated); }

    // Changes that the data source has made; see `ListUpdate`. In a batch, the data source changes inside the block.
    void performBatchUpdates(const Changes& updates, Completion completion = {});
    void insertSections(const NSIndexSet& sections) { changeSections(Change::Insert, sections); }
    void deleteSections(const NSIndexSet& sections) { changeSections(Change::Delete, sections); }
    void reloadSections(const NSIndexSet& sections) { changeSections(Change::Reload, sections); }
    void insertItemsAtIndexPaths(const NSIndexPaths& paths) { changeItems(Change::Insert, paths); }
    void deleteItemsAtIndexPaths(const NSIndexPaths& paths) { changeItems(Change::Delete, paths); }
    void reloadItemsAtIndexPaths(const NSIndexPaths& paths) { changeItems(Change::Reload, paths); }
    // Unlike insert, delete and reload, this takes one item at a time; several moves that belong
    // together go into one batch.
    void moveItemAtIndexPath(const NSIndexPath& from, const NSIndexPath& to) { move(from, to); }

protected:
    // The counterpart of willAnimateChanges, which has told the layout what will change. An
    // override in a subclass must call this one, or the layout isn't told to finalize.
    void didAnimateChanges() override { layout_->finalizeCollectionViewUpdates(); }

private:
    friend class UICollectionViewLayout;
    // Callers use the result without testing it for null: when there is no data source, the
    // standard answers of the base class step in. The pointer returned also keeps the data source
    // alive while it is being asked.
    std::shared_ptr<UICollectionViewDataSource> source() const { return orStandardAnswers<UICollectionViewDataSource>(dataSource()); }
    std::shared_ptr<UICollectionViewDelegate> answers() const { return orStandardAnswers<UICollectionViewDelegate>(delegate()); }
    std::shared_ptr<UICollectionReusableView> dequeueInItsSize(const std::string& kind, const std::string& identifier,
                                                               const NSIndexPath& path);

    ListUpdate::Counts askCounts() override;
    CGSize prepareLayout() override;
    bool needsNewLayout(const CGRect& oldBounds) override;
    // Doesn't prepare the layout, as layoutAttributesForItemAtIndexPath does; that must have
    // happened before this is called.
    std::vector<Attributes> attributesInRect(const CGRect& rect) override { return layout_->layoutAttributesForElementsInRect(rect); }
    std::shared_ptr<UIView> viewFor(const Attributes& attributes) override;
    // Empty because the collection's delegate has no method for views that come and go.
    void willShow(UIView&, const Attributes&) override {}
    void didEndShowing(UIView&, const Attributes&) override {}
    Attributes beforeAppearing(const Attributes& attributes) override;
    Attributes afterDisappearing(const Attributes& attributes) override;
    void willAnimateChanges(const std::vector<Change>& changes) override { layout_->prepareForCollectionViewUpdates(changes); }
    bool shouldHighlight(const NSIndexPath& path) override {
        // allowsSelection stands first, so the delegate isn't asked at all while selection is off.
        return allowsSelection && answers()->collectionViewShouldHighlightItem(*this, path);
    }
    void didChangeHighlight(const NSIndexPath&, bool) override {}
    std::optional<NSIndexPath> willChangeSelection(const NSIndexPath& path, bool selects) override;
    void didChangeSelection(const NSIndexPath& path, bool selected) override;

    // Not null once the view is constructed, as the setter refuses null; the methods rely on this
    // and don't test it.
    std::shared_ptr<UICollectionViewLayout> layout_;
    // Weak because a data source often owns the view, directly or through others, and a strong
    // pointer back would keep both alive for good.
    std::weak_ptr<UICollectionViewDataSource> dataSource_;
};

}  // namespace dulm

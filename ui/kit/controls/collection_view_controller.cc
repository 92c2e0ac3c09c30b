/*
 * Connects the model and the style controller to the collection view. For an item or band it
 * fetches the object from the model, takes a reusable view from the queue for that object's class
 * of content views, and fills it. Sizes are worked out from the same insets and accessory widths
 * that the cells use in their layout, so the two must change together. The keyboard setting can be
 * made before the view is loaded and is applied in loadView.
 */
#include "ui/kit/controls/collection_view_controller.h"

#include "ui/kit/core/scroll_view_keyboard_manager.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

std::shared_ptr<BWLCollectionView> BWLCollectionViewController::collectionView() {
    // The cast isn't checked: whatever makeCollectionView answers has to be a BWLCollectionView,
    // in a subclass too.
    return std::static_pointer_cast<BWLCollectionView>(UICollectionViewController::collectionView());
}

std::shared_ptr<UICollectionView> BWLCollectionViewController::makeCollectionView(const CGRect& frame) {
    return make<BWLCollectionView>(frame, collectionViewLayout());
}

void BWLCollectionViewController::loadView() {
    UICollectionViewController::loadView();
    // Comes after the base class has loaded the view, because styleController() reaches through
    // the collection view. Setting the delegate also reloads.
    styleController().setDelegate(weak(this));
    updateKeyboardHandling();
}

void BWLCollectionViewController::setModel(std::shared_ptr<BWLCollectionViewModel> model) {
    // Null becomes an empty model, so the other methods can use model_ without a test.
    model_ = model ? std::move(model) : make<BWLCollectionViewModel>();
    // Tested first, since collectionView() would load the view. A view loaded later reads the new
    // model anyway.
    if (isViewLoaded()) collectionView()->reloadData();
}

void BWLCollectionViewController::setRespondsToKeyboardEvents(bool responds) {
    // The value is stored in any case. Without a loaded view it waits for loadView.
    if (std::exchange(respondsToKeyboardEvents_, responds) != responds && isViewLoaded()) updateKeyboardHandling();
}

void BWLCollectionViewController::updateKeyboardHandling() {
    if (respondsToKeyboardEvents_)
        fue_startHandlingKeyboardEventsWithDelegate(*collectionView());
    else
        fue_stopHandlingKeyboardEvents(*collectionView());
}

// Views

/// Each class of content views has a reuse queue of its own, so that a cell that is used again can keep its view.
template <class View>
static std::shared_ptr<View> dequeueForObject(UICollectionView& view, const std::string& kind, const NSIndexPath& path,
                                              const NSObject* object) {
    // A null object, or one that names no class of views, goes to the common queue "empty".
    const auto* naming = dynamic_cast<const FUEContentViewObject*>(object);
    const std::string identifier = naming ? naming->contentViewClass().type.name() : "empty";
    // Registered on every call, since the identifiers are known only from the objects that turn
    // up.
    view.registerClass<View>(identifier, kind);
    return view.dequeueReusableSupplementaryViewOfKind<View>(kind, identifier, path);
}

std::shared_ptr<UICollectionViewCell> BWLCollectionViewController::collectionViewCellForItem(UICollectionView& view,
                                                                                             const NSIndexPath& path) {
    const auto item = model_->itemAtIndexPath(path);
    const auto cell = dequeueForObject<BWLCollectionViewCell>(view, "", path, item.get());
    // The looks depend on the path and not on the object, so a reused cell needs them set again
    // even if its content is the same.
    cell->setLooks(styleController().looksAtIndexPath(path));
    cell->updateWithObject(item);
    return cell;
}

std::shared_ptr<UICollectionReusableView> BWLCollectionViewController::collectionViewViewForSupplementaryElement(UICollectionView& view,
                                                                                                                 const std::string& kind,
                                                                                                                 const NSIndexPath& path) {
    const size_t section = path.section();
    // Any kind other than the header is taken for the footer.
    const auto object =
        kind == UICollectionElementKindSectionHeader ? model_->headerForSection(section) : model_->footerForSection(section);
    const auto band = dequeueForObject<BWLCollectionSupplementaryView>(view, kind, path, object.get());
    // Only the left and right of the inset are used by the band, to line its content up with the
    // items.
    band->updateWithObject(object, collectionViewInsetForSection(view, section).value_or(UIEdgeInsets()));
    return band;
}

// Sizes

static double heightInCollection(const std::shared_ptr<NSObject>& object, double width) {
    // No object takes no height, while an object whose class gives none gets 48.
    return object ? heightOfContentViewObject(*object, width).value_or(BWLCollectionViewController::defaultItemHeight) : 0;
}

std::optional<UIEdgeInsets> BWLCollectionViewController::collectionViewInsetForSection(UICollectionView&, size_t section) {
    UIEdgeInsets inset = styleController().sectionInset();
    const bool isEmpty = model_->numberOfItemsInSection(section) == 0;
    // A header or footer takes the place of the margin on its side: a card section with a header
    // only gets {0, 8, 8, 8}. An empty section keeps just its sides, so it leaves no gap.
    if (isEmpty || model_->headerForSection(section)) inset.top = 0;
    if (isEmpty || model_->footerForSection(section)) inset.bottom = 0;
    return inset;
}

double BWLCollectionViewController::widthOfSection(UICollectionView& view, size_t section) {
    // Goes through the overridable method, so a subclass that answers other insets gets matching
    // widths. At 375 points, cards leave 375 - 8 - 8 = 359.
    return view.bounds().insetBy(view.contentInset()).insetBy(collectionViewInsetForSection(view, section).value_or(UIEdgeInsets())).width;
}

std::optional<CGSize> BWLCollectionViewController::collectionViewSizeForItem(UICollectionView& view, const NSIndexPath& path) {
    const double width = styleController().itemWidthInRoom(widthOfSection(view, path.section()));
    const double accessory = BWLCollectionViewCell::widthTakenByAccessory(styleController().accessoryTypeAtIndexPath(path));
    // The cell keeps its full width, but the height is measured for what the accessory leaves: of
    // 359 points, 327 beside an arrow.
    return CGSize{width, heightInCollection(model_->itemAtIndexPath(path), width - accessory)};
}

CGSize BWLCollectionViewController::sizeOfBand(UICollectionView& view, size_t section, const std::shared_ptr<NSObject>& object) {
    // The band spans the collection, yet its height is measured at the section's width because its
    // content is inset at the sides.
    return {view.bounds().width, heightInCollection(object, widthOfSection(view, section))};
}

std::optional<CGSize> BWLCollectionViewController::collectionViewReferenceSizeForHeader(UICollectionView& view, size_t section) {
    return sizeOfBand(view, section, model_->headerForSection(section));
}

std::optional<CGSize> BWLCollectionViewController::collectionViewReferenceSizeForFooter(UICollectionView& view, size_t section) {
    return sizeOfBand(view, section, model_->footerForSection(section));
}

// Taps

bool BWLCollectionViewController::collectionViewShouldHighlightItem(UICollectionView&, const NSIndexPath& path) {
    // Refusing the highlight also keeps the ink still, as the cell starts it from setHighlighted.
    return fue_isRowEnabled(model_->itemAtIndexPath(path).get());
}

void BWLCollectionViewController::collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) {
    // With single selection a tap acts like a button: the selection fades again at once. With
    // multiple selection it has to stay, as it is the state being chosen.
    if (!view.allowsMultipleSelection) view.deselectItemAtIndexPath(path, true);
}

}  // namespace dulm

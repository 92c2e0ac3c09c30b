/*
 * Works out how the cells of a collection look and how much room they get, from the style
 * controller's settings and the delegate's answers. looksAtIndexPath brings it together for a
 * cell: divider, accessory, ink and either a card picture or a plain colour. The looks depend on
 * whether an item is the first or last of its section, so the collection view restyles its visible
 * cells after animated changes.
 */
#include "ui/kit/controls/collection_style.h"

#include "platform/system/device.h"

namespace dulm {

constexpr double sectionMargin = 8;
constexpr double leadingDividerInset = 72, trailingDividerInset = 16;

bool BWLCollectionViewStyleController::showsCards() const {
    // The editing flag matters to one style only. The others look the same with or without it.
    return cellStyle_ == BWLCollectionViewCellStyleCard || (cellStyle_ == BWLCollectionViewCellStyleCardWhileEditing && editing_);
}

UIEdgeInsets BWLCollectionViewStyleController::sectionInset() const {
    if (isGrid()) return {gridPadding_, gridPadding_, gridPadding_, gridPadding_};
    if (showsCards()) return {sectionMargin, sectionMargin, sectionMargin, sectionMargin};
    if (cellStyle_ == BWLCollectionViewCellStyleGrouped) return {sectionMargin, 0, sectionMargin, 0};
    return {};
}

double BWLCollectionViewStyleController::itemWidthInRoom(double width) const {
    if (!isGrid()) return std::max(width, 0.0);
    const double columns = double(gridColumnCount_), scale = UIDevice::current().screenScale;
    // Rounds down to whole pixels so that a row never outgrows its room: 359 points, 3 columns and
    // padding 8 give 343 / 3 = 114.33, at scale 2 cut to 114, and 3 * 114 + 16 = 358 fits.
    return std::max(std::floor((width - (columns - 1) * gridPadding_) / columns * scale) / scale, 0.0);
}

BWLCollectionViewCellAccessoryType BWLCollectionViewStyleController::accessoryTypeAtIndexPath(const NSIndexPath& path) const {
    return answers()->collectionViewAccessoryType(view_, path);
}

std::optional<UIEdgeInsets> BWLCollectionViewStyleController::dividerInSection(size_t section) const {
    const auto style = answers()->collectionViewCellDividerStyleForSection(view_, section).value_or(cellDividerStyle_);
    if (style == BWLCollectionViewCellDividerStyleNone) return std::nullopt;
    // The delegate chooses the sides for a section, but the distances are the same for the whole
    // collection. A side that isn't chosen keeps inset 0.
    const unsigned sides = answers()->collectionViewCellDividerStyleInsetsForSection(view_, section).value_or(cellDividerStyleInsets_);
    UIEdgeInsets insets;
    if (sides & BWLCollectionViewCellDividerInsetLeading)
        insets.left = cellDividerInsets_.left > 0 ? cellDividerInsets_.left : leadingDividerInset;
    if (sides & BWLCollectionViewCellDividerInsetTrailing)
        insets.right = cellDividerInsets_.right > 0 ? cellDividerInsets_.right : trailingDividerInset;
    return insets;
}

FUECardStyle& BWLCollectionViewStyleController::cardsInColor(const UIColor& color) {
    // Cells of one colour share a card style. The list holds pointers, so a reference given out
    // earlier stays good when the list grows.
    const auto found = std::find_if(cards_.begin(), cards_.end(), [&](auto& cards) { return cards->innerBackgroundColor == color; });
    if (found != cards_.end()) return **found;
    cards_.push_back(make<FUECardStyle>());
    cards_.back()->innerBackgroundColor = color;
    return *cards_.back();
}

BWLCollectionViewCell::Looks BWLCollectionViewStyleController::looksAtIndexPath(const NSIndexPath& path) {
    // In a grid an item is first and last at once, so it gets a whole card or frame of its own. So
    // does the only row of a section.
    const bool first = isGrid() || path.row() == 0, last = isGrid() || path.row() + 1 == view_.numberOfItemsInSection(path.section());
    const UIColor color = answers()->collectionViewInnerBackgroundColor(view_, path).value_or(innerBackgroundColor_);
    BWLCollectionViewCell::Looks looks{
        .lineBelow = dividerInSection(path.section()),
        .accessoryType = accessoryTypeAtIndexPath(path),
        .ripples = answers()->collectionViewInkTouchStyle(view_, path) == BWLCollectionViewInkTouchStyleRipple};
    if (showsCards()) {
        FUECardStyle& cards = cardsInColor(color);
        const double edge = FUECardStyle::shadowPlusBorderWidthForCardStyle(cards);
        looks.backgroundImage = cards.backgroundImage(first, last, false, false);
        // The sides always hang over, but top and bottom only at the ends of the card. A middle
        // row with edge 3 gets {0, 3, 0, 3}, so the background doesn't spill onto its neighbours.
        looks.backgroundOverhang = {first ? edge : 0, edge, last ? edge : 0, edge};
        // The card's own edge closes the section here.
        if (last) looks.lineBelow.reset();
        return looks;
    }
    looks.backgroundColor = color;
    // Without dividers the group gets no frame either. With them, empty insets let the last line
    // run the full width, whatever the insets of the lines between rows.
    if (cellStyle_ == BWLCollectionViewCellStyleGrouped && looks.lineBelow) {  // lines from edge to edge frame the group
        looks.hasLineAbove = first;
        if (last) looks.lineBelow = UIEdgeInsets();
    }
    return looks;
}

void BWLCollectionViewStyleController::restyleVisibleCells() {
    // Changes the looks and leaves the content alone. Cells of another class are passed over.
    for (const NSIndexPath& path : view_.indexPathsForVisibleItems())
        if (const auto cell = std::dynamic_pointer_cast<BWLCollectionViewCell>(view_.cellForItemAtIndexPath(path)))
            cell->setLooks(looksAtIndexPath(path));
}

BWLCollectionView::BWLCollectionView(const CGRect& frame, std::shared_ptr<UICollectionViewLayout> layout)
    : UICollectionView(frame, std::move(layout)) {
    setBackgroundColor(FUEResources::sharedInstance().backgroundColor());
    alwaysBounceVertical = true;
}

/// The neighbours of what came or went may be the first or the last of their section now.
void BWLCollectionView::didAnimateChanges() {
    UICollectionView::didAnimateChanges();
    styleController_.restyleVisibleCells();
}

}  // namespace dulm

/*
 * Draws a collection cell around a hosted content view. setLooks stores the looks it is given and
 * paints the background, the lines and the arrow, and layoutSubviews later places them from that
 * stored value. A touch runs from touchesBegan, which notes the point, to setHighlighted, which
 * spreads the ink from there and tells the content. The supplementary view hosts its content in
 * the same way, without looks or ink.
 */
#include "ui/kit/controls/collection_cell.h"

#include "platform/system/device.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/resources.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

constexpr double accessoryWidth = 16, accessoryMargin = 16;

BWLCollectionViewCell::BWLCollectionViewCell() {
    // Only the content view clips, as the background has to reach outside the cell for a card's
    // border.
    contentView()->setClipsToBounds(true);
    setBackgroundView(background_);
    // Right below the content view, the ink covers the background but not the content.
    insertSubviewBelow(ink_, contentView().get());
    accessory_->setContentMode(UIViewContentModeCenter);
    addSubview(accessory_);
    for (const auto& line : {lineAbove_, lineBelow_}) {
        line->setBackgroundColor(UIColor::colorWithWhite(0, 0.12));
        line->setUserInteractionEnabled(false);
        addSubview(line);
    }
    setLooks({});
}

void BWLCollectionViewCell::updateWithObject(const std::shared_ptr<NSObject>& object) {
    hosted_.show(object, *contentView());
    // The content may be new while the cell is already selected, so it is told the state again.
    if (hosted_.content()) hosted_.content()->setSelected(isSelected());
}

void BWLCollectionViewCell::setLooks(Looks looks) {
    looks_ = std::move(looks);
    background_->setBackgroundColor(looks_.backgroundColor);
    background_->setImage(looks_.backgroundImage);
    lineAbove_->setHidden(!looks_.hasLineAbove);
    lineBelow_->setHidden(!looks_.lineBelow);
    const bool leadsSomewhere = looks_.accessoryType == BWLCollectionViewCellAccessoryDisclosureIndicator;
    const auto arrow = leadsSomewhere ? FUEResources::sharedInstance().cellDisclosureAccessoryImage() : nullptr;
    accessory_->setImage(arrow && FUEIsRTLLayout() ? FUEImageFlippedForRTL(*arrow) : arrow);
    setNeedsLayout();
}

double BWLCollectionViewCell::widthTakenByAccessory(BWLCollectionViewCellAccessoryType type) {
    // An arrow takes 16 + 16 = 32 points. The controller measures heights with the same number, so
    // a change here reaches both.
    return type == BWLCollectionViewCellAccessoryNone ? 0 : accessoryWidth + accessoryMargin;
}

void BWLCollectionViewCell::layoutSubviews() {
    const CGRect all = bounds();
    const double pixel = 1 / UIDevice::current().screenScale;
    const UIEdgeInsets sides = looks_.lineBelow.value_or(UIEdgeInsets());
    contentView()->setFrame(all.insetBy({.right = widthTakenByAccessory(looks_.accessoryType)}));
    accessory_->setFrame({contentView()->frame().maxX(), 0, accessoryWidth, all.height});
    const UIEdgeInsets& over = looks_.backgroundOverhang;
    // Negative insets make the frame larger: an overhang of 4 at the left lets the background
    // begin 4 points outside the cell.
    background_->setFrame(all.insetBy({-over.top, -over.left, -over.bottom, -over.right}));
    ink_->setFrame(all);
    lineAbove_->setFrame({0, 0, all.width, pixel});
    // The top inset leaves one pixel at the bottom: 47.5 in a cell 48 points high at scale 2, so
    // the line is 0.5 high.
    lineBelow_->setFrame(all.insetBy({all.height - pixel, sides.left, 0, sides.right}));
    fue_relayoutSubviewsForRTL(*this);
}

void BWLCollectionViewCell::touchesBegan(const UITouches& touches, const UIEvent& event) {
    // Noted before the base class handles the touch, since a highlight that follows from it starts
    // the ink at this point.
    touchedAt_ = touches.front()->locationInView(this);
    UICollectionViewCell::touchesBegan(touches, event);
}

void BWLCollectionViewCell::setSelected(bool selected, bool animated) {
    UICollectionViewCell::setSelected(selected, animated);
    if (hosted_.content()) hosted_.content()->setSelected(selected);
}

// The ink follows the highlight, for the collection knows best whether a finger means a row or is about to scroll.
void BWLCollectionViewCell::setHighlighted(bool highlighted, bool animated) {
    if (highlighted == isHighlighted()) return;
    UICollectionViewCell::setHighlighted(highlighted, animated);
    if (hosted_.content()) hosted_.content()->setHighlighted(highlighted);
    if (!looks_.ripples) return;
    if (highlighted)
        ink_->spreadFromPoint(touchedAt_);
    else
        ink_->evaporateWithCompletion();
}

void BWLCollectionViewCell::prepareForReuse() {
    UICollectionViewCell::prepareForReuse();
    ink_->reset();
    if (hosted_.content()) hosted_.content()->prepareForReuse();
}

void BWLCollectionSupplementaryView::updateWithObject(const std::shared_ptr<NSObject>& object, const UIEdgeInsets& sectionInset) {
    sides_ = {.left = sectionInset.left, .right = sectionInset.right};
    // Laid out at once rather than on the next pass, so that the content is shown in a view that
    // already has its new sides.
    layoutSubviews();
    hosted_.show(object, *content_);
}

void BWLCollectionSupplementaryView::prepareForReuse() {
    if (hosted_.content()) hosted_.content()->prepareForReuse();
}

}  // namespace dulm

/*
 * Puts a switch at the end of a text row and keeps row object, switch and listeners in step.
 * Showing an object links it to the view and copies its state into the switch; a flip by the user
 * goes back into the object, then to its block, then to its delegate. Views are reused, so the
 * link is cut before another object is shown.
 */
#include "ui/kit/controls/switch_row.h"

namespace dulm {

// 36 for the switch and 10 between it and the text: 46. Measuring and layout both use it, or the
// text would wrap differently from its measured height.
constexpr double roomForSwitch = BWLSwitch::size.width + 10;

FUESwitchContentViewObject::FUESwitchContentViewObject(std::string text, std::string detailText, bool on, int64_t elementID,
                                                       SwitchBlock switchBlock)
    : FUETextContentViewObject(std::move(text), std::move(detailText)),
      elementID(elementID),
      switchBlock(std::move(switchBlock)),
      on_(on) {}

FUESwitchContentViewObject::FUESwitchContentViewObject(std::string text, std::string detailText, BWLColorGroupRef colorGroup, bool on,
                                                       int64_t elementID, std::weak_ptr<FUESwitchContentViewDelegate> delegate)
    : FUESwitchContentViewObject(std::move(text), std::move(detailText), on, elementID) {
    // The parameter hides the member of the same name, hence this->.
    this->colorGroup = std::move(colorGroup);
    this->delegate = std::move(delegate);
}

ContentViewClass FUESwitchContentViewObject::contentViewClass() const { return ContentViewClass::of<FUESwitchContentView>(); }

void FUESwitchContentView::didMake() {
    FUETextContentView::didMake();
    switchControl_->addTarget({this, &FUESwitchContentView::switchDidChange}, UIControlEventValueChanged);
    addSubview(switchControl_);
}

void FUESwitchContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    // Before the base takes the new object, as objectAs finds the old one only until then.
    letGoOfObject();
    FUETextContentView::updateViewWithObject(object);
    const auto row = objectAs<FUESwitchContentViewObject>();
    if (!row) return;
    row->view_ = weak(this);
    switchControl_->setColorGroup(row->colorGroup);
    // Sends no event, so showing a row is never taken for a flip.
    switchControl_->setOn(row->isOn());
    // Set every time, for the view may come from a disabled row.
    setSwitchEnabled(enabledFromObject(*row));
}

void FUESwitchContentView::letGoOfObject() {
    const auto row = objectAs<FUESwitchContentViewObject>();
    if (row && row->switchContentView().get() == this) row->view_.reset();  // another view may show it by now
}

void FUESwitchContentView::prepareForReuse() {
    letGoOfObject();
    FUETextContentView::prepareForReuse();
}

void FUESwitchContentView::setOn(bool on, bool animated) {
    // The object too, or the old state would return when the row is next shown.
    if (const auto row = objectAs<FUESwitchContentViewObject>()) row->setOn(on);
    switchControl_->setOn(on, animated);
}

void FUESwitchContentView::switchDidChange() {
    const auto row = objectAs<FUESwitchContentViewObject>();
    if (!row) return;
    const bool on = switchControl_->isOn();
    // Before anyone is told, so that listeners read the new state from the object.
    row->setOn(on);
    // Works on a copy, so the block may replace switchBlock while it runs. If it takes the flip
    // back, the delegate is still told the flipped value.
    if (const auto block = row->switchBlock) block(*row, row->elementID, on);
    if (const auto delegate = row->delegate.lock()) delegate->switchObjectDidUpdateSwitch(*row, on);
}

double FUESwitchContentView::textHeightForObject(const NSObject& object, double width) const {
    // Short text still leaves the switch its full height of 24.
    return std::max(FUETextContentView::textHeightForObject(object, width - roomForSwitch), BWLSwitch::size.height);
}

CGRect FUESwitchContentView::boundsForText() const { return FUETextContentView::boundsForText().insetBy({.right = roomForSwitch}); }

void FUESwitchContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    const double x = bounds().width - paddingFromObject(shownObject()).right - BWLSwitch::size.width;
    // In a row 320 wide and 47 high with 16 padding at the right, x is 320 - 16 - 36 = 268 and y
    // is 11, rounded down from 11.5.
    switchControl_->setFrame({{x, std::floor((bounds().height - BWLSwitch::size.height) / 2)}, BWLSwitch::size});
    mirrorIfExactly<FUESwitchContentView>();
}

std::optional<std::string> FUESwitchContentView::accessibilityValue() const {
    const auto own = FUETextContentView::accessibilityValue();
    // A value given for the row wins; otherwise the switch's "1" or "0" is read out.
    return own ? own : switchControl_->accessibilityValue();
}

}  // namespace dulm

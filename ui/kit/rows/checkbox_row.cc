#include "ui/kit/rows/checkbox_row.h"

namespace dulm {

constexpr double gapBeforeTrailingCheckbox = 10;

FUECheckboxContentViewObject::FUECheckboxContentViewObject(std::string text, std::string detailText, bool checked, int64_t elementID,
                                                           FUECheckboxPosition position)
    : FUETextContentViewObject(std::move(text), std::move(detailText), nullptr, UIAccessibilityTraitButton),
      checkboxIsLeading(position == FUECheckboxPositionLeading),
      elementID(elementID) {
    shouldLayoutForRTL = false;
    setColorGroup(BWLColorGroup::quembaBlueColors());
    setChecked(checked);
}

ContentViewClass FUECheckboxContentViewObject::contentViewClass() const { return ContentViewClass::of<FUECheckboxContentView>(); }

void FUECheckboxContentViewObject::setChecked(bool checked, bool animated) {
    if (checked == checked_) return;
    checked_ = checked;
    setAccessibilityHint(checked ? FUEContentViewsResources::contentViewsCheckBoxDeselectAccessibilityHint()
                                 : FUEContentViewsResources::contentViewsCheckBoxSelectAccessibilityHint());
    setAccessibilityTrait(*this, UIAccessibilityTraitSelected, checked);
    if (const auto listener = delegate.lock()) listener->checkboxObjectDidUpdateChecked(*this, checked, animated);
}

void FUECheckboxContentViewObject::setColorGroup(BWLColorGroupRef group) {
    colorGroup_ = std::move(group);
    checkboxColor = colorGroup_ ? std::optional(colorGroup_->regularColor()) : std::nullopt;
}

void FUECheckboxContentView::didMake() {
    FUETextContentView::didMake();
    animationView_->setFrame({{16, 16}, FUECheckboxContentViewObject::checkboxSize});
    animationView_->setTintColor(BWLColorGroup::quembaBlueColors()->regularColor());
    addSubview(animationView_);
}

std::shared_ptr<UIImage> FUECheckboxContentView::checkboxSpriteSheetForChecked(bool checked) {
    return FUEResources::sharedInstance().imageWithResourceName(checked ? "fue_sprite_check__hide" : "fue_sprite_check__show");
}

void FUECheckboxContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUETextContentView::updateViewWithObject(object);
    const auto checkbox = objectAs<FUECheckboxContentViewObject>();
    if (!checkbox) return;
    checkbox->delegate = weak(this);
    updateCheckmarkWithChecked(checkbox->checked());
    animationView_->setTintColor(checkbox->checkboxColor);
}

void FUECheckboxContentView::checkboxObjectDidUpdateChecked(FUECheckboxContentViewObject& object, bool checked, bool animated) {
    if (&object == this->object().get()) updateCheckmarkWithChecked(checked, animated);
}

void FUECheckboxContentView::updateCheckmarkWithChecked(bool checked, bool animated) {
    setAccessibilityTrait(*this, UIAccessibilityTraitSelected, checked);
    const uint64_t update = ++updates_;
    animationView_->setSpriteSheetImage(checkboxSpriteSheetForChecked(animated ? !checked : checked));
    if (!animated) return;
    animationView_->startAnimatingWithCompletion(weakly(this, [this, update, checked] {
        if (update == updates_) updateCheckmarkWithChecked(checked);
    }));
}

void FUECheckboxContentView::prepareForReuse() {
    const auto checkbox = objectAs<FUECheckboxContentViewObject>();
    if (checkbox && checkbox->delegate.lock().get() == this) checkbox->delegate.reset();  // another view may show it by now
    setAccessibilityIdentifier(std::nullopt);
    FUETextContentView::prepareForReuse();
}

UIEdgeInsets FUECheckboxContentView::textInsetsFromObject(const NSObject& object) const {
    UIEdgeInsets insets = FUETextContentView::textInsetsFromObject(object);
    const double width = FUECheckboxContentViewObject::checkboxSize.width;
    const auto* checkbox = dynamic_cast<const FUECheckboxContentViewObject*>(&object);
    if (checkbox && checkbox->checkboxIsLeading)
        insets.left = checkbox->imageMargin + width;
    else
        insets.right += width + gapBeforeTrailingCheckbox;
    return insets;
}

CGRect FUECheckboxContentView::frameForCheckboxView() const {
    const CGSize size = FUECheckboxContentViewObject::checkboxSize;
    const auto checkbox = objectAs<FUECheckboxContentViewObject>();
    const double x = checkbox && checkbox->checkboxIsLeading ? padding().left : bounds().width - size.width - padding().right;
    return {{x, std::floor((bounds().height - size.height) / 2)}, size};
}

void FUECheckboxContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    animationView_->setFrame(frameForCheckboxView());
    mirrorIfExactly<FUECheckboxContentView>();
}

}  // namespace dulm

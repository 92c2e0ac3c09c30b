#include "ui/kit/dialogs/messages/hud_overlay_view.h"

#include "platform/ui/window.h"
#include "ui/kit/core/animation_curve.h"
#include "ui/kit/core/keyboard_watcher.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

constexpr double hudAnimationSeconds = 0.15F, hudGreatestHeight = 80, hudMarginOnTablets = 24;

static void notifyOverlayChange(const CGRect& frame, double duration, int64_t curve,
                                const std::optional<CAMediaTimingFunction>& timingFunction = {}) {
    Dictionary info{{"identifier", "QuembaKitHUD"}, {"frame", toValue(frame)}, {"duration", duration}};
    if (duration > 0 && timingFunction) info["timingFunction"] = toValue(*timingFunction);
    if (duration > 0 && !timingFunction) info["curve"] = curve;
    NSNotificationCenter::defaultCenter().post(FUEOverlayDidChangeNotification, nullptr, std::move(info));
}

/// Ties something of a view to the same of its superview; without `toSuperview`, to the constant alone.
static std::shared_ptr<NSLayoutConstraint> tieInOverlay(UIView& view, NSLayoutAttribute attribute,
                                                        NSLayoutRelation relation = NSLayoutRelationEqual, double constant = 0,
                                                        bool toSuperview = true) {
    UIView* const superview = view.superviewOrNull();
    const auto constraint = make<NSLayoutConstraint>(&view, attribute, relation, toSuperview ? superview : nullptr,
                                                     toSuperview ? attribute : NSLayoutAttributeNotAnAttribute, 1, constant);
    superview->addConstraint(constraint);
    return constraint;
}

void FUEHUDOverlayView::didMake() {
    UIView::didMake();
    containingView_->setTranslatesAutoresizingMaskIntoConstraints(false);
    containingView_->setClipsToBounds(true);
    addSubview(containingView_);
    for (const auto edge : {NSLayoutAttributeLeading, NSLayoutAttributeTrailing, NSLayoutAttributeTop})
        tieInOverlay(*containingView_, edge);
    bottomConstraint_ = tieInOverlay(*containingView_, NSLayoutAttributeBottom);
    updateBottomMargin();

    FUEKeyboardWatcher::sharedKeyboardWatcher().addObserver(this,
                                                            [this](auto& news) { updateHUDPositionWithKeyboardUserInfo(news.userInfo); });
    NSNotificationCenter::defaultCenter().addObserver(
        this, UIApplicationDidChangeStatusBarOrientationNotification, nullptr, [this](auto& news) {
            handleRotation(UIInterfaceOrientation(Value(news.userInfo)[UIApplicationStatusBarOrientationUserInfoKey].int64()));
        });
}

void FUEHUDOverlayView::setHUDView(std::shared_ptr<FUEHUDMessageView> view) {
    if (view == HUDView_) return;
    if (const auto old = std::exchange(HUDView_, std::move(view))) old->removeFromSuperview();
    if (!HUDView_) return;
    HUDView_->setTranslatesAutoresizingMaskIntoConstraints(false);
    containingView_->addSubview(HUDView_);
    tieInOverlay(*HUDView_, NSLayoutAttributeCenterX);
    tieInOverlay(*HUDView_, NSLayoutAttributeBottom);
    // One step below required: a view that can't be so low, with buttons under its text, stays whole.
    tieInOverlay(*HUDView_, NSLayoutAttributeHeight, NSLayoutRelationLessThanOrEqual, hudGreatestHeight, false)
        ->setPriority(UILayoutPriorityRequired - 1);
    if (FUEIsPad()) {
        tieInOverlay(*HUDView_, NSLayoutAttributeWidth, NSLayoutRelationLessThanOrEqual, -2 * hudMarginOnTablets);
        tieInOverlay(*HUDView_, NSLayoutAttributeWidth, NSLayoutRelationLessThanOrEqual, HUDView_->maximumWidth(), false);
    } else {
        tieInOverlay(*HUDView_, NSLayoutAttributeWidth);
    }
}

CGRect FUEHUDOverlayView::HUDRectInScreenCoordinates() const {
    return HUDView_ && window() ? HUDView_->layer()->convertRectToLayer(HUDView_->bounds(), nullptr) : CGRect();
}

// Coming and going

void FUEHUDOverlayView::showHUDView(std::shared_ptr<FUEHUDMessageView> view, bool animated, Job completion) {
    setHUDView(std::move(view));
    if (!animated) return completion();
    layoutIfNeeded();
    const Completion finish = [completion = std::move(completion)](bool) { completion(); };
    if (shouldUseFadeAnimationForShow())
        fadeInHUDView(finish);
    else
        slideInHUDView(finish);
    notifyOverlayChange(HUDRectInScreenCoordinates(), hudAnimationSeconds, 0, BWLAnimationCurve::birreloEaseOut());
}

void FUEHUDOverlayView::fadeInHUDView(const Completion& completion) {
    HUDView_->setAlpha(0);
    bwl_animateWithDuration(
        hudAnimationSeconds, BWLAnimationCurveTypeBirreloEaseOut, [&] { HUDView_->setAlpha(1); }, completion);
}

void FUEHUDOverlayView::slideInHUDView(const Completion& completion) {
    CABasicAnimation slide("transform.translation.y");
    slide.fromValue = HUDView_->bounds().height;
    slide.toValue = 0.0;
    slide.duration = hudAnimationSeconds;
    slide.timingFunction = BWLAnimationCurve::birreloEaseOut();
    animateWithDuration(
        0, [&] { HUDView_->layer()->addAnimation(slide, "translation"); }, completion);
}

void FUEHUDOverlayView::dismissHUDViewAnimated(bool animated, Job completion) {
    auto finish = weakly(this, [this, completion = std::move(completion)](bool) {
        setHUDView(nullptr);
        completion();
    });
    if (!animated || !HUDView_) return finish(true);
    notifyOverlayChange({}, hudAnimationSeconds, 0, BWLAnimationCurve::birreloEaseIn());
    bwl_animateWithDuration(
        hudAnimationSeconds, BWLAnimationCurveTypeBirreloEaseIn, [&] { HUDView_->setAlpha(0); }, finish);
}

// Moving

void FUEHUDOverlayView::updateBottomMargin() {
    bottomConstraint_->setConstant(-std::max(FUEKeyboardWatcher::sharedKeyboardWatcher().keyboardOffset(), bottomOffset_));
    layoutIfNeeded();
}

void FUEHUDOverlayView::setBottomOffset(double offset) {
    if (std::exchange(bottomOffset_, offset) != offset) updateBottomMargin();
}

void FUEHUDOverlayView::updateHUDPositionWithKeyboardUserInfo(const Dictionary& userInfo) {
    if (!HUDView_) return updateBottomMargin();
    const CGRect before = HUDRectInScreenCoordinates();
    FUEKeyboardWatcher::animateWithKeyboard(userInfo, [&] { updateBottomMargin(); });
    if (HUDRectInScreenCoordinates() == before) return;  // the keyboard tells of each move twice
    const Value info = userInfo;
    notifyOverlayChange(HUDRectInScreenCoordinates(), info[UIKeyboardAnimationDurationUserInfoKey].real(),
                        info[UIKeyboardAnimationCurveUserInfoKey].int64());
}

void FUEHUDOverlayView::handleRotation(UIInterfaceOrientation from) {
    const int quarterTurns = isLandscape(from) == isLandscape(UIScreen::mainScreen().orientation()) ? 2 : 1;
    if (HUDView_) notifyOverlayChange(HUDRectInScreenCoordinates(), quarterTurns * UIScreen::rotationDuration, 0);
}

// The user

bool FUEHUDOverlayView::pointInside(CGPoint point, const UIEvent* event) const {
    return HUDView_ && HUDView_->pointInside(HUDView_->convertPointFromView(point, this), event);
}

bool FUEHUDOverlayView::accessibilityPerformEscape() {
    const auto view = HUDView_;
    if (view) view->dismissWithAction(nullptr, true);
    return view != nullptr;
}

}  // namespace dulm

#include "ui/framework/messages/snackbar.h"

#include "foundation/categories/delayed_block.h"
#include "foundation/categories/device_metrics.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "ui/framework/additions/view_frame.h"

namespace dulm {

constexpr double snackbarAnimationSeconds = 0.333;

static bool isSnackbarAnimation(uint64_t animation) {
    return animation == JEUSnackbarAnimationFade || animation == JEUSnackbarAnimationSlide;
}

JEUSnackbar::JEUSnackbar(const std::string& message) : JEUSnackbar(message, localizedStringForKey("OK")) {}

JEUSnackbar::JEUSnackbar(const std::string& message, const std::string& dismissText, OnDismiss onDismiss)
    : onDismiss(std::move(onDismiss)), toastView_(make<JEUSnackbarView>(message, dismissText)) {
    setStyle(JEUSnackbarStyleBlue);
}

void JEUSnackbar::didMake() {
    const UIAction tapped(this, [this] { dismissWithAnimation(JEUSnackbarAnimationFade, true); });
    toastView_->dismissButton()->addTarget(tapped, UIControlEventTouchUpInside);
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationDidChangeStatusBarOrientationNotification, nullptr, [this](auto&) {
        mainQueue()->async(weakly(this, [this] { updateToastFrame(); }));  // when the container has its new size
    });
}

void JEUSnackbar::setStyle(uint64_t style) {
    const UIColor colors[] = {BWLColorGroup::quembaBlueColors()->regularColor(), BWLColorGroup::quembaYellowColors()->lighterColor(),
                              BWLColorGroup::quembaGreenColors()->lighterColor(), BWLColorGroup::quembaRedColors()->lighterColor()};
    style_ = style;
    if (style < std::size(colors)) setHighlightColor(colors[style]);
}

void JEUSnackbar::setHighlightColor(std::optional<UIColor> color) {
    highlightColor_ = std::move(color);
    toastView_->dismissButton()->setCustomTitleColor(highlightColor_);
}

void JEUSnackbar::updateToastFrame() {
    const UIView* container = toastView_->superviewOrNull();
    if (!container) return;
    const auto topOf = [&](const UIView& view) { return container->convertRectFromView(view.bounds(), &view).y; };
    double bottom = relativeView_ && !relativeView_->isHidden() ? topOf(*relativeView_) : container->bounds().maxY();
    if (DeviceIsTablet())
        bottom -= 24;
    else if (const auto reference = toastView_->referenceView())
        bottom = std::min(bottom, topOf(*reference)) - 12;
    else
        bottom = std::min(bottom, container->bounds().maxY());

    const double width = toastView_->width(), height = toastView_->height();
    toastView_->setNeedsUpdateConstraints();
    toastView_->setFrame({(container->bounds().width - width) / 2, bottom - height, width, height});
    toastView_->updateArrowLocation();
}

void JEUSnackbar::adjustBottomPaddingForFooterView() {
    if (visible_) updateToastFrame();
}

void JEUSnackbar::showInView(UIView& container, std::shared_ptr<UIView> relativeToView, uint64_t animation) {
    Process::current().hold(strong(this));
    visible_ = true;
    ++showings_;
    relativeView_ = std::move(relativeToView);
    toastView_->layer()->removeAllAnimations();
    container.addSubview(toastView_);
    updateToastFrame();
    if (!isSnackbarAnimation(animation)) return toastView_->setAlpha(1);

    const CGPoint place = toastView_->center();
    toastView_->setAlpha(0);
    if (animation == JEUSnackbarAnimationSlide) setFrameVerticalCenter(*toastView_, place.y + frameHeight(*toastView_));
    UIView::animateWithDuration(snackbarAnimationSeconds, [&] {
        toastView_->setCenter(place);
        toastView_->setAlpha(1);
    });
}

void JEUSnackbar::dismissWithAnimation(uint64_t animation, bool userDidTap) {
    if (!isSnackbarAnimation(animation)) return didDismiss(userDidTap);
    const auto leave = [&] {
        if (animation == JEUSnackbarAnimationFade) return toastView_->setAlpha(0);
        setFrameVerticalCenter(*toastView_, toastView_->center().y + frameHeight(*toastView_));
    };
    const auto end = weakly(this, [this, userDidTap, showing = showings_](bool) {
        if (showing == showings_) didDismiss(userDidTap);
    });
    UIView::animateWithDuration(snackbarAnimationSeconds, 0, UIViewAnimationOptionBeginFromCurrentState, leave, end);
}

void JEUSnackbar::dismissAfterDelay(double delay, uint64_t animation) {
    const auto dismissIfVisible = weakly(this, [this, animation] {
        if (visible_) dismissWithAnimation(animation);
    });
    PerformBlockAfterDelayInCommonModes(dismissIfVisible, durationFromSeconds(delay));
}

void JEUSnackbar::didDismiss(bool userDidTap) {
    const auto alive = strong(this);
    toastView_->removeFromSuperview();
    visible_ = false;
    Process::current().letGo(this);
    if (const OnDismiss told = onDismiss) told(userDidTap);
}

}  // namespace dulm

/*
 * Shows, places and dismisses a snackbar at the bottom of a container view. showInView attaches
 * the snackbar to the container, which keeps it alive, then lays it out and may animate it in. A
 * button tap, a delay or a caller leads to dismissWithAnimation, and that ends in didDismiss,
 * which detaches it and calls onDismiss. visible_ spans a whole showing, isLeaving_ only its
 * closing animation, and showings_ tells the callbacks of one showing from those of another.
 */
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
    // In the order of JEUSnackbarStyle, whose value is the index. A style past the end is stored
    // but leaves the colour as it was.
    const UIColor colors[] = {BWLColorGroup::quembaBlueColors()->regularColor(), BWLColorGroup::quembaYellowColors()->lighterColor(),
                              BWLColorGroup::quembaGreenColors()->lighterColor(), BWLColorGroup::quembaRedColors()->lighterColor()};
    style_ = style;
    if (style < std::size(colors)) setHighlightColor(colors[style]);
}

void JEUSnackbar::setHighlightColor(std::optional<UIColor> color) {
    highlightColor_ = std::move(color);
    toastView_->dismissButton()->setCustomTitleColor(highlightColor_);
}

// Finds the bottom edge first, then puts the strip above it. On a phone with a footer at 600 and a
// reference view at 500, the bottom is 500 - 12 = 488, so a strip 48 high starts at 440. On a
// tablet the reference view doesn't count: with the same footer, 600 - 24 - 80 = 496 for two
// lines. A hidden footer is ignored.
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
    const auto alive = strong(this);
    // Being shown again during the closing animation ends the former showing first, so that its
    // onDismiss call isn't lost.
    if (isLeaving_) didDismiss();
    // The old container lets go before the new one takes hold, since both may be the same view.
    if (UIView* former = toastView_->superviewOrNull()) former->attach(this, nullptr);
    container.attach(this, alive);
    visible_ = true;
    ++showings_;
    relativeView_ = std::move(relativeToView);
    toastView_->layer()->removeAllAnimations();
    container.addSubview(toastView_);
    updateToastFrame();
    // An earlier fade may have left the alpha at 0.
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
    if (!visible_) return;
    // Noted before the checks below, so that a tap still counts when a closing animation is
    // already running.
    userDidTap_ |= userDidTap;
    if (!isSnackbarAnimation(animation)) return didDismiss();
    if (std::exchange(isLeaving_, true)) return;
    Process::current().hold(strong(this));  // the end is told, even if its view goes meanwhile
    const auto leave = [&] {
        if (animation == JEUSnackbarAnimationFade) return toastView_->setAlpha(0);
        setFrameVerticalCenter(*toastView_, toastView_->center().y + frameHeight(*toastView_));
    };
    const auto end = weakly(this, [this, showing = showings_](bool) {
        // Does nothing if a dismissal without animation, or a new showing, has ended this one
        // meanwhile.
        if (isLeaving_ && showing == showings_) didDismiss();
    });
    UIView::animateWithDuration(snackbarAnimationSeconds, 0, UIViewAnimationOptionBeginFromCurrentState, leave, end);
}

void JEUSnackbar::dismissAfterDelay(double delay, uint64_t animation) {
    // Holds the snackbar until the delay is over; if it is no longer visible by then, the call
    // returns at once.
    const auto dismissIt = [snackbar = strong(this), animation] { snackbar->dismissWithAnimation(animation); };
    PerformBlockAfterDelayInCommonModes(dismissIt, durationFromSeconds(delay));
}

void JEUSnackbar::didDismiss() {
    const auto alive = strong(this);
    const bool userDidTap = std::exchange(userDidTap_, false);
    visible_ = isLeaving_ = false;
    if (UIView* container = toastView_->superviewOrNull()) container->attach(this, nullptr);
    toastView_->removeFromSuperview();
    Process::current().letGo(this);
    // Called last, with the state already reset and through a copy, so the callback may show the
    // snackbar again or replace onDismiss.
    if (const OnDismiss told = onDismiss) told(userDidTap);
}

}  // namespace dulm

/*
 * Pops a toast into the key window, leaves it still for 0.9 seconds, fades it for 0.2 and takes it
 * away. The stages follow each other through completion callbacks: startDisplay, then
 * dismissControllerAfterDelay, then resetToast. The process holds the controller from startDisplay
 * until resetToast, so the caller may drop it.
 */
#include "ui/framework/messages/confirmation_toast.h"

#include "foundation/categories/device_metrics.h"
#include "ui/framework/additions/animations.h"
#include "ui/framework/base/pictures.h"
#include "ui/framework/base/window.h"
#include "ui/framework/layout/constraints.h"

namespace dulm {

constexpr JEUPopIn toastPopIn{.duration = 0.2, .fromScale = 0.8, .peakScale = 1.1, .peakTime = 0.7};
constexpr double toastStillSeconds = 0.9, toastFadeSeconds = 0.2;

void JEUConfirmationToastController::startDisplayWithText(const std::string& text, const std::optional<std::string>& imageName) {
    // resetToast gives up the process's hold, which may be the last reference to this object.
    const auto alive = strong(this);
    resetToast();
    const auto picture = imageName ? make<UIImageView>(searchImage(*imageName)) : nullptr;
    toast_ = make<JEUToastView>(text, picture, DeviceIsTablet() ? 350 : 240);
    toast_->setAlpha(1);
    overlayView_ = make<UIView>();
    addConstrainedSubviews(*overlayView_, {toast_});
    // Lifts the toast a little above the exact middle, by less in landscape.
    const double adjustment = isLandscape(UIScreen::mainScreen().orientation()) ? 10 : 20;
    addEquations(*overlayView_, {"toast.center = super.center - panelAdjustmentY"}, {{"toast", toast_}},
                 {{"panelAdjustmentY", adjustment}});
    startDisplay();
}

void JEUConfirmationToastController::startDisplay() {
    Process::current().hold(strong(this));
    if (const auto window = jeu_keyWindow()) window->activateOverlay(overlayView_, UIWindowLevelStatusBar);
    // The number is captured now. If a second toast raises it from 0 to 1, the first one's
    // callback still carries 0 and does nothing.
    toastPopIn.addTo(*toast_->layer(), weakly(this, [this, resets = resets_](auto&, bool) {
        if (resets == resets_) dismissControllerAfterDelay(toastStillSeconds);
    }));
}

void JEUConfirmationToastController::dismissControllerAfterDelay(double delay) {
    if (!toast_) return;
    const auto shrink = [this] {
        toast_->setAlpha(0);
        toast_->setTransform(CGAffineTransform::scaling(0.8, 0.8));
    };
    const auto reset = weakly(this, [this, resets = resets_](bool) {
        if (resets == resets_) resetToast();
    });
    UIView::animateWithDuration(toastFadeSeconds, delay, UIViewAnimationOptionCurveEaseIn, shrink, reset);
}

void JEUConfirmationToastController::resetToast() {
    if (!toast_) return;
    const auto alive = strong(this);
    // Raised before the animations are removed, so that their callbacks already find a different
    // number.
    ++resets_;
    overlayView_->removeFromSuperview();
    toast_->layer()->removeAllAnimations();
    toast_->setAlpha(1);
    toast_->setTransform({});
    Process::current().letGo(this);
}

}  // namespace dulm

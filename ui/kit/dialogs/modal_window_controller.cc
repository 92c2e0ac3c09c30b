/*
 * Shows modal views as a stack in a window of their own, over the application's windows. The
 * window controller opens that window when the first view comes and remembers the key window it
 * displaces; the root view controller keeps the stack, moves the dimming and posts the
 * notifications. When the last view goes, the key window is handed back before the fade starts,
 * and the window closes from the completion once no view is stacked or still leaving. Questions
 * about turning and the status bar go down to the controllers of the displaced window.
 */
#include "ui/kit/dialogs/modal_window_controller.h"

#include "platform/system/notification_center.h"
#include "platform/ui/presentation/alert_controller.h"
#include "platform/ui/second_tap.h"
#include "ui/kit/dialogs/windows.h"

namespace dulm {

constexpr double modalWindowLevel = UIWindowLevelAlert - 10, modalDimmingAlpha = 0.5;
constexpr double dimmingOverhang = 40;  // so that no corner shows while the screen turns

// The stack

FUEModalWindowViewController::FUEModalWindowViewController() {
    dimmingBackgroundView_->setBackgroundColor(UIColor::blackColor());
    dimmingBackgroundView_->setAlpha(0);
    dimmingBackgroundView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
}

void FUEModalWindowViewController::loadView() {
    setView(make<UIView>(FUEDialogsApplicationFrame()));
    view()->opaque = false;
    view()->addSubview(dimmingBackgroundView_);
}

// Negative insets enlarge: bounds of 320 × 480 give a frame of 400 × 560 that starts at (-40,
// -40).
CGRect FUEModalWindowViewController::dimmingBackgroundViewFrame() {
    return view()->bounds().insetBy({-dimmingOverhang, -dimmingOverhang, -dimmingOverhang, -dimmingOverhang});
}

void FUEModalWindowViewController::updateModal(FUEModalView& modal) {
    modal.setFrame(view()->bounds());
    modal.sizeToFit();
}

void FUEModalWindowViewController::presentModal(const std::shared_ptr<FUEModalView>& modal) {
    ignoreSecondTap();         // it was no answer
    view()->layoutIfNeeded();  // a first layout afterwards would put the newcomer into its place at once
    // Posted before the stack changes, so an observer still finds the covered view on top.
    NSNotificationCenter::defaultCenter().post(kFUEModalWindowControllerWillAddModalNotification, modal);
    // This has to come before the push, since topModal() would return the newcomer afterwards.
    if (const auto covered = topModal()) covered->dismissDialog(false);
    modalStack_.push_back(modal);
    view()->addSubview(modal);
    setNeedsStatusBarAppearanceUpdate();
    updateModal(*modal);

    // The modal view is held weakly here, so waiting for the dimming doesn't keep it alive.
    auto didAdd = weakly(modal.get(), [added = modal.get()](bool) {
        NSNotificationCenter::defaultCenter().post(kFUEModalWindowControllerDidAddModalNotification, strong(added));
    });
    dimmingBackgroundView_->setFrame(dimmingBackgroundViewFrame());
    if (modal->shouldDimBackground())
        return UIView::animateWithDuration(
            modal->showAnimationDuration(), [&] { dimmingBackgroundView_->setAlpha(modalDimmingAlpha); }, didAdd);
    // A view that wants no dimming clears what the covered one had; dismissModal sets it again
    // when that one comes back. With nothing to animate, "did add" follows at once.
    dimmingBackgroundView_->setAlpha(0);
    didAdd(true);
}

void FUEModalWindowViewController::dismissModal(const std::shared_ptr<FUEModalView>& modal, const UIView::Changes& animations,
                                                UIView::Completion completion) {
    // Must be read before the erase. With A below B, dismissing B reveals A and takes over A's
    // dimming, while dismissing A leaves B and the dimming as they are.
    const bool wasOnTop = modal == topModal();
    std::erase(modalStack_, modal);
    const auto next = topModal();
    const Dictionary info = next ? Dictionary{{kFUEModalWindowControllerWillRemoveNextModalKey, next}} : Dictionary();
    NSNotificationCenter::defaultCenter().post(kFUEModalWindowControllerWillRemoveModalNotification, modal, info);
    if (next) {
        modal->removeFromSuperview();
        if (wasOnTop) {
            dimmingBackgroundView_->setAlpha(next->shouldDimBackground() ? modalDimmingAlpha : 0);
            next->revealDialog();
        }
        return completion(true);
    }

    // Keeps the view alive while it fades, and keeps isEmpty() false, so the window can't close
    // under it.
    leaving_.push_back(modal);
    auto finish = weakly(this, [this, leaving = weak(modal.get()), completion = std::move(completion)](bool finished) {
        const auto gone = leaving.lock();
        // Erased before the completion, because the window controller asks isEmpty() there; a view
        // still listed would keep the window open. The lines after the completion use only the
        // local pointer, as the completion may have closed the window and let go of this
        // controller.
        std::erase(leaving_, gone);
        completion(finished);
        gone->removeFromSuperview();
        NSNotificationCenter::defaultCenter().post(kFUEModalWindowControllerDidRemoveModalNotification, gone);
    });
    if (!animations) return finish(true);
    // The dimming fades inside the view's own keyframe animation, so one completion ends both.
    const auto fade = [&] {
        animations();
        dimmingBackgroundView_->setAlpha(0);
    };
    UIView::animateKeyframesWithDuration(modal->hideAnimationDuration(), 0, 0, fade, finish);
}

// Turning. A modal view may close itself when it is told, so these go through a copy of the stack.

void FUEModalWindowViewController::viewWillLayoutSubviews() {
    // The exchange returns the old bounds and stores the new ones, so a layout pass that leaves
    // the bounds unchanged stops here.
    if (std::exchange(previousBounds_, view()->bounds()) == view()->bounds()) return;
    for (auto& modal : FUEModalViews(modalStack_)) {
        updateModal(*modal);
        modal->reposition();
    }
}

void FUEModalWindowViewController::willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) {
    for (auto& modal : FUEModalViews(modalStack_)) modal->willRotateToInterfaceOrientation(to, duration);
}

void FUEModalWindowViewController::didRotateFromInterfaceOrientation(UIInterfaceOrientation from) {
    dimmingBackgroundView_->setFrame(dimmingBackgroundViewFrame());
    for (auto& modal : FUEModalViews(modalStack_)) modal->didRotateFromInterfaceOrientation(from);
}

// Answers for the covered window

std::shared_ptr<UIViewController> FUEModalWindowViewController::displacedRootViewController() const {
    const auto window = displacedWindow.lock();
    return window && window->rootViewController().get() != this ? window->rootViewController() : nullptr;
}

// Follows the chain of presented controllers and keeps the last full-screen one: a root that
// presents full-screen A, which presents sheet B, gives A. With only a sheet over the root, the
// root answers.
std::shared_ptr<UIViewController> FUEModalWindowViewController::displacedFullscreenViewController() const {
    auto found = displacedRootViewController();
    for (auto controller = found; controller; controller = controller->presentedViewController())
        if (controller->modalPresentationStyle() == UIModalPresentationFullScreen) found = controller;
    return found;
}

// Puts the question to the topmost controller of the displaced window. The standard answer is used
// when there is none, when it is an alert, or when the question comes back while the first is
// still open; without isAsking_ that would recurse without end.
template <class T>
T FUEModalWindowViewController::askDisplacedTopViewController(T (UIViewController::*question)() const, T standardAnswer) const {
    const auto top = displacedRootViewController() ? fue_topPresentedViewController(*displacedWindow.lock()) : nullptr;
    if (isAsking_ || !top || dynamic_cast<UIAlertController*>(top.get())) return standardAnswer;
    isAsking_ = true;
    const T answer = (top.get()->*question)();
    isAsking_ = false;
    return answer;
}

bool FUEModalWindowViewController::shouldAutorotate() const {
    // The qualified call skips this override, so working out the standard answer doesn't ask the
    // displaced window again.
    return askDisplacedTopViewController(&UIViewController::shouldAutorotate, UIViewController::shouldAutorotate());
}

unsigned FUEModalWindowViewController::supportedInterfaceOrientations() const {
    return askDisplacedTopViewController(&UIViewController::supportedInterfaceOrientations,
                                         UIViewController::supportedInterfaceOrientations());
}

UIInterfaceOrientation FUEModalWindowViewController::preferredInterfaceOrientationForPresentation() const {
    return askDisplacedTopViewController(&UIViewController::preferredInterfaceOrientationForPresentation,
                                         UIViewController::preferredInterfaceOrientationForPresentation());
}

// The window

void FUEModalWindowController::didMake() {
    // Observes any sender and compares in the callback, since each opening makes another window.
    // While the modal window is key, a screen reader can't reach the displaced one.
    for (const char* name : {UIWindowDidBecomeKeyNotification, UIWindowDidResignKeyNotification})
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr, [this](const NSNotification& notification) {
            if (notification.object == window_ && displacedKeyWindow_)
                displacedKeyWindow_->accessibilityElementsHidden = window_->isKeyWindow();
        });
}

void FUEModalWindowController::openWindow() {
    window_ = make<UIWindow>(FUEDialogsApplicationFrame());
    window_->setWindowLevel(modalWindowLevel);
    modalViewController_ = make<FUEModalWindowViewController>();
    window_->setRootViewController(modalViewController_);
}

void FUEModalWindowController::presentModal(const std::shared_ptr<FUEModalView>& modal) {
    if (!window_) openWindow();
    // A second modal view finds the displaced window already noted and keeps it. During closing
    // the note is empty and another window is key, so that one is noted afresh; the modal window
    // never notes itself.
    if (!displacedKeyWindow_ && !window_->isKeyWindow()) displacedKeyWindow_ = UIScreen::mainScreen().keyWindow();
    modalViewController_->displacedWindow = displacedKeyWindow_;  // first: the key window is asked at once which way up it may be
    window_->makeKeyAndVisible();
    // Brings back views hidden by an earlier setModalViewStackHidden(true), along with the
    // dimming.
    setModalViewStackHidden(false);
    modalViewController_->presentModal(modal);
}

void FUEModalWindowController::dismissModal(const std::shared_ptr<FUEModalView>& modal, const UIView::Changes& animations,
                                            UIView::Completion completion) {
    const FUEModalViews stack = modalViewStack();
    if (std::find(stack.begin(), stack.end(), modal) == stack.end()) return;
    // Holds the controller through the call: without animations the completion runs at once, and
    // closeWindow drops the member.
    const auto controller = modalViewController_;
    if (stack.size() == 1) {
        // The displaced window gets the keys back unless it was hidden meanwhile; then the
        // application's window does. If some other window has already become key, it stays so.
        const auto heir = displacedKeyWindow_ && !displacedKeyWindow_->isHidden() ? displacedKeyWindow_ : fue_applicationWindow();
        if (window_->isKeyWindow() && heir) heir->makeKeyWindow();
        // Cleared only after the handover, because the resign notification needs it to make that
        // window's elements accessible again.
        displacedKeyWindow_ = nullptr;
        controller->displacedWindow.reset();
    }
    controller->dismissModal(modal, animations, weakly(this, [this, last = modal.get(), completion = std::move(completion)](bool finished) {
                                 // Runs before the check, so a completion that presents another
                                 // modal view keeps the window open. The raw pointer to the last
                                 // view holds, as the root controller keeps that view until this
                                 // returns.
                                 if (completion) completion(finished);
                                 if (modalViewController_ && modalViewController_->isEmpty()) closeWindow(*last);
                             }));
}

void FUEModalWindowController::closeWindow(const FUEModalView& last) {
    // The member is emptied first: whatever hiding the window sets off finds none open, and a
    // modal view presented then gets a new one. The local pointer keeps the old window until the
    // end.
    const auto window = std::exchange(window_, nullptr);
    modalViewController_ = nullptr;
    window->setUserInteractionEnabled(false);
    window->setHidden(true);
    window->setRootViewController(nullptr);
    if (last.shouldPostScreenChangeNotificationOnDismiss)
        UIAccessibilityPostNotification(UIAccessibilityScreenChangedNotification, last.viewToReceiveVoiceOverFocusAfterDismissal.lock());
}

// Hides the views and the dimming but not the window, which stays key if it was.
void FUEModalWindowController::setModalViewStackHidden(bool hidden) {
    if (!modalViewController_) return;
    for (auto& modal : modalViewStack()) modal->setHidden(hidden);
    modalViewController_->dimmingBackgroundView()->setHidden(hidden);
}

}  // namespace dulm

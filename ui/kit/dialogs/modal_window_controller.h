#pragma once
#include "platform/ui/view_controller.h"
#include "ui/kit/dialogs/modal_view.h"

namespace dulm {

// Their sender is the modal view. "Did add" comes when the screen has been dimmed, "did remove" only for the last one.
inline constexpr const char* kFUEModalWindowControllerWillAddModalNotification = "kFUEModalWindowControllerWillAddModalNotification";
inline constexpr const char* kFUEModalWindowControllerDidAddModalNotification = "kFUEModalWindowControllerDidAddModalNotification";
inline constexpr const char* kFUEModalWindowControllerWillRemoveModalNotification = "kFUEModalWindowControllerWillRemoveModalNotification";
inline constexpr const char* kFUEModalWindowControllerDidRemoveModalNotification = "kFUEModalWindowControllerDidRemoveModalNotification";
/// In "will remove": the modal view that comes to the top, if there is one.
inline constexpr const char* kFUEModalWindowControllerWillRemoveNextModalKey = "kFUEModalWindowControllerWillRemoveNextModalKey";

using FUEModalViews = std::vector<std::shared_ptr<FUEModalView>>;

/// The root of the modal window: stacks the modal views over one dimming view, and leaves the questions about turning and the status
/// bar to the window that it covers. Main thread.
class FUEModalWindowViewController : public UIViewController {
public:
    FUEModalWindowViewController();
    std::weak_ptr<UIWindow> displacedWindow;

    const FUEModalViews& modalStack() const { return modalStack_; }  // from the bottom up
    std::shared_ptr<FUEModalView> topModal() const { return modalStack_.empty() ? nullptr : modalStack_.back(); }
    bool isEmpty() const { return modalStack_.empty() && leaving_.empty(); }
    const std::shared_ptr<UIView>& dimmingBackgroundView() const { return dimmingBackgroundView_; }
    void presentModal(const std::shared_ptr<FUEModalView>& modal);
    void dismissModal(const std::shared_ptr<FUEModalView>& modal, const UIView::Changes& animations, UIView::Completion completion);

    void loadView() override;
    void viewWillLayoutSubviews() override;
    void willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) override;
    void didRotateFromInterfaceOrientation(UIInterfaceOrientation from) override;
    bool shouldAutorotate() const override;
    unsigned supportedInterfaceOrientations() const override;
    UIInterfaceOrientation preferredInterfaceOrientationForPresentation() const override;
    std::shared_ptr<UIViewController> childViewControllerForStatusBarStyle() const override { return displacedFullscreenViewController(); }
    std::shared_ptr<UIViewController> childViewControllerForStatusBarHidden() const override { return displacedFullscreenViewController(); }

private:
    CGRect dimmingBackgroundViewFrame();
    void updateModal(FUEModalView& modal);
    std::shared_ptr<UIViewController> displacedRootViewController() const;
    std::shared_ptr<UIViewController> displacedFullscreenViewController() const;
    template <class T>
    T askDisplacedTopViewController(T (UIViewController::*question)() const, T standardAnswer) const;

    FUEModalViews modalStack_, leaving_;
    const std::shared_ptr<UIView> dimmingBackgroundView_ = make<UIView>();
    CGRect previousBounds_;
    mutable bool isAsking_ = false;  // the covered controller's answer may lead back here
};

/// Owns the window in which modal views show, just below the system's alerts. Main thread.
///
///     idle       no window
///     showing    it is the key window; from the first modal view on
///     closing    the application's window is key again, and the last modal view fades. A new one takes the window over.
class FUEModalWindowController : public NSObject {
public:
    static FUEModalWindowController& sharedController() { return shared<FUEModalWindowController>(); }

    FUEModalViews modalViewStack() const { return modalViewController_ ? modalViewController_->modalStack() : FUEModalViews(); }
    void setModalViewStackHidden(bool hidden);  // until the next one comes
    const std::shared_ptr<UIWindow>& window() const { return window_; }
    const std::shared_ptr<FUEModalWindowViewController>& modalViewController() const { return modalViewController_; }

    // For modal views. One that isn't in the stack is ignored; for any other the completion runs.
    void presentModal(const std::shared_ptr<FUEModalView>& modal);
    void dismissModal(const std::shared_ptr<FUEModalView>& modal, const UIView::Changes& withAnimations,
                      UIView::Completion completion = {});

protected:
    void didMake() override;

private:
    void openWindow();
    void closeWindow(const FUEModalView& last);

    std::shared_ptr<UIWindow> window_, displacedKeyWindow_;
    std::shared_ptr<FUEModalWindowViewController> modalViewController_;
};

}  // namespace dulm

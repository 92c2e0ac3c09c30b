#pragma once
#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/view_controller.h"

namespace dulm {

class FUEPanelViewController;

/// A finger that moves the panel.
class FUEPanelPanGestureRecognizer : public UIPanGestureRecognizer {
public:
    explicit FUEPanelPanGestureRecognizer(bool edgeOnly) : edgeOnly(edgeOnly) {}
    const bool edgeOnly;  // it comes in from the edge behind which the panel lies

private:
    friend class FUEPanelViewController;
    double opennessAtStart_ = 0;
};

class FUEPanelViewControllerDelegate {
public:
    using Screen = std::shared_ptr<UIViewController>;
    virtual ~FUEPanelViewControllerDelegate() = default;
    virtual void panelViewControllerWillOpenChildViewController(FUEPanelViewController&, const Screen& /*panel*/, bool /*animated*/,
                                                                double /*duration*/) {}
    virtual void panelViewControllerWillCloseChildViewController(FUEPanelViewController&, const Screen& /*panel*/, bool /*animated*/,
                                                                 double /*duration*/) {}
    /// How far the finger has gone across, also beyond where the panel stops.
    virtual void panelViewControllerDidTrackPanGesture(FUEPanelViewController&, FUEPanelPanGestureRecognizer&, double /*deltaX*/) {}
};

/// The main screen, the panel and the children of the main screen are told when they are one.
class FUEPanelViewControllerChild {
public:
    using Screen = std::shared_ptr<UIViewController>;
    virtual ~FUEPanelViewControllerChild() = default;
    virtual void panelViewControllerWillShowPanelViewController(FUEPanelViewController&, const Screen& /*panel*/) {}
    virtual void panelViewControllerDidHidePanelViewController(FUEPanelViewController&, const Screen& /*panel*/) {}
};

/// Shows a screen, and slides a panel in over it from the side where lines begin, while the screen grows dark. The panel comes and goes
/// from code and under a finger; it goes with a tap beside it, by a screen reader's way out, and at once when the phone is turned. While
/// it is open, a picture takes the place of the status bar, and grows dark, too. Main thread.
class FUEPanelViewController : public UIViewController, public UIGestureRecognizerDelegate {
public:
    using Screen = std::shared_ptr<UIViewController>;
    FUEPanelViewController();
    ~FUEPanelViewController() override;

    std::weak_ptr<FUEPanelViewControllerDelegate> delegate;
    const Screen& mainViewController() const { return mainViewController_; }
    void setMainViewController(Screen screen);
    const Screen& panelViewController() const { return panelViewController_; }
    void setPanelViewController(Screen panel);  // the old one closes at once; the new one waits to be opened

    bool isPanelHidden() const;
    void setPanelHidden(bool hidden, bool animated);

    /// Lets the user drag the panel by a view. All views are let go of with the controller.
    void attachPanelSlideGestureRecognizerToView(UIView& view, bool edgeOnly = false);
    static void detachPanelSlideGestureRecognizerFromView(UIView& view);

    void viewDidLoad() override;
    void viewWillLayoutSubviews() override;
    bool accessibilityPerformEscape() override;

    bool shouldAutorotate() const override;
    unsigned supportedInterfaceOrientations() const override;
    void willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) override;
    bool prefersStatusBarHidden() const override { return isStatusBarReplaced_; }
    Screen childViewControllerForStatusBarStyle() const override { return mainViewController_; }
    Screen childViewControllerForStatusBarHidden() const override { return isStatusBarReplaced_ ? nullptr : mainViewController_; }

    bool gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) override;
    bool gestureRecognizerShouldBeRequiredToFailBy(UIGestureRecognizer& recognizer, UIGestureRecognizer& other) override;

protected:
    void didMake() override;

private:
    bool isPanelInPlace() const;  // open, closed or between
    double openness() const;
    void setOpenness(double openness);
    CGRect closedPanelFrame() const;
    void loadMainView();
    void addPanelSubviewsIfNeeded();
    void removePanelSubviews();
    void movePanel(bool opens, bool animated);
    void panelDidMove(bool opened);
    void tellChildren(void (FUEPanelViewControllerChild::*what)(FUEPanelViewController&, const Screen&));
    void replaceStatusBar();
    void restoreStatusBar();
    void handleOverlayPan(UIGestureRecognizer& recognizer);
    void letGo(const FUEPanelPanGestureRecognizer& pan);

    const bool comesFromRight_;
    Screen mainViewController_, panelViewController_;
    // The container holds the wrapper and, before it, the panel; the wrapper the main view, the picture of the status bar and the overlay.
    const std::shared_ptr<UIView> containerView_ = make<UIView>(), mainWrapperView_ = make<UIView>();
    const std::shared_ptr<UIView> mainOverlayView_ = make<UIView>(), dismissTargetView_ = make<UIView>();
    std::shared_ptr<UIView> statusBarSnapshot_;
    bool isStatusBarReplaced_ = false;
    bool isWantedOpen_ = false;
    uint64_t moves_ = 0;               // only the latest has an end
    std::optional<bool> tellsOfMove_;  // while the delegate hears that it opens, or closes; he may change the panel then
    bool tellsOfEnd_ = false;
    std::vector<std::weak_ptr<UIGestureRecognizer>> pans_;
};

/// The nearest around the screen, or null.
std::shared_ptr<FUEPanelViewController> fue_panelViewController(const UIViewController& screen);

}  // namespace dulm

#pragma once
#include "platform/system/application.h"
#include "platform/system/device.h"
#include "platform/ui/view.h"

namespace dulm {

inline constexpr const char* UIWindowDidBecomeVisibleNotification = "UIWindowDidBecomeVisibleNotification";
inline constexpr const char* UIWindowDidBecomeHiddenNotification = "UIWindowDidBecomeHiddenNotification";
inline constexpr const char* UIWindowDidBecomeKeyNotification = "UIWindowDidBecomeKeyNotification";
inline constexpr const char* UIWindowDidResignKeyNotification = "UIWindowDidResignKeyNotification";

constexpr double UIWindowLevelNormal = 0, UIWindowLevelStatusBar = 1000, UIWindowLevelAlert = 2000;

enum UIInterfaceOrientation {  // where the home button is, seen from the user: below, above, right, left
    UIInterfaceOrientationPortrait = 1,
    UIInterfaceOrientationPortraitUpsideDown = 2,
    UIInterfaceOrientationLandscapeRight = 3,
    UIInterfaceOrientationLandscapeLeft = 4
};
constexpr bool isLandscape(UIInterfaceOrientation orientation) { return orientation >= UIInterfaceOrientationLandscapeRight; }
enum UIInterfaceOrientationMask : unsigned {
    UIInterfaceOrientationMaskPortrait = 1 << 1,
    UIInterfaceOrientationMaskLandscape = 1 << 3 | 1 << 4,
    UIInterfaceOrientationMaskAllButUpsideDown = 1 << 1 | 1 << 3 | 1 << 4,
    UIInterfaceOrientationMaskAll = 1 << 1 | 1 << 2 | 1 << 3 | 1 << 4
};

enum UIStatusBarStyle { UIStatusBarStyleDefault = 0, UIStatusBarStyleLightContent = 1 };

/// The outermost view. The screen holds the windows that are visible; one of them is the key window.
class UIWindow : public UIView {
public:
    explicit UIWindow(const CGRect& frame = {});  // an empty frame: the whole screen, also when the phone is turned

    const std::shared_ptr<UIViewController>& rootViewController() const { return rootViewController_; }
    void setRootViewController(std::shared_ptr<UIViewController> controller);
    double windowLevel() const { return layer()->zPosition(); }
    void setWindowLevel(double level);

    void setHidden(bool hidden) override;  // a window is hidden at first
    void makeKeyAndVisible();
    void makeKeyWindow();
    bool isKeyWindow() const;
    virtual void becomeKeyWindow() {}
    virtual void resignKeyWindow() {}

    /// Brings touches to gesture recognisers and views. Everything that a finger does goes through here.
    virtual void sendEvent(const UIEvent& event);
    std::shared_ptr<UIResponder> nextResponder() const override { return nullptr; }

private:
    void showRoot();
    std::shared_ptr<UIViewController> rootViewController_;
};

/// The screen: holds the visible windows, lays them out whenever the main thread has nothing else to do, and draws them. It
/// knows how the phone is held and what the status bar looks like.
class UIScreen : public NSObject {
public:
    static UIScreen& mainScreen() { return shared<UIScreen>(); }

    CGRect bounds() const;  // as the phone is held
    double scale() const { return UIDevice::current().screenScale; }
    const std::vector<std::shared_ptr<UIWindow>>& windows() const { return windows_; }  // from back to front
    std::shared_ptr<UIWindow> keyWindow() const { return keyWindow_.lock(); }
    /// Under which the windows' layers hang: its clock is theirs.
    const std::shared_ptr<CALayer>& layer() const { return layer_; }

    UIInterfaceOrientation orientation() const { return orientation_; }
    /// The user turns the phone. What shows turns along when the front-most controller allows it: false when it doesn't.
    bool rotate(UIInterfaceOrientation to);
    static constexpr double rotationDuration = 0.4;

    bool isStatusBarHidden() const { return statusBarHidden_; }
    UIStatusBarStyle statusBarStyle() const { return statusBarStyle_; }
    CGRect statusBarFrame() const { return isStatusBarHidden() ? CGRect() : CGRect(0, 0, bounds().width, 20); }
    void updateStatusBar();  // asks the front-most controller

    void layoutIfNeeded();
    /// What is on the screen.
    std::shared_ptr<UIImage> picture();
    /// Draws what has changed since the last time, and says where.
    std::vector<CGRect> draw();

protected:
    void didMake() override;

private:
    friend class UIWindow;
    std::shared_ptr<UIViewController> frontController() const;
    std::vector<std::shared_ptr<UIWindow>> windows_;
    std::weak_ptr<UIWindow> keyWindow_;
    const std::shared_ptr<CALayer> layer_ = make<CALayer>();
    UIInterfaceOrientation orientation_ = UIInterfaceOrientationPortrait;
    bool statusBarHidden_ = false;
    UIStatusBarStyle statusBarStyle_ = UIStatusBarStyleDefault;
    std::unique_ptr<CGContext> sheet_;
    CGSize sheetSize_;
};

}  // namespace dulm

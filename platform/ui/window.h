#pragma once
#include "platform/base/property.h"
#include "platform/system/application.h"
#include "platform/system/device.h"
#include "platform/ui/view.h"

namespace dulm {

class KeyboardLayer;
class StatusBarLayer;

inline constexpr const char* UIWindowDidBecomeVisibleNotification = "UIWindowDidBecomeVisibleNotification";
inline constexpr const char* UIWindowDidBecomeHiddenNotification = "UIWindowDidBecomeHiddenNotification";
inline constexpr const char* UIWindowDidBecomeKeyNotification = "UIWindowDidBecomeKeyNotification";
inline constexpr const char* UIWindowDidResignKeyNotification = "UIWindowDidResignKeyNotification";
inline constexpr const char* UIApplicationWillChangeStatusBarOrientationNotification =
    "UIApplicationWillChangeStatusBarOrientationNotification";
inline constexpr const char* UIApplicationWillChangeStatusBarFrameNotification = "UIApplicationWillChangeStatusBarFrameNotification";
inline constexpr const char* UIApplicationDidChangeStatusBarFrameNotification = "UIApplicationDidChangeStatusBarFrameNotification";
// Before a change they hold what will be, after it what was.
inline constexpr const char* UIApplicationStatusBarOrientationUserInfoKey = "UIApplicationStatusBarOrientationUserInfoKey";
inline constexpr const char* UIApplicationStatusBarFrameUserInfoKey = "UIApplicationStatusBarFrameUserInfoKey";  // a CGRect

constexpr double UIWindowLevelNormal = 0, UIWindowLevelStatusBar = 1000, UIWindowLevelAlert = 2000;

constexpr bool isLandscape(UIInterfaceOrientation orientation) { return orientation >= UIInterfaceOrientationLandscapeRight; }

/// How much room there is, roughly.
struct UITraitCollection {
    UIUserInterfaceSizeClass horizontalSizeClass = UIUserInterfaceSizeClassUnspecified,
                             verticalSizeClass = UIUserInterfaceSizeClassUnspecified;
    static UITraitCollection forSize(CGSize size);
};

/// The outermost view. The screen holds the windows that are visible; one of them is the key window.
class UIWindow : public UIView {
public:
    explicit UIWindow(const CGRect& frame = {});  // an empty frame: the whole screen, also when the phone is turned

    const std::shared_ptr<UIViewController>& rootViewController() const { return rootViewController_; }
    void setRootViewController(std::shared_ptr<UIViewController> controller);  // what the old one presents goes with it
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

    UITraitCollection traitCollection() const { return UITraitCollection::forSize(bounds().size()); }

    UIInterfaceOrientation orientation() const { return orientation_; }
    /// The user turns the phone. What shows turns along when the front-most controller allows it: false when it doesn't.
    bool rotate(UIInterfaceOrientation to);
    void updateOrientation();  // another controller is in front, which may allow other ones
    static constexpr double rotationDuration = 0.4;

    bool isStatusBarHidden() const { return statusBarHidden_; }
    void setStatusBarHidden(bool hidden);  // holds until a controller is asked again, like the style
    void watchStatusBarHidden(NSObject* owner, Property<bool>::Watcher watcher) { statusBarHidden_.watch(owner, std::move(watcher)); }
    UIStatusBarStyle statusBarStyle() const { return statusBarStyle_; }
    void setStatusBarStyle(UIStatusBarStyle style) { statusBarStyle_ = style; }
    CGRect statusBarFrame() const { return statusBarFrameFor(orientation_, isStatusBarHidden()); }
    void updateStatusBar();  // asks the front-most controller that fills the screen, or wants to be asked
    KeyboardLayer& keyboardLayer() const { return *keyboard_; }

    void layoutIfNeeded();
    /// What is on the screen.
    std::shared_ptr<UIImage> picture();
    std::shared_ptr<UIView> snapshotView();  // the same, as a view

    // For whoever shows the screen to a person
    /// Calls whenever the main thread has nothing else to do and there is something to draw, until the owner is gone.
    void whenChanged(NSObject* owner, Job job);
    bool needsDrawing() const { return layer_->needsDrawing(); }
    /// Draws what has changed since the last time, and says where.
    std::vector<CGRect> draw();
    CGContext::Pixels pixels() const { return sheet_ ? sheet_->pixels() : CGContext::Pixels{}; }  // until the next `draw`

protected:
    void didMake() override;

private:
    friend class UIWindow;
    CGRect boundsFor(UIInterfaceOrientation orientation) const;
    CGRect statusBarFrameFor(UIInterfaceOrientation orientation, bool hidden) const;
    std::shared_ptr<UIViewController> frontController(bool forStatusBar) const;
    void frontDidChange();
    void turn(UIInterfaceOrientation to);
    std::vector<std::shared_ptr<UIWindow>> windows_;
    std::weak_ptr<UIWindow> keyWindow_;
    const std::shared_ptr<CALayer> layer_ = make<CALayer>();
    std::shared_ptr<StatusBarLayer> statusBar_;
    std::shared_ptr<KeyboardLayer> keyboard_;
    UIInterfaceOrientation orientation_ = UIInterfaceOrientationPortrait, heldIn_ = orientation_;
    Property<bool> statusBarHidden_ = false;
    UIStatusBarStyle statusBarStyle_ = UIStatusBarStyleDefault;
    std::unique_ptr<CGContext> sheet_;
    CGSize sheetSize_;
    bool isWatched_ = false;
};

/// How much of a view lies under the status bar. One that is in no window yet is taken to fill the screen.
double heightUnderStatusBar(const UIView& view);

}  // namespace dulm

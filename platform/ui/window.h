#pragma once
#include "platform/system/device.h"
#include "platform/ui/view.h"

namespace dulm {

inline constexpr const char* UIWindowDidBecomeVisibleNotification = "UIWindowDidBecomeVisibleNotification";
inline constexpr const char* UIWindowDidBecomeHiddenNotification = "UIWindowDidBecomeHiddenNotification";
inline constexpr const char* UIWindowDidBecomeKeyNotification = "UIWindowDidBecomeKeyNotification";
inline constexpr const char* UIWindowDidResignKeyNotification = "UIWindowDidResignKeyNotification";

constexpr double UIWindowLevelNormal = 0, UIWindowLevelStatusBar = 1000, UIWindowLevelAlert = 2000;

/// The outermost view. The screen holds the windows that are visible; one of them is the key window, which gets what is
/// typed.
class UIWindow : public UIView {
public:
    explicit UIWindow(const CGRect& frame = {});  // an empty frame: the whole screen

    const std::shared_ptr<UIViewController>& rootViewController() const { return rootViewController_; }
    void setRootViewController(std::shared_ptr<UIViewController> controller);
    double windowLevel() const { return layer()->zPosition(); }
    void setWindowLevel(double level) { layer()->setZPosition(level); }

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

/// The screen: holds the visible windows, lays them out whenever the main thread has nothing else to do, and draws them.
class UIScreen : public NSObject {
public:
    static UIScreen& mainScreen() { return shared<UIScreen>(); }

    CGRect bounds() const;  // as the phone is held
    double scale() const { return UIDevice::current().screenScale; }
    const std::vector<std::shared_ptr<UIWindow>>& windows() const { return windows_; }  // from back to front
    std::shared_ptr<UIWindow> keyWindow() const { return keyWindow_.lock(); }
    /// Under which the windows' layers hang: its clock is theirs.
    const std::shared_ptr<CALayer>& layer() const { return layer_; }

    void layoutIfNeeded();
    /// What is on the screen. Draws only what has changed since it was asked last.
    std::shared_ptr<UIImage> picture();
    void draw();

protected:
    void didMake() override;

private:
    friend class UIWindow;
    std::vector<std::shared_ptr<UIWindow>> windows_;
    std::weak_ptr<UIWindow> keyWindow_;
    const std::shared_ptr<CALayer> layer_ = make<CALayer>();
    std::unique_ptr<CGContext> sheet_;
    CGSize sheetSize_;
};

}  // namespace dulm

#pragma once
#include "platform/ui/view_controller.h"
#include "ui/framework/base/pictures.h"

namespace dulm {

/// The base of the application's screens: which ways they turn, what they want of the status bar, where their pictures come from.
/// Main thread.
class JEUViewController : public UIViewController {
public:
    std::shared_ptr<VRNResourceLoader> loader = searchPictures();

    void viewDidLoad() override { updateExposedToAccessibilityIfNecessary(); }

    unsigned supportedInterfaceOrientations() const override;  // only a tablet turns upside down
    bool shouldAutorotateToInterfaceOrientation(unsigned orientation) const {
        return supportedInterfaceOrientations() >> orientation % 32 & 1;
    }

    bool prefersStatusBarHidden() const override { return prefersStatusBarHidden_; }
    void setPrefersStatusBarHidden(bool hidden) { prefersStatusBarHidden_ = hidden; }
    UIStatusBarStyle preferredStatusBarStyle() const override { return statusBarStyle_; }
    void setPreferredStatusBarStyle(UIStatusBarStyle style) { statusBarStyle_ = style; }
    UIStatusBarAnimation preferredStatusBarUpdateAnimation() const override { return statusBarAnimation_; }
    void setPreferredStatusBarUpdateAnimation(UIStatusBarAnimation animation) { statusBarAnimation_ = animation; }
    void animateStatusBarAppearanceUpdateWithDuration(double duration, UIView::Completion completion = {});

    /// Whether a screen reader sees what is on it. May be set before there is a view.
    bool exposedToAccessibility() const { return exposedToAccessibility_; }
    void setExposedToAccessibility(bool exposed);

    std::string debugDescription();  // with its view and its children

private:
    void updateExposedToAccessibilityIfNecessary();

    bool prefersStatusBarHidden_ = false, exposedToAccessibility_ = true;
    UIStatusBarStyle statusBarStyle_ = UIStatusBarStyleDefault;
    UIStatusBarAnimation statusBarAnimation_ = UIStatusBarAnimationFade;
};

}  // namespace dulm

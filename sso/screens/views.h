#pragma once
#include "sso/resources.h"
#include "ui/kit/core/activity_indicator.h"
#include "ui/kit/dialogs/messages/slow_server_notice.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {

/// Lies over a screen while it has to wait, with a spinner and a line of text. Main thread.
class SSOActivityShieldView : public UIView {
public:
    SSOActivityShieldView();
    static std::shared_ptr<SSOActivityShieldView> shieldWithCaption(SSOStringID caption);

    const std::shared_ptr<UIView>& backgroundView() const { return backgroundView_; }
    const std::shared_ptr<BWLActivityIndicator>& activityIndicator() const { return activityIndicator_; }
    const std::shared_ptr<UILabel>& captionLabel() const { return captionLabel_; }

    /// Null: over the screen that the user sees.
    void displayAndAnimateInView(std::shared_ptr<UIView> view = nullptr);
    void stopAndRemove();
    static std::shared_ptr<UIView> bestGuessView();  // null while no screen shows
    static std::shared_ptr<UIView> bestGuessViewWithTopViewController(std::shared_ptr<UIViewController> controller);

    Job whenTakenAway;  // with the screen under it, before `stopAndRemove`

    void layoutSubviews() override;
    void didMoveToWindow() override;

private:
    const std::shared_ptr<UIView> backgroundView_ = make<UIView>();
    const std::shared_ptr<BWLActivityIndicator> activityIndicator_;
    const std::shared_ptr<UILabel> captionLabel_ = make<UILabel>();
    FUESlowServerNotice slowServer_;
};

/// What lies under it fades into white towards the bottom; touches go through.
class SSOGradientView : public UIView {
public:
    explicit SSOGradientView(const CGRect& frame = {});
};

/// Holds the screens of a sign-in, which say themselves whether and how they turn.
class SSONavigationController : public FUENavigationController {
public:
    using FUENavigationController::FUENavigationController;
    bool shouldAutorotate() const override;
    unsigned supportedInterfaceOrientations() const override;
};

}  // namespace dulm

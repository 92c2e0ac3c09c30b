#pragma once
#include "platform/ui/label.h"
#include "ui/kit/core/activity_indicator.h"

namespace dulm {

/// Darkens what lies under it, swallows touches, and shows a spinner with a line of text. Main thread.
class JEUActivityOverlayView : public UIView, public BWLActivityIndicatorDelegate {
public:
    explicit JEUActivityOverlayView(const CGRect& frame = {});
    const std::shared_ptr<BWLActivityIndicator> activityIndicator = make<BWLActivityIndicator>();
    const std::shared_ptr<UILabel> label = make<UILabel>();

    std::string text() const { return label->text(); }
    void setText(const std::string& text);

    bool isAnimating() const { return animating_; }
    void startAnimating();
    void startAnimatingAfterDelay();  // so that what is quickly done shows no spinner
    /// The completion runs when the spinner has gone; inside the call, if there is none or it is to go immediately.
    void stopAnimatingImmediately(bool immediately, Job completion = {});

    Job whenTakenAway;  // with the screen under it, while it is animating

    bool requiresConstraintBasedLayout() const override { return true; }
    void updateConstraints() override;
    void didMoveToWindow() override;
    void touchesBegan(const UITouches&, const UIEvent&) override {}
    void touchesEnded(const UITouches&, const UIEvent&) override {}
    void loadingAnimationFinished(BWLActivityIndicator&) override;

protected:
    void didMake() override;

private:
    const std::shared_ptr<UIView> container_ = make<UIView>();
    NSLayoutConstraints layout_;
    std::shared_ptr<Timer> delayedStart_;
    std::vector<Job> completions_;
    bool animating_ = false;
};

}  // namespace dulm

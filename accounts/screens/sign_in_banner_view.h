#pragma once
#include "accounts/account.h"
#include "platform/ui/image_view.h"
#include "platform/ui/label.h"

namespace dulm {

class JEUSignInBannerView;

class JEUSignInBannerViewDelegate {
public:
    virtual ~JEUSignInBannerViewDelegate() = default;
    virtual void signInBannerViewDidCompleteSignInAnimation(JEUSignInBannerView& banner) = 0;
};

/// Greets a user who has just signed in: it swipes in beside their picture, which is the caller's view, and out again after three seconds
/// or at a tap. Take it out of its superview when it says that it has gone: one that stays may say so again. Main thread.
///
///     hidden ─ animateIn → shown ─ dismiss → leaving → gone
class JEUSignInBannerView : public UIView {
public:
    JEUSignInBannerView(const CGRect& frame, std::shared_ptr<UIImageView> userIconView,
                        std::weak_ptr<JEUSignInBannerViewDelegate> delegate);
    std::weak_ptr<JEUSignInBannerViewDelegate> delegate;
    const std::shared_ptr<UILabel> mainLabel = make<UILabel>(), subLabel = make<UILabel>();

    void setAccount(const JEUAccount::Ref& account);
    void animateIn();
    void animateOut();
    void dismiss();
    void layoutSubviews() override;

protected:
    void didMake() override;

private:
    void animateWithDuration(double duration, bool entering);
    void completeSignInAnimation();
    const std::shared_ptr<UIImageView> userIconView_;
};

}  // namespace dulm

#pragma once
#include "sso/profile_source.h"
#include "ui/kit/dialogs/messages/hud_message_view.h"

namespace dulm {

/// A message that says who is signed in. It may be made on any thread.
class SSOSignInToast : public FUEHUDMessage {
public:
    SSOSignInToast(std::shared_ptr<UIImage> avatar, std::string name, std::string email);
    const std::shared_ptr<UIImage> avatar;
    const std::string name, email;

    Ref copy() const override { return withPropertiesCopiedTo(make<SSOSignInToast>(avatar, name, email)); }
    std::shared_ptr<FUEHUDMessageView> makeView(DismissHandler handler) override;
};

/// A tap sends it away.
class SSOSignInToastView : public FUEHUDMessageView {
public:
    using FUEHUDMessageView::FUEHUDMessageView;
    double maximumWidth() const override;
    bool shouldWaitForDismissalDuringVoiceover() const override { return true; }
    CGSize intrinsicContentSize() const override;
    void layoutSubviews() override;

protected:
    void didMake() override;

private:
    const std::shared_ptr<UIControl> containerView_ = make<UIControl>();
    const std::shared_ptr<UIImageView> avatarView_ = make<UIImageView>();
    const std::shared_ptr<UILabel> nameLabel_ = make<UILabel>(), emailLabel_ = make<UILabel>();
};

/// For applications that tell their user which account they have begun to use.
class SSOSignInToastController : public NSObject {
public:
    explicit SSOSignInToastController(std::shared_ptr<SSOProfileSource> profileSource) : profileSource_(std::move(profileSource)) {}
    void showToastForIdentity(const SSOIdentity& identity);
    std::shared_ptr<SSOSignInToast> toastForIdentity(const SSOIdentity& identity);

private:
    const std::shared_ptr<SSOProfileSource> profileSource_;
};

}  // namespace dulm

/*
 * Shows a short message with the picture, name and address of an account. The controller turns an
 * identity into an SSOSignInToast and gives that to the HUD manager; the message makes its own
 * view through makeView(), and the view takes texts, colour and picture from the message once, in
 * didMake(), and afterwards only lays them out.
 */
#include "sso/screens/sign_in_toast.h"

#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/dialogs/messages/hud_manager.h"

namespace dulm {

constexpr double toastHeight = 72, toastMargin = 16, toastAvatarSide = 40, toastTextX = toastMargin + toastAvatarSide + toastMargin;
// That is 16 + 40 + 16 = 72 before the text and 16 after it, 88 in all.
constexpr double toastSides = toastTextX + toastMargin;  // all but the text
constexpr double toastLeastWidth = 288, toastGreatestWidth = 568, toastCornerRadius = 2;

SSOSignInToast::SSOSignInToast(std::shared_ptr<UIImage> avatar, std::string name, std::string email)
    : avatar(std::move(avatar)), name(std::move(name)), email(std::move(email)) {
    backgroundColor = BWLColorGroup::quembaBlueColors()->regularColor();
    // From the member, as the parameter of the same name has been moved from.
    accessibilityLabel = this->email;
}

std::shared_ptr<FUEHUDMessageView> SSOSignInToast::makeView(DismissHandler handler) {
    return make<SSOSignInToastView>(strong(this), std::move(handler));
}

void SSOSignInToastView::didMake() {
    FUEHUDMessageView::didMake();
    const auto& toast = static_cast<const SSOSignInToast&>(*message());
    containerView_->setBackgroundColor(toast.backgroundColor);
    // One element with one text for VoiceOver, in place of a picture and two labels.
    containerView_->setIsAccessibilityElement(true);
    containerView_->setAccessibilityLabel(toast.voiceNotificationText());
    containerView_->addTarget({this, [this] { dismissWithAction(nullptr, true); }}, UIControlEventTouchUpInside);
    addSubview(containerView_);

    avatarView_->setImage(toast.avatar);
    avatarView_->setClipsToBounds(true);
    avatarView_->layer()->setCornerRadius(toastAvatarSide / 2);
    containerView_->addSubview(avatarView_);

    const auto addLabel = [&](UILabel& label, const std::string& text, const UIFont& font, double alpha) {
        label.setText(text);
        label.setFont(font);
        label.setTextColor(UIColor::colorWithWhite(1, alpha));
        if (FUEIsRTLLayout()) label.setTextAlignment(NSTextAlignmentRight);
        containerView_->addSubview(strong(&label));
    };
    addLabel(*nameLabel_, toast.name, FUETypography::subheadFont(), 0.87);
    addLabel(*emailLabel_, toast.email, FUETypography::body1Font(), 0.54);
}

double SSOSignInToastView::maximumWidth() const { return FUEIsPad() ? toastGreatestWidth : std::numeric_limits<float>::max(); }

CGSize SSOSignInToastView::intrinsicContentSize() const {
    if (!FUEIsPad()) return {UIViewNoIntrinsicMetric, toastHeight};  // as wide as the screen
    const double text = std::max(nameLabel_->intrinsicContentSize().width, emailLabel_->intrinsicContentSize().width);
    // A text 100 wide gives 188 and is raised to 288; one of 300 gives 388; one of 600 gives 688
    // and is cut to 568, which leaves it 480.
    return {std::clamp(text + toastSides, toastLeastWidth, toastGreatestWidth), toastHeight};
}

void SSOSignInToastView::layoutSubviews() {
    FUEHUDMessageView::layoutSubviews();
    containerView_->setFrame(bounds());
    containerView_->layer()->setCornerRadius(FUEIsPad() ? toastCornerRadius : 0);
    avatarView_->setFrame({toastMargin, toastMargin, toastAvatarSide, toastAvatarSide});
    const double width = bounds().width - toastSides;
    const double nameHeight = nameLabel_->sizeThatFits(bounds().size()).height,
                 emailHeight = emailLabel_->sizeThatFits(bounds().size()).height;
    nameLabel_->setFrame({toastTextX, toastMargin, width, nameHeight});
    // Its lower edge meets the avatar's at 16 + 40 = 56, so an address 20 high begins at 36.
    emailLabel_->setFrame({toastTextX, avatarView_->frame().maxY() - emailHeight, width, emailHeight});
    // Only for exactly this class, and after all frames are set, since mirroring works on them. A
    // subclass that calls this has to mirror its own layout itself.
    if (isa() == typeid(SSOSignInToastView)) fue_relayoutSubviewsForRTL(*containerView_);
}

std::shared_ptr<SSOSignInToast> SSOSignInToastController::toastForIdentity(const SSOIdentity& identity) {
    auto avatar = profileSource_->defaultSizeProfileImageForIdentity(identity);
    // The placeholder stands in when there is no picture for the identity.
    if (!avatar) avatar = profileSource_->defaultSizePlaceholderProfileImage();
    return make<SSOSignInToast>(avatar, identity.userFullName(), identity.userEmail());
}

void SSOSignInToastController::showToastForIdentity(const SSOIdentity& identity) { FUEHUDManager::showMessage(toastForIdentity(identity)); }

}  // namespace dulm

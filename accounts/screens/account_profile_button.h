#pragma once
#include "accounts/web/private_data_manager.h"
#include "platform_utils/images/network_image_fetcher.h"
#include "platform_utils/images/resource_loader.h"
#include "ui/kit/core/button.h"

namespace dulm {

/// Shows in a header whose account it is, with picture and name, or invites the guest to sign in. Main thread.
class JEUAccountProfileButton : public BWLButton {
public:
    using Image = std::shared_ptr<UIImage>;
    static std::shared_ptr<JEUAccountProfileButton> buttonWithInkColor(const UIColor& color);
    explicit JEUAccountProfileButton(BWLColorGroupRef colorGroup) : BWLButton({}, std::move(colorGroup)) {}

    const JEUAccount::Ref& currentAccount() const { return currentAccount_; }  // null: the guest
    void setCurrentAccount(JEUAccount::Ref account);
    Image profileImage() const { return imageForState(UIControlStateNormal); }
    void setProfileImage(Image image) { setImage(std::move(image), UIControlStateNormal); }
    void updateProfileImage() { setProfileImage(fetchProfileImage()); }
    void updateLayout();

    std::shared_ptr<VRNResourceLoader> loader;
    std::shared_ptr<VRNNetworkImageFetcher> profileImageFetcher = make<VRNNetworkImageFetcher>(JEUPrivateDataManager::cacheOfFaces);

    double buttonHeight() const;
    CGRect imageRectForContentRect(const CGRect& contentRect) const override;
    CGRect titleRectForContentRect(const CGRect& contentRect) const override;
    CGSize sizeThatFits(CGSize size) const override;
    bool pointInside(CGPoint point, const UIEvent* event) const override;
    void didMoveToWindow() override;

private:
    std::string buttonTitle() const;
    UIFont buttonFont() const;
    Image defaultProfileImage() const;
    Image fetchProfileImage();
    static Image imageWithScaleFactor(const Image& image);

    JEUAccount::Ref currentAccount_;
    NSURL fetchedProfileURL_;       // while it is on its way
    bool isPictureCutOff_ = false;  // it was on its way when the button left the window
};

}  // namespace dulm

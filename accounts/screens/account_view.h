#pragma once
#include "accounts/web/private_data_manager.h"
#include "platform/ui/image_view.h"
#include "platform/ui/label.h"
#include "platform_utils/images/network_image_fetcher.h"
#include "sso/identity.h"

namespace dulm {

/// One identity in a row: a round picture, the full name and the address. Main thread.
class JEUAccountView : public UIView {
public:
    using Image = std::shared_ptr<UIImage>;
    /// With the picture that is known; a better one comes by itself.
    static std::shared_ptr<JEUAccountView> accountViewForIdentity(const SSOIdentity::Ref& identity);
    JEUAccountView(const std::string& name, const std::string& email, const Image& profileImage);

    const std::shared_ptr<UIImageView>& profileImageView() const { return profileImageView_; }
    const std::shared_ptr<UILabel> nameLabel = make<UILabel>(), emailLabel = make<UILabel>();
    double padding() const { return padding_; }
    void setPadding(double padding) { setDistance(padding_, padding); }
    double labelPadding() const { return labelPadding_; }  // between picture and texts
    void setLabelPadding(double padding) { setDistance(labelPadding_, padding); }
    void setProfileImage(const Image& image, bool animated);

    void layoutSubviews() override;
    void didMoveToWindow() override;

private:
    void fetchProfileImageOf(const SSOIdentity::Ref& identity);
    void fetchImage(const NSURL& url);
    void setDistance(double& place, double distance);
    CGSize profileImageFetchSize() const;

    std::shared_ptr<UIImageView> profileImageView_;
    const std::shared_ptr<VRNNetworkImageFetcher> profileImageFetcher_ = make<VRNNetworkImageFetcher>(JEUPrivateDataManager::cacheOfFaces);
    NSURL fetchedImageURL_;       // while it is on its way
    bool isImageCutOff_ = false;  // it was on its way when the view left the window
    double padding_ = 8, labelPadding_ = 8;
};

}  // namespace dulm

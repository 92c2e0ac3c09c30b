#pragma once
#include "sso/screens/sign_in_view_controller.h"
#include "ui/kit/core/activity_indicator.h"
#include "ui/kit/navigation/navigation_customization.h"

namespace dulm {

/// Shows, in white, what the sign-in page says about itself: a title, or the user's picture and address. Main thread.
class SSOFastSetupHeaderView : public UIView {
public:
    explicit SSOFastSetupHeaderView(std::shared_ptr<SSOConfiguration> configuration);
    void updateWithTitle(const std::string& title);
    void updateWithPhoto(std::string url, const std::string& identifier);  // once the picture is there; none hides both
    void layoutSubviews() override;

private:
    void showPhoto(const std::shared_ptr<UIImage>& photo, const std::string& identifier);

    const std::shared_ptr<SSOConfiguration> configuration_;
    const std::shared_ptr<UIView> contentView_ = make<UIView>(), profileView_ = make<UIView>();
    const std::shared_ptr<UILabel> titleLabel_ = make<UILabel>(), identifierLabel_ = make<UILabel>();
    const std::shared_ptr<UIImageView> photoView_ = make<UIImageView>();
    std::map<std::string, std::shared_ptr<UIImage>> cachedImages_;  // by address
    std::string latestPhotoURL_;                                    // empty when the page has gone on to a title
};

/// The sign-in page under a large header that the page itself fills, by opening addresses that lead nowhere.
class SSOFastSetupSignInViewController : public SSOSignInViewController, public FUENavigationCustomization {
public:
    using SSOSignInViewController::SSOSignInViewController;
    static std::string signalHost();

    const std::shared_ptr<SSOFastSetupHeaderView>& fastSetupHeaderView() const { return headerView_; }
    FUENavigationStyleRef navigationStyle() override;
    std::shared_ptr<UIView> navigationCustomHeaderBackgroundView() override { return headerView_; }
    void loadView() override;
    void viewWillDisappear(bool animated) override;
    bool shouldAutorotate() const override { return false; }

    bool shouldStartLoadWithRequest(UIWebView& webView, const std::shared_ptr<NSURLRequest>& request,
                                    UIWebViewNavigationType type) override;
    void webViewDidFinishLoad(UIWebView& webView) override;

protected:
    void didMake() override;

private:
    void backTapped();
    void updateBackButton();
    std::shared_ptr<SSOFastSetupHeaderView> headerView_;
    const std::shared_ptr<BWLActivityIndicator> pageActivityIndicator_ =
        make<BWLActivityIndicator>(CGRect(0, 0, BWLActivityIndicator::defaultHeight, BWLActivityIndicator::defaultHeight));
};

}  // namespace dulm

#include "sso/screens/fast_setup_view_controller.h"

#include "foundation/categories/url_arguments.h"
#include "foundation/config/hosts.h"
#include "platform/dispatch/with_answer.h"
#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

constexpr double headerContentHeight = 40, headerPhotoSide = 40, headerPhotoGap = 8, tallHeader = 100;
constexpr double tabletHeaderHeight = 152, phoneHeaderPart = 0.3, backButtonFade = 0.3;

// ---- The header

static void styleHeaderLabel(UILabel& label, const UIFont& font) {
    label.setFont(font);
    label.setTextColor(UIColor::whiteColor());
    label.setAccessibilityTraits(UIAccessibilityTraitHeader);
}

SSOFastSetupHeaderView::SSOFastSetupHeaderView(std::shared_ptr<SSOConfiguration> configuration) : configuration_(std::move(configuration)) {
    styleHeaderLabel(*titleLabel_, FUETypography::titleFont());
    styleHeaderLabel(*identifierLabel_, FUETypography::subheadFont());
    photoView_->setClipsToBounds(true);
    photoView_->layer()->setCornerRadius(headerPhotoSide / 2);
    profileView_->setHidden(true);
    addSubview(contentView_);
    contentView_->addSubview(titleLabel_);
    contentView_->addSubview(profileView_);
    profileView_->addSubview(photoView_);
    profileView_->addSubview(identifierLabel_);
}

void SSOFastSetupHeaderView::layoutSubviews() {
    UIView::layoutSubviews();
    const CGRect room = bounds();
    contentView_->setFrame(room.height > tallHeader
                               ? CGRect(16, room.height - 8 - headerContentHeight, room.width - 32, headerContentHeight)
                               : CGRect(56, 28, room.width - 112, headerContentHeight));
    const CGRect content = contentView_->bounds();
    titleLabel_->setFrame(content);
    profileView_->setFrame(content);
    photoView_->setFrame({0, 0, headerPhotoSide, headerPhotoSide});
    identifierLabel_->setFrame(content.insetBy({.left = headerPhotoSide + headerPhotoGap}));
    if (isa() != typeid(SSOFastSetupHeaderView)) return;
    fue_relayoutSubviewsForRTL(*contentView_);
    fue_relayoutSubviewsForRTL(*profileView_);
}

void SSOFastSetupHeaderView::updateWithTitle(const std::string& title) {
    if (!title.empty()) profileView_->setHidden(true);
    titleLabel_->setText(title);
}

void SSOFastSetupHeaderView::updateWithPhoto(std::string url, const std::string& identifier) {
    if (url.starts_with("//")) url = "https:" + url;
    latestPhotoURL_ = url;
    if (url.empty()) return profileView_->setHidden(true);
    titleLabel_->setText("");
    if (const auto cached = cachedImages_.find(url); cached != cachedImages_.end()) return showPhoto(cached->second, identifier);

    photoView_->setImage(nullptr);
    const auto fetcher = SSOService::fetcherWithRequest(make<NSMutableURLRequest>(NSURL::fromString(url)), *configuration_);
    fetcher->setComment(format("SSO image %@", identifier));
    const auto arrived = weakly(this, [=, this](const Result<std::shared_ptr<UIImage>>& photo) {
        if (!photo) return;
        cachedImages_[url] = *photo;
        if (url == latestPhotoURL_) showPhoto(*photo, identifier);
    });
    fetcher->beginFetchWithCompletionHandler([arrived](const std::optional<Data>& data, const NSError& error) {
        if (error || !data) return;
        const auto decode = [bytes = *data] { return UIImage::imageWithData(bytes, UIDevice::current().screenScale); };
        Process::current().global->async(withAnswer(decode, arrived));
    });
}

void SSOFastSetupHeaderView::showPhoto(const std::shared_ptr<UIImage>& photo, const std::string& identifier) {
    photoView_->setImage(photo);
    identifierLabel_->setText(identifier);
    profileView_->setHidden(false);
}

// ---- The page

std::string SSOFastSetupSignInViewController::signalHost() { return std::string("signals.") + hosts::accounts; }

void SSOFastSetupSignInViewController::didMake() {
    SSOSignInViewController::didMake();
    headerView_ = make<SSOFastSetupHeaderView>(configuration_);
}

static void removeDoubleTaps(UIView& view) {
    for (const auto& recognizer : std::vector(view.gestureRecognizers())) {
        const auto tap = std::dynamic_pointer_cast<UITapGestureRecognizer>(recognizer);
        if (tap && tap->numberOfTapsRequired == 2) view.removeGestureRecognizer(recognizer);
    }
    for (const auto& subview : view.subviews()) removeDoubleTaps(*subview);
}

void SSOFastSetupSignInViewController::loadView() {
    SSOSignInViewController::loadView();
    setTitle("");
    navigationItem()->setLeftBarButtonItem(
        BWLIcon::templateBarButtonItemWithType(BWLIconArrowBack, UIAction(this, &SSOFastSetupSignInViewController::backTapped)));
    navigationItem()->setRightBarButtonItem(closeItem);
    webView()->scrollView()->bounces = false;
    webView()->setBackgroundColor(UIColor::whiteColor());
    removeDoubleTaps(*webView());

    pageActivityIndicator_->setCenter(view()->bounds().center());
    pageActivityIndicator_->autoresizingMask = UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleRightMargin |
                                               UIViewAutoresizingFlexibleTopMargin | UIViewAutoresizingFlexibleBottomMargin;
    view()->addSubview(pageActivityIndicator_);
    pageActivityIndicator_->startAnimating();
}

FUENavigationStyleRef SSOFastSetupSignInViewController::navigationStyle() {
    const auto style = std::make_shared<FUENavigationStyle>();
    if (FUEIsPad()) {
        style->headerScrollBehavior = FUENavigationStyle::ScrollFixed;
        style->headerMaximumHeight = tabletHeaderHeight;
        style->statusBarBehavior = FUENavigationStyle::StatusBarAbsent;
    } else if (!isLandscape(interfaceOrientation())) {
        style->headerScrollBehavior = FUENavigationStyle::ScrollShrink;
        style->headerMaximumHeight = phoneHeaderPart * UIScreen::mainScreen().bounds().height;
    } else {
        style->headerScrollBehavior = FUENavigationStyle::ScrollShrinkAndHide;
    }
    style->statusBarBackgroundColor = style->headerBackgroundColor = BWLColorGroup::quembaBlueColors()->regularColor();
    return style;
}

void SSOFastSetupSignInViewController::viewWillDisappear(bool animated) {
    SSOSignInViewController::viewWillDisappear(animated);
    view()->endEditing(true);
}

bool SSOFastSetupSignInViewController::shouldStartLoadWithRequest(UIWebView& webView, const std::shared_ptr<NSURLRequest>& request,
                                                                  UIWebViewNavigationType type) {
    const bool loads = SSOSignInViewController::shouldStartLoadWithRequest(webView, request, type);
    updateBackButton();
    if (!loads || request->URL.host() != signalHost()) return loads;
    const Value signal = bvk_dictionaryWithHttpArgumentsString(request->URL.query());
    headerView_->updateWithTitle(signal["title"].string());
    headerView_->updateWithPhoto(signal["picture_url"].string(), signal["display_identifier"].string());
    return false;
}

/// Alone on its stack and without a close button, it has no other way back than the page's own.
void SSOFastSetupSignInViewController::updateBackButton() {
    const auto navigation = navigationController();
    if (navigationItem()->rightBarButtonItem() || !navigation || navigation->viewControllers().size() != 1) return;
    UIView::animateWithDuration(backButtonFade, [this] { navigationItem()->leftBarButtonItem()->enabled = webView()->canGoBack(); });
}

void SSOFastSetupSignInViewController::webViewDidFinishLoad(UIWebView& webView) {
    SSOSignInViewController::webViewDidFinishLoad(webView);
    pageActivityIndicator_->stopAnimating();
}

void SSOFastSetupSignInViewController::backTapped() {
    if (webView()->canGoBack()) return webView()->goBack();
    if (const auto close = navigationItem()->rightBarButtonItem(); close && close->action) return (*close->action)(*close);
    if (const auto navigation = navigationController()) navigation->popViewControllerAnimated(true);
}

}  // namespace dulm

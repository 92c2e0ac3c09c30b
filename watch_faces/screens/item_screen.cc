/*
 * Lays out the page of one package in a scroll view: banner, title bar, installation bar and
 * details, each hung below the one before. The banner and the title bar start to load their
 * pictures in didMake. The banner sets its own height through a constraint that layoutSubviews
 * recomputes from the picture, the width and the shape of the screen, and whatever hangs below
 * moves with it.
 */
#include "watch_faces/screens/item_screen.h"

#include "foundation/drawing/web_colors.h"
#include "platform/base/text.h"
#include "platform/ui/gradient_layer.h"
#include "platform/ui/scroll_view.h"
#include "platform_utils/images/network_image_fetcher.h"
#include "ui/framework/base/geometry.h"
#include "ui/framework/layout/constraints.h"
#include "watch_faces/screens/installation_bar.h"
#include "watch_faces/screens/item_details.h"
#include "watch_faces/screens/looks.h"

namespace dulm {

constexpr double bannersShareOfTurnedScreen = 0.4;  // at most, so that name and button show below it
constexpr double usualShapeOfBanner = 352.0 / 720;  // its height by its width

// The page

BXEWatchFaceStoreItemViewController::BXEWatchFaceStoreItemViewController(BXRWatchFacePackage::Ref package) : package_(std::move(package)) {
    navigationItem()->title = package_->title();
}

void BXEWatchFaceStoreItemViewController::viewDidLoad() {
    const auto scrollView = make<UIScrollView>(view()->bounds());
    scrollView->autoresizingMask = UIViewAutoresizingFlexibleSize;
    scrollView->setBackgroundColor(watchFaceScreenBackground());
    view()->addSubview(scrollView);
    populateScrollView(*scrollView);
    setNeedsStatusBarAppearanceUpdate();
}

// The banner gets no height here, as it brings its own. The width shared with super rules out
// scrolling sideways, and the chain from pageOffsetTop to the bottom of the details gives the
// height to scroll. contentMargins is 32 in all, so the centered bars begin 16 from each side, in
// line with the details.
void BXEWatchFaceStoreItemViewController::populateScrollView(UIView& scrollView) {
    const auto banner = make<BXEWatchFacePromoBannerView>(package_->bannerURL());
    const auto titleBar = make<BXEWatchFaceTitleBarView>(package_);
    const auto installationBar = make<BXEWatchFaceInstallationBarView>(package_);
    const auto details = make<BXEWatchFaceStoreItemDetailsViewController>(package_, BXEWatchFaceStoreItemDetailsViewController::Main);
    addChildViewController(details);
    addConstrainedSubviews(scrollView, {banner, titleBar, installationBar, details->view()});
    details->didMoveToParentViewController(this);

    // clang-format off
    addEquations(scrollView, {
        "_promoBannerView.top = super.top + pageOffsetTop",
        "_promoBannerView.width = super.width",
        "_promoBannerView.left = super.left",
        "_promoBannerView.right = super.right",
        "_titleBarView.top = _promoBannerView.bottom + titleBarMarginTop",
        "_titleBarView.centerx = super.centerx",
        "_titleBarView.width = super.width - contentMargins",
        "_titleBarView.height = titleBarHeight",
        "_installationBarView.top = _titleBarView.bottom + installBarMarginTop",
        "_installationBarView.centerx = super.centerx",
        "_installationBarView.width = super.width - contentMargins",
        "_installationBarView.height = installBarHeight",
        "_detailsView.top = _installationBarView.bottom + dividerBarMarginTop",
        "_detailsView.left = super.left",
        "_detailsView.width = super.width",
        "_detailsView.bottom = super.bottom",
        "_detailsView.right = super.right"},
        {{"_promoBannerView", banner}, {"_titleBarView", titleBar}, {"_installationBarView", installationBar},
         {"_detailsView", details->view()}},
        {{"contentMargins", 32}, {"titleBarMarginTop", 24}, {"titleBarHeight", 52}, {"installBarMarginTop", 24}, {"installBarHeight", 36},
         {"dividerBarMarginTop", 20}, {"pageOffsetTop", makersNavigationStyle()->computedHeaderMaximumHeight()}});
    // clang-format on
}

// The title bar

BXEWatchFaceTitleBarView::BXEWatchFaceTitleBarView(BXRWatchFacePackage::Ref package) : package_(std::move(package)) {
    setBackgroundColor(makersColor(bxr_mainBackgroundColor));
    const auto title =
        watchFaceLabel(package_->title(), FUETypography::fenlixBoldWithSize(20), makersColorOr(bxr_mainForegroundColor, 0x000000));
    // The title is tied to the right edge, so a long one first shrinks, from 20 points down to 16
    // at the 0.8 below.
    title->setAdjustsFontSizeToFitWidth(true);
    title->setMinimumScaleFactor(0.8);
    const auto foreground = makersColor(bxr_mainForegroundColor);
    const auto developerName = watchFaceLabel(package_->developerName(), FUETypography::fenlixLightWithSize(13),
                                              foreground ? foreground->colorWithAlphaComponent(0.7) : bxr_colorFromRGB(0x8D8D8D, 1));
    addConstrainedSubviews(*this, {iconView_, title, developerName});
    addEquations(*this,
                 {"icon.left = super.left", "icon.top = super.top", "icon.height = iconHeight", "icon.width = icon.height",
                  "title.left = icon.right + iconMarginRight", "title.right = super.right", "title.top = super.top",
                  "developerName.left = icon.right + iconMarginRight", "developerName.right = super.right",
                  "developerName.top = title.bottom + titleMarginBottom"},
                 {{"icon", iconView_}, {"title", title}, {"developerName", developerName}},
                 {{"iconHeight", 52}, {"iconMarginRight", 16}, {"titleMarginBottom", 0}});
}

// Listening starts here and not in the constructor, because no shared_ptr owns an object yet while
// its constructor runs, and so none could be held weakly.
void BXEWatchFaceTitleBarView::didMake() {
    UIView::didMake();
    const auto show = [this](const BXRWatchFacePreviewImage::Ref& preview) { iconView_->setImage(preview ? preview->image() : nullptr); };
    package_->previewImageStream().subscribe(this, std::function<void(const BXRWatchFacePreviewImage::Ref&)>(weakly(this, show)),
                                             mainQueue());
    preview_.await({package_});
}

// The banner

BXEWatchFacePromoBannerView::BXEWatchFacePromoBannerView(NSURL imageURL) : imageURL_(std::move(imageURL)) {
    const auto fading = make<CAGradientLayer>();
    fading->setColors({UIColor::colorWithWhite(0, 0.3), UIColor::colorWithWhite(0, 0)});
    bannerImageView_->setContentMode(UIViewContentModeScaleAspectFill);
    bannerImageView_->setClipsToBounds(true);
    // A black view under a mask whose alpha falls from 0.3 at the top to 0 at the bottom darkens
    // the upper part of the picture and fades out below.
    viewProtectionGradient_->setBackgroundColor(UIColor::blackColor());
    viewProtectionGradient_->layer()->setMask(fading);
    bannerImageView_->addSubview(viewProtectionGradient_);

    addConstrainedSubviews(*this, {bannerImageView_});
    addEquations(*this,
                 {"_bannerImageView.top = super.top", "_bannerImageView.bottom = super.bottom", "_bannerImageView.left = super.left",
                  "_bannerImageView.right = super.right"},
                 {{"_bannerImageView", bannerImageView_}});
    // The height is fixed on the image view, and the equations above pass it on to the banner.
    height_ = constraintFixingLength(*bannerImageView_, NSLayoutAttributeHeight, 0);
    addConstraint(height_);
}

void BXEWatchFacePromoBannerView::didMake() {
    UIView::didMake();
    asynchronouslyLoadBanner();
}

void BXEWatchFacePromoBannerView::asynchronouslyLoadBanner() {
    const std::string scheme = lowercaseAscii(imageURL_.scheme());
    // Without a web address nothing will come, so no space is held and the layout gives the banner
    // a height of 0.
    if (scheme != "http" && scheme != "https") return void(isAwaited_ = false);
    const auto show = [this](const std::shared_ptr<UIImage>& image, const NSError& error) {
        // Cleared on a delay as well, so the space held for the banner closes until a later try
        // brings the picture.
        isAwaited_ = false;
        // This only marks the view; the layout runs later and so sees the image set below.
        setNeedsLayout();
        if (isPictureOnlyDelayed(error)) return retry_.later(weakly(this, [this] { asynchronouslyLoadBanner(); }));
        retry_.stop();
        if (!image) return;
        bannerImageView_->setImage(image);
    };
    makeWatchFaceImageFetcher("", {longestSideOfScreen(), longestSideOfScreen()})->fetchImageURL(imageURL_, nullptr, weakly(this, show));
}

void BXEWatchFacePromoBannerView::layoutSubviews() {
    const CGSize picture = bannerImageView_->sizeThatFits({});
    // Without a picture the usual shape holds the space while one is awaited, and 0 gives it up.
    // At a width of 360 the usual shape makes 352 / 720 * 360 = 176.
    const double shape = picture.width > 0 ? picture.height / picture.width : isAwaited_ ? usualShapeOfBanner : 0;
    const double whole = shape * bounds().width;
    const CGRect& screen = UIScreen::mainScreen().bounds();
    const bool isTurned = screen.width > screen.height;
    // On a screen turned to 640 by 360 the usual shape would take about 313, so the limit of 0.4 *
    // 360 = 144 applies and the picture is cropped.
    const double height = JEUCeilToPixel(isTurned ? std::min(whole, screen.height * bannersShareOfTurnedScreen) : whole);
    // Set only on a change, since a new constant asks for another layout, which would lead back
    // here.
    if (height != height_->constant()) height_->setConstant(height);
    viewProtectionGradient_->setHidden(picture.width == 0);
    // Neither the gradient view nor its mask has constraints, so both are sized by hand, with the
    // new height because bounds() may still have the old one.
    viewProtectionGradient_->setFrame({0, 0, bounds().width, height});
    viewProtectionGradient_->layer()->mask()->setFrame(viewProtectionGradient_->bounds());
}

}  // namespace dulm

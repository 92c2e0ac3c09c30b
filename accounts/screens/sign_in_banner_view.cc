#include "accounts/screens/sign_in_banner_view.h"

#include "platform/text/strings_table.h"
#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/transaction.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/base/geometry.h"
#include "ui/kit/core/animation_curve.h"

namespace dulm {

using Banner = JEUSignInBannerView;

constexpr double bannerAnimationDuration = 0.3, pulsedSize = 1.5;
constexpr Duration bannerStays = 3s;
constexpr const char *pulseIn = "pulseAnimationEntering", *pulseOut = "pulseAnimationExiting", *borderChange = "borderColorAnimation",
                     *stepAside = "stepAsideAnimation";

Banner::JEUSignInBannerView(const CGRect& frame, std::shared_ptr<UIImageView> userIconView,
                            std::weak_ptr<JEUSignInBannerViewDelegate> delegate)
    : UIView(frame), delegate(std::move(delegate)), userIconView_(std::move(userIconView)) {
    setBackgroundColor(jeu_hexColor("4682ea"));
    setClipsToBounds(true);
    mainLabel->setFont(JEUFontProvider::lightSearchFontOfSize(16));
    mainLabel->setTextColor(UIColor::whiteColor());
    subLabel->setFont(JEUFontProvider::searchFontOfSize(12));
    subLabel->setTextColor(UIColor::colorWithWhite(1, 0.5));
    for (const auto& label : {mainLabel, subLabel}) {
        label->setAdjustsFontSizeToFitWidth(true);
        label->setMinimumScaleFactor(0.75);
        label->setLineBreakMode(NSLineBreakByTruncatingTail);
        addSubview(label);
    }
}

void Banner::didMake() {
    UIView::didMake();
    if (const auto account = JEUAccount::currentAccount()) setAccount(account);
    const auto tap = make<UITapGestureRecognizer>();
    tap->addTarget({this, &Banner::dismiss});
    addGestureRecognizer(tap);
}

void Banner::setAccount(const JEUAccount::Ref& account) {
    const std::string givenName = account->profileNameGiven(), address = account->username();
    mainLabel->setText(format(localizedStringForKey("WELCOME_FORMAT", "Welcome, %@"), givenName.empty() ? address : givenName));
    subLabel->setText(givenName.empty() ? "" : address);
    mainLabel->sizeToFit();
    subLabel->sizeToFit();
    setNeedsLayout();
}

void Banner::layoutSubviews() {
    const CGRect picture = userIconView_->frame();
    const double x = picture.x + picture.width * pulsedSize + 10, width = std::max(0.0, bounds().width - x - 15);
    const double mainHeight = mainLabel->frame().height, subHeight = subLabel->frame().height;
    const double y = JEURoundToPixel((bounds().height - (mainHeight + 1 + subHeight)) * 0.5 - 1.5);
    mainLabel->setFrame({x, y, width, mainHeight});
    subLabel->setFrame({x, y + mainHeight + 1, width, subHeight});
}

// Coming and going

void Banner::animateIn() { animateWithDuration(bannerAnimationDuration, true); }
void Banner::animateOut() { animateWithDuration(bannerAnimationDuration, false); }

void Banner::animateWithDuration(double duration, bool entering) {
    const auto animate = [=](CALayer& layer, const char* what, CAValue from, CAValue to, const char* key, bool isKept) {
        CABasicAnimation animation(what);
        animation.duration = duration;
        animation.timingFunction = BWLAnimationCurve::birreloEaseInOut();
        animation.fromValue = entering ? from : to;
        animation.toValue = entering ? to : from;
        animation.removedOnCompletion = !isKept;
        if (isKept) animation.fillMode = kCAFillModeForwards;
        layer.addAnimation(animation, key);
    };
    CALayer& picture = *userIconView_->layer();
    CATransaction::begin();
    CATransaction::setCompletionBlock(weakly(this, [this, entering] {
        if (entering)
            mainQueue()->after(bannerStays, weakly(this, [this] { dismiss(); }));
        else
            completeSignInAnimation();
    }));
    animate(picture, "transform.scale", 1.0, pulsedSize, entering ? pulseIn : pulseOut, true);
    CATransaction::commit();

    const double pictureX = picture.position().x, aside = JEURoundToPixel(picture.bounds().width / 4);
    animate(picture, "position.x", pictureX, pictureX + aside, stepAside, true);
    animate(picture, "borderColor", UIColor::colorWithWhite(0.5), jeu_hexColor("3b71d1"), borderChange, true);

    const CGSize size = bounds().size();
    const double x = layer()->position().x, gone = entering ? x - size.width / 2 : x + size.width / 2;
    animate(*layer(), "bounds", CGRect(entering ? 0 : size.width, 0, 0, size.height), CGRect({}, size), "bannerSwipeAnimation", !entering);
    animate(*layer(), "position.x", gone, x, "bannerSlideAnimation", !entering);
    for (const auto& label : {mainLabel, subLabel}) animate(*label->layer(), "opacity", 0.0, 1.0, "textFadeAnimation", false);
}

void Banner::dismiss() {
    if (superview() && !userIconView_->layer()->animationForKey(pulseOut)) animateOut();
}

void Banner::completeSignInAnimation() {
    for (const char* key : {pulseIn, pulseOut, stepAside, borderChange}) userIconView_->layer()->removeAnimationForKey(key);
    if (const auto told = delegate.lock()) told->signInBannerViewDidCompleteSignInAnimation(*this);
}

}  // namespace dulm

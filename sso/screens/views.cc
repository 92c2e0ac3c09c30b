#include "sso/screens/views.h"

#include "platform/ui/gradient_layer.h"
#include "ui/kit/core/resources.h"

namespace dulm {

constexpr double shieldIndicatorSide = 24, shieldCaptionGap = 10, shieldAlpha = 0.85;

SSOActivityShieldView::SSOActivityShieldView()
    : activityIndicator_(make<BWLActivityIndicator>(CGRect(0, 0, shieldIndicatorSide, shieldIndicatorSide))) {
    backgroundView_->setBackgroundColor(UIColor::colorWithWhite(1, shieldAlpha));
    backgroundView_->opaque = false;
    backgroundView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    activityIndicator_->autoresizingMask = UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleRightMargin |
                                           UIViewAutoresizingFlexibleTopMargin | UIViewAutoresizingFlexibleBottomMargin;
    captionLabel_->setFont(FUEResources::sharedInstance().textFontWithSize(16));
    captionLabel_->setTextColor(FUEResources::sharedInstance().mediumTextColor());
    for (const std::shared_ptr<UIView>& part :
         {backgroundView_, std::shared_ptr<UIView>(activityIndicator_), std::shared_ptr<UIView>(captionLabel_)})
        addSubview(part);
}

std::shared_ptr<SSOActivityShieldView> SSOActivityShieldView::shieldWithCaption(SSOStringID caption) {
    const auto shield = make<SSOActivityShieldView>();
    shield->captionLabel_->setText(ssoText(caption));
    return shield;
}

void SSOActivityShieldView::layoutSubviews() {
    UIView::layoutSubviews();
    backgroundView_->setFrame(bounds());
    const auto centred = [&](CGSize size, double top) { return CGRect({(bounds().width - size.width) / 2, top}, size).integral(); };
    activityIndicator_->setFrame(centred({shieldIndicatorSide, shieldIndicatorSide}, (bounds().height - shieldIndicatorSide) / 2));
    captionLabel_->setFrame(centred(captionLabel_->sizeThatFits(bounds().size()), activityIndicator_->frame().maxY() + shieldCaptionGap));
}

void SSOActivityShieldView::displayAndAnimateInView(std::shared_ptr<UIView> view) {
    if (!view) view = bestGuessView();
    if (!view) return;
    setFrame(view->bounds());
    autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    view->addSubview(strong(this));
    activityIndicator_->startAnimating();
    slowServer_.begin();
}

void SSOActivityShieldView::stopAndRemove() {
    activityIndicator_->stopAnimating();
    whenTakenAway = nullptr;
    removeFromSuperview();
}

void SSOActivityShieldView::didMoveToWindow() {
    if (window()) return;
    slowServer_.end();
    if (whenTakenAway) mainQueue()->async(whenTakenAway);
}

std::shared_ptr<UIView> SSOActivityShieldView::bestGuessView() {
    const auto window = UIScreen::mainScreen().keyWindow();
    return window ? bestGuessViewWithTopViewController(window->rootViewController()) : nullptr;
}

std::shared_ptr<UIView> SSOActivityShieldView::bestGuessViewWithTopViewController(std::shared_ptr<UIViewController> controller) {
    if (!controller) return nullptr;
    const auto navigation = std::dynamic_pointer_cast<UINavigationController>(controller);
    if (const auto visible = navigation ? navigation->visibleViewController() : nullptr) return bestGuessViewWithTopViewController(visible);
    if (const auto presented = controller->presentedViewController()) return bestGuessViewWithTopViewController(presented);
    return controller->view();
}

SSOGradientView::SSOGradientView(const CGRect& frame) : UIView(frame, make<CAGradientLayer>()) {
    auto& gradient = static_cast<CAGradientLayer&>(*layer());
    gradient.setColors({UIColor::colorWithWhite(1, 0), UIColor::colorWithWhite(1)});
    gradient.setLocations({0, 1});
    setUserInteractionEnabled(false);
}

bool SSONavigationController::shouldAutorotate() const {
    const auto top = topViewController();
    return top ? top->shouldAutorotate() : FUENavigationController::shouldAutorotate();
}

unsigned SSONavigationController::supportedInterfaceOrientations() const {
    const auto top = topViewController();
    return top ? top->supportedInterfaceOrientations() : FUENavigationController::supportedInterfaceOrientations();
}

}  // namespace dulm

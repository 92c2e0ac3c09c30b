/*
 * Lays a fading panel over a screen that couldn't load, and passes each wish for another try to
 * the delegate. The button, the panel's appearing and `retry_` all end in `retry`. The view's
 * alpha is the state that counts: it takes its goal as soon as a fade begins, so a panel that is
 * fading out already counts as not shown, and the end of each fade looks at it to see whether a
 * later call has turned things round.
 */
#include "analytics/lost_connection/lost_connection_view_controller.h"

#include "analytics/gateway/analytics.h"
#include "analytics/gateway/network_monitor.h"
#include "foundation/config/service_locator.h"
#include "platform/text/strings_table.h"
#include "platform/ui/scroll_view.h"
#include "platform/url/doubtful_date.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/base/geometry.h"
#include "ui/framework/layout/constraints.h"

namespace dulm {

using LostConnection = JEULostConnectionViewController;

constexpr double panelFadeSeconds = 0.25;

// Its looks

void LostConnection::loadView() {
    setView(make<UIView>());
    view()->autoresizingMask = UIViewAutoresizingFlexibleSize;
    // As a template the cloud is drawn in the tint colour that `updateColors` sets.
    if (const auto cloud = loader->imageNamed(DeviceIsTablet() ? "zeq-ipad-cloud.png" : "zeq-iphone-cloud.png"))
        alertImageView_->setImage(cloud->imageWithRenderingMode(UIImageRenderingModeAlwaysTemplate));

    label_->setFont(JEUFontProvider::lightSearchFontOfSize(DeviceIsTablet() ? 30 : 24));
    label_->setTextAlignment(NSTextAlignmentCenter);
    updateLabelText(*label_);

    retryButton_->inkView()->setBackgroundColorGroup(*BWLColorGroup::greyColors());
    retryButton_->setTitle(localizedStringForKey("TRY_AGAIN", "Try again"), UIControlStateNormal);
    retryButton_->setCustomTitleColor(jeu_standardBlue());
    retryButton_->addTarget({this, &LostConnection::retryButtonAction}, UIControlEventTouchUpInside);

    updateColors();
    addLayout();
}

void LostConnection::addLayout() {
    addConstrainedSubviews(*view(), {alertImageView_, label_, retryButton_});
    // The label sits in the middle and the others hang on its edges: at 90 high on a phone, the
    // picture ends 45 above the centre and the button begins 45 below it.
    addEquations(*view(),
                 {"image.bottom = label.top", "image.centerX = super.centerX", "label.centerX = super.centerX",
                  "label.height = kLabelHeight", "label.width = kLabelWidth", "label.centerY = super.centerY", "button.top = label.bottom",
                  "button.centerX = super.centerX", "button.width = kButtonWidth", "button.height = kButtonHeight"},
                 {{"image", alertImageView_}, {"label", label_}, {"button", retryButton_}},
                 {{"kLabelHeight", DeviceIsTablet() ? 120 : 90},
                  {"kLabelWidth", DeviceIsTablet() ? 380 : 250},
                  {"kButtonWidth", 225},
                  {"kButtonHeight", 50}});
}

void LostConnection::updateLabelText(UILabel& label) const {
    label.setNumberOfLines(3);
    const auto network = serviceInstance<VRNReachability>();
    // The network is judged anew at each call, and a missing reachability service counts as no
    // network.
    if (!network || !network->isReachable() || network->isConnectionRequired())
        label.setText(localizedStringForKey("NOT_CONNECTED_TO_INTERNET", "You are not connected to the internet."));
    else if (context != SearchResults)
        label.setText(unlessDateIsWrong(localizedStringForKey("WEBPAGE_LOAD_TIMED_OUT", "The webpage is not available.")));
    else
        label.setText(unlessDateIsWrong(
            localizedStringForKey("SEARCH_LOAD_TIMED_OUT", "Unable to get results. Please check your network connection.")));
}

void LostConnection::setStyle(Style style) {
    // Before the view is loaded the style is only noted; `loadView` colours by it later.
    if (std::exchange(style_, style) != style && isViewLoaded()) updateColors();
}

void LostConnection::updateColors() {
    const bool dark = style_ == Dark;
    view()->setBackgroundColor(dark ? jeu_paneBackgroundDarkTranslucentColor() : jeu_paneBackgroundTranslucentColor());
    alertImageView_->setTintColor(dark ? UIColor::whiteColor() : UIColor::blackColor());
    alertImageView_->setAlpha(dark ? 0.2 : 0.08);
    label_->setTextColor(UIColor::colorWithWhite(dark ? 2.0 / 3 : 1.0 / 3));
}

// Coming and going

void LostConnection::showConnectionErrorInView(UIView& container, UIViewController& parent) {
    updateLabelText(*label_);
    // Stands before the check below, so that a new failure arms the next try even while the panel
    // is up.
    if (connectionMonitoringEnabled) retry_.later([this] { retryWhileShown(); });
    if (isShown()) return;
    parent.addChildViewController(strong(this));
    const auto* page = dynamic_cast<const UIScrollViewHolder*>(&container);  // whose upper part lies under a header
    // With a top inset of 64 the panel begins 64 lower and is that much shorter.
    view()->setFrame(container.bounds().insetBy({.top = page ? page->scrollView()->contentInset().top : 0}));
    view()->setAlpha(0);
    container.addSubview(view());
    // A removal during the fade has set alpha back to 0, and then the arrival isn't reported.
    const auto arrive = weakly(this, [this](bool) {
        if (view()->alpha() > 0) didMoveToParentViewController(parentViewController().get());
    });
    UIView::animateWithDuration(
        panelFadeSeconds, 0, UIViewAnimationOptionAllowUserInteraction, [this] { view()->setAlpha(1); }, arrive);
}

void LostConnection::removeConnectionError() {
    // Comes before the check, so that a pending try is dropped even when the panel isn't shown.
    retry_.stop();
    if (!isShown()) return;
    willMoveToParentViewController(nullptr);
    const auto leave = weakly(this, [this](bool) {
        if (view()->alpha() > 0) return;  // it has been shown again
        view()->removeFromSuperview();
        removeFromParentViewController();
    });
    UIView::animateWithDuration(
        panelFadeSeconds, 0, UIViewAnimationOptionAllowUserInteraction, [this] { view()->setAlpha(0); }, leave);
}

// Trying again

void LostConnection::retryButtonAction() {
    JEUAnalytics::networkErrorManualRetry();
    retry();
}

void LostConnection::viewDidAppear(bool animated) {
    JEUViewController::viewDidAppear(animated);
    const auto monitor = serviceInstance<JEUNetworkConnectionMonitor>();
    // A panel that comes up with the network already there asks at once, as no change of network
    // would prompt it.
    if (!connectionMonitoringEnabled || !monitor || !monitor->isConnected()) return;
    JEUAnalytics::networkErrorAutomaticRetryOnAppear(true);
    retry();
}

void LostConnection::retryWhileShown() {
    // A try that falls due during the fade-out, or while the view is in no window, is dropped.
    if (isShown() && view()->window()) retry();
}

void LostConnection::retry() {
    // The delegate may remove the panel or let go of it during the call; this reference keeps it
    // alive until the call returns.
    const auto alive = strong(this);
    if (const auto asked = delegate.lock()) asked->retryLostConnection(*this);
}

}  // namespace dulm

/*
 * Runs a screen around one web view, with a progress bar, a toolbar and a label for failures.
 * loadView() builds the parts and starts the address if there is one; after that the web view
 * reports through its delegate calls and its watched progress, and these keep the toolbar, the
 * failure text and the slow-server notice up to date. Most private methods use the parts directly,
 * so they need the view to be loaded, which webView() sees to for callers from outside.
 */
#include "ui/kit/web/web_view_controller.h"

#include "platform/base/text.h"
#include "platform/system/application.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/typography.h"
#include "ui/kit/dialogs/messages/hud_manager.h"

namespace dulm {

constexpr double webProgressBarHeight = 2, webProgressFadeDuration = 0.3, webToolbarHeight = 44, webFailureMargin = 24;

static std::shared_ptr<UIBarButtonItem> webToolbarItem(int32_t icon, const char* name, UIAction action) {
    auto item = make<UIBarButtonItem>(BWLIcon::templateImageWithType(icon), UIBarButtonItemStylePlain, std::move(action));
    // The button shows just a picture, so this name is what a screen reader has to say.
    item->setAccessibilityLabel(name);
    return item;
}

const std::shared_ptr<UIWebView>& FUEWebViewController::webView() {
    // Asked for its side effect: the first call runs loadView(), which sets webView_.
    view();
    return webView_;
}

void FUEWebViewController::setToolbarStyle(int64_t style) {
    toolbarStyle_ = style;
    // Before that there is no toolbar to change, and loadView() applies the stored style itself.
    if (isViewLoaded()) updateToolbar();
}

void FUEWebViewController::loadURL(const NSURL& url) {
    url_ = url;
    webView()->loadRequest(make<NSMutableURLRequest>(url));
}

void FUEWebViewController::loadHTMLString(const std::string& html, const NSURL& baseURL) { webView()->loadHTMLString(html, baseURL); }

void FUEWebViewController::close() { dismissViewControllerAnimated(true); }

void FUEWebViewController::loadView() {
    const auto page = make<UIView>(UIScreen::mainScreen().bounds());
    page->setBackgroundColor(UIColor::whiteColor());
    webView_ = make<UIWebView>(page->bounds());
    // Weak, since the screen owns the web view and a strong reference back would keep both alive.
    webView_->setDelegate(weak(this));
    pageTitle_ = make<FUEWebPageTitle>(navigationItem(), webView_->webScrollView());
    webView_->estimatedProgress.watch(this, [this](double, double now) { showProgress(now); });
    failure_ = make<UILabel>();
    failure_->setFont(FUETypography::fenlixLightWithSize(16));
    failure_->setTextColor(UIColor::colorWithWhite(0.4));
    failure_->setTextAlignment(NSTextAlignmentCenter);
    failure_->setNumberOfLines(0);
    failure_->setHidden(true);
    failure_->setAccessibilityIdentifier("web page failure");
    progressBar_ = make<UIView>();
    progressBar_->setBackgroundColor(BWLColorGroup::quembaBlueColors()->regularColor());
    progressBar_->setUserInteractionEnabled(false);
    progressBar_->setAlpha(0);
    back_ = webToolbarItem(BWLIconArrowBack, "Previous page", {this, [this] { webView_->goBack(); }});
    forward_ = webToolbarItem(BWLIconArrowForward, "Next page", {this, [this] { webView_->goForward(); }});
    reload_ = webToolbarItem(BWLIconRefresh, "Reload", {this, [this] { reload(); }});
    toolbar_ = make<UIToolbar>();
    toolbar_->setBackgroundColor(UIColor::colorWithWhite(0.97));
    toolbar_->setItems({back_, forward_, reload_});
    // Later parts lie above earlier ones: the failure text covers the web view, and the progress
    // bar is on top of all.
    for (const std::shared_ptr<UIView>& part : std::vector<std::shared_ptr<UIView>>{webView_, failure_, toolbar_, progressBar_})
        page->addSubview(part);
    // Has to come before the next two calls: both ask for view(), which would start loadView()
    // again while none is set.
    setView(page);
    updateToolbar();
    if (url_) loadURL(url_);
}

void FUEWebViewController::viewWillAppear(bool animated) {
    UIViewController::viewWillAppear(animated);
    const auto navigation = navigationController();
    const bool isFirst = navigation && navigation->viewControllers().front().get() == this && navigation->presentingViewController();
    UINavigationItem& item = *navigationItem();
    // This runs at every appearance, so a button from an earlier one, or an item that somebody
    // else put there, is left as it is.
    if (!isFirst || item.leftBarButtonItem() || item.rightBarButtonItem()) return;
    const auto button = make<UIBarButtonItem>(FUEWebResources::webClose(), UIBarButtonItemStylePlain, UIAction(this, [this] { close(); }));
    button->setAccessibilityLabel("Close");
    item.setLeftBarButtonItem(button);
}

void FUEWebViewController::viewWillDisappear(bool animated) {
    UIViewController::viewWillDisappear(animated);
    // A page may still be loading when the screen goes, so its notice is ended here without
    // waiting for the load.
    slowServer_.end();
}

void FUEWebViewController::viewDidLayoutSubviews() {
    UIViewController::viewDidLayoutSubviews();
    const CGRect& all = view()->bounds();
    const double below = toolbar_->isHidden() ? 0 : webToolbarHeight, top = coveredByBars();
    // The web view reaches up under the bars and makes up for them with its content inset; the
    // failure label has no inset and starts below them. With a height of 600, bars of 64 and the
    // toolbar shown, the web view is 556 high and the label 492.
    webView_->setFrame({0, 0, all.width, all.height - below});
    toolbar_->setFrame({0, all.height - webToolbarHeight, all.width, webToolbarHeight});
    failure_->setFrame(CGRect(0, top, all.width, all.height - below - top).insetBy({0, webFailureMargin, 0, webFailureMargin}));
    // The bar's width and place follow from the bounds and the bars, which may just have changed.
    showProgress(webView_->estimatedProgress);
}

bool FUEWebViewController::accessibilityPerformEscape() {
    const bool can = webView()->canGoBack();
    if (can) webView()->goBack();
    // False says that nothing was done here, so the gesture can go on to whatever encloses this
    // screen.
    return can;
}

// The page

bool FUEWebViewController::shouldStartLoadWithRequest(UIWebView&, const std::shared_ptr<NSURLRequest>& request,
                                                      UIWebViewNavigationType type) {
    const NSURL& url = request->URL;
    // Mail counts only for a tapped link, while the age rule holds for each request that is asked
    // about, whatever started it. What is handed to the system is refused here, so it doesn't open
    // twice.
    const bool isMail = type == UIWebViewNavigationTypeLinkClicked && equalIgnoringAsciiCase(url.scheme(), "mailto");
    const bool isForOthers = minimumAge_ > 0 && !FUEURLAllowedForMinimumAge(url.absoluteString(), minimumAge_);
    if (isMail || isForOthers) UIApplication::sharedApplication().openURL(url.absoluteString());
    return !isMail && !isForOthers;
}

void FUEWebViewController::webViewDidStartLoad(UIWebView&) {
    failure_->setHidden(true);
    slowServer_.begin();
    updateToolbar();
}

void FUEWebViewController::webViewDidFinishLoad(UIWebView&) {
    slowServer_.end();
    updateToolbar();
}

void FUEWebViewController::didFailLoadWithError(UIWebView&, const NSError& error) {
    slowServer_.end();
    updateToolbar();
    // Such a load has ended too, which is why the notice and the toolbar are dealt with before
    // this return; the user is told nothing.
    if (error.domain() != NSURLErrorDomain || error.code() == NSURLErrorCancelled) return;
    if (!webView_->request()) return showFailure(error);
    FUEHUDManager::showMessage(FUEHUDMessage::messageWithText(error.localizedDescription()));  // the page before it still shows
}

void FUEWebViewController::showFailure(const NSError& error) {
    failure_->setText("This page can't be opened.\n" + error.localizedDescription());
    failure_->setHidden(false);
    // Follows updateToolbar(), which hides the toolbar in the style ToolbarStyleWhenNeeded while
    // there is no history. The start of the next load calls that again.
    toolbar_->setHidden(false);  // to try again
    view()->setNeedsLayout();
}

void FUEWebViewController::reload() {
    // After a first load that failed the web view has no request to repeat, so the stored address
    // is loaded afresh. With neither, as before anything was loaded, nothing happens.
    if (webView_->request())
        webView_->reload();
    else if (url_)
        loadURL(url_);
}

void FUEWebViewController::updateToolbar() {
    back_->enabled = webView_->canGoBack();
    forward_->enabled = webView_->canGoForward();
    toolbar_->setHidden(toolbarStyle_ == ToolbarStyleWhenNeeded && !webView_->canGoBack() && !webView_->canGoForward());
    // Showing or hiding the toolbar changes the height left for the web view.
    view()->setNeedsLayout();
}

void FUEWebViewController::showProgress(double progress) {
    progressBar_->setFrame({0, coveredByBars(), view()->bounds().width * progress, webProgressBarHeight});
    // Seen only on the way: at 0.25 the bar covers 80 of 320 points, and at 0 and 1 it fades out.
    const double alpha = progress > 0 && progress < 1 ? 1 : 0;
    // Progress comes in many steps, and without this check each would start the fade anew.
    if (progressBar_->alpha() != alpha)
        UIView::animateWithDuration(webProgressFadeDuration, [this, alpha] { progressBar_->setAlpha(alpha); });
}

}  // namespace dulm

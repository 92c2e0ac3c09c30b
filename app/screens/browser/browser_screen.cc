/*
 * Puts a web page below a coloured header and turns what the page's controller reports into what
 * the user sees. viewDidLoad makes the page, the failure label, the find bar, the progress bar and
 * the header, and starts the load last, because the delegate calls use those parts. From then on
 * control comes in through the delegate methods: a start shows the bar and the waiting notice,
 * progress moves or ends them, and a failure chooses between a brief message, a retry view and
 * plain text. Layout reads the find bar's visibility to place the page.
 */
#include "app/screens/browser/browser_screen.h"

#include "foundation/drawing/web_colors.h"
#include "foundation/web/network_errors.h"
#include "platform/text/strings_table.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/web/header_colors.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/dialogs/messages/hud_manager.h"
#include "ui/kit/navigation/navigation_controller.h"
#include "ui/kit/navigation/navigation_customization.h"
#include "ui/kit/web/web_resources.h"

namespace dulm {

// The first two are the size of the find bar's message, the third the space around the failure
// text, the last the gap between the menu and the screen's corner.
constexpr double browserMessageWidth = 200, browserMessageHeight = 40, browserMargin = 24, browserMenuMargin = 4;

// The address only chooses the colour here; what gets loaded is the address the screen was made
// with. The colour is looked up once, before the page has loaded, so a theme colour that arrives
// later doesn't change this header.
std::shared_ptr<UIViewController> JEUBrowserScreen::inNavigation(const std::shared_ptr<JEUBrowserScreen>& screen, const NSURL& url) {
    const auto style = FUENavigationStyle::defaultStyle();
    style->headerBackgroundColor = webHeaderColorForURL(url);
    style->statusBarBackgroundColor = std::nullopt;
    return make<FUENavigationController>(screen, style);
}

// The order of the subviews is their order in depth: the page lies lowest, then the failure text,
// the parts of the find bar, and the progress bar on top. The page must come first, since the find
// bar and the header both take its web view.
void JEUBrowserScreen::viewDidLoad() {
    JEUViewController::viewDidLoad();
    view()->setBackgroundColor(UIColor::whiteColor());
    // The page gets the screen as a weak delegate, because the screen owns the page and a strong
    // reference back would keep both alive for ever.
    page_ = make<JEUWebViewController>(weak(this), JEUWebViewController::Newer);
    addChildViewController(page_);
    view()->addSubview(page_->view());
    page_->didMoveToParentViewController(this);

    lostConnection_->delegate = weak(this);
    failure_ = make<UILabel>();
    failure_->setFont(JEUFontProvider::lightSearchFontOfSize(16));
    failure_->setTextAlignment(NSTextAlignmentCenter);
    // Zero means no limit, so a long reason wraps instead of being cut off.
    failure_->setNumberOfLines(0);
    failure_->setHidden(true);
    view()->addSubview(failure_);
    setUpFinding();
    progressBar_ = make<JEUProgressBar>(JEUProgressBarStyleFlat);
    progressBar_->setBarColor(webHeaderColorForURL(url_));
    view()->addSubview(progressBar_);
    setUpHeader();
    // Without an address the screen stays blank until someone loads one through page().
    if (url_) page_->loadURL(url_);
}

// Needs page_, whose scroll view the title is tied to. The cast gives null if the web view scrolls
// with another class.
void JEUBrowserScreen::setUpHeader() {
    // The buttons show icons without words, so the name is set as their accessibility label.
    const auto item = [this](std::shared_ptr<UIImage> icon, const std::string& name, Job tapped) {
        auto button = make<UIBarButtonItem>(std::move(icon), UIBarButtonItemStylePlain, UIAction(this, std::move(tapped)));
        button->setAccessibilityLabel(name);
        return button;
    };
    pageTitle_ = make<FUEWebPageTitle>(navigationItem(), std::dynamic_pointer_cast<UIWebScrollView>(page_->webView()->jeu_scrollView()));
    navigationItem()->setLeftBarButtonItem(
        item(FUEWebResources::webClose(), localizedStringForKey("BROWSER_CLOSE", "Close"), [this] { close(); }));
    navigationItem()->setRightBarButtonItem(
        item(BWLIcon::templateImageWithType(BWLIconMoreVert), localizedStringForKey("HOME_MORE", "More"), [this] { showMenu(); }));
}

// The menu is built anew for each tap, so its entries fit the page at that moment: there is
// nothing to find without a page in sight, and no way back from the first page.
void JEUBrowserScreen::showMenu() {
    const auto menu = make<JEUOverflowMenuController>();
    const auto add = [&](const char* key, const char* title, const char* id, Job chosen) {
        menu->addItemWithTitle(localizedStringForKey(key, title), id, Job(weakly(this, std::move(chosen))));
    };
    if (page_->pageInSight()) add("BROWSER_FIND", "Find in page", "find", [this] { findBar_->showAnimated(true); });
    if (page_->webView()->jeu_canGoBack()) add("BROWSER_BACK", "Previous page", "back", [this] { page_->goBack(); });
    add("BROWSER_RELOAD", "Reload", "reload", [this] { page_->reload(); });
    add("BROWSER_OPEN_OUTSIDE", "Open in browser", "outside", [this] { page_->openInSafari(); });
    // The anchor lies near the top right corner. On a screen 375 points wide, x is 375 - 4 = 371,
    // and y is 4 points below the status bar.
    const CGRect& screen = UIScreen::mainScreen().bounds();
    menu->presentFromAnchorPoint({screen.width - browserMenuMargin, FUENavigationStyle::statusBarHeight + browserMenuMargin});
}

// Only the message gets its size here, because the layout moves its centre and leaves the size
// alone. The other frames are set in viewDidLayoutSubviews.
void JEUBrowserScreen::setUpFinding() {
    const auto scrim = make<UIView>(), message = make<UIView>(CGRect(0, 0, browserMessageWidth, browserMessageHeight));
    findBar_ = make<JEUFindInPageView>(page_->webView(), scrim, message);
    for (const std::shared_ptr<UIView>& part : std::vector<std::shared_ptr<UIView>>{scrim, message, findBar_}) view()->addSubview(part);
}

// A load may still be running when the screen goes, and the notice mustn't outlast it.
void JEUBrowserScreen::viewWillDisappear(bool animated) {
    JEUViewController::viewWillDisappear(animated);
    slowServer_.end();
}

// Everything hangs from the header's lower edge. With a navigation style that is the header's
// greatest height, otherwise the top layout guide. For bounds of 320 by 568 and a top of 64, the
// content is 320 by 504.
void JEUBrowserScreen::viewDidLayoutSubviews() {
    JEUViewController::viewDidLayoutSubviews();
    const auto style = fue_internalNavigationStyle(*this);
    const double top = style ? style->computedHeaderMaximumHeight() : topLayoutGuideLength();
    const CGRect all = view()->bounds(), content(0, top, all.width, all.height - top);
    // On a phone the open find bar pushes the top of the page down by its own height. On a tablet
    // it lies over the page, which keeps its full frame.
    const double besideTheBar = findBar_->isHidden() || DeviceIsTablet() ? 0 : JEUFindInPageView::height;
    page_->view()->setFrame(content.insetBy({besideTheBar, 0, 0, 0}));
    findBar_->scrim->setFrame(content);
    findBar_->messageView->setCenter(content.center());
    // The bar keeps its own width and sits flush right: 300 points wide in a view of 768, it
    // starts at 468.
    findBar_->setFrame({all.width - findBar_->frame().width, top, findBar_->frame().width, JEUFindInPageView::height});
    failure_->setFrame(content.insetBy({browserMargin, browserMargin, browserMargin, browserMargin}));
    progressBar_->setFrame({0, top, all.width, JEUProgressBar::height()});
}

// What the page tells

void JEUBrowserScreen::didStartLoadingDistinctPageWithURLString(JEUWebViewController&, const std::string&) {
    // A search belongs to the page it was made on, so it ends when another one starts to load.
    findBar_->resetAnimated(false);
}

// Hides the text of the last failure, but leaves a connection error in place. That one stays until
// a page is in sight or a failure of another kind comes, so a retry doesn't flash an empty view.
void JEUBrowserScreen::webViewControllerDidStartLoad(JEUWebViewController&) {
    failure_->setHidden(true);
    progressBar_->resetAndShow();
    slowServer_.begin();
}

// A missing title becomes an empty one, so that the title of the page before doesn't stay.
void JEUBrowserScreen::didUpdateTitle(JEUWebViewController&, const Text& title, const std::string&) { setTitle(title.value_or("")); }

// The colour is kept under the address it was reported for, which may differ from the one the
// screen was opened with. Text that can't be read as a CSS colour leaves the cache as it was.
void JEUBrowserScreen::didUpdateThemeColor(JEUWebViewController&, const Text& color, const std::string& forURLString) {
    const auto understood = bxr_colorFromCSSString(color.value_or(""));
    if (understood) cacheThemeColor(*understood, NSURL::fromString(forURLString));  // the next header wears it
}

void JEUBrowserScreen::didReceiveProgressChange(JEUWebViewController&, double progress) {
    progressBar_->setProgress(progress);
    // Progress also reaches its end when a load is given up for a sign-in. The user is still
    // waiting for the page then, so the notice goes on.
    if (progress == 1 && !page_->isSigningIn()) slowServer_.end();
    if (page_->pageInSight()) lostConnection_->removeConnectionError();  // its pictures may still be on their way
}

// The order of the cases matters. A page in sight stays usable, so it gets just a passing message.
// Without one, a connection error brings a view that can retry, and other errors bring the label,
// from which the connection error is cleared away first so that the two don't overlap.
void JEUBrowserScreen::didFailLoadWithError(JEUWebViewController&, const NSError& error) {
    progressBar_->completeAndHide();
    if (page_->pageInSight()) return FUEHUDManager::showMessage(FUEHUDMessage::messageWithText(error.localizedDescription()));
    if (isConnectionError(error)) return lostConnection_->showConnectionErrorInView(*page_->view(), *this);
    lostConnection_->removeConnectionError();
    failure_->setText(error.localizedDescription());
    failure_->setHidden(false);
}

void JEUBrowserScreen::webViewControllerDidFinishLoad(JEUWebViewController& page) {
    findBar_->updateZoom();
    didUpdateTitle(page, page.currentPageTitle(), page.currentURL().absoluteString());  // nobody tells of one that is as empty as the last
}

}  // namespace dulm

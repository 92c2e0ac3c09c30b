/*
 * Declares a screen that owns a web page controller and listens to it as its delegate. The
 * constructor only stores the address; the parts held by pointer, except the connection error, are
 * made in viewDidLoad, so the delegate methods and page() are of use only after the view has
 * loaded. Retrying after a lost connection and going back are handed straight to the page.
 */
#pragma once
#include "analytics/lost_connection/lost_connection_view_controller.h"
#include "app/screens/browser/web_view_controller.h"
#include "ui/framework/menu/overflow_menu.h"
#include "ui/framework/progress/progress_bar.h"
#include "ui/framework/web/find_in_page_bar.h"
#include "ui/kit/web/page_title.h"

namespace dulm {

/// The browser inside the application: a page under a header in the page's colour, with a menu to find a text, go back, or open the page in
/// the phone's own browser. Main thread.
///
///     presentViewController(JEUBrowserScreen::screenWithURL(url), true);
class JEUBrowserScreen : public JEUViewController, public JEUWebViewControllerDelegate, public JEULostConnectionViewControllerDelegate {
public:
    // The address goes in twice: the screen loads it, and the header takes its colour from it.
    static std::shared_ptr<UIViewController> screenWithURL(const NSURL& url) { return inNavigation(make<JEUBrowserScreen>(url), url); }
    /// Under a header in the colour of that page.
    static std::shared_ptr<UIViewController> inNavigation(const std::shared_ptr<JEUBrowserScreen>& screen, const NSURL& url);
    explicit JEUBrowserScreen(NSURL url) : url_(std::move(url)) {}

    const std::shared_ptr<JEUWebViewController>& page() const { return page_; }  // exists with the view
    void close() { dismissViewControllerAnimated(true); }

    void viewDidLoad() override;
    void viewWillDisappear(bool animated) override;
    void viewDidLayoutSubviews() override;
    // The escape gesture goes back a page instead of closing the browser. The result tells the
    // system whether the gesture was used.
    bool accessibilityPerformEscape() override { return page_->goBack(); }

    void didStartLoadingDistinctPageWithURLString(JEUWebViewController&, const std::string& url) override;
    void webViewControllerDidStartLoad(JEUWebViewController&) override;
    void didUpdateTitle(JEUWebViewController&, const Text& title, const std::string& forURLString) override;
    void didUpdateThemeColor(JEUWebViewController&, const Text& color, const std::string& forURLString) override;
    void didReceiveProgressChange(JEUWebViewController&, double progress) override;
    void didFailLoadWithError(JEUWebViewController&, const NSError& error) override;
    void webViewControllerDidFinishLoad(JEUWebViewController&) override;
    void retryLostConnection(JEULostConnectionViewController&) override { page_->reload(); }
    void webViewControllerWillShowRedirectPromptWithoutContent(JEUWebViewController&) override { progressBar_->completeAndHide(); }

private:
    void setUpHeader();
    void setUpFinding();
    void showMenu();

    // The address to start with. It doesn't follow the user to other pages; page()->currentURL()
    // does.
    const NSURL url_;
    std::shared_ptr<JEUWebViewController> page_;
    std::shared_ptr<FUEWebPageTitle> pageTitle_;
    std::shared_ptr<JEUProgressBar> progressBar_;
    // Holds the reason when nothing can be shown and the connection isn't to blame.
    std::shared_ptr<UILabel> failure_;
    // Exists from the start, but gets its delegate in viewDidLoad.
    const std::shared_ptr<JEULostConnectionViewController> lostConnection_ =
        make<JEULostConnectionViewController>(JEULostConnectionViewController::WebPage);
    std::shared_ptr<JEUFindInPageView> findBar_;
    // Begins with each load and ends with full progress, unless a sign-in is going on, or when the
    // screen disappears.
    FUESlowServerNotice slowServer_;
};

}  // namespace dulm

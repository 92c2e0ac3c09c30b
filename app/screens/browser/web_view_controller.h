#pragma once
#include "accounts/screens/auth_controller.h"
#include "platform_utils/images/network_image_fetcher.h"
#include "ui/framework/base/view_controller.h"
#include "ui/framework/links/external_url_launcher.h"
#include "ui/framework/web/newer_web_view.h"
#include "ui/framework/web/older_web_view.h"
#include "ui/framework/web/page_info_monitor.h"
#include "ui/kit/dialogs/action_sheet.h"

namespace dulm {

class JEUWebViewController;

/// The screen around the page: it draws title, progress and buttons from what it hears.
class JEUWebViewControllerDelegate {
public:
    using Text = std::optional<std::string>;
    virtual ~JEUWebViewControllerDelegate() = default;
    /// About what stays in the application.
    virtual bool shouldStartLoadWithRequest(JEUWebViewController&, const std::shared_ptr<NSURLRequest>&, UIWebViewNavigationType) {
        return true;
    }
    virtual bool shouldLoadNewWindowRequest(JEUWebViewController&, const std::shared_ptr<NSURLRequest>&) { return true; }
    virtual void webViewControllerDidStartLoad(JEUWebViewController&) {}
    virtual void webViewControllerDidFinishLoad(JEUWebViewController&) {}
    virtual void webViewControllerDidFinishLoadingDistinctPage(JEUWebViewController&) {}
    virtual void didFailLoadWithError(JEUWebViewController&, const NSError&) {}
    virtual void didStartLoadingDistinctPageWithURLString(JEUWebViewController&, const std::string& /*url*/) {}
    virtual void didUpdateTitle(JEUWebViewController&, const Text& /*title*/, const std::string& /*forURLString*/) {}
    virtual void didUpdateThemeColor(JEUWebViewController&, const Text& /*color*/, const std::string& /*forURLString*/) {}
    virtual void didReceiveProgressChange(JEUWebViewController&, double /*progress*/) {}
    virtual void webViewControllerDidCrash(JEUWebViewController&) {}
    /// A link is about to leave the application, and the page is still empty.
    virtual void webViewControllerWillShowRedirectPromptWithoutContent(JEUWebViewController&) = 0;
};

/// A page in the application, without bars or buttons. It decides for each link whether it stays here, leaves by the external launcher or
/// goes nowhere; signs the user in to the maker's pages that ask for it; offers to save a picture that is pressed long; and comes back with
/// its page after a relaunch. Main thread.
class JEUWebViewController : public JEUViewController,
                             public JEUWebViewDelegate,
                             public JEUWebViewLoadingProgressDelegate,
                             public VRNWebViewPageInfoMonitorDelegate,
                             public WKScriptMessageHandler,
                             public FUEActionSheetDelegate,
                             public UIGestureRecognizerDelegate,
                             public JEUAuthInterfaceDelegate {
public:
    enum WebViewType : uint64_t { Older = 1, Newer = 2 };
    static bool isWKWebViewEnabled();

    JEUWebViewController(std::weak_ptr<JEUWebViewControllerDelegate> delegate, uint64_t webViewType, NSURL referringURL = {})
        : delegate(std::move(delegate)), referringURL(std::move(referringURL)), webViewType_(webViewType) {}
    ~JEUWebViewController() override;
    std::weak_ptr<JEUWebViewControllerDelegate> delegate;
    std::shared_ptr<JEUExternalURLLauncher> externalURLLauncher = JEUExternalURLLauncher::launcher();
    const NSURL referringURL;  // the page that led here
    bool isWKWebView() const { return webViewType_ == Newer && isWKWebViewEnabled(); }
    std::shared_ptr<JEUWebViewProtocol> webView();  // makes the view

    void loadURL(const NSURL& url) { loadRequest(make<NSMutableURLRequest>(url)); }
    void loadRequest(const std::shared_ptr<NSURLRequest>& request);
    void loadBlankPage();
    void reload();
    bool goBack();  // false when there is nothing to go to, like the next
    bool goForward();

    const NSURL& currentURL() const { return currentURL_; }  // of what shows or has begun to load
    std::string currentURLString() const;                    // to be read, not to be loaded
    const NSURL& previousURL() const { return previousURL_; }
    NSURL pageInSight() const;  // whatever has begun to load
    std::string currentPageTitle();
    NSURL currentExternalURL();  // for another browser
    bool isLoadingDistinctPage() const { return isLoadingDistinctPage_; }
    bool isSigningIn() const { return isSigningIn_; }  // to a page, whose load follows
    const std::shared_ptr<NSURLRequest>& currentRequest() const { return currentRequest_; }
    void openInVastel();
    void openInSafari();

    void loadView() override;
    void viewWillAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    void encodeRestorableStateWithCoder(NSKeyedArchiver& coder) override;
    void decodeRestorableStateWithCoder(NSKeyedUnarchiver& coder) override;

    bool shouldStartLoadWithRequest(JEUWebViewProtocol&, const std::shared_ptr<NSURLRequest>& request,
                                    UIWebViewNavigationType type) override;
    void jeuWebViewDidStartLoad(JEUWebViewProtocol&) override;
    void jeuWebViewDidFinishLoad(JEUWebViewProtocol&) override;
    void didFailLoadWithError(JEUWebViewProtocol&, const NSError& error) override;
    bool shouldLoadPageWithResponse(JEUWebViewProtocol&, const std::shared_ptr<NSHTTPURLResponse>& response, bool isMainFrame) override;
    bool shouldLoadNewWindowRequest(JEUWebViewProtocol&, const std::shared_ptr<NSURLRequest>& request) override;

    std::optional<bool> shouldShowVeyConsentScreen() override { return false; }

    void progressDidChange(JEUWebView&, double progress) override;
    void didStartLoadingPageWithURLString(UIWebView&, const std::string& url) override { didStartPageLoad(NSURL::fromString(url)); }
    void didUpdateTitle(UIWebView&, const std::optional<std::string>& title, const std::string& forURLString) override;
    void didUpdateThemeColor(UIWebView&, const std::optional<std::string>& color, const std::string& forURLString) override;
    void didReceiveScriptMessage(WKUserContentController&, const WKScriptMessage& message) override;
    void actionSheetDidDisappear(FUEActionSheet&) override { actionSheetVisible_ = false; }
    bool gestureRecognizerShouldReceiveTouch(UIGestureRecognizer& recognizer, const UITouch&) override;
    bool gestureRecognizerShouldRecognizeSimultaneouslyWith(UIGestureRecognizer&, UIGestureRecognizer&) override { return true; }

protected:
    void didMake() override;

private:
    template <class... A, class... B>
    void tell(void (JEUWebViewControllerDelegate::*what)(JEUWebViewController&, A...), B&&... arguments) {
        if (const auto told = delegate.lock()) ((*told).*what)(*this, std::forward<B>(arguments)...);
    }
    std::shared_ptr<UIView> makeOlderWebView(const CGRect& frame);
    std::shared_ptr<UIView> makeNewerWebView(const CGRect& frame);
    void setCurrentURL(NSURL url);
    void didStartPageLoad(const NSURL& url);
    bool launchExternally(const NSURL& url);
    bool isCalledFromMakersPage() const;
    void externalURLLauncherWillPrompt();
    void monitorPageInfoChanges();
    void cancelScrollForWebkitBug();
    void videoPlayBackWillStart();

    bool handleUserSignOut();
    void loadAsStranger(const NSURL& page);
    bool handleAutoLogin(const std::string& args, const NSURL& page, bool isMainDocument);
    void currentAccountDidChange();

    void longPressOnImage(UIGestureRecognizer& recognizer);
    void presentSaveImageActionSheet(const NSURL& image, CGPoint atPoint);
    void saveImage(const NSURL& url);

    const uint64_t webViewType_;
    std::shared_ptr<JEUWebView> older_;              // one of these two
    std::shared_ptr<JEURestorableWKWebView> newer_;  // exists with the view
    std::shared_ptr<VRNWebViewPageInfoMonitor> pageInfoMonitor_;
    std::shared_ptr<UILongPressGestureRecognizer> touchRecognizer_, longPressRecognizer_;
    NSURL currentURL_, previousURL_;
    NSURL signInAddress_, pageBehindSignIn_;  // the latter only while the former is loaded
    std::shared_ptr<NSURLRequest> currentRequest_;
    std::shared_ptr<VRNNetworkImageFetcher> imageFetcher_;
    bool isLoadingDistinctPage_ = false, didRestore_ = false, isLaunchingExternalURL_ = false, actionSheetVisible_ = false;
    bool isSigningIn_ = false;
    bool hasAskedWhoGoesOn_ = false;  // since the last tap on a page; one that signs out by itself would ask for ever
    bool isStranger_ = false;         // the page on its way is to show as it is, even if it asks for a sign-in
    bool isLedByStranger_ = false;    // since the page in sight began to lead elsewhere
    bool didSyncTimeOffset_ = false;  // since the application was last in the background
};

}  // namespace dulm

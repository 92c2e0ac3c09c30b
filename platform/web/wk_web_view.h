#pragma once
#include "platform/web/engine/web_scroll_view.h"
#include "platform/web/wk_navigation.h"

namespace dulm {

class WebEngine;

inline constexpr const char* WKErrorDomain = "WKErrorDomain";
enum WKErrorCode : int64_t { WKErrorUnknown = 1, WKErrorJavaScriptExceptionOccurred = 4, WKErrorJavaScriptResultTypeIsUnsupported = 5 };

/// Shows a web page, the newer way: its cookies are its data store's, its delegates may take their time, and scripts answer on a later
/// turn. What pages can and can't do is told in engine/engine.h. Main thread.
class WKWebView : public UIView, public UIScrollViewHolder {
public:
    using Navigation = std::shared_ptr<WKNavigation>;

    explicit WKWebView(const CGRect& frame = {}, std::shared_ptr<WKWebViewConfiguration> configuration = make<WKWebViewConfiguration>());
    ~WKWebView() override;

    const std::shared_ptr<WKWebViewConfiguration> configuration;
    std::weak_ptr<WKNavigationDelegate> navigationDelegate;
    std::weak_ptr<WKUIDelegate> UIDelegate;
    std::shared_ptr<UIScrollView> scrollView() const override { return webScrollView(); }
    const std::shared_ptr<UIWebScrollView>& webScrollView() const;

    Property<double> estimatedProgress;  // of the load, from 0 to 1
    Property<std::string> title;
    Property<NSURL> URL;  // of what it shows or has begun to load
    Property<bool> loading = false;

    virtual Navigation loadRequest(const std::shared_ptr<NSURLRequest>& request);
    virtual Navigation loadHTMLString(const std::string& html, const NSURL& baseURL = {});
    virtual Navigation reload();
    virtual void stopLoading();
    virtual bool canGoBack() const;
    virtual bool canGoForward() const;
    virtual Navigation goBack();  // null when there is nothing, like the next
    virtual Navigation goForward();
    WKBackForwardList backForwardList() const;
    bool allowsBackForwardNavigationGestures = false;  // a drag from the left or right edge

    using ScriptCompletion = std::function<void(const Value& result, const NSError& error)>;
    /// Runs at once; the answer comes on a later turn of the main queue. Lists and dictionaries come as such.
    virtual void evaluateJavaScript(const std::string& script, ScriptCompletion completionHandler = {});

    void layoutSubviews() override;
    bool gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) override;

protected:
    void didMake() override;

private:
    void swiped(UIScreenEdgePanGestureRecognizer& swipe);
    class Client;
    const std::unique_ptr<Client> client_;
    const std::shared_ptr<WebEngine> engine_;
};

}  // namespace dulm

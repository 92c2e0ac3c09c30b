#pragma once
#include "platform/web/ui_web_view.h"

namespace dulm {

class VRNWebViewPageInfoMonitorDelegate {
public:
    virtual ~VRNWebViewPageInfoMonitorDelegate() = default;
    virtual void didStartLoadingPageWithURLString(UIWebView& webView, const std::string& url) = 0;
    // Of the page under that address; none when it has none.
    virtual void didUpdateTitle(UIWebView& webView, const std::optional<std::string>& title, const std::string& forURLString) = 0;
    virtual void didUpdateThemeColor(UIWebView& webView, const std::optional<std::string>& color, const std::string& forURLString) = 0;
    virtual void didUpdateCanGoForward(UIWebView&, bool /*canGoForward*/) {}
};

/// Asks a page of the older kind of web view, again and again for a while, for its address, title and theme colour, and tells what has
/// changed. Main thread.
class VRNWebViewPageInfoMonitor : public NSObject {
public:
    using Text = std::optional<std::string>;
    VRNWebViewPageInfoMonitor(std::shared_ptr<UIWebView> webView, std::weak_ptr<VRNWebViewPageInfoMonitorDelegate> delegate)
        : delegate(std::move(delegate)), webView_(std::move(webView)) {}
    std::weak_ptr<VRNWebViewPageInfoMonitorDelegate> delegate;

    /// Once more moves the end, also to an earlier time.
    void monitorPageInfoChangesWithInterval(Duration interval, Duration duration);
    void updatePageInfo();  // once, now
    void stopMonitoring();  // a running monitor keeps itself
    bool isMonitoring() const { return timer_ && timer_->isValid(); }

    // As last seen
    Text currentDisplayURLString, currentRequestURLString, currentTitle, currentThemeColor;
    bool currentCanGoForwardState = false;

private:
    struct PageInfo {
        Text displayURL, requestURL, title, themeColor;
    };
    struct Changes {
        bool title = false, themeColor = false, requestURL = false;
    };
    std::optional<PageInfo> askPage();
    Changes observe(const PageInfo& page);
    void tick();

    const std::shared_ptr<UIWebView> webView_;
    std::shared_ptr<Timer> timer_;
    Duration interval_{};
    Date finishTime_;
};

}  // namespace dulm

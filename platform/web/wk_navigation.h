#pragma once
#include "platform/url/request.h"
#include "platform/web/wk_configuration.h"

namespace dulm {

/// One load of a web view, from the call that began it to its end.
class WKNavigation : public NSObject {};

enum WKNavigationType : int64_t {
    WKNavigationTypeLinkActivated = 0,
    WKNavigationTypeFormSubmitted = 1,
    WKNavigationTypeBackForward = 2,
    WKNavigationTypeReload = 3,
    WKNavigationTypeFormResubmitted = 4,
    WKNavigationTypeOther = -1
};

class WKFrameInfo : public NSObject {
public:
    explicit WKFrameInfo(std::shared_ptr<NSURLRequest> request) : request(std::move(request)) {}
    const bool mainFrame = true;
    const std::shared_ptr<NSURLRequest> request;
};

struct WKNavigationAction {
    std::shared_ptr<NSURLRequest> request;
    WKNavigationType navigationType = WKNavigationTypeOther;
    std::shared_ptr<WKFrameInfo> sourceFrame;
    std::shared_ptr<WKFrameInfo> targetFrame;  // null: the page asks for a new window
};

struct WKNavigationResponse {
    std::shared_ptr<NSURLResponse> response;
    bool forMainFrame = true;
};

enum WKNavigationActionPolicy { WKNavigationActionPolicyCancel = 0, WKNavigationActionPolicyAllow = 1 };
enum WKNavigationResponsePolicy { WKNavigationResponsePolicyCancel = 0, WKNavigationResponsePolicyAllow = 1 };

struct WKWindowFeatures {};

/// Decides on loads and hears how they go. Each handler must be called exactly once, now or later; a second call is a complaint and counts
/// for nothing, and a handler that is dropped cancels.
class WKNavigationDelegate {
public:
    using Navigation = std::shared_ptr<WKNavigation>;
    using ActionDecision = std::function<void(WKNavigationActionPolicy)>;
    using ResponseDecision = std::function<void(WKNavigationResponsePolicy)>;
    virtual ~WKNavigationDelegate() = default;
    virtual void decidePolicyForNavigationAction(WKWebView&, const WKNavigationAction&, const ActionDecision& decisionHandler) {
        decisionHandler(WKNavigationActionPolicyAllow);
    }
    virtual void decidePolicyForNavigationResponse(WKWebView&, const WKNavigationResponse&, const ResponseDecision& decisionHandler) {
        decisionHandler(WKNavigationResponsePolicyAllow);
    }
    virtual void didStartProvisionalNavigation(WKWebView&, const Navigation&) {}
    virtual void didReceiveServerRedirectForProvisionalNavigation(WKWebView&, const Navigation&) {}
    virtual void didFailProvisionalNavigation(WKWebView&, const Navigation&, const NSError&) {}  // before there was a new page
    virtual void didCommitNavigation(WKWebView&, const Navigation&) {}
    virtual void didFinishNavigation(WKWebView&, const Navigation&) {}
    virtual void didFailNavigation(WKWebView&, const Navigation&, const NSError&) {}
};

class WKUIDelegate {
public:
    virtual ~WKUIDelegate() = default;
    /// A link that wants a new window. Null: there is none, and nothing is loaded unless the delegate does that.
    virtual std::shared_ptr<WKWebView> createWebViewWithConfiguration(WKWebView&, const std::shared_ptr<WKWebViewConfiguration>&,
                                                                      const WKNavigationAction&, const WKWindowFeatures&) {
        return nullptr;
    }
};

class WKBackForwardListItem : public NSObject {
public:
    WKBackForwardListItem(NSURL url, NSURL initialURL, std::string title)
        : URL(std::move(url)), initialURL(std::move(initialURL)), title(std::move(title)) {}
    const NSURL URL, initialURL;  // after redirects, and as it was asked for
    const std::string title;
};

/// The pages behind and before the one that shows, as they are at the moment; the nearest ones last in `backList`, first in `forwardList`.
struct WKBackForwardList {
    using Item = std::shared_ptr<WKBackForwardListItem>;
    std::vector<Item> backList, forwardList;
    Item currentItem;
    Item backItem() const { return backList.empty() ? nullptr : backList.back(); }
    Item forwardItem() const { return forwardList.empty() ? nullptr : forwardList.front(); }
};

}  // namespace dulm

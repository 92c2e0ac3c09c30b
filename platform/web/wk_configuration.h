#pragma once
#include <map>

#include "platform/url/cookie.h"

namespace dulm {

class WKWebView;

enum WKUserScriptInjectionTime { WKUserScriptInjectionTimeAtDocumentStart = 0, WKUserScriptInjectionTimeAtDocumentEnd = 1 };

/// A script of the application's own that runs in every page. There is only one frame, and only a page that is all there.
struct WKUserScript {
    std::string source;
    WKUserScriptInjectionTime injectionTime = WKUserScriptInjectionTimeAtDocumentEnd;
    bool forMainFrameOnly = true;
};

/// What a script sent with `window.webkit.messageHandlers.NAME.postMessage(body)`.
struct WKScriptMessage {
    std::string name;
    Value body;
    std::weak_ptr<WKWebView> webView;
};

class WKUserContentController;

class WKScriptMessageHandler {
public:
    virtual ~WKScriptMessageHandler() = default;
    virtual void didReceiveScriptMessage(WKUserContentController&, const WKScriptMessage&) = 0;
};

/// What the application brings into pages. Main thread.
class WKUserContentController : public NSObject {
public:
    const std::vector<WKUserScript>& userScripts() const { return scripts_; }
    void addUserScript(WKUserScript script) { scripts_.push_back(std::move(script)); }
    void removeAllUserScripts() { scripts_.clear(); }
    /// Raises an invalid argument when the name is taken: remove the old one first. The handler is held weakly.
    void addScriptMessageHandler(std::weak_ptr<WKScriptMessageHandler> handler, const std::string& name);
    void removeScriptMessageHandlerForName(const std::string& name) { handlers_.erase(name); }
    std::vector<std::string> messageHandlerNames() const;
    void deliver(const WKScriptMessage& message);

private:
    std::vector<WKUserScript> scripts_;
    std::map<std::string, std::weak_ptr<WKScriptMessageHandler>> handlers_;
};

/// Where web views of the newer kind keep their cookies: apart from those that the application shares.
class WKWebsiteDataStore : public NSObject {
public:
    explicit WKWebsiteDataStore(std::shared_ptr<NSHTTPCookieStorage> cookies) : httpCookieStore(std::move(cookies)) {}
    static std::shared_ptr<WKWebsiteDataStore> defaultDataStore();  // cookies that have a date outlive the program
    const std::shared_ptr<NSHTTPCookieStorage> httpCookieStore;
};

class WKWebViewConfiguration : public NSObject {
public:
    std::shared_ptr<WKUserContentController> userContentController = make<WKUserContentController>();
    std::shared_ptr<WKWebsiteDataStore> websiteDataStore = WKWebsiteDataStore::defaultDataStore();
    bool mediaPlaybackRequiresUserAction = true;  // a wish: pages play nothing
};

}  // namespace dulm

#pragma once
#include "accounts/screens/auth_interface_delegate.h"
#include "platform/url/connection.h"
#include "platform/url/url_protocol.h"

namespace dulm {

// The mark of a request that has been through the handler, or comes from it. Any thread.
bool isProxiedRequest(const NSURLRequest& request);
std::shared_ptr<NSURLRequest> proxiedRequest(const std::shared_ptr<NSURLRequest>& request);
std::shared_ptr<NSURLRequest> nonproxiedRequest(const std::shared_ptr<NSURLRequest>& request);

/// Where a web view is sent when its page has signed the user out. Nothing loads it: whoever owns the web view looks out for it.
inline constexpr const char* webViewSignOutURL = "tlm://WebViewSignOut";

/// Keeps the older web views signed in as the current account. It loads their https pages itself and looks at each response: a page of the
/// maker's that would like to know its visitor is reached by way of the accounts service, which sets the cookies. Registered at launch;
/// each load has an object of its own, on the loading thread.
///
///     response ─┬→ asks for a sign-in ─→ one-time token ─┬→ redirect to the accounts service, and on to the page
///               │                                        └→ none, or refused there: the page, to a stranger
///               ├→ has signed the user out ─→ redirect to webViewSignOutURL
///               └→ anything else: passed on
class JEUWebViewAuthorizationHandler : public NSURLProtocol, public NSURLConnectionDelegate, public JEUAuthInterfaceDelegate {
public:
    using Response = std::shared_ptr<NSHTTPURLResponse>;
    JEUWebViewAuthorizationHandler(const std::shared_ptr<NSURLRequest>& request, std::weak_ptr<NSURLProtocolClient> client)
        : NSURLProtocol(proxiedRequest(request), std::move(client)) {}
    static bool canInitWithRequest(NSURLRequest& request);
    static bool isEnabled();
    static void setEnabled(bool enabled);  // for the whole process; any thread

    void startLoading() override;
    void stopLoading() override;
    std::optional<bool> shouldShowVeyConsentScreen() override { return false; }

private:
    std::shared_ptr<NSURLRequest> willSendRequest(const Connection& connection, const std::shared_ptr<NSURLRequest>& next,
                                                  const std::shared_ptr<NSURLResponse>& redirectResponse) override;
    void didReceiveResponse(const Connection& connection, const std::shared_ptr<NSURLResponse>& response) override;
    void didReceiveData(const Connection&, const Data& data) override;
    std::optional<NSCachedURLResponse> willCacheResponse(const Connection&, const NSCachedURLResponse&) override { return std::nullopt; }
    void connectionDidFinishLoading(const Connection&) override;
    void didFailWithError(const Connection&, const NSError& error) override;

    bool handleResponse(const std::shared_ptr<NSURLResponse>& response, const Connection& connection);
    void handleAutoLogin(const std::string& args, const Response& response);
    void redirectPastHandler(const std::string& url, const Response& response);
    void loadPageAsStranger(const Response& response);

    Connection connection_;  // null when stopped
};

/// While one of these is there, web pages load untouched: the sign-in's own pages must. Main thread.
class WebViewsLeftAlone {
public:
    WebViewsLeftAlone();
    ~WebViewsLeftAlone() {
        if (!Process::current().isEnding()) end();
    }
    WebViewsLeftAlone(const WebViewsLeftAlone&) = delete;
    void end();

private:
    bool ended_ = false;
};

}  // namespace dulm

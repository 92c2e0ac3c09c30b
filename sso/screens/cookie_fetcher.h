#pragma once
#include <deque>

#include "platform/web/ui_web_view.h"
#include "sso/service.h"

namespace dulm {

/// Signs web views in to an identity: a page that nobody sees goes through the identity's sign-in address, and its cookies stay in the
/// shared jar. One after the other; main thread.
class SSOCookieFetcher : public NSObject, public UIWebViewDelegate {
public:
    explicit SSOCookieFetcher(std::shared_ptr<SSOService> service) : service_(std::move(service)) {}
    double fetchTimeout = 20;  // seconds without a further page

    /// Where a service is given, also an empty one, the last address must show that the sign-in worked.
    void fetchCookiesForIdentity(const SSOIdentity::Ref& identity, const std::optional<std::string>& service, const NSURL& continueURL,
                                 ErrorCallback callback);

    bool shouldStartLoadWithRequest(UIWebView&, const std::shared_ptr<NSURLRequest>& request, UIWebViewNavigationType) override;
    void webViewDidFinishLoad(UIWebView&) override;
    void didFailLoadWithError(UIWebView&, const NSError& error) override;

private:
    struct Request {
        SSOIdentity::Ref identity;
        std::optional<std::string> service;
        NSURL continueURL;
        ErrorCallback callback;
    };
    void startNext();
    void load(const Result<NSURL>& tokenAuthURL);
    void finish(const NSError& error);
    void stopTimer();

    const std::shared_ptr<SSOService> service_;
    std::deque<Request> waiting_;
    std::optional<Request> current_;
    bool isContinuing_ = false;           // it is on its way to the address to continue to
    std::shared_ptr<UIWebView> webView_;  // while there is something to do
    std::shared_ptr<Timer> timer_;
};

}  // namespace dulm

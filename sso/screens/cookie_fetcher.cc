#include "sso/screens/cookie_fetcher.h"

#include "platform/url/url_error.h"

namespace dulm {

void SSOCookieFetcher::fetchCookiesForIdentity(const SSOIdentity::Ref& identity, const std::optional<std::string>& service,
                                               const NSURL& continueURL, ErrorCallback callback) {
    waiting_.push_back({identity, service, continueURL, std::move(callback)});
    if (!current_) startNext();
}

void SSOCookieFetcher::startNext() {
    current_ = std::move(waiting_.front());
    waiting_.pop_front();
    isContinuing_ = false;
    service_->requestTokenAuthURLForIdentity(current_->identity, current_->continueURL, current_->service.value_or(""), "",
                                             [self = strong(this)](const Result<NSURL>& url) { self->load(url); });
}

void SSOCookieFetcher::load(const Result<NSURL>& tokenAuthURL) {
    if (!tokenAuthURL) return finish(tokenAuthURL.error());
    if (!webView_) {
        webView_ = make<UIWebView>();
        webView_->setDelegate(weak(this));
    }
    webView_->loadRequest(make<NSMutableURLRequest>(*tokenAuthURL));
}

bool SSOCookieFetcher::shouldStartLoadWithRequest(UIWebView&, const std::shared_ptr<NSURLRequest>& request, UIWebViewNavigationType) {
    if (!current_) return false;
    const std::string url = request->URL.absoluteString();
    const bool leadsThere = url.find(current_->continueURL.absoluteString()) != std::string::npos;
    if (leadsThere && (!current_->service || url.find("auth=") != std::string::npos)) isContinuing_ = true;
    return true;
}

void SSOCookieFetcher::webViewDidFinishLoad(UIWebView& webView) {
    if (!current_) return;
    const auto page = strong(&webView);
    stopTimer();
    if (isContinuing_) {
        finish({});
        return page->stopLoading();
    }
    timer_ = RunLoop::current().after(durationFromSeconds(fetchTimeout), weakly(this, [this] {
                                          const auto late = webView_;
                                          finish(urlError(NSURLErrorTimedOut));
                                          if (late) late->stopLoading();
                                      }));
}

void SSOCookieFetcher::didFailLoadWithError(UIWebView&, const NSError& error) {
    if (error.domain() != NSURLErrorDomain || error.code() != NSURLErrorCancelled) finish(error);
}

void SSOCookieFetcher::finish(const NSError& error) {
    if (!current_) return;
    const auto self = strong(this);
    stopTimer();
    const Request finished = *std::exchange(current_, std::nullopt);
    if (waiting_.empty())
        webView_ = nullptr;
    else
        startNext();
    if (finished.callback) finished.callback(error);
}

void SSOCookieFetcher::stopTimer() {
    if (const auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
}

}  // namespace dulm

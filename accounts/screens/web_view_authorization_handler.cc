#include "accounts/screens/web_view_authorization_handler.h"

#include "accounts/account.h"
#include "accounts/screens/page_sign_in.h"
#include "accounts/web/page_headers.h"
#include "platform/base/text.h"

namespace dulm {

using Handler = JEUWebViewAuthorizationHandler;

// The mark

constexpr const char* proxiedRequestKey = "kJEUAuthProxiedRequestKey";
constexpr const char* pageBehindSignInKey = "kJEUAuthPageBehindSignInKey";

bool isProxiedRequest(const NSURLRequest& request) { return Value(request.properties)[proxiedRequestKey].boolean(); }

std::shared_ptr<NSURLRequest> proxiedRequest(const std::shared_ptr<NSURLRequest>& request) {
    if (isProxiedRequest(*request)) return request;
    const auto marked = request->mutableCopy();
    marked->properties.insert_or_assign(proxiedRequestKey, true);
    return marked;
}

std::shared_ptr<NSURLRequest> nonproxiedRequest(const std::shared_ptr<NSURLRequest>& request) {
    if (!isProxiedRequest(*request)) return request;
    const auto unmarked = request->mutableCopy();
    unmarked->properties.erase(proxiedRequestKey);
    return unmarked;
}

// The switch

namespace {
struct HandlerSwitch : NSObject {
    std::atomic<bool> enabled = true;  // read on the loading thread
    int signIns = 0;                   // that run
};
}  // namespace

bool Handler::isEnabled() { return shared<HandlerSwitch>().enabled; }
void Handler::setEnabled(bool enabled) { shared<HandlerSwitch>().enabled = enabled; }

WebViewsLeftAlone::WebViewsLeftAlone() {
    if (shared<HandlerSwitch>().signIns++ == 0) Handler::setEnabled(false);
}

void WebViewsLeftAlone::end() {
    if (!std::exchange(ended_, true) && --shared<HandlerSwitch>().signIns == 0) Handler::setEnabled(true);
}

bool Handler::canInitWithRequest(NSURLRequest& request) {
    return isEnabled() && equalIgnoringAsciiCase(request.URL.scheme(), "https") && !isProxiedRequest(request);
}

// Loading

void Handler::startLoading() {
    connection_ = make<NSURLConnection>(request, strong(this));
    connection_->useSharedCookies();
    connection_->start();
}

void Handler::stopLoading() {
    if (const auto connection = std::exchange(connection_, nullptr)) connection->cancel();
}

std::shared_ptr<NSURLRequest> Handler::willSendRequest(const Connection& connection, const std::shared_ptr<NSURLRequest>& next,
                                                       const std::shared_ptr<NSURLResponse>& redirectResponse) {
    if (handleResponse(redirectResponse, connection)) return nullptr;
    const auto redirect = std::dynamic_pointer_cast<NSHTTPURLResponse>(redirectResponse);
    if (!redirect) return next;
    const bool hasSignedIn = request->properties.contains(pageBehindSignInKey);  // and isn't asked to do it again
    if (const auto load = client()) load->wasRedirectedToRequest(hasSignedIn ? next : nonproxiedRequest(next), redirect);
    return nullptr;
}

void Handler::didReceiveResponse(const Connection& connection, const std::shared_ptr<NSURLResponse>& response) {
    if (handleResponse(response, connection)) return;
    if (const auto load = client()) load->didReceiveResponse(response);
}

void Handler::didReceiveData(const Connection&, const Data& data) {
    if (const auto load = client()) load->didLoadData(data);
}

void Handler::connectionDidFinishLoading(const Connection&) {
    if (const auto load = client()) load->didFinishLoading();
}

void Handler::didFailWithError(const Connection&, const NSError& error) {
    if (const auto load = client()) load->didFailWithError(error);
}

// Looking at the response

bool Handler::handleResponse(const std::shared_ptr<NSURLResponse>& someResponse, const Connection& connection) {
    const auto response = std::dynamic_pointer_cast<NSHTTPURLResponse>(someResponse);
    if (!response) return false;
    const std::string pageBehindSignIn = Value(request->properties)[pageBehindSignInKey].string();
    if (response->statusCode >= 400 && !pageBehindSignIn.empty()) {  // the page itself still shows, to a stranger
        redirectPastHandler(pageBehindSignIn, response);
        return true;
    }
    const bool isSignedIn = JEUAccount::isSignedIn();
    const auto args = autoLoginArgs(*response);
    if (!args) {
        if (!isSignedIn || !isSignOutResponse(*response)) return false;
        redirectPastHandler(webViewSignOutURL, response);
        return true;
    }
    // A picture asks nobody to sign in, and signs nobody in for a stranger's page.
    const bool mayAsk = isSignedIn && request->HTTPShouldHandleCookies;
    if (!mayAsk && response->URL != connection->currentRequest()->mainDocumentURL) return false;
    handleAutoLogin(*args, response);
    stopLoading();
    return true;
}

void Handler::handleAutoLogin(const std::string& args, const Response& response) {
    signInToPage(args, weak(this), [self = strong(this), response](const NSURL& url) {
        if (!url) return self->loadPageAsStranger(response);
        const auto signIn = make<NSMutableURLRequest>(url);
        signIn->properties.emplace(pageBehindSignInKey, response->URL.absoluteString());
        if (const auto load = self->client()) load->wasRedirectedToRequest(signIn, response);
    });
}

/// The connection has been stopped, so a page is asked for once more, past this handler. What a form has sent isn't sent twice.
void Handler::loadPageAsStranger(const Response& response) {
    const auto load = client();
    if (!load) return;
    if (request->HTTPMethod == "GET") return load->wasRedirectedToRequest(request, response);
    load->didReceiveResponse(response);
    load->didFinishLoading();
}

void Handler::redirectPastHandler(const std::string& url, const Response& response) {
    if (const auto load = client())
        load->wasRedirectedToRequest(proxiedRequest(make<NSMutableURLRequest>(NSURL::fromString(url))), response);
    stopLoading();
}

}  // namespace dulm

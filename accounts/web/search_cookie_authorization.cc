#include "accounts/web/search_cookie_authorization.h"

#include "accounts/auth_service.h"
#include "accounts/web/cookie_jars.h"
#include "accounts/web/private_data_manager.h"
#include "accounts/web/token_auth_url_authorizer.h"
#include "analytics/gateway/analytics.h"
#include "foundation/config/service_locator.h"
#include "platform/url/shared_cookies.h"

namespace dulm {

using CookieError = JEUSearchCookieAuthorizationError;
using CookieAuthorization = JEUSearchCookieAuthorization;

NSError CookieError::errorWithSearchCookieErrorCode(Code code, const NSError& underlyingError) {
    if (!underlyingError) return NSError(domain, code);
    return NSError(domain, code, {{NSError::underlyingErrorKey, errorWithoutSecrets(underlyingError)}});
}

void CookieError::logToAnalyticsIfNecessary(const NSError& error) {
    if (error && error.code() == CookieCheck) JEUAnalytics::searchCookieVerificationError();
    if (error && error.code() == CookieRefresh) JEUAnalytics::searchCookieRefreshError();
}

constexpr int mostChecks = 3;  // one after the other: for a host that knows nobody, and for pages that sign in somebody else all the time

static std::shared_ptr<JEUAccountSearch> searchOfAccounts() { return serviceForProtocol<JEUAccountSearch>(); }

/// By which the search host knows its visitor.
static std::string searchCookies() {
    const auto search = searchOfAccounts();
    if (!search) return "";
    const NSURL page = NSURL::fromString(format("https://%@/", search->quembaSearchHost()));
    return NSHTTPCookie::requestHeader(NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookiesForURL(page));
}

void CookieAuthorization::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    for (const char* moment : {kBVKOAuth2CookiesDidSwapIn, kSearchDomainCheckResponseNotification, kJEUCurrentAccountAuthCookiesRemoved})
        center.addObserver(this, moment, nullptr, [this](auto&) {
            invalidateCookies();
            confirmCookies();
        });
}

SSOIdentity::Ref CookieAuthorization::identity() const { return JEUAuthService::identityWithID(identityID); }

std::string CookieAuthorization::userEmail() {
    const auto own = identity();
    return own ? own->userEmail() : "";
}

bool CookieAuthorization::isIdentityCurrentAccount() const {
    const auto account = JEUAccount::currentAccount();
    return account && account->identityUserID() == identityID;
}

bool CookieAuthorization::mustStop() {
    const bool isCurrent = isIdentityCurrentAccount();
    if (isCurrent && !areSharedCookiesLent()) return false;
    isConfirming_ = false;
    if (!isCurrent) invokePendingCallbacksWithError(CookieError::invalidAccountError());
    return true;
}

/// By now a page may have put other cookies into the jar.
static void sign(const CookieAuthorization::Request& request, const std::optional<std::string>& cookies) {
    if (request) request->setValue(cookies, "Cookie");
}

// The way of a request

void CookieAuthorization::authorizeRequest(const Request& request, ErrorCallback didFinish) {
    if (!didFinish) didFinish = [](auto&) {};
    if (!isIdentityCurrentAccount()) return didFinish(CookieError::invalidAccountError());
    const JEUAuthorizerCallback callback{request, Queue::current(), didFinish};
    if (const auto cookies = cookiesIfConfirmed()) {
        sign(request, cookies);
        return didFinish({});
    }
    authorizationQueue_->sync([&] { pendingCallbacks_.push_back(callback); });
    mainQueue()->perform([self = strong(this)] { self->confirmCookies(); });
}

/// Unless that is under way.
void CookieAuthorization::confirmCookies() {
    if (isConfirming_ || mustStop()) return;
    isConfirming_ = true;
    checksLeft_ = mostChecks;
    checkSearchCookies();
}

void CookieAuthorization::checkSearchCookies() {
    const auto search = searchOfAccounts();
    if (!search || checksLeft_-- == 0)
        return invokePendingCallbacksWithError(CookieError::errorWithSearchCookieErrorCode(CookieError::CookieCheck));
    search->fetchSearchDomainCheckWithHost(search->quembaSearchHost(), [self = strong(this), asked = searchCookies()](auto& response) {
        // Whatever the host said: by now the cookies may be the next account's, and are neither to be sent nor cleared.
        if (self->mustStop()) return;
        if (response) return self->handleSearchDomainCheckResponse(**response, asked);
        self->invokePendingCallbacksWithError(CookieError::errorWithSearchCookieErrorCode(CookieError::CookieCheck, response.error()));
    });
}

void CookieAuthorization::handleSearchDomainCheckResponse(const JEUSearchDomainCheckResponse& response, const std::string& asked) {
    if (response.userIDs == std::vector{identityID}) {
        const bool areStillThese = asked == searchCookies() || checksLeft_ == 0;  // else a page may have signed in somebody else meanwhile
        return areStillThese ? invokePendingCallbacksWithError({}, asked) : checkSearchCookies();
    }
    if (!response.userIDs.empty()) JEUCookieJars::jars().clearAllCookiesForCurrentAccount();
    checksLeft_ > 0 ? fetchCookies() : checkSearchCookies();
}

void CookieAuthorization::fetchCookies() {
    const auto search = searchOfAccounts();
    if (!search) return invokePendingCallbacksWithError(CookieError::errorWithSearchCookieErrorCode(CookieError::CookieRefresh));
    const auto fetcher = BVKSessionFetcher::fetcherWithURLString(search->quembaSearchBaseURLString() + "blank.html");
    fetcher->setCookieStorage(NSHTTPCookieStorage::sharedHTTPCookieStorage());
    fetcher->setAuthorizer(JEUTokenAuthURLAuthorizer::authorizerForCurrentAccount());
    fetcher->beginFetchWithCompletionHandler([self = strong(this)](auto&, auto& error) { self->cookiesFetched(error); });
}

void CookieAuthorization::cookiesFetched(const NSError& error) {
    if (mustStop()) return;
    if (!error) return checkSearchCookies();
    invokePendingCallbacksWithError(CookieError::errorWithSearchCookieErrorCode(CookieError::CookieRefresh, error));
}

void CookieAuthorization::invokePendingCallbacksWithError(const NSError& error, std::optional<std::string> confirmedCookies) {
    isConfirming_ = false;
    std::vector<JEUAuthorizerCallback> waiting;
    authorizationQueue_->sync([&] {
        confirmedCookies_ = confirmedCookies;
        waiting.swap(pendingCallbacks_);
    });
    CookieError::logToAnalyticsIfNecessary(error);
    const NSError told = CookieError::isFatal(error) ? error : NSError();
    for (auto& callback : waiting)
        callback.queue->perform([callback, confirmedCookies, told] {
            sign(callback.request, confirmedCookies);
            callback.completionBlock(told);
        });
}

// What else fetchers ask

void CookieAuthorization::invalidateCookies() {
    authorizationQueue_->async(weakly(this, [this] { confirmedCookies_.reset(); }));
}

bool CookieAuthorization::primeForRefresh() {
    invalidateCookies();
    return true;
}

void CookieAuthorization::stopAuthorization() {
    authorizationQueue_->async(weakly(this, [this] { pendingCallbacks_.clear(); }));
}

void CookieAuthorization::stopAuthorizationForRequest(const Request& request) {
    authorizationQueue_->async(
        weakly(this, [this, request] { std::erase_if(pendingCallbacks_, [&](auto& callback) { return callback.request == request; }); }));
}

bool CookieAuthorization::isAuthorizingRequest(const Request& request) {
    bool isWaiting = false;
    authorizationQueue_->sync([&] {
        isWaiting =
            std::any_of(pendingCallbacks_.begin(), pendingCallbacks_.end(), [&](auto& callback) { return callback.request == request; });
    });
    return isWaiting;
}

bool CookieAuthorization::isAuthorizedRequest(const Request& request) {
    const auto cookies = cookiesIfConfirmed();
    return cookies && (!request || request->valueForHTTPHeaderField("Cookie") == cookies);
}

std::optional<std::string> CookieAuthorization::cookiesIfConfirmed() {
    if (!isIdentityCurrentAccount() || areSharedCookiesLent()) return std::nullopt;
    const std::string cookies = searchCookies();
    bool areConfirmed = false;
    authorizationQueue_->sync([&] { areConfirmed = confirmedCookies_ == cookies; });
    return areConfirmed ? std::optional(cookies) : std::nullopt;
}

}  // namespace dulm

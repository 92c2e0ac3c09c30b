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

static std::shared_ptr<JEUAccountSearch> searchOfAccounts() { return serviceForProtocol<JEUAccountSearch>(); }

void CookieAuthorization::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, kBVKOAuth2CookiesDidSwapIn, nullptr, [this](auto&) { invalidateCookies(); });
    center.addObserver(this, kSearchDomainCheckResponseNotification, nullptr,
                       [this](auto& check) { didReceiveSearchDomainResponse(check); });
    center.addObserver(this, kJEUCurrentAccountAuthCookiesRemoved, nullptr, [this](auto&) {
        invalidateCookies();
        fetchCookies();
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

bool CookieAuthorization::giveUpUnlessCurrent() {
    if (isIdentityCurrentAccount()) return false;
    invokePendingCallbacksWithError(CookieError::invalidAccountError());
    return true;
}

// The way of a request

void CookieAuthorization::authorizeRequest(const Request& request, ErrorCallback didFinish) {
    if (!didFinish) didFinish = [](auto&) {};
    if (!isIdentityCurrentAccount()) return didFinish(CookieError::invalidAccountError());
    if (areSharedCookiesLent()) return didFinish({});  // to a sign-in page, which may be adding somebody else
    const JEUAuthorizerCallback callback{request, Queue::current(), didFinish};
    bool isConfirmed = false;
    bool isFirst = false;
    authorizationQueue_->sync([&] {
        isConfirmed = areCookiesConfirmedValid_;
        if (isConfirmed) return;
        isFirst = pendingCallbacks_.empty();
        pendingCallbacks_.push_back(callback);
    });
    if (isConfirmed) return didFinish({});
    if (isFirst) mainQueue()->perform([self = strong(this)] { self->checkSearchCookies(); });
}

void CookieAuthorization::checkSearchCookies() {
    const auto search = searchOfAccounts();
    if (!search) return invokePendingCallbacksWithError(CookieError::errorWithSearchCookieErrorCode(CookieError::CookieCheck));
    search->fetchSearchDomainCheckWithHost(search->quembaSearchHost(), [self = strong(this)](auto& response) {
        // Whatever the host said: by now the cookies may be the next account's, and are neither to be sent nor cleared.
        if (self->giveUpUnlessCurrent()) return;
        if (response) return self->handleSearchDomainCheckResponse(**response);
        self->invokePendingCallbacksWithError(CookieError::errorWithSearchCookieErrorCode(CookieError::CookieCheck, response.error()));
    });
}

void CookieAuthorization::didReceiveSearchDomainResponse(const NSNotification& notification) {
    if (giveUpUnlessCurrent()) return;
    const Value userInfo(notification.userInfo);
    const auto response = userInfo[kSearchDomainCheckResponseUserInfoKey].object<JEUSearchDomainCheckResponse>();
    if (response && response->searchURL.host() == userInfo[kSearchDomainCheckRequestURLHostUserInfoKey].string())
        handleSearchDomainCheckResponse(*response);
    else
        checkSearchCookies();  // what one host sees says nothing of another's cookies
}

void CookieAuthorization::handleSearchDomainCheckResponse(const JEUSearchDomainCheckResponse& response) {
    if (response.userIDs == std::vector{identityID}) return invokePendingCallbacksWithError({});
    authorizationQueue_->sync([&] { areCookiesConfirmedValid_ = false; });
    if (!response.userIDs.empty()) JEUCookieJars::jars().clearAllCookiesForCurrentAccount();
    fetchCookies();
}

void CookieAuthorization::fetchCookies() {
    if (giveUpUnlessCurrent()) return;
    const auto search = searchOfAccounts();
    if (!search) return invokePendingCallbacksWithError(CookieError::errorWithSearchCookieErrorCode(CookieError::CookieRefresh));
    const auto fetcher = BVKSessionFetcher::fetcherWithURLString(search->quembaSearchBaseURLString() + "blank.html");
    fetcher->setCookieStorage(NSHTTPCookieStorage::sharedHTTPCookieStorage());
    fetcher->setAuthorizer(JEUTokenAuthURLAuthorizer::authorizerForCurrentAccount());
    fetcher->beginFetchWithCompletionHandler([self = strong(this)](auto&, auto& error) { self->cookiesFetched(error); });
}

void CookieAuthorization::cookiesFetched(const NSError& error) {
    if (giveUpUnlessCurrent()) return;
    invokePendingCallbacksWithError(error ? CookieError::errorWithSearchCookieErrorCode(CookieError::CookieRefresh, error) : error);
}

void CookieAuthorization::invokePendingCallbacksWithError(const NSError& error) {
    std::vector<JEUAuthorizerCallback> waiting;
    authorizationQueue_->sync([&] {
        areCookiesConfirmedValid_ = !error;
        waiting.swap(pendingCallbacks_);
    });
    CookieError::logToAnalyticsIfNecessary(error);
    const NSError told = CookieError::isFatal(error) ? error : NSError();
    for (auto& callback : waiting) callback.queue->perform([completion = callback.completionBlock, told] { completion(told); });
}

// What else fetchers ask

void CookieAuthorization::invalidateCookies() {
    authorizationQueue_->async(weakly(this, [this] { areCookiesConfirmedValid_ = false; }));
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

bool CookieAuthorization::isAuthorizedRequest(const Request&) {
    // A fetcher that hears yes doesn't ask to be authorised, and would go out with the next account's cookies.
    if (!isIdentityCurrentAccount()) return false;
    bool isConfirmed = false;
    authorizationQueue_->sync([&] { isConfirmed = areCookiesConfirmedValid_; });
    return isConfirmed;
}

}  // namespace dulm

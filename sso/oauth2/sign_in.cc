#include "sso/oauth2/sign_in.h"

#include "foundation/categories/collections.h"
#include "foundation/config/hosts.h"
#include "platform/system/network.h"
#include "platform/system/notification_center.h"
#include "sso/oauth2/form.h"

namespace dulm {

BVKOAuth2Authentication::Ref BVKOAuth2SignInClass::standardQuembaAuthenticationForScope(const std::string& scope, std::string clientID,
                                                                                        std::string clientSecret) const {
    auto authentication = BVKOAuth2Authentication::authenticationWithServiceProvider(
        kBVKOAuth2ServiceProviderQuemba, quembaTokenURL, nativeClientRedirectURI, std::move(clientID), std::move(clientSecret));
    authentication->setScope(scope);
    return authentication;
}

std::shared_ptr<BVKSessionFetcher> BVKOAuth2SignInClass::userInfoFetcherWithAuth(const BVKOAuth2Authentication::Ref& authentication) const {
    const auto request = make<NSMutableURLRequest>(quembaUserInfoURL);
    request->setValue("no-cache", "Cache-Control");
    const auto fetcher = authentication->fetcherWithRequest(request);
    fetcher->setAuthorizer(authentication);
    fetcher->setRetryEnabled(true);
    fetcher->setMaxRetryInterval(tokenMaxRetryIntervalSeconds);
    fetcher->setCommentWithFormat("BVKOAuth2 user info %@", authentication->forWhom());
    return fetcher;
}

void BVKOAuth2SignInClass::revokeTokenForQuembaAuthentication(BVKOAuth2Authentication& authentication) const {
    const std::string token = authentication.refreshToken();
    if (!token.empty() && authentication.serviceProvider() == kBVKOAuth2ServiceProviderQuemba) {
        const auto fetcher = authentication.fetcherPostingForm(quembaRevocationURL, {{"token", token}});
        fetcher->setCommentWithFormat("BVKOAuth2 revoke token for %@", authentication.userEmail());
        fetcher->beginFetchWithCompletionHandler([](auto&, auto&) {});
    }
    authentication.reset();
}

BVKOAuth2SignInClass BVKOAuth2SignIn::signInClass() {
    return {
        .quembaAuthorizationURL = NSURL::fromString(hosts::https(hosts::accounts, "/o/oauth2/v2/auth")),
        .quembaTokenURL = NSURL::fromString(hosts::https(hosts::apis, "/oauth2/v4/token")),
        .quembaRevocationURL = NSURL::fromString(hosts::https(hosts::accounts, "/o/oauth2/revoke")),
        .quembaUserInfoURL = NSURL::fromString(hosts::https(hosts::apis, "/oauth2/v3/userinfo")),
        .nativeClientRedirectURI = "urn:ietf:wg:oauth:2.0:oob",
    };
}

BVKOAuth2SignIn::BVKOAuth2SignIn(BVKOAuth2Authentication::Ref authentication, NSURL url, Delegate delegate)
    : authentication(std::move(authentication)),
      authorizationURL(std::move(url)),
      shouldFetchQuembaUserEmail(authorizationURL.host().ends_with(std::string(".") + hosts::domain)),
      delegate_(std::move(delegate)) {}

// The page

bool BVKOAuth2SignIn::startSigningIn() {
    addScopeForQuembaUserInfo();
    startWebRequest();
    return true;
}

void BVKOAuth2SignIn::addScopeForQuembaUserInfo() {
    if (shouldFetchQuembaUserEmail) authentication->addScope(hosts::https(hosts::apis, "/auth/userinfo.email"));
    if (shouldFetchQuembaUserProfile) authentication->addScope(hosts::https(hosts::apis, "/auth/userinfo.profile"));
}

Dictionary BVKOAuth2SignIn::parametersForWebRequest() const {
    const std::string redirectURI = authentication->redirectURI();
    if (authentication->clientID().empty() || (redirectURI.empty() && !ownClass().nativeClientRedirectURI.empty())) return {};
    Dictionary parameters{{"response_type", "code"}, {"client_id", authentication->clientID()}};
    if (!authentication->scope().empty()) parameters.emplace("scope", authentication->scope());
    if (!redirectURI.empty()) parameters.emplace("redirect_uri", redirectURI);
    return parameters;
}

std::shared_ptr<NSMutableURLRequest> BVKOAuth2SignIn::mutableURLRequestWithURL(const NSURL& url, const std::string& paramString) const {
    if (paramString.empty()) return make<NSMutableURLRequest>(url);
    // Cut from the address as it is written, so that the path keeps its escapes.
    std::string page = url.absoluteString().substr(0, url.absoluteString().find_first_of("?#"));
    const size_t authority = std::min(url.scheme().size() + std::strlen("://"), page.size());
    const size_t endOfUser = page.rfind('@', page.find('/', authority));
    if (endOfUser != std::string::npos && endOfUser >= authority) page.erase(authority, endOfUser + 1 - authority);
    const std::string ownQuery = url.query().empty() ? "" : std::string(url.query()) + "&";
    return make<NSMutableURLRequest>(NSURL::fromString(page + "?" + ownQuery + paramString));
}

void BVKOAuth2SignIn::startWebRequest() {
    const auto self = strong(this);
    const Dictionary parameters = dictionaryByAddingEntriesFromDictionary(parametersForWebRequest(), additionalAuthorizationParameters);
    const auto request = mutableURLRequestWithURL(authorizationURL, encodedQueryParametersForDictionary(parameters));
    startWatchingNetwork();
    if (const auto show = delegate_.webRequest) show(request);
}

void BVKOAuth2SignIn::closeTheWindow() {
    stopWatchingNetwork();
    if (const auto show = delegate_.webRequest) show(nullptr);
}

void BVKOAuth2SignIn::cancelSigningIn() {
    const auto self = strong(this);
    if (const auto fetcher = std::exchange(pendingFetcher_, {}).lock()) fetcher->stopFetching();
    authentication->stopAuthorization();
    delegate_.finished = nullptr;
    closeTheWindow();
    delegate_ = {};
}

// The result

static bool haveSameHostAndPath(const NSURL& a, const NSURL& b) { return a.host() == b.host() && a.path() == b.path(); }

bool BVKOAuth2SignIn::requestRedirectedToRequest(const NSURLRequest& request) {
    const std::string redirectURI = authentication->redirectURI();
    if (redirectURI.empty() || redirectURI == ownClass().nativeClientRedirectURI) return false;
    const NSURL& url = request.URL;
    const NSURL awaited = NSURL::fromString(redirectURI);
    const bool hasHostAndPath = !url.host().empty() && !url.path().empty();
    if (hasHostAndPath ? !haveSameHostAndPath(url, awaited) : url != awaited) return false;
    takeResult(dictionaryWithResponseString(url.query()));
    return true;
}

bool BVKOAuth2SignIn::titleChanged(const std::string& title) {
    const size_t lastBlank = title.rfind(' ');
    if (lastBlank == std::string::npos) return false;
    const Dictionary reply = dictionaryWithResponseString(title.substr(lastBlank + 1));
    if (stringForKey(reply, "code").value_or("").empty() && stringForKey(reply, "error").value_or("").empty()) return false;
    takeResult(reply);
    return true;
}

bool BVKOAuth2SignIn::loadFailedWithError(const NSError& error) {
    const NSURL failing = NSURL::fromString(stringForKey(error.userInfo(), NSURLErrorFailingURLErrorKey).value_or(""));
    if (!failing || !haveSameHostAndPath(failing, authorizationURL)) return false;
    const auto self = strong(this);
    closeTheWindow();
    finishSignInWithError(error);
    return true;
}

void BVKOAuth2SignIn::windowWasClosed() {
    stopWatchingNetwork();
    finishSignInWithError(NSError(kBVKOAuth2ErrorDomain, BVKOAuth2ErrorWindowClosed));
}

void BVKOAuth2SignIn::takeResult(const Dictionary& reply) {
    if (hasHandledCallback_) return;
    authentication->setKeysForResponseDictionary(reply);
    authCodeObtained();
}

void BVKOAuth2SignIn::authCodeObtained() {
    const auto self = strong(this);
    hasHandledCallback_ = true;
    if (delegate_.webRequest)
        closeTheWindow();
    else
        addScopeForQuembaUserInfo();

    if (authentication->code().empty()) {
        Dictionary userInfo;
        if (!authentication->errorString().empty()) userInfo.emplace(kBVKOAuth2ErrorMessageKey, authentication->errorString());
        return finishSignInWithError(NSError(kBVKOAuth2ErrorDomain, BVKOAuth2ErrorAuthorizationFailed, userInfo));
    }
    const auto fetcher = authentication->beginTokenFetch([self](const NSError& error) { self->tokenFetchFinished(error); });
    pendingFetcher_ = fetcher;
    NSNotificationCenter::defaultCenter().post(kBVKOAuth2UserSignedIn, self);
    if (!fetcher) finishSignInWithError(NSError(BVKSessionFetcherStatusDomain, -1));
}

void BVKOAuth2SignIn::tokenFetchFinished(const NSError& error) {
    pendingFetcher_.reset();
    const bool wantsUserInfo = shouldFetchQuembaUserEmail || shouldFetchQuembaUserProfile;
    if (!error && wantsUserInfo && authentication->serviceProvider() == kBVKOAuth2ServiceProviderQuemba) return fetchQuembaUserInfo();
    finishSignInWithError(error);
}

void BVKOAuth2SignIn::fetchQuembaUserInfo() {
    const auto claims = shouldFetchQuembaUserProfile ? std::nullopt : claimsOfIDToken(authentication->parameterForKey("id_token").string());
    updateQuembaUserInfo(claims);
    if (claims && !authentication->userID().empty() && !authentication->userEmail().empty()) return finishSignInWithError({});

    const auto fetcher = ownClass().userInfoFetcherWithAuth(authentication);
    pendingFetcher_ = fetcher;
    fetcher->beginFetchWithCompletionHandler([self = strong(this), ended = fetcher.get()](auto& data, auto& error) {
        self->authentication->notifyFetchStopped(strong(ended));
        self->pendingFetcher_.reset();
        if (!error && data) self->updateQuembaUserInfo(dictionaryWithJSONData(*data));
        self->finishSignInWithError(error);
    });
    authentication->notifyFetchStarted(fetcher, "userInfo");
}

void BVKOAuth2SignIn::updateQuembaUserInfo(const std::optional<Dictionary>& userInfo) {
    if (!userInfo) return;
    userProfile_ = *userInfo;
    const Value user(*userInfo);
    authentication->setUserID(user["sub"].string());
    authentication->setUserEmail(user["email"].string());
    const Value& verified = user["email_verified"];
    authentication->setUserEmailIsVerified(verified.isNull() ? "" : verified.boolean() ? "1" : "0");
}

void BVKOAuth2SignIn::finishSignInWithError(const NSError& error) {
    const auto self = strong(this);
    const Delegate delegate = std::exchange(delegate_, {});
    if (delegate.finished) delegate.finished(authentication, error);
}

// The network

void BVKOAuth2SignIn::startWatchingNetwork() {
    if (networkLossTimeoutInterval <= 0 || isWatchingNetwork_) return;
    const std::string host(authorizationURL.host());
    isWatchingNetwork_ = PhoneNetwork::current().watch(strong(this), host, [this](uint32_t flags) { networkChanged(flags); });
}

void BVKOAuth2SignIn::networkChanged(uint32_t flags) {
    if ((flags & kSCNetworkReachabilityFlagsReachable) && !(flags & kSCNetworkReachabilityFlagsConnectionRequired)) {
        stopLossTimer();
        if (std::exchange(hasAnnouncedLoss_, false)) NSNotificationCenter::defaultCenter().post(kBVKOAuthNetworkFound, strong(this));
        return;
    }
    if (lossTimer_ || hasAnnouncedLoss_) return;
    const auto announce = weakly(this, [this] {
        lossTimer_ = nullptr;
        hasAnnouncedLoss_ = true;
        NSNotificationCenter::defaultCenter().post(kBVKOAuthNetworkLost, strong(this));
    });
    lossTimer_ = RunLoop::current().after(durationFromSeconds(networkLossTimeoutInterval), announce);
}

void BVKOAuth2SignIn::stopWatchingNetwork() {
    if (std::exchange(isWatchingNetwork_, false)) PhoneNetwork::current().unwatch(this);
    stopLossTimer();
}

void BVKOAuth2SignIn::stopLossTimer() {
    if (const auto timer = std::exchange(lossTimer_, nullptr)) timer->invalidate();
}

}  // namespace dulm

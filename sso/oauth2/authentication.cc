#include "sso/oauth2/authentication.h"

#include "foundation/categories/collections.h"
#include "platform/system/bundle.h"
#include "platform/system/notification_center.h"
#include "sso/oauth2/form.h"

namespace dulm {

using Authentication = BVKOAuth2Authentication;

constexpr double refreshMarginSeconds = 60;
constexpr const char* assertionGrantType = "http://oauth.net/grant_type/jwt/1.0/bearer";  // a name; nobody goes there

static void setOrRemove(Dictionary& dictionary, const std::string& key, const Value& value) {
    if (value.isNull())
        dictionary.erase(key);
    else
        dictionary.insert_or_assign(key, value);
}

std::shared_ptr<BVKSessionFetcher> unsignedFetcher(const std::shared_ptr<NSURLRequest>& request,
                                                   const std::shared_ptr<BVKSessionFetcherServiceProtocol>& service) {
    auto fetcher = service ? service->fetcherWithRequest(request) : BVKSessionFetcher::fetcherWithRequest(request);
    fetcher->setAuthorizer(nullptr);
    return fetcher;
}

Authentication::Ref Authentication::authenticationWithServiceProvider(const std::string& provider, NSURL tokenURL, std::string redirectURI,
                                                                      std::string clientID, std::string clientSecret) {
    auto authentication = make<Authentication>();
    authentication->setServiceProvider(provider);
    authentication->setTokenURL(std::move(tokenURL));
    authentication->setRedirectURI(std::move(redirectURI));
    authentication->setClientID(std::move(clientID));
    authentication->setClientSecret(std::move(clientSecret));
    return authentication;
}

// Signing requests

void Authentication::authorizeRequest(const Request& request, ErrorCallback didFinish) {
    const BVKOAuth2AuthorizationArgs args{request, std::move(didFinish)};
    NSError error;
    {
        std::lock_guard guard(queueLock_);
        if (waitForRefreshIfDue(args)) return;
        error = sign(args).error();
    }
    args.finish(error, fetcherService());
}

bool Authentication::waitForRefreshIfDue(const BVKOAuth2AuthorizationArgs& args) {
    if (const auto running = refresh_.lock()) {
        running->waiting.push_back(args);
        return true;
    }
    if (!shouldRefreshAccessToken()) return false;
    const auto refresh = std::make_shared<Refresh>();
    refresh->waiting.push_back(args);
    refresh_ = refresh;
    const auto fetcher = beginTokenFetch([this, refresh](const NSError& error) { refreshFinished(*refresh, error); });
    refresh->fetcher = fetcher;
    return fetcher != nullptr;
}

void Authentication::refreshFinished(Refresh& refresh, const NSError& error) {
    std::vector<BVKOAuth2AuthorizationArgs> waiting;
    std::vector<NSError> outcomes;
    bool hasFailed = false;
    {
        std::lock_guard guard(queueLock_);
        if (refresh_.lock().get() != &refresh) return;  // stopped while its answer was on the way
        refresh_.reset();
        waiting.swap(refresh.waiting);
        hasFailed = error || accessToken().empty();
        const auto expires = expirationDate();
        const bool isOver = authorizationToken().empty() || (expires && expires->sinceNow() <= 0);  // else it serves for a moment yet
        for (auto& args : waiting) outcomes.push_back(sign(args, isOver ? error : NSError()).error());
    }
    if (hasFailed)
        postRefreshFailed(strong(this), error);
    else
        NSNotificationCenter::defaultCenter().post(kBVKOAuth2AccessTokenRefreshed, strong(this));
    for (size_t i = 0; i < waiting.size(); ++i) waiting[i].finish(outcomes[i], fetcherService());
}

Result<> Authentication::sign(const BVKOAuth2AuthorizationArgs& args, const NSError& refreshError) {
    if (refreshError) return refreshError;
    const NSURL url = args.request ? args.request->URL : NSURL();
    const bool isSafe = !url || equalIgnoringAsciiCase(url.scheme(), "https") || url.isFileURL() || shouldAuthorizeAllRequests();
    if (const std::string token = authorizationToken(); isSafe && !token.empty()) {
        args.sign(token);
        return {};
    }
    Dictionary userInfo;
    setOrRemove(userInfo, kBVKOAuth2ErrorRequestKey, args.request);
    return NSError(kBVKOAuth2ErrorDomain, isSafe ? BVKOAuth2ErrorAuthorizationFailed : BVKOAuth2ErrorUnauthorizableRequest, userInfo);
}

void Authentication::stopAuthorization() {
    std::lock_guard guard(queueLock_);
    const auto refresh = std::exchange(refresh_, {}).lock();
    if (!refresh) return;
    refresh->waiting.clear();
    if (const auto fetcher = refresh->fetcher.lock()) fetcher->stopFetching();
}

void Authentication::stopAuthorizationForRequest(const Request& request) {
    std::lock_guard guard(queueLock_);
    const auto refresh = refresh_.lock();
    if (!refresh) return;
    refresh->remove(request);
    if (refresh->waiting.empty()) stopAuthorization();
}

bool Authentication::isAuthorizingRequest(const Request& request) {
    std::lock_guard guard(queueLock_);
    const auto refresh = refresh_.lock();
    return refresh && refresh->contains(request);
}

bool Authentication::primeForRefresh() {
    std::lock_guard queueGuard(queueLock_);  // not between the decision that a token will do and its use
    std::lock_guard guard(lock_);
    if (refreshToken().empty()) return false;
    setAccessToken("");
    setExpiresIn(std::nullopt);
    setErrorString("");
    return true;
}

bool Authentication::replaceRefused(const Request& refused) {
    std::lock_guard guard(queueLock_);
    const std::string token = authorizationToken();
    return (!token.empty() && !isSignedWith(refused, token)) || primeForRefresh();
}

// Getting tokens

bool Authentication::shouldRefreshAccessToken() const {
    std::lock_guard guard(lock_);
    if (refreshToken().empty() && assertion().empty() && code().empty()) return false;
    return accessToken().empty() || !expirationDate_ || expirationDate_->sinceNow() < refreshMarginSeconds;
}

std::optional<Authentication::Grant> Authentication::grant() const {
    std::lock_guard guard(lock_);
    Grant grant;
    if (!refreshToken().empty())
        grant = {"refresh", {{"grant_type", "refresh_token"}, {"refresh_token", refreshToken()}, {"scope", refreshScope()}}};
    else if (!code().empty())
        grant = {"token", {{"grant_type", "authorization_code"}, {"code", code()}, {"redirect_uri", redirectURI_}, {"scope", scope()}}};
    else if (!assertion().empty())
        grant = {"assertion", {{"grant_type", assertionGrantType}, {"assertion", assertion()}}};
    else
        return std::nullopt;
    grant.fields.insert({{"client_id", clientID_}, {"client_secret", clientSecret_}});
    std::erase_if(grant.fields, [](auto& field) { return field.second.string().empty(); });

    const auto ofThisType = dictionaryForKey(additionalGrantTypeRequestParameters_, grant.fields.at("grant_type").string());
    grant.fields = dictionaryByAddingEntriesFromDictionary(grant.fields, additionalTokenRequestParameters_);
    grant.fields = dictionaryByAddingEntriesFromDictionary(grant.fields, ofThisType.value_or(Dictionary()));
    return grant;
}

Authentication::Fetcher Authentication::beginTokenFetch(ErrorCallback didFinish) {
    const auto asked = grant();
    if (!asked) return nullptr;
    const NSURL url = tokenURL();
    const auto fetcher = fetcherPostingForm(url, asked->fields);
    fetcher->setCommentWithFormat("BVKOAuth2 %@ fetch to %@ %@", asked->fetchType, url.host(), forWhom());
    fetcher->setRetryEnabled(true);
    fetcher->setMaxRetryInterval(tokenMaxRetryIntervalSeconds);
    fetcher->setServicePriority(INT64_MIN);  // those that fill the host's places may all be waiting for this one
    fetcher->beginFetchWithCompletionHandler([self = strong(this), ended = fetcher.get(), didFinish](auto& data, auto& error) {
        self->notifyFetchStopped(strong(ended));
        const auto taken = self->takeTokenReply(*ended, data.value_or(Data()), error);
        if (didFinish) didFinish(taken.error());
    });
    notifyFetchStarted(fetcher, asked->fetchType);
    return fetcher;
}

Result<> Authentication::takeTokenReply(const BVKSessionFetcher& fetcher, const Data& body, const NSError& error) {
    const std::string type = fetcher.responseHeaders().value("Content-Type").value_or("");
    const bool isJSON = type.starts_with("application/json") || type.starts_with("text/javascript");
    if (error) return isJSON ? errorWithJSONBody(error, body) : error;
    Dictionary reply;  // of a page that somebody has put in between, nothing
    if (isJSON)
        reply = dictionaryWithJSONData(body).value_or(Dictionary());
    else if (type.starts_with("application/x-www-form-urlencoded"))
        reply = dictionaryWithResponseString(body.view());
    for (auto* whose : {"email", "userID", "serviceProvider"}) reply.erase(whose);  // the sign-in has said whose tokens these are
    setKeysForResponseDictionary(reply);
    return {};
}

Authentication::Fetcher Authentication::refreshFetcher() const {
    std::lock_guard guard(queueLock_);
    const auto refresh = refresh_.lock();
    return refresh ? refresh->fetcher.lock() : nullptr;
}

void Authentication::waitForCompletionWithTimeout(double seconds) {
    if (const auto fetcher = refreshFetcher()) fetcher->waitForCompletionWithTimeout(seconds);
}

void Authentication::reset() {
    std::lock_guard guard(lock_);
    for (auto* key : {"code", "access_token", "refresh_token", "assertion", "expires_in", "error", "email", "isVerified"})
        parameters_.erase(key);
    expirationDate_.reset();
    authorizationTokenKey_.clear();
}

std::string Authentication::userAgent() const {
    const NSBundle& bundle = NSBundle::mainBundle();
    if (bundle.bundleIdentifier.empty()) return "bvk-oauth2";
    const std::string& version = bundle.shortVersion.empty() ? bundle.bundleVersion : bundle.shortVersion;
    return "bvk-oauth2 " + bundle.bundleIdentifier + (version.empty() ? "" : "/" + version);
}

Authentication::Fetcher Authentication::fetcherWithRequest(const std::shared_ptr<NSMutableURLRequest>& request) {
    request->setValue(userAgent(), "User-Agent");
    return unsignedFetcher(request, fetcherService());
}

Authentication::Fetcher Authentication::fetcherPostingForm(const NSURL& url, const Dictionary& fields) {
    const auto request = make<NSMutableURLRequest>(url);
    request->setValue("application/x-www-form-urlencoded", "Content-Type");
    const auto fetcher = fetcherWithRequest(request);
    fetcher->setBodyData(Data(encodedQueryParametersForDictionary(fields)));
    return fetcher;
}

std::string Authentication::forWhom() {
    const std::string email = userEmail();
    return email.empty() ? "" : "for \"" + email + "\"";
}

void Authentication::notifyFetchStarted(const Fetcher& fetcher, const std::string& type) {
    const Dictionary userInfo{{kBVKOAuth2FetcherKey, fetcher}, {kBVKOAuth2FetchTypeKey, type}};
    NSNotificationCenter::defaultCenter().post(kBVKOAuth2FetchStarted, strong(this), userInfo);
}

void Authentication::notifyFetchStopped(const Fetcher& fetcher) {
    NSNotificationCenter::defaultCenter().post(kBVKOAuth2FetchStopped, strong(this), {{kBVKOAuth2FetcherKey, fetcher}});
}

// Replies

void Authentication::setKeysForResponseDictionary(const Dictionary& reply) {
    bool hasNewRefreshToken = false;
    {
        std::lock_guard guard(lock_);
        const bool bringsToken = reply.contains("code") || reply.contains("access_token");
        if (bringsToken) parameters_.erase("expires_in");
        const std::string newRefreshToken = stringForKey(reply, "refresh_token").value_or("");
        const std::string oldRefreshToken = refreshToken();
        hasNewRefreshToken = !newRefreshToken.empty() && newRefreshToken != oldRefreshToken;
        addParametersFromDictionary(reply);
        if (newRefreshToken.empty()) setRefreshToken(oldRefreshToken);  // "refresh_token": null takes nobody's sign-in away
        // A reply that says nothing of tokens, such as a hotel's welcome page, must not start the old lifetime anew.
        if (bringsToken || reply.contains("expires_in")) updateExpirationDate();
    }
    if (hasNewRefreshToken) NSNotificationCenter::defaultCenter().post(kBVKOAuth2RefreshTokenChanged, strong(this));
}

void Authentication::setKeysForResponseString(std::string_view form) { setKeysForResponseDictionary(dictionaryWithResponseString(form)); }

void Authentication::setKeysForResponseJSONData(const Data& json) {
    if (const auto reply = dictionaryWithJSONData(json)) setKeysForResponseDictionary(*reply);
}

std::string Authentication::persistenceResponseString() const {
    std::lock_guard guard(lock_);
    const char* token = refreshToken().empty() ? "access_token" : "refresh_token";
    Dictionary kept;
    for (auto* key : {token, "serviceProvider", "userID", "email", "isVerified", "scope"}) setOrRemove(kept, key, parameterForKey(key));
    return encodedQueryParametersForDictionary(kept);
}

// The parameters

Value Authentication::parameterForKey(const std::string& key) const {
    std::lock_guard guard(lock_);
    const auto found = parameters_.find(key);
    return found == parameters_.end() ? Value() : found->second;
}

void Authentication::setParameter(const Value& value, const std::string& key) {
    std::lock_guard guard(lock_);
    setOrRemove(parameters_, key, value);
}

void Authentication::addParametersFromDictionary(const Dictionary& parameters) {
    std::lock_guard guard(lock_);
    for (auto& [key, value] : parameters) setOrRemove(parameters_, key, value);
}

void Authentication::addScope(const std::string& added) {
    std::lock_guard guard(lock_);
    if (scope().find(added) == std::string::npos) setScope(scopeWithStrings({scope(), added}));
}

std::optional<int64_t> Authentication::expiresIn() const {
    const Value lifetime = parameterForKey("expires_in");
    return lifetime.isNull() ? std::nullopt : std::optional(lifetime.int64());
}

void Authentication::setExpiresIn(std::optional<int64_t> seconds) {
    std::lock_guard guard(lock_);
    setParameter(seconds, "expires_in");
    updateExpirationDate();
}

void Authentication::updateExpirationDate() {
    const int64_t lifetime = expiresIn().value_or(0);
    setExpirationDate(lifetime > 0 ? std::optional(Date::now() + double(lifetime)) : std::nullopt);
}

std::string Authentication::authorizationToken() const {
    const std::string key = authorizationTokenKey();
    return key.empty() ? accessToken() : text(key);
}

void Authentication::setProperty(const Value& value, const std::string& key) {
    std::lock_guard guard(lock_);
    setOrRemove(properties_, key, value);
}

std::string Authentication::description() const {
    auto masked = [](const std::string& secret) { return std::string(secret.empty() ? "" : "_snip_"); };
    const auto expires = expirationDate();
    const std::pair<const char*, std::string> all[] = {
        {"accessToken", masked(accessToken())},
        {"refreshToken", masked(refreshToken())},
        {"code", masked(code())},
        {"assertion", masked(assertion())},
        {"expirationDate", expires ? describe(*expires) : ""},
        {"errorString", errorString()},
    };
    std::vector<std::string> shown;
    for (auto& [name, value] : all)
        if (!value.empty()) shown.push_back(format("%@=\"%@\"", name, value));
    return format("%@ %p: {%@}", isa(), this, join(shown, ", "));
}

}  // namespace dulm

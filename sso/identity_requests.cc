#include "fetcher/session/secrets.h"
#include "foundation/categories/collections.h"
#include "platform/storage/json.h"
#include "platform/system/device.h"
#include "sso/error.h"
#include "sso/identity_private.h"
#include "sso/keychain.h"
#include "sso/oauth2/form.h"
#include "sso/oauth2/sign_in_internal.h"
#include "sso/service.h"

namespace dulm {

constexpr const char* ssoLibraryVersion = "1.0";
constexpr double lifetimeMarginShare = 0.1;
constexpr double longestLifetimeMarginSeconds = 300;
constexpr double defaultLifetimeSeconds = 3240;
constexpr const char* firstSystemWithInAppBrowser = "9.0";  // the one that has "SFSafariViewController"

// What all requests have in common

static Result<Dictionary> parseJSONResponse(const Data& body) {
    const auto json = valueFromJsonData(body);
    if (!json) return SSOError::unexpectedResponse();
    if (!json->getIf<Dictionary>()) return SSOError::unexpectedResponse("Response is not a JSON dictionary");
    return *json->getIf<Dictionary>();
}

static NSError appendJSONDataToError(const NSError& error, const Data& body, const BVKSessionFetcher& fetcher) {
    const bool isJSON = fetcher.responseHeaders().value("Content-Type").value_or("").starts_with("application/json");
    return isJSON ? errorWithJSONBody(error, body) : error;
}

static void fetchJSON(const std::shared_ptr<BVKSessionFetcher>& fetcher, ResultCallback<Dictionary> callback) {
    fetcher->beginFetchWithCompletionHandler([ended = fetcher.get(), callback](auto& data, auto& error) {
        const Data body = data.value_or(Data());
        if (error) return callback(appendJSONDataToError(error, body, *ended));
        callback(parseJSONResponse(body));
    });
}

std::shared_ptr<BVKSessionFetcher> SSOIdentityPrivate::fetcherWithRequest(const std::shared_ptr<NSMutableURLRequest>& request) const {
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    const auto fetcher = SSOService::fetcherWithRequest(request, *configuration);
    fetcher->setMaxRetryInterval(tokenMaxRetryIntervalSeconds);
    return fetcher;
}

std::shared_ptr<BVKSessionFetcher> SSOIdentityPrivate::fetcherPostingForm(const std::string& url, const Dictionary& fields) const {
    const auto request = make<NSMutableURLRequest>(NSURL::fromString(url));
    request->HTTPMethod = "POST";
    request->setValue("application/x-www-form-urlencoded", "Content-Type");
    const auto fetcher = fetcherWithRequest(request);
    fetcher->setBodyData(Data(encodedQueryParametersForDictionary(fields)));
    fetcher->setServicePriority(INT64_MIN);
    return fetcher;
}

void SSOIdentityPrivate::answerLater(Job answer) const {
    const QueueRef queue = configuration->fetcherService ? configuration->fetcherService->callbackQueue() : nullptr;
    (queue ? queue : mainQueue())->async(std::move(answer));
}

template <class T>
void SSOIdentityPrivate::refuseWithoutCredentials(ResultCallback<T> callback) const {
    const NSError error = SSOError::error(SSOErrorCode::InvalidCredentials, SSOStringID::ErrorAccountUnknownError);
    answerLater([callback, error] { callback(error); });
}

std::string SSOIdentityPrivate::summaryForScopes(const Scopes& scopes) {
    std::vector<std::string> names;
    for (auto& scope : scopes) names.push_back(split(scope, "/").back());
    const std::string summary = join(names, ",");
    return summary.empty() ? "" : "scopes:" + summary;
}

// Tokens and codes

void SSOIdentityPrivate::issueToken(const Dictionary& fields, const std::shared_ptr<BVKFetcherAuthorizationProtocol>& authorizer,
                                    const std::string& comment, ResultCallback<Dictionary> callback) const {
    if (!authorizer) return refuseWithoutCredentials(std::move(callback));
    const auto fetcher = fetcherPostingForm(format("https://%@/oauth2/v2/IssueToken", BVKOAuth2SignInInternal::userInfoHost()), fields);
    fetcher->setAuthorizer(authorizer);
    fetcher->setComment(comment);
    fetcher->setProperty(true, kBVKSessionFetcherResponseIsSecretKey);
    fetchJSON(fetcher, std::move(callback));
}

static Result<SSOAccessToken> accessTokenOfReply(const Value& reply) {
    const std::string token = reply["token"].string();
    if (token.empty()) return SSOError::unexpectedResponse(format("No token in response: %@", jsonWithoutSecrets(reply)));
    if (reply["expiresIn"].isNull()) return SSOAccessToken{token, Date::now() + defaultLifetimeSeconds};
    const double lifetime = reply["expiresIn"].real();
    return SSOAccessToken{token, Date::now() + (lifetime - std::min(lifetimeMarginShare * lifetime, longestLifetimeMarginSeconds))};
}

void SSOIdentityPrivate::requestTokenForScopes(const Scopes& scopes, const std::string& clientID, const Dictionary& extraParameters,
                                               ResultCallback<SSOAccessToken> callback) {
    Dictionary fields = extraParameters;
    fields.insert({
        {"scope", join(scopes, " ")},
        {"client_id", clientID},
        {"device_id", SSOService::deviceIdentifier()},
        {"lib_ver", ssoLibraryVersion},
        {"response_type", "token"},
        {"hl", configuration->languageCode},
    });
    if (configuration->enableMDM) fields.insert_or_assign("passcode_present", SSOPasscodeStatus::passcodeStatus());
    const std::string comment = format("SSO IssueToken %@ %@", userEmail(), summaryForScopes(scopes));
    issueToken(fields, auth(), comment, [callback](const Result<Dictionary>& reply) {
        if (!reply) return callback(reply.error());
        callback(accessTokenOfReply(*reply));
    });
}

void SSOIdentityPrivate::requestAccessTokenForScopes(const Scopes& scopes, ResultCallback<SSOAccessToken> callback) {
    requestTokenForScopes(scopes, configuration->clientID, {{"app_id", configuration->applicationIdentifier}}, std::move(callback));
}

void SSOIdentityPrivate::requestLibraryAccessTokenForScopes(const Scopes& scopes, ResultCallback<SSOAccessToken> callback) {
    const Dictionary secret{{"client_secret", configuration->libraryClientSecret()}};
    requestTokenForScopes(scopes, configuration->libraryClientID(), secret, std::move(callback));
}

static Result<SSOAuthorizationCode> authorizationCodeOfReply(const Value& reply) {
    if (reply["code"].isNull() && reply["consent"].isNull())
        return SSOError::unexpectedResponse(format("No code found in response: %@", jsonWithoutSecrets(reply)));
    return SSOAuthorizationCode{reply["code"].string(), reply["consent"].string()};
}

void SSOIdentityPrivate::requestAuthorizationCodeForScopesString(const std::string& scopes,
                                                                 std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer,
                                                                 const std::string& clientID, const std::string& applicationID,
                                                                 const Dictionary& extraParameters,
                                                                 ResultCallback<SSOAuthorizationCode> callback) {
    Dictionary fields = extraParameters;
    fields.insert({
        {"scope", scopes},
        {"client_id", clientID},
        {"app_id", applicationID},
        {"response_type", "code"},
        {"hl", configuration->languageCode},
    });
    if (!authorizer) authorizer = auth();
    const std::string comment = format("SSO IssueToken Code %@ %@", userEmail(), summaryForScopes(split(scopes, " ")));
    issueToken(fields, authorizer, comment, [callback](const Result<Dictionary>& reply) {
        if (!reply) return callback(reply.error());
        callback(authorizationCodeOfReply(*reply));
    });
}

// For web pages

void SSOIdentityPrivate::requestTokenAuthURL(const NSURL& targetURL, const std::string& service, const std::string& source,
                                             ResultCallback<NSURL> callback) {
    const auto credentials = auth();
    if (!credentials) return refuseWithoutCredentials(std::move(callback));
    const std::string from = source.empty() ? configuration->applicationIdentifier : source;
    auto makeURL = [=](const Result<std::string>& token) {
        if (!token) return callback(token.error());
        const std::pair<const char*, std::string> untilOneIsMissing[] = {
            {"sarp", "1"}, {"auth", *token}, {"continue", targetURL.absoluteString()}, {"source", from}, {"service", service}};
        Dictionary parameters;
        for (auto& [name, value] : untilOneIsMissing) {
            if (value.empty()) break;
            parameters.emplace(name, value);
        }
        const std::string page = format("https://%@/accounts/TokenAuth", BVKOAuth2SignInInternal::accountsHost());
        callback(NSURL::fromString(format("%@?%@", page, encodedQueryParametersForDictionary(parameters))));
    };
    const std::string askedService = service.empty() ? BVKOAuth2SignInInternal::defaultService : service;
    BVKOAuth2SignInInternal::fetchOneTimeAuthTokenWithAuth(credentials, askedService, from, makeURL);
}

void SSOIdentityPrivate::requestTokenForService(const std::string& service, ResultCallback<std::string> callback) {
    const auto credentials = auth();
    if (!credentials) return refuseWithoutCredentials(std::move(callback));
    auto pickToken = [callback](const Result<Dictionary>& values) {
        if (!values) return callback(values.error());
        const auto token = stringForKey(*values, "Auth");
        if (!token) return callback(SSOError::unexpectedResponse());
        callback(*token);
    };
    BVKOAuth2SignInInternal::fetchClientLoginValuesWithAuth(credentials, service, configuration->applicationIdentifier, pickToken);
}

// Coming and going

void SSOIdentityPrivate::requestAuthAdviceReauthenticating(const std::string& email, ResultCallback<SSOAuthAdvice> callback) {
    const UIDevice& device = UIDevice::current();
    Dictionary fields{
        {"client_id", configuration->clientID},
        {"mediator_client_id", configuration->libraryClientID()},
        {"lib_ver", ssoLibraryVersion},
        {"hl", configuration->languageCode},
        {"device_id", SSOService::deviceIdentifier()},
        {"device_name", device.name},
        {"package_name", configuration->applicationIdentifier},
        {"redirect_uri", configuration->callbackURLString()},
        {"system_version", device.systemVersion},
    };
    if (configuration->enableFastSetup) fields.emplace("fast_setup", "true");
    if (!email.empty()) fields.emplace("email", email);
    if (const auto state = SSOKeychain::authAdviceState()) fields.emplace("client_state", *state);
    if (configuration->enableSafariVC && device.systemVersionIsAtLeast(firstSystemWithInAppBrowser))
        fields.emplace("external_browser", "true");

    const auto fetcher = fetcherPostingForm(format("https://%@/oauth2/v3/authadvice", BVKOAuth2SignInInternal::userInfoHost()), fields);
    fetcher->mutableRequest()->setValue("GET", "X-HTTP-Method-Override");
    fetcher->setComment("RequestAuthAdvice");
    SSOService::setFetcherToCallBackOnMainQueue(*fetcher);
    fetchJSON(fetcher, [callback](const Result<Dictionary>& reply) {
        if (!reply) return callback(reply.error());
        const SSOAuthAdvice advice(*reply);
        if (!advice.clientState.empty()) (void)SSOKeychain::setAuthAdviceState(advice.clientState);
        callback(advice);
    });
}

void SSOIdentityPrivate::authenticateWithCode(const std::string& code, const std::string& verifier, ErrorCallback callback) {
    const auto fresh = newAuthentication();
    const std::string redirectURI = format("%@?login=code", configuration->callbackURLString());
    fresh->setAdditionalTokenRequestParameters({{"redirect_uri", redirectURI}, {"code_verifier", verifier}});
    fresh->setCode(code);
    BVKOAuth2SignIn::Delegate delegate;
    delegate.finished = [self = strong(this), callback](const BVKOAuth2Authentication::Ref& authentication, const NSError& error) {
        authentication->setAdditionalTokenRequestParameters({});
        authentication->setScope(legacyLoginScope());
        self->setAuth(authentication);
        if (callback) callback(error);
    };
    make<BVKOAuth2SignInInternal>(fresh, BVKOAuth2SignInInternal::signInClass().quembaAuthorizationURL, delegate)->authCodeObtained();
}

}  // namespace dulm

#include "sso/oauth2/sign_in_internal.h"

#include "fetcher/session/secrets.h"
#include "foundation/config/hosts.h"
#include "platform/base/property.h"
#include "platform/system/bundle.h"
#include "sso/oauth2/form.h"

namespace dulm {

using Internal = BVKOAuth2SignInInternal;

namespace {
struct ChosenHosts : NSObject {
    Property<std::string> accounts, authorization, userInfo;
};
}  // namespace

static std::string orIfEmpty(const std::string& text, const std::string& other) { return text.empty() ? other : text; }

std::string legacyLoginScope() { return hosts::https(hosts::search, "/accounts/OAuthLogin"); }

std::string Internal::accountsHost() { return orIfEmpty(shared<ChosenHosts>().accounts, hosts::accounts); }
void Internal::setAccountsHost(std::string host) { shared<ChosenHosts>().accounts = std::move(host); }
std::string Internal::authorizationHost() { return orIfEmpty(shared<ChosenHosts>().authorization, hosts::accounts); }
void Internal::setAuthorizationHost(std::string host) { shared<ChosenHosts>().authorization = std::move(host); }
std::string Internal::userInfoHost() { return orIfEmpty(shared<ChosenHosts>().userInfo, hosts::apis); }
void Internal::setUserInfoHost(std::string host) { shared<ChosenHosts>().userInfo = std::move(host); }
std::string Internal::defaultSourceString() { return orIfEmpty(NSBundle::mainBundle().bundleIdentifier, "bvk-oauth2i"); }

BVKOAuth2SignInClass Internal::signInClass() {
    return {
        .quembaAuthorizationURL = NSURL::fromString(format("https://%@/o/oauth2/programmatic_auth", authorizationHost())),
        .quembaTokenURL = NSURL::fromString(format("https://%@/o/oauth2/token", authorizationHost())),
        .quembaRevocationURL = NSURL::fromString(format("https://%@/o/oauth2/revoke", authorizationHost())),
        .quembaUserInfoURL = NSURL::fromString(format("https://%@/oauth2/v3/userinfo", userInfoHost())),
    };
}

// The sign-in

bool Internal::startSigningIn() {
    if (shouldUseLoginScope) authentication->addScope(legacyLoginScope());
    return BVKOAuth2SignIn::startSigningIn();
}

Dictionary Internal::parametersForWebRequest() const {
    Dictionary parameters = BVKOAuth2SignIn::parametersForWebRequest();
    parameters.erase("response_type");
    parameters.erase("redirect_uri");
    if (!authorizationEmail.empty()) parameters.emplace("email", authorizationEmail);
    if (!authorizationTemplate.empty()) parameters.emplace("tmpl", authorizationTemplate);
    return parameters;
}

bool Internal::cookiesChanged(NSHTTPCookieStorage& storage) {
    const auto cookies = storage.cookiesForURL(authorizationURL);
    const auto cookie = std::find_if(cookies.begin(), cookies.end(), [](auto& one) { return one.name() == "oauth_code"; });
    if (cookie == cookies.end() || !cookie->isSecure() || !cookie->isHTTPOnly()) return false;  // a page's script could have set it
    storage.deleteCookie(*cookie);
    takeResult({{"code", cookie->value()}});
    return true;
}

// The exchanges

static void fetchText(const std::string& url, const Internal::Authorizer& authorizer, const char* comment,
                      ResultCallback<std::string> completion) {
    const auto fetcher = BVKSessionFetcher::fetcherWithURLString(url);
    fetcher->setAuthorizer(authorizer);
    fetcher->setComment(comment);
    fetcher->setProperty(true, kBVKSessionFetcherResponseIsSecretKey);
    fetcher->beginFetchWithCompletionHandler([completion](auto& data, auto& error) {
        if (error) return completion(errorWithoutSecrets(error));
        completion(textFromUtf8(data.value_or(Data()).view()).value_or(""));
    });
}

static void fetchOAuthLogin(const Internal::Authorizer& auth, const std::string& service, const std::string& source,
                            bool doOneTimeAuthFetch, ResultCallback<std::string> completion) {
    if (!auth) {
        return mainQueue()->async([completion] { completion(NSError(kBVKOAuth2ErrorDomain, BVKOAuth2ErrorAuthorizationFailed)); });
    }
    std::string url = format("https://%@/accounts/OAuthLogin?source=%@", Internal::accountsHost(),
                             escapedWhereNeeded(orIfEmpty(source, Internal::defaultSourceString())));
    if (!service.empty()) url += format("&service=%@", escapedWhereNeeded(service));
    if (doOneTimeAuthFetch) url += "&issueonetimeauth=1";
    fetchText(url, auth, "OAuthLogin", std::move(completion));
}

static ResultCallback<std::string> readingToken(ResultCallback<std::string> completion) {
    return [completion](const Result<std::string>& body) {
        if (!body) return completion(body);
        const std::string token = trim(*body);
        if (token.empty()) return completion(NSError(kBVKOAuth2ErrorDomain, BVKOAuth2ErrorEmptyToken));
        completion(token);
    };
}

static ResultCallback<std::string> makingTokenAuthURL(const std::string& service, const std::string& source, const std::string& urlString,
                                                      ResultCallback<NSURL> completion) {
    return [=](const Result<std::string>& token) {
        if (!token) return completion(token.error());
        completion(Internal::tokenAuthURLWithAuthToken(*token, service, source, urlString));
    };
}

void Internal::fetchClientLoginValuesWithAuth(const Authorizer& auth, const std::string& service, const std::string& source,
                                              ResultCallback<Dictionary> completion) {
    fetchOAuthLogin(auth, service, source, false, [completion](const Result<std::string>& body) {
        if (!body) return completion(body.error());
        completion(dictionaryWithClientLoginResponseString(*body));
    });
}

void Internal::fetchOneTimeAuthTokenWithAuth(const Authorizer& auth, const std::string& service, const std::string& source,
                                             ResultCallback<std::string> completion) {
    fetchOAuthLogin(auth, service, source, true, readingToken(std::move(completion)));
}

void Internal::fetchAuthTokenWithValues(const Dictionary& values, const std::string& service, bool,
                                        ResultCallback<std::string> completion) {
    const Value session(values);
    const std::string url = format("https://%@/accounts/IssueAuthToken?service=%@&SID=%@&LSID=%@", accountsHost(),
                                   escapedWhereNeeded(orIfEmpty(service, defaultService)), escapedWhereNeeded(session["S1"].string()),
                                   escapedWhereNeeded(session["S2"].string()));
    fetchText(url, nullptr, "IssueAuthToken", readingToken(std::move(completion)));
}

void Internal::fetchTokenAuthURLWithAuth(const Authorizer& auth, const std::string& service, const std::string& source,
                                         const std::string& urlString, ResultCallback<NSURL> completion) {
    fetchOneTimeAuthTokenWithAuth(auth, service, source, makingTokenAuthURL(service, source, urlString, std::move(completion)));
}

void Internal::fetchTokenAuthURLWithValues(const Dictionary& values, const std::string& service, const std::string& source,
                                           const std::string& urlString, ResultCallback<NSURL> completion) {
    fetchAuthTokenWithValues(values, "", false, makingTokenAuthURL(service, source, urlString, std::move(completion)));
}

NSURL Internal::tokenAuthURLWithAuthToken(const std::string& token, const std::string& service, const std::string& source,
                                          const std::string& urlString) {
    std::string url = format("https://%@/accounts/TokenAuth?sarp=1&source=%@&auth=%@&continue=%@", accountsHost(),
                             escapedWhereNeeded(orIfEmpty(source, defaultSourceString())), escapedWhereNeeded(token),
                             encodedOAuthValueForString(urlString));
    if (!service.empty()) url += format("&service=%@", escapedWhereNeeded(service));
    return NSURL::fromString(url);
}

Dictionary Internal::dictionaryWithClientLoginResponseString(std::string_view lines) {
    Dictionary values;
    for (const std::string& whole : split(lines, "\n")) {
        const std::string line = trim(whole);
        const size_t equals = line.find('=');
        if (equals == std::string::npos || equals == 0 || equals + 1 == line.size()) continue;
        values.insert_or_assign(line.substr(0, equals), line.substr(equals + 1));
    }
    return values;
}

}  // namespace dulm

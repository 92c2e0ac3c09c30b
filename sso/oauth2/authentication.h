#pragma once
#include "fetcher/session/session_fetcher.h"
#include "sso/oauth2/authorization_queue.h"

namespace dulm {

// Notifications, with the authentication as sender. Those about the access token: authorization_queue.h.
inline constexpr const char* kBVKOAuth2FetchStarted = "kBVKOAuth2FetchStarted";
inline constexpr const char* kBVKOAuth2FetchStopped = "kBVKOAuth2FetchStopped";
inline constexpr const char* kBVKOAuth2RefreshTokenChanged = "kBVKOAuth2RefreshTokenChanged";
inline constexpr const char* kBVKOAuth2FetcherKey = "fetcher";
inline constexpr const char* kBVKOAuth2FetchTypeKey = "FetchType";  // "token", "refresh", "assertion" or "userInfo"

inline constexpr const char* kBVKOAuth2ServiceProviderQuemba = "Quemba";
inline constexpr double tokenMaxRetryIntervalSeconds = 15;

/// The OAuth 2 credentials of one user for one client, and the authoriser that signs requests with them. An access token with less
/// than a minute left is refreshed first; there is one refresh at a time, and whoever comes meanwhile waits for it.
///
/// May be used on any thread. Callbacks run outside its locks, so they may ask it again; of the notifications, only the start of a
/// refresh is told under one. A text that isn't set is empty.
class BVKOAuth2Authentication : public NSObject, public BVKFetcherAuthorizationProtocol, private Guarded {
public:
    using Ref = std::shared_ptr<BVKOAuth2Authentication>;
    using Fetcher = std::shared_ptr<BVKSessionFetcher>;

    static Ref authenticationWithServiceProvider(const std::string& provider, NSURL tokenURL, std::string redirectURI, std::string clientID,
                                                 std::string clientSecret);

    // Signing requests

    void authorizeRequest(const Request& request, ErrorCallback didFinish) override;
    bool authorizeRequest(const Request& request) { return bool(sign({request})); }  // with the token as it is; never refreshes
    void stopAuthorization() override;
    void stopAuthorizationForRequest(const Request& request) override;  // the last one takes the refresh with it
    bool isAuthorizingRequest(const Request& request) override;
    bool isAuthorizedRequest(const Request& request) override { return hasAuthorizationHeader(request); }
    bool canAuthorize() override { return !refreshToken().empty() || !authorizationToken().empty(); }
    bool primeForRefresh() override;
    bool replaceRefused(const Request& refused) override;
    bool shouldAuthorizeAllRequests() override { return read(shouldAuthorizeAllRequests_); }  // also those that aren't https
    void setShouldAuthorizeAllRequests(bool all) override { write(shouldAuthorizeAllRequests_, all); }
    std::shared_ptr<BVKSessionFetcherServiceProtocol> fetcherService() override { return read(fetcherService_).lock(); }
    void setFetcherService(const std::shared_ptr<BVKSessionFetcherServiceProtocol>& service) override { write(fetcherService_, service); }

    // Getting tokens

    bool shouldRefreshAccessToken() const;
    /// Trades the refresh token, or else the code, or else the assertion. Null, and no callback, when there is none of them.
    Fetcher beginTokenFetch(ErrorCallback didFinish);
    Fetcher refreshFetcher() const;
    void waitForCompletionWithTimeout(double seconds);
    void reset();  // forgets the secrets and the user's address
    std::string userAgent() const;
    /// Of the fetcher service, if there is one, but without its authoriser.
    Fetcher fetcherWithRequest(const std::shared_ptr<NSMutableURLRequest>& request);
    Fetcher fetcherPostingForm(const NSURL& url, const Dictionary& fields);
    std::string forWhom();  // for the comments of fetches
    void notifyFetchStarted(const Fetcher& fetcher, const std::string& type);
    void notifyFetchStopped(const Fetcher& fetcher);

    // Replies, and the line that is kept in keychains

    void setKeysForResponseDictionary(const Dictionary& reply);
    void setKeysForResponseString(std::string_view form);
    void setKeysForResponseJSONData(const Data& json);
    std::string persistenceResponseString() const;
    void setKeysForPersistenceResponseString(std::string_view form) { setKeysForResponseString(form); }

    // The parameters: all that the server has said

    Dictionary parameters() const { return read(parameters_); }
    Value parameterForKey(const std::string& key) const;
    void setParameter(const Value& value, const std::string& key);  // null removes
    void addParametersFromDictionary(const Dictionary& parameters);

    std::string accessToken() const { return text("access_token"); }
    void setAccessToken(const std::string& token) { setText(token, "access_token"); }
    std::string refreshToken() const { return text("refresh_token"); }
    void setRefreshToken(const std::string& token) { setText(token, "refresh_token"); }
    std::string code() const { return text("code"); }
    void setCode(const std::string& code) { setText(code, "code"); }
    std::string assertion() const { return text("assertion"); }
    void setAssertion(const std::string& assertion) { setText(assertion, "assertion"); }
    std::string refreshScope() const { return text("refreshScope"); }
    void setRefreshScope(const std::string& scope) { setText(scope, "refreshScope"); }
    std::string errorString() const { return text("error"); }
    void setErrorString(const std::string& error) { setText(error, "error"); }
    std::string tokenType() const { return text("token_type"); }
    void setTokenType(const std::string& type) { setText(type, "token_type"); }
    std::string scope() const { return text("scope"); }
    void setScope(const std::string& scope) { setText(scope, "scope"); }
    void addScope(const std::string& scope);  // unless it is there
    std::string serviceProvider() const { return text("serviceProvider"); }
    void setServiceProvider(const std::string& provider) { setText(provider, "serviceProvider"); }
    std::string userID() const { return text("userID"); }
    void setUserID(const std::string& userID) { setText(userID, "userID"); }
    std::string userEmail() override { return text("email"); }
    void setUserEmail(const std::string& email) { setText(email, "email"); }
    std::string userEmailIsVerified() const { return text("isVerified"); }  // "1" or "0"
    void setUserEmailIsVerified(const std::string& verified) { setText(verified, "isVerified"); }
    std::optional<int64_t> expiresIn() const;
    void setExpiresIn(std::optional<int64_t> seconds);  // and with it the date

    // Settings

    std::optional<Date> expirationDate() const { return read(expirationDate_); }
    void setExpirationDate(std::optional<Date> date) { write(expirationDate_, date); }
    std::string clientID() const { return read(clientID_); }
    void setClientID(std::string clientID) { write(clientID_, std::move(clientID)); }
    std::string clientSecret() const { return read(clientSecret_); }
    void setClientSecret(std::string secret) { write(clientSecret_, std::move(secret)); }
    std::string redirectURI() const { return read(redirectURI_); }
    void setRedirectURI(std::string uri) { write(redirectURI_, std::move(uri)); }
    NSURL tokenURL() const { return read(tokenURL_); }
    void setTokenURL(NSURL url) { write(tokenURL_, std::move(url)); }
    std::string authorizationTokenKey() const { return read(authorizationTokenKey_); }  // the parameter to sign with
    void setAuthorizationTokenKey(std::string key) { write(authorizationTokenKey_, std::move(key)); }
    std::string authorizationToken() const;
    Dictionary additionalTokenRequestParameters() const { return read(additionalTokenRequestParameters_); }
    void setAdditionalTokenRequestParameters(Dictionary fields) { write(additionalTokenRequestParameters_, std::move(fields)); }
    Dictionary additionalGrantTypeRequestParameters() const { return read(additionalGrantTypeRequestParameters_); }  // by grant type
    void setAdditionalGrantTypeRequestParameters(Dictionary fields) { write(additionalGrantTypeRequestParameters_, std::move(fields)); }

    // The caller's own

    Value userData() const { return read(userData_); }
    void setUserData(Value data) { write(userData_, std::move(data)); }
    Dictionary properties() const { return read(properties_); }
    Value propertyForKey(const std::string& key) const { return Value(properties())[key]; }
    void setProperty(const Value& value, const std::string& key);  // null removes

    std::string description() const override;  // says which secrets there are, never what they are

private:
    struct Grant {
        std::string fetchType;
        Dictionary fields;
    };
    struct Refresh : AuthorizationQueue {
        std::weak_ptr<BVKSessionFetcher> fetcher;
    };

    std::string text(const std::string& key) const { return parameterForKey(key).string(); }
    void setText(const std::string& text, const std::string& key) { setParameter(text.empty() ? Value() : Value(text), key); }
    void updateExpirationDate();
    std::optional<Grant> grant() const;
    Result<> takeTokenReply(const BVKSessionFetcher& fetcher, const Data& body, const NSError& error);
    bool waitForRefreshIfDue(const BVKOAuth2AuthorizationArgs& args);
    void refreshFinished(Refresh& refresh, const NSError& error);
    Result<> sign(const BVKOAuth2AuthorizationArgs& args, const NSError& refreshError = {});

    mutable Lock queueLock_;  // guards the refresh; is taken before the other lock, never after it
    std::weak_ptr<Refresh> refresh_;

    // Guarded by the other lock.
    Dictionary parameters_;
    std::optional<Date> expirationDate_;
    std::string clientID_, clientSecret_, redirectURI_, authorizationTokenKey_;
    NSURL tokenURL_;
    Dictionary additionalTokenRequestParameters_, additionalGrantTypeRequestParameters_;
    std::weak_ptr<BVKSessionFetcherServiceProtocol> fetcherService_;
    bool shouldAuthorizeAllRequests_ = false;
    Value userData_;
    Dictionary properties_;
};

/// A fetcher of the service, if there is one, but without the service's authoriser: that must not sign requests for tokens.
std::shared_ptr<BVKSessionFetcher> unsignedFetcher(const std::shared_ptr<NSURLRequest>& request,
                                                   const std::shared_ptr<BVKSessionFetcherServiceProtocol>& service);

}  // namespace dulm

#pragma once
#include "sso/auth_advice.h"
#include "sso/configuration.h"
#include "sso/identity.h"
#include "sso/oauth2/authentication.h"
#include "sso/tokens.h"

namespace dulm {

/// The identity as the library sees it: it holds the account's refresh token, trades that for a login token, and with the login token
/// asks the accounts service for everything else. Once the credentials are gone, whatever needs them fails at home with
/// `SSOErrorCode::InvalidCredentials`.
///
/// May be used on any thread. Answers come later, on the callback queue of the configuration's fetcher service, else on the main queue.
class SSOIdentityPrivate : public SSOIdentity, private Guarded {
public:
    using Ref = std::shared_ptr<SSOIdentityPrivate>;
    static constexpr int64_t noDisplayIndex = INT64_MAX;

    /// Every identity of the library is one. Null stays null.
    static Ref of(const SSOIdentity::Ref& identity) { return std::dynamic_pointer_cast<SSOIdentityPrivate>(identity); }

    explicit SSOIdentityPrivate(std::shared_ptr<SSOConfiguration> configuration);  // without credentials
    /// Never fails: `hasValidAuth` tells whether the item was any good.
    SSOIdentityPrivate(std::shared_ptr<SSOConfiguration> configuration, const Value& keychainItem);

    std::string userEmail() const override;
    std::string userID() const override;
    std::string hashedUserID() const override { return SSOUtilities::hashedString(userID()); }
    bool isSignedIn() const override { return true; }
    bool hasValidAuth() const override { return keychainItem().has_value(); }
    std::string userFullName() const override { return read(userFullName_); }
    bool canSelect() const override { return read(canSelect_); }
    std::optional<bool> identityPropertyForKey(const std::string& key) const override;

    bool isEqual(const NSObject& other) const override;  // the same user with the same refresh token
    size_t hash() const override;
    std::string description() const override;

    const std::shared_ptr<SSOConfiguration> configuration;
    BVKOAuth2Authentication::Ref auth() const { return read(auth_); }  // null once revoked
    void setAuth(BVKOAuth2Authentication::Ref auth);
    std::string refreshToken() const;
    /// The refresh token that the keychain had when it was last read or written.
    std::string tokenInKeychain() const { return read(tokenInKeychain_); }
    void setTokenInKeychain(std::string token) { write(tokenInKeychain_, std::move(token)); }
    /// Whether that is what is stored, and good for nothing any more: the server has replaced or revoked it, and nobody has written since.
    bool hasOutlived(const SSOIdentityPrivate& stored) const;
    void setUserFullName(std::string name) { write(userFullName_, std::move(name)); }
    void setCanSelect(bool canSelect) { write(canSelect_, canSelect); }
    int64_t displayIndex() const { return read(displayIndex_); }
    void setDisplayIndex(int64_t index) { write(displayIndex_, index); }
    std::string filterAnnotation() const { return read(filterAnnotation_); }  // why the application won't have it
    void setFilterAnnotation(std::string text) { write(filterAnnotation_, std::move(text)); }

    // In the keychain

    std::optional<Dictionary> keychainItem() const;  // none without valid credentials
    void writeLibraryAccessToken() const;            // so that the next launch, and other applications, need no refresh
    std::optional<Array> serviceBits() const;
    void saveServiceBits(const Value& bits) const;  // anything but an array is ignored

    // Requests (identity_requests.cc)

    void requestTokenForScopes(const Scopes& scopes, const std::string& clientID, const Dictionary& extraParameters,
                               ResultCallback<SSOAccessToken> callback);
    void requestAccessTokenForScopes(const Scopes& scopes, ResultCallback<SSOAccessToken> callback);
    void requestLibraryAccessTokenForScopes(const Scopes& scopes, ResultCallback<SSOAccessToken> callback);
    /// Signed by the authoriser; without one, with the identity's own credentials.
    void requestAuthorizationCodeForScopesString(const std::string& scopes, std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer,
                                                 const std::string& clientID, const std::string& applicationID,
                                                 const Dictionary& extraParameters, ResultCallback<SSOAuthorizationCode> callback);
    /// No address: for a new sign-in. Always answers on the main queue.
    void requestAuthAdviceReauthenticating(const std::string& email, ResultCallback<SSOAuthAdvice> callback);
    void requestTokenAuthURL(const NSURL& targetURL, const std::string& service, const std::string& source, ResultCallback<NSURL> callback);
    void requestTokenForService(const std::string& service, ResultCallback<std::string> callback);
    /// Gives the identity the credentials that the external browser's code is good for.
    void authenticateWithCode(const std::string& code, const std::string& verifier, ErrorCallback callback);

    static std::string summaryForScopes(const Scopes& scopes);  // "scopes:pos,calendar.readonly"

private:
    BVKOAuth2Authentication::Ref newAuthentication() const;
    void restoreLibraryAccessToken();
    std::shared_ptr<BVKSessionFetcher> fetcherWithRequest(const std::shared_ptr<NSMutableURLRequest>& request) const;
    std::shared_ptr<BVKSessionFetcher> fetcherPostingForm(const std::string& url, const Dictionary& fields) const;
    void issueToken(const Dictionary& fields, const std::shared_ptr<BVKFetcherAuthorizationProtocol>& authorizer,
                    const std::string& comment, ResultCallback<Dictionary> callback) const;
    void answerLater(Job answer) const;
    template <class T>
    void refuseWithoutCredentials(ResultCallback<T> callback) const;

    // All guarded by the lock.
    BVKOAuth2Authentication::Ref auth_;
    mutable std::string cachedUserID_;
    std::string tokenInKeychain_, userFullName_, filterAnnotation_;
    bool canSelect_ = true;
    int64_t displayIndex_ = noDisplayIndex;
};

}  // namespace dulm

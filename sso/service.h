#pragma once
#include "platform/base/retry.h"
#include "platform/system/notification_center.h"
#include "sso/auth_advice.h"
#include "sso/authorization.h"
#include "sso/configuration.h"
#include "sso/oauth2/authentication.h"

namespace dulm {

class NSDateFormatter;
class SSOIdentityPrivate;
class SSOProfileSource;
class SSORevocations;
class SSOService;

/// Posted on the main thread, with the service as sender. Each key holds an array of user IDs, and is there only when it has some.
inline constexpr const char* kSSOAuthIdentityListDidChange = "kSSOAuthIdentityListDidChange";
inline constexpr const char* kSSOUserIDsAddedKey = "userIDsAdded";
inline constexpr const char* kSSOUserIDsRemovedKey = "userIDsRemoved";
std::vector<std::string> userIDsRemoved(const NSNotification& listChange);

/// The screens of a sign-in. All is said on the main thread; the sign-in keeps its delegate until it has ended.
class SSOServiceSignInUIDelegate {
public:
    using ResultHandler = std::function<void(const Dictionary& userProfile, const BVKOAuth2Authentication::Ref&, const NSError&)>;
    virtual ~SSOServiceSignInUIDelegate() = default;
    /// Show that something is going on, and keep the handler for when the embedded page has finished or the user gives up.
    virtual void willBeginSignInWithCallback(SSOService& service, ResultHandler handler) = 0;
    virtual void startSignInWithAuthAdvice(SSOService& service, const SSOAuthAdvice& advice) = 0;
    virtual void serviceWillInvokeSignInCallback(SSOService& service) = 0;
    virtual void showDialogWithTitle(SSOService& service, const std::string& title, const NSError& error, Job acknowledged) = 0;
};

/// A sign-in that waits for the external browser to come back.
struct SSOServiceExternalAuthState {
    std::string verifier;
    std::string expectedEmail;  // empty: anybody may sign in
    ResultCallback<SSOIdentity::Ref> signInCallback;

    void invokeCallback(const Result<SSOIdentity::Ref>& outcome);  // through the main queue, and only once
};

/// The door to the sign-in library: the identities on this phone, their tokens and authorisers, signing in and forgetting. The list
/// mirrors the keychain, which other applications change too; it is read again whenever that may have happened. An identity whose refresh
/// token the server refuses is forgotten.
///
/// May be used on any thread, but for the interactive sign-in, which lives on the main thread. Texts that aren't given are empty.
class SSOService : public NSObject {
public:
    using Identities = std::map<std::string, SSOIdentity::Ref>;  // by user ID
    using SignInCallback = ResultCallback<SSOIdentity::Ref>;
    using UIDelegate = std::shared_ptr<SSOServiceSignInUIDelegate>;

    explicit SSOService(std::shared_ptr<SSOConfiguration> configuration);
    const std::shared_ptr<SSOConfiguration> configuration;
    SSOProfileSource& profileSource() { return *profileSource_; }
    void clearFileCache();
    Dictionary appDictionary() const;  // "name" and "identifier"
    static std::string deviceIdentifier();

    // The list

    Identities identities();  // while the keychain can't be read, as it was last known
    Result<Identities> identitiesWithError();
    std::vector<SSOIdentity::Ref> identitiesSortedForDisplay();
    std::vector<SSOIdentity::Ref> identitiesSortedBySelectionDate();  // the latest first
    SSOIdentity::Ref recentlySelectedIdentity();
    SSOIdentity::Ref identityForUserID(const std::string& userID);
    SSOIdentity::Ref identityForHashedUserID(const std::string& hashedUserID);
    /// Whose refresh token the server no longer takes, after `kBVKOAuth2AccessTokenRefreshFailed`. Null when it failed for another reason.
    SSOIdentity::Ref refusedIdentity(const NSNotification& refreshFailed);
    bool isValidIdentity(const SSOIdentity::Ref& identity) { return identity && isValidUserID(identity->userID()); }
    bool isValidUserID(const std::string& userID);
    void markIdentityAsSelected(const SSOIdentity& identity);
    void markIdentityAsUnselected(const SSOIdentity&) {}
    std::optional<Date> lastUsedDateForIdentity(const SSOIdentity& identity);
    bool areIdentitiesStale() const { return areIdentitiesStale_ || isOutOfSight(); }
    void setAreIdentitiesStale(bool stale) { areIdentitiesStale_ = stale; }

    /// Removes the identity from every application at once, and has its refresh token revoked as soon as the server can be reached. What
    /// the keychain can't remove now is an error, and goes later. The callback comes on the main queue, after the notification.
    void forgetIdentity(const SSOIdentity::Ref& identity, ErrorCallback callback = {});
    /// What a user had still to say when they left (`SSOLastWords`) and nobody has heard yet: now whoever takes it has to tell it, also
    /// after a kill.
    void handOverLastWords(const std::string& userID, const std::function<void(const std::string& word)>& take);

    // Authorisers and tokens. Without an identity the answer is `SSOErrorCode::IdentityMissing`.

    /// The same one for the same scopes in any order.
    std::shared_ptr<SSOAuthorization> authorizationForIdentity(const SSOIdentity::Ref& identity, const Scopes& scopes);
    void removeCachedAuthorizersForIdentity(const SSOIdentity& identity);
    void requestAuthenticationWithIdentity(const SSOIdentity::Ref& identity, const Scopes& scopes,
                                           const ResultCallback<std::shared_ptr<SSOAuthorization>>& callback);  // answers at once
    void requestAccessTokenWithIdentity(const SSOIdentity::Ref& identity, const Scopes& scopes, ResultCallback<SSOAccessToken> callback);
    void requestServiceTokenWithIdentity(const SSOIdentity::Ref& identity, const std::string& service,
                                         ResultCallback<std::string> callback);
    void requestTokenAuthURLForIdentity(const SSOIdentity::Ref& identity, const NSURL& targetURL, const std::string& service,
                                        const std::string& source, ResultCallback<NSURL> callback);
    /// A code for the application's own server.
    void requestAuthorizationCodeWithIdentity(const SSOIdentity::Ref& identity, const Scopes& scopes, const std::string& audience,
                                              const std::string& verifier, Dictionary extraParameters,
                                              ResultCallback<SSOAuthorizationCode> callback);
    /// A code for another application.
    void requestAuthorizationCodeWithIdentityForClient(const SSOIdentity::Ref& identity, const std::string& scopes,
                                                       const std::string& clientID, const std::string& applicationID,
                                                       const Dictionary& extraParameters, ResultCallback<SSOAuthorizationCode> callback);
    void signInIdentity(const SSOIdentity::Ref& identity, SignInCallback callback);  // it is signed in: answers on the main thread

    // The interactive sign-in (service_sign_in.cc). Each ends with one callback.

    /// With an address only that account will do. While another sign-in waits for its advice, this one is cancelled.
    void signInWithUserEmail(const std::string& email, const UIDelegate& delegate, SignInCallback callback);
    void signInWithUIDelegate(const UIDelegate& delegate, SignInCallback callback) {
        signInWithUserEmail("", delegate, std::move(callback));
    }
    void reauthenticateUser(const std::string& email, const UIDelegate& delegate, SignInCallback callback) {
        signInWithUserEmail(email, delegate, std::move(callback));
    }
    void reauthenticateIdentity(const SSOIdentity& identity, const UIDelegate& delegate, SignInCallback callback);
    /// For the addresses that the application is asked to open; true when it was the external browser's answer.
    bool handleExternalAuthOpenURL(const NSURL& url);
    bool finishExternalSignInWithError(const NSError& error);  // false when none is waiting
    const std::shared_ptr<SSOServiceExternalAuthState>& externalAuthState() const { return externalAuthState_; }
    /// Stores the identity and lists it. For a user who is listed already, that identity gets the credentials and is the answer.
    Result<SSOIdentity::Ref> writeAndAuthorizeIdentity(const std::shared_ptr<SSOIdentityPrivate>& identity);

    static NSError errorFromAuthAdvice(const SSOAuthAdvice& advice);
    static NSError errorForCancelWithDismissal(bool dismissed);
    static bool isSignInCancelledError(const NSError& error);  // the user has closed the page
    static std::optional<Dictionary> profileDictionaryFromIDToken(const std::string& token);

    // The library's own requests

    static std::shared_ptr<BVKSessionFetcher> fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request,
                                                                 const SSOConfiguration& configuration);
    static bool isSSOFetcher(const BVKSessionFetcher& fetcher);
    static void setFetcherToCallBackOnMainQueue(BVKSessionFetcher& fetcher) { fetcher.setCallbackQueue(mainQueue()); }

private:
    using Listed = std::shared_ptr<SSOIdentityPrivate>;
    using List = std::map<std::string, Listed>;
    struct ListChange {
        Array added, removed;
    };

    void didMake() override;
    bool isOutOfSight() const;  // where nobody would tell it that the keychain has changed
    Result<List> storedIdentities() const;
    Result<> refreshIfStale();
    ListChange reconcileWith(const List& stored);
    List snapshot();
    void postIdentityListChangedNotification(const ListChange& change);
    void finishForgetting(const std::string& userID, const std::string& forgottenToken);
    void forgetAgainLater(const Listed& identity, const std::string& forgottenToken);
    Result<> removeForgottenIdentity(SSOIdentityPrivate& identity, const std::string& forgottenToken, ListChange& change);
    void refreshTokenChanged(const NSNotification& notification);
    void saveNewRefreshTokens();
    void accessTokenRefreshed(const NSNotification& notification);
    void accessTokenRefreshFailed(const NSNotification& notification);

    struct RunningSignIn;
    void followAdvice(const Result<SSOAuthAdvice>& advice, const std::string& email, const UIDelegate& delegate,
                      const SignInCallback& finish);
    void continueAuthenticationForURL(const NSURL& url, const std::shared_ptr<SSOServiceExternalAuthState>& state);
    Result<SSOIdentity::Ref> admitIdentity(const Listed& identity, const std::string& expectedEmail);

    const std::shared_ptr<NSDateFormatter> dateFormatter_;
    std::shared_ptr<SSOProfileSource> profileSource_;
    std::shared_ptr<SSORevocations> revocations_;
    std::atomic<bool> areIdentitiesStale_ = true;
    std::map<std::string, Retry> forgettingAgain_;  // by user ID; on the main thread

    Lock lock_;  // guards what follows, up to the sign-in; nobody is called or notified under it
    List identities_;
    Retry savingRefreshTokens_{Retry::disk};  // that the keychain has refused
    std::map<std::string, std::shared_ptr<SSOAuthorizationImpl>> authorizerCache_;

    std::weak_ptr<RunningSignIn> waitingForAdvice_;  // until that comes, or the user has left
    std::shared_ptr<SSOServiceExternalAuthState> externalAuthState_;
    std::weak_ptr<SSOServiceExternalAuthState> returnedAuthState_;  // back from the browser, until its code is exchanged
};

}  // namespace dulm

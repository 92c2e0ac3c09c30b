#pragma once
#include "sso/oauth2/authentication.h"

namespace dulm {

// Notifications, with the sign-in as sender.
inline constexpr const char* kBVKOAuth2UserSignedIn = "kBVKOAuth2UserSignedIn";  // the code is there, its exchange has begun
inline constexpr const char* kBVKOAuthNetworkLost = "kBVKOAuthNetworkLost";
inline constexpr const char* kBVKOAuthNetworkFound = "kBVKOAuthNetworkFound";

/// Where one kind of sign-in goes, and what can be done there without a sign-in under way:
/// `BVKOAuth2SignIn::signInClass().standardQuembaAuthenticationForScope(…)`.
struct BVKOAuth2SignInClass {
    NSURL quembaAuthorizationURL, quembaTokenURL, quembaRevocationURL, quembaUserInfoURL;
    std::string nativeClientRedirectURI;  // empty where the kind has none

    BVKOAuth2Authentication::Ref standardQuembaAuthenticationForScope(const std::string& scope, std::string clientID,
                                                                      std::string clientSecret) const;
    std::shared_ptr<BVKSessionFetcher> userInfoFetcherWithAuth(const BVKOAuth2Authentication::Ref& authentication) const;
    /// Tells the server, without waiting for its answer, and resets the authentication.
    void revokeTokenForQuembaAuthentication(BVKOAuth2Authentication& authentication) const;
};

/// Signs a user in through web pages that somebody else shows: says which page to load, is told what the web view does, picks the
/// code out of that, trades it for tokens and finds out who the user is. Lives on the main thread.
///
///     start → page shown → code taken → tokens fetched → user known → finished, once
class BVKOAuth2SignIn : public NSObject {
public:
    /// Both are kept, with all that they hold, until the sign-in has finished or is cancelled.
    struct Delegate {
        std::function<void(const std::shared_ptr<NSURLRequest>&)> webRequest;  // shows the page; null: closes the window
        std::function<void(const BVKOAuth2Authentication::Ref&, const NSError&)> finished;
    };

    static BVKOAuth2SignInClass signInClass();
    BVKOAuth2SignIn(BVKOAuth2Authentication::Ref authentication, NSURL authorizationURL, Delegate delegate);
    ~BVKOAuth2SignIn() override { stopLossTimer(); }

    const BVKOAuth2Authentication::Ref authentication;
    NSURL authorizationURL;
    Dictionary additionalAuthorizationParameters;
    bool shouldFetchQuembaUserEmail;  // at first: whether the page is Quemba's
    bool shouldFetchQuembaUserProfile = false;
    double networkLossTimeoutInterval = 30;  // seconds; 0: the network isn't watched
    Value userData;

    virtual bool startSigningIn();
    void cancelSigningIn();   // no final callback follows
    void authCodeObtained();  // for a code that came without any page, too

    // What the web view does. True: that was the sign-in's result, and the web view should go no further.
    bool requestRedirectedToRequest(const NSURLRequest& request);
    virtual bool titleChanged(const std::string& title);
    virtual bool cookiesChanged(NSHTTPCookieStorage&) { return false; }
    bool loadFailedWithError(const NSError& error);
    void windowWasClosed();

    bool hasHandledCallback() const { return hasHandledCallback_; }
    std::shared_ptr<BVKSessionFetcher> pendingFetcher() const { return pendingFetcher_.lock(); }
    const Dictionary& userProfile() const { return userProfile_; }

    virtual Dictionary parametersForWebRequest() const;  // none without a client
    virtual std::shared_ptr<NSMutableURLRequest> mutableURLRequestWithURL(const NSURL& url, const std::string& paramString) const;

protected:
    virtual BVKOAuth2SignInClass ownClass() const { return signInClass(); }
    void takeResult(const Dictionary& reply);  // only the first counts

private:
    void addScopeForQuembaUserInfo();
    void startWebRequest();
    void closeTheWindow();
    void tokenFetchFinished(const NSError& error);
    void fetchQuembaUserInfo();
    void updateQuembaUserInfo(const std::optional<Dictionary>& userInfo);
    void finishSignInWithError(const NSError& error);

    void startWatchingNetwork();
    void networkChanged(uint32_t flags);
    void stopWatchingNetwork();
    void stopLossTimer();

    Delegate delegate_;
    bool hasHandledCallback_ = false;
    std::weak_ptr<BVKSessionFetcher> pendingFetcher_;  // which keeps the sign-in alive
    Dictionary userProfile_;
    bool isWatchingNetwork_ = false, hasAnnouncedLoss_ = false;
    std::shared_ptr<Timer> lossTimer_;
};

}  // namespace dulm

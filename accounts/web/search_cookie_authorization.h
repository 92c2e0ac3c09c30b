#pragma once
#include "accounts/neighbours.h"
#include "fetcher/session/fetcher_authorization.h"
#include "platform/system/notification_center.h"

namespace dulm {

/// Posted by the embedded sign-in page when it has put the application's cookies back.
inline constexpr const char* kBVKOAuth2CookiesDidSwapIn = "kBVKOAuth2CookiesDidSwapIn";

struct JEUSearchCookieAuthorizationError {
    static constexpr const char* domain = "kJEUSearchCookieErrorDomain";
    enum Code : int64_t { InvalidAccount = 1, CookieCheck = 2, CookieRefresh = 3 };

    static NSError errorWithSearchCookieErrorCode(Code code, const NSError& underlyingError = {});
    static NSError invalidAccountError() { return errorWithSearchCookieErrorCode(InvalidAccount); }
    static bool isFatal(const NSError& error) { return error && error.code() == InvalidAccount; }
    static void logToAnalyticsIfNecessary(const NSError& error);
};

/// The search host knows its users by cookies. This holds a request back until the shared storage has the cookies of one account, and
/// of that alone, and gives it these. It fails only once the account isn't current: when the cookies can't be had, the request goes without
/// any, and the next one tries again.
///
///          ┌──────────────────────────────── fetch fresh ones ←───────────────────────────────┐
///     unconfirmed → ask the host whose cookies these are ─ others' (clear them) or nobody's ───┘
///                                                        └ this user's alone → confirmed
///
/// What is confirmed are these very cookies: a picture on any page can sign in somebody else, also between the answer and the request. So
/// fetchers are to take none from the storage themselves.
///
/// May be asked on any queue, and answers on that one. Its state lives on a queue of its own, its steps on the main thread.
class JEUSearchCookieAuthorization : public NSObject, public BVKFetcherAuthorizationProtocol {
public:
    explicit JEUSearchCookieAuthorization(std::string identityID) : identityID(std::move(identityID)) {}
    const std::string identityID;
    SSOIdentity::Ref identity() const;
    bool isIdentityCurrentAccount() const;

    void authorizeRequest(const Request& request, ErrorCallback didFinish) override;
    void stopAuthorization() override;
    void stopAuthorizationForRequest(const Request& request) override;
    bool isAuthorizingRequest(const Request& request) override;
    bool isAuthorizedRequest(const Request& request) override;  // without one: whether the cookies in the storage are confirmed
    std::string userEmail() override;
    bool primeForRefresh() override;

private:
    struct JEUAuthorizerCallback {
        Request request;
        QueueRef queue;
        ErrorCallback completionBlock;
    };

    void didMake() override;
    void confirmCookies();
    void checkSearchCookies();
    void handleSearchDomainCheckResponse(const JEUSearchDomainCheckResponse& response, const std::string& asked);
    void fetchCookies();
    void cookiesFetched(const NSError& error);
    void invokePendingCallbacksWithError(const NSError& error, std::optional<std::string> confirmedCookies = std::nullopt);
    void invalidateCookies();
    std::optional<std::string> cookiesIfConfirmed();
    /// Once the account isn't current. Or until a sign-in page, which may be adding somebody else, has given the cookies back: who waits
    /// goes on waiting.
    bool mustStop();

    const QueueRef authorizationQueue_ = Queue::serial("JEUSearchCookieAuthorizationQueue");
    std::optional<std::string> confirmedCookies_;
    std::vector<JEUAuthorizerCallback> pendingCallbacks_;
    bool isConfirming_ = false;  // the main thread's, as the next
    int checksLeft_ = 0;
};

}  // namespace dulm

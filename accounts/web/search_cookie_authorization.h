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
/// of that alone; the request itself stays as it is. It fails only once the account isn't current: when the cookies can't be had, the
/// request goes without them, and the next one tries again.
///
///     unconfirmed → ask the host whose cookies these are ─ this user's alone ──────────────────────→ confirmed
///                                                        └ others' (clear them) or nobody's → fetch fresh ones ┘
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
    bool isAuthorizedRequest(const Request& request) override;  // whether the cookies are confirmed
    std::string userEmail() override;
    bool primeForRefresh() override;

private:
    struct JEUAuthorizerCallback {
        Request request;
        QueueRef queue;
        ErrorCallback completionBlock;
    };

    void didMake() override;
    void checkSearchCookies();
    void didReceiveSearchDomainResponse(const NSNotification& notification);
    void handleSearchDomainCheckResponse(const JEUSearchDomainCheckResponse& response);
    void fetchCookies();
    void cookiesFetched(const NSError& error);
    void invokePendingCallbacksWithError(const NSError& error);
    void invalidateCookies();
    bool giveUpUnlessCurrent();  // true when it has

    const QueueRef authorizationQueue_ = Queue::serial("JEUSearchCookieAuthorizationQueue");
    bool areCookiesConfirmedValid_ = false;
    std::vector<JEUAuthorizerCallback> pendingCallbacks_;
};

}  // namespace dulm

#pragma once
#include <memory>
#include <set>
#include <string>

#include "net/http/auth/auth_cache.h"
#include "net/http/auth/auth_scheme_handler.h"
#include "platform/system/phone_user.h"

namespace net {

class HttpRequestHeaders;
class HttpResponseHeaders;

// A refusal is read to its end, so that its connection can serve again; but no longer than this, for it may have none.
constexpr int kMostBytesToDrainForAuth = 1 << 18;
constexpr Duration kLongestAuthDrain = std::chrono::seconds(5);

/// Signs one request in to one target, its server or its proxy: chooses among the challenges, finds credentials in the URL or the cache, or
/// says what to ask the user for. For each round:
///
///     PrepareAuthToken → AddAuthHeader → (a response with 401 or 407) → HandleChallenge
///         → HasAuth: it goes on by itself
///         → ChallengeInfo: ask the user, then SupplyCredentials
///         → neither: there is nothing to be done
///
/// Lives on the network thread, always in a shared pointer.
class AuthChallengeController : public std::enable_shared_from_this<AuthChallengeController> {
public:
    /// The cache and the factory outlive it.
    AuthChallengeController(AuthTarget target, const QURL& auth_url, HttpAuthCache* cache, AuthSchemeHandlerFactory* handler_factory);

    /// OK also when there is nothing to add: the server will then say what it wants.
    int PrepareAuthToken(const HttpRequestInfo& request, CompletionCallback callback, const BoundNetLog& net_log);
    void AddAuthHeader(HttpRequestHeaders& headers);  // once for each token

    /// OK unless it fails for good.
    int HandleChallenge(const HttpResponseHeaders& headers, bool do_not_send_server_auth, bool establishing_tunnel,
                        const BoundNetLog& net_log);
    void SupplyCredentials(const AuthCredentials& credentials);  // the user's; of no effect when there are some already

    bool HasHandler() const { return handler_ != nullptr; }
    bool SignsInTheConnection() const { return handler_ && handler_->properties() & AuthSchemeHandler::kIsConnectionBased; }
    bool HasAuth() const { return handler_ && !identity_.invalid; }
    std::shared_ptr<AuthChallengeInfo> ChallengeInfo() const { return auth_info_; }  // null when the user needn't be asked

    bool SchemeDisabled(AuthScheme scheme) const { return disabled_schemes_.count(scheme) > 0; }
    void DisableScheme(AuthScheme scheme) { disabled_schemes_.insert(scheme); }
    void DisableUrlIdentity() { url_identity_used_ = true; }

private:
    enum class IdentitySource { kNone, kPathLookup, kUrl, kRealmLookup, kUser, kDefaultCredentials };
    struct AuthIdentity {
        IdentitySource source = IdentitySource::kNone;
        bool invalid = true;
        AuthCredentials credentials;
    };

    bool SelectPreemptiveAuth(const BoundNetLog& net_log);
    int TakeTokenResult(int result);
    void JudgeIdentity(const HttpResponseHeaders& headers);
    bool FindIdentity();
    void DropHandler();
    void DropHandlerAndCredentials();
    void PublishChallengeInfo();
    void CountNewHandler() const;
    static std::string DescribeChallenges(const HttpResponseHeaders& headers);

    const AuthTarget target_;
    const QURL auth_url_, auth_origin_;
    const std::string auth_path_;
    HttpAuthCache* const cache_;
    const dulm::PhoneUser::Turn turn_;  // whose request it is: the next user's passwords aren't for it, nor its own for them
    AuthSchemeHandlerFactory* const handler_factory_;

    std::unique_ptr<AuthSchemeHandler> handler_;
    AuthIdentity identity_;
    std::string auth_token_;
    std::shared_ptr<AuthChallengeInfo> auth_info_;
    bool url_identity_used_ = false, default_credentials_used_ = false;  // each is tried once
    int stale_answers_ = 0;
    std::set<AuthScheme> disabled_schemes_;
};

}  // namespace net

#pragma once
#include <memory>
#include <string>

#include "net/base/log/net_log.h"
#include "net/base/net_errors.h"
#include "net/http/auth/auth_challenge_tokenizer.h"
#include "net/http/auth/auth_credentials.h"
#include "net/url/qurl.h"

namespace net {

struct HttpRequestInfo;

enum class AuthTarget : int32_t { kProxy, kServer };
enum class AuthScheme : int32_t { kBasic, kDigest, kNTLM, kNegotiate, kVendorProxy, kMock, kNone };  // numbers that are counted

const char* AuthTargetName(AuthTarget target);           // "proxy"
const char* AuthSchemeName(AuthScheme scheme);           // "basic"
const char* AuthChallengeHeaderName(AuthTarget target);  // "WWW-Authenticate", of a response
const char* AuthorizationHeaderName(AuthTarget target);  // "Authorization", of a request

/// What a challenge says about the credentials that were sent before it.
enum class AuthorizationResult {
    kAccept,          // so far: the exchange goes on
    kReject,          // they are wrong
    kStale,           // they may be right, but were sent for an old challenge
    kInvalid,         // nothing: it makes no sense
    kDifferentRealm,  // it wants others
};

/// Answers the challenges of one scheme, for one target of one request. Lives on the network thread.
class AuthSchemeHandler {
public:
    enum Properties { kEncryptsIdentity = 1, kIsConnectionBased = 2 };

    virtual ~AuthSchemeHandler() = default;

    /// False when it can't answer the challenge; then it is of no use.
    bool SetUpFromChallenge(const AuthChallengeTokenizer& challenge, AuthTarget target, const BoundNetLog& net_log);
    /// The value of the authorization header. Without credentials, those of the system are meant.
    int ProduceToken(const AuthCredentials* credentials, const HttpRequestInfo& request, CompletionCallback callback, std::string& token);
    /// Of the next response.
    virtual AuthorizationResult JudgeChallenge(const AuthChallengeTokenizer& challenge) = 0;

    virtual bool WantsIdentity() const { return true; }
    virtual bool TakesDefaultCredentials() const { return false; }
    virtual bool TakesUserCredentials() const { return true; }

    AuthScheme scheme() const { return scheme_; }
    int score() const { return score_; }  // the highest is taken
    int properties() const { return properties_; }
    const std::string& realm() const { return realm_; }  // UTF-8
    const std::string& challenge() const { return challenge_; }

protected:
    AuthSchemeHandler(AuthScheme scheme, int score, int properties) : scheme_(scheme), score_(score), properties_(properties) {}
    virtual bool InitFromTokens(const AuthChallengeTokenizer& challenge) = 0;
    virtual int MakeToken(const AuthCredentials* credentials, const HttpRequestInfo& request, CompletionCallback callback,
                          std::string& token) = 0;

    AuthTarget target() const { return target_; }
    bool HasOwnScheme(const AuthChallengeTokenizer& challenge) const;
    std::string realm_;

private:
    const AuthScheme scheme_;
    const int score_, properties_;
    AuthTarget target_ = AuthTarget::kServer;
    std::string challenge_;
    BoundNetLog net_log_;
};

class AuthSchemeHandlerFactory {
public:
    enum class Reason {
        kChallenge,   // a server or proxy has just sent it
        kPreemptive,  // it is remembered from an earlier request
    };
    virtual ~AuthSchemeHandlerFactory() = default;
    /// OK, or an error; the handler then stays as it was.
    virtual int CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL& origin, Reason reason,
                              int digest_nonce_count, const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) = 0;

    int CreateHandlerFromChallenge(std::string_view challenge, AuthTarget target, const QURL& origin, const BoundNetLog& net_log,
                                   std::unique_ptr<AuthSchemeHandler>& handler) {
        return CreateHandler(AuthChallengeTokenizer(challenge), target, origin, Reason::kChallenge, 1, net_log, handler);
    }
    int CreatePreemptiveHandler(std::string_view challenge, AuthTarget target, const QURL& origin, int digest_nonce_count,
                                const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) {
        return CreateHandler(AuthChallengeTokenizer(challenge), target, origin, Reason::kPreemptive, digest_nonce_count, net_log, handler);
    }

protected:
    /// For those who make one: ERR_INVALID_RESPONSE when the challenge is of no use to it.
    static int SetUpHandler(std::unique_ptr<AuthSchemeHandler> made, const AuthChallengeTokenizer& challenge, AuthTarget target,
                            const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler);
};

}  // namespace net

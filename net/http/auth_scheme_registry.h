#pragma once
#include <map>
#include <memory>
#include <string>

#include "net/base/log/net_log.h"
#include "net/http/auth_challenge_tokenizer.h"
#include "net/url/qurl.h"

namespace net {

enum class AuthTarget : int32_t { kProxy, kServer };

/// Answers the challenges of one scheme. The registry only hands such objects on.
class AuthSchemeHandler {
public:
    virtual ~AuthSchemeHandler() = default;
};

class AuthSchemeHandlerFactory {
public:
    enum class Reason {
        kChallenge,   // a server or proxy has just sent it
        kPreemptive,  // it is remembered from an earlier request
    };
    virtual ~AuthSchemeHandlerFactory() = default;
    /// OK or an error.
    virtual int CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL& origin, Reason reason,
                              int digest_nonce_count, const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) = 0;
};

/// Passes a challenge to the factory for its scheme, whatever its case. Lives on the network thread.
class AuthSchemeRegistry : public AuthSchemeHandlerFactory {
public:
    /// In place of the one before. Null: the scheme is no longer supported.
    void RegisterScheme(std::string_view scheme, std::unique_ptr<AuthSchemeHandlerFactory> factory);

    /// Without a scheme ERR_INVALID_RESPONSE, without a factory ERR_UNSUPPORTED_AUTH_SCHEME; the handler is null then.
    int CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL& origin, Reason reason, int digest_nonce_count,
                      const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) override;

private:
    std::map<std::string, std::unique_ptr<AuthSchemeHandlerFactory>> factories_;  // by the scheme in lower case
};

}  // namespace net

#pragma once
#include <functional>

#include "net/http/auth/auth_scheme_handler.h"

namespace net {

/// Makes the client's own part of each answer, so that nobody can prepare for it.
using DigestNonceGenerator = std::function<std::string()>;
std::string RandomDigestNonce();  // 16 hexadecimal digits

/// Proves with an MD5 digest that it knows the password, as RFC 2617 has it.
class DigestAuthHandler : public AuthSchemeHandler {
public:
    /// The nonce count tells which answer to the challenge it will be.
    DigestAuthHandler(int nonce_count, DigestNonceGenerator nonce_generator)
        : AuthSchemeHandler(AuthScheme::kDigest, 2, kEncryptsIdentity),
          nonce_count_(nonce_count),
          nonce_generator_(std::move(nonce_generator)) {}
    AuthorizationResult JudgeChallenge(const AuthChallengeTokenizer& challenge) override;

private:
    enum class Algorithm { kUnspecified, kMD5, kMD5Sess };

    bool InitFromTokens(const AuthChallengeTokenizer& challenge) override;
    bool TakeParameter(std::string_view name, const std::string& value);
    int MakeToken(const AuthCredentials* credentials, const HttpRequestInfo& request, CompletionCallback callback,
                  std::string& token) override;
    std::string MakeResponse(const std::string& username, const std::string& password, const std::string& method, const std::string& path,
                             const std::string& nonce_count, const std::string& client_nonce) const;

    const int nonce_count_;
    const DigestNonceGenerator nonce_generator_;
    std::string nonce_, opaque_;
    std::string raw_realm_;  // as it came, and as it goes back
    Algorithm algorithm_ = Algorithm::kUnspecified;
    bool uses_qop_ = false;
};

class DigestAuthHandlerFactory : public AuthSchemeHandlerFactory {
public:
    explicit DigestAuthHandlerFactory(DigestNonceGenerator nonce_generator = RandomDigestNonce)
        : nonce_generator_(std::move(nonce_generator)) {}
    int CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL& origin, Reason reason, int digest_nonce_count,
                      const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) override;

private:
    const DigestNonceGenerator nonce_generator_;
};

}  // namespace net

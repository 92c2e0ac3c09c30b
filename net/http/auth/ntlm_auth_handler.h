#pragma once
#include "net/http/auth/auth_scheme_handler.h"

namespace net {

/// Signs a connection in, not a request, and takes two rounds for it: a greeting brings the server's challenge, and that is answered.
/// Another challenge after that is a refusal.
class NtlmAuthHandler : public AuthSchemeHandler {
public:
    NtlmAuthHandler() : AuthSchemeHandler(AuthScheme::kNTLM, 3, kEncryptsIdentity | kIsConnectionBased) {}
    AuthorizationResult JudgeChallenge(const AuthChallengeTokenizer& challenge) override;
    bool WantsIdentity() const override { return auth_data_.empty(); }  // the second round goes on with that of the first

private:
    bool InitFromTokens(const AuthChallengeTokenizer& challenge) override;
    int MakeToken(const AuthCredentials* credentials, const HttpRequestInfo& request, CompletionCallback callback,
                  std::string& token) override;

    std::string auth_data_;  // the server's challenge, in base64
    bool has_answered_ = false;
};

class NtlmAuthHandlerFactory : public AuthSchemeHandlerFactory {
public:
    int CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL& origin, Reason reason, int digest_nonce_count,
                      const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) override;
};

}  // namespace net

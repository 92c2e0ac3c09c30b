/*
 * Declares the Basic scheme's handler and the factory that makes one for each challenge. The
 * handler adds no fields of its own, since the realm is all it remembers and that lives in the
 * base class.
 */
#pragma once
#include "net/http/auth/auth_scheme_handler.h"

namespace net {

/// Sends the password as it is, once.
class BasicAuthHandler : public AuthSchemeHandler {
public:
    // No kEncryptsIdentity here, unlike Digest and NTLM: base64 can be undone by whoever reads it.
    BasicAuthHandler() : AuthSchemeHandler(AuthScheme::kBasic, 1, 0) {}
    AuthorizationResult JudgeChallenge(const AuthChallengeTokenizer& challenge) override;

private:
    bool InitFromTokens(const AuthChallengeTokenizer& challenge) override;
    int MakeToken(const AuthCredentials* credentials, const HttpRequestInfo& request, CompletionCallback callback,
                  std::string& token) override;
};

class BasicAuthHandlerFactory : public AuthSchemeHandlerFactory {
public:
    int CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL& origin, Reason reason, int digest_nonce_count,
                      const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) override;
};

}  // namespace net

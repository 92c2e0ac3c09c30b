#pragma once
#include <map>
#include <memory>
#include <string>

#include "net/http/auth/auth_scheme_handler.h"

namespace net {

/// Passes a challenge to the factory for its scheme, whatever its case. Lives on the network thread.
class AuthSchemeRegistry : public AuthSchemeHandlerFactory {
public:
    /// With all that this stack can do: basic, digest and NTLM.
    static std::unique_ptr<AuthSchemeRegistry> CreateDefault();

    /// In place of the one before. Null: the scheme is no longer supported.
    void RegisterScheme(std::string_view scheme, std::unique_ptr<AuthSchemeHandlerFactory> factory);

    /// Without a scheme ERR_INVALID_RESPONSE, without a factory ERR_UNSUPPORTED_AUTH_SCHEME.
    int CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL& origin, Reason reason, int digest_nonce_count,
                      const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) override;

private:
    std::map<std::string, std::unique_ptr<AuthSchemeHandlerFactory>> factories_;  // by the scheme in lower case
};

}  // namespace net

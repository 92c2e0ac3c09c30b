#include "net/http/auth/auth_scheme_registry.h"

#include "net/base/net_errors.h"
#include "net/runtime/strings.h"

namespace net {

void AuthSchemeRegistry::RegisterScheme(std::string_view scheme, std::unique_ptr<AuthSchemeHandlerFactory> factory) {
    if (factory)
        factories_[lowercaseAscii(scheme)] = std::move(factory);
    else
        factories_.erase(lowercaseAscii(scheme));
}

int AuthSchemeRegistry::CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL& origin, Reason reason,
                                      int digest_nonce_count, const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) {
    const auto found = factories_.find(lowercaseAscii(challenge.Scheme()));
    if (found != factories_.end())
        return found->second->CreateHandler(challenge, target, origin, reason, digest_nonce_count, net_log, handler);
    return challenge.Scheme().empty() ? ERR_INVALID_RESPONSE : ERR_UNSUPPORTED_AUTH_SCHEME;
}

}  // namespace net

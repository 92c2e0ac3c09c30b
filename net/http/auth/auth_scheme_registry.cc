#include "net/http/auth/auth_scheme_registry.h"

#include "net/http/auth/basic_auth_handler.h"
#include "net/http/auth/digest_auth_handler.h"
#include "net/http/auth/ntlm_auth_handler.h"
#include "net/runtime/strings.h"

namespace net {

std::unique_ptr<AuthSchemeRegistry> AuthSchemeRegistry::CreateDefault() {
    auto registry = std::make_unique<AuthSchemeRegistry>();
    registry->RegisterScheme("basic", std::make_unique<BasicAuthHandlerFactory>());
    registry->RegisterScheme("digest", std::make_unique<DigestAuthHandlerFactory>());
    registry->RegisterScheme("ntlm", std::make_unique<NtlmAuthHandlerFactory>());
    return registry;
}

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

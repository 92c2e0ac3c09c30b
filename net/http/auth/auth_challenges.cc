#include "net/http/auth/auth_challenges.h"

#include "net/http/header_logging.h"
#include "net/http/http_response_headers.h"
#include "net/runtime/logging.h"
#include "net/runtime/strings.h"

namespace net {

std::unique_ptr<AuthSchemeHandler> SelectBestAuthChallenge(AuthSchemeHandlerFactory& factory, const HttpResponseHeaders& headers,
                                                           AuthTarget target, const QURL& origin,
                                                           const std::set<AuthScheme>& disabled_schemes, const BoundNetLog& net_log) {
    const char* const name = AuthChallengeHeaderName(target);
    std::unique_ptr<AuthSchemeHandler> best;
    size_t iterator = 0;
    std::string challenge;
    while (headers.NextHeaderValue(iterator, name, challenge)) {
        std::unique_ptr<AuthSchemeHandler> handler;
        const int result = factory.CreateHandlerFromChallenge(challenge, target, origin, net_log, handler);
        if (result != OK) {
            LogRecord(LogSeverity(-1)) << "Unable to create AuthHandler. Status: " << NetErrorShortName(result)
                                       << " Challenge: " << StripSensitiveHeaderValueForLog(NetLogDetailLevel::Default(), name, challenge);
            continue;
        }
        if (disabled_schemes.count(handler->scheme()) == 0 && (!best || handler->score() > best->score())) best = std::move(handler);
    }
    return best;
}

AuthorizationResult HandleAuthChallengeResponse(AuthSchemeHandler& handler, const HttpResponseHeaders& headers, AuthTarget target,
                                                const std::set<AuthScheme>& disabled_schemes, std::string& challenge_used) {
    challenge_used.clear();
    if (disabled_schemes.count(handler.scheme()) > 0) return AuthorizationResult::kReject;
    size_t iterator = 0;
    std::string challenge;
    while (headers.NextHeaderValue(iterator, AuthChallengeHeaderName(target), challenge)) {
        const AuthChallengeTokenizer tokens(challenge);
        if (!EqualsLowercaseLiteral(tokens.Scheme(), AuthSchemeName(handler.scheme()))) continue;
        const AuthorizationResult result = handler.JudgeChallenge(tokens);
        if (result == AuthorizationResult::kInvalid) continue;
        challenge_used = challenge;
        return result;
    }
    return AuthorizationResult::kReject;
}

}  // namespace net

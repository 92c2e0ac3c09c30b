#include "net/http/auth/auth_scheme_handler.h"

#include "net/runtime/strings.h"

namespace net {

const char* AuthTargetName(AuthTarget target) { return target == AuthTarget::kProxy ? "proxy" : "server"; }

const char* AuthSchemeName(AuthScheme scheme) {
    constexpr const char* names[] = {"basic", "digest", "ntlm", "negotiate", "vendorproxy", "mock"};
    return scheme >= AuthScheme::kBasic && scheme < AuthScheme::kNone ? names[int(scheme)] : "invalid_scheme";
}

const char* AuthChallengeHeaderName(AuthTarget target) { return target == AuthTarget::kProxy ? "Proxy-Authenticate" : "WWW-Authenticate"; }

const char* AuthorizationHeaderName(AuthTarget target) { return target == AuthTarget::kProxy ? "Proxy-Authorization" : "Authorization"; }

bool AuthSchemeHandler::SetUpFromChallenge(const AuthChallengeTokenizer& challenge, AuthTarget target, const BoundNetLog& net_log) {
    target_ = target;
    net_log_ = net_log;
    challenge_ = challenge.ChallengeText();
    return InitFromTokens(challenge);
}

int AuthSchemeHandler::ProduceToken(const AuthCredentials* credentials, const HttpRequestInfo& request, CompletionCallback callback,
                                    std::string& token) {
    const auto event = target_ == AuthTarget::kProxy ? NetLogEventType::AUTH_PROXY : NetLogEventType::AUTH_SERVER;
    net_log_.LogBegin(event);
    // The log outlives the handler, which the callback may destroy.
    const auto finish = [net_log = net_log_, event, callback = std::move(callback)](int result) {
        net_log.LogEnd(event);
        callback(result);
    };
    const int result = MakeToken(credentials, request, finish, token);
    if (result != ERR_IO_PENDING) net_log_.LogEnd(event);
    return result;
}

bool AuthSchemeHandler::HasOwnScheme(const AuthChallengeTokenizer& challenge) const {
    return EqualsLowercaseLiteral(challenge.Scheme(), AuthSchemeName(scheme_));
}

int AuthSchemeHandlerFactory::SetUpHandler(std::unique_ptr<AuthSchemeHandler> made, const AuthChallengeTokenizer& challenge,
                                           AuthTarget target, const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) {
    if (!made->SetUpFromChallenge(challenge, target, net_log)) return ERR_INVALID_RESPONSE;
    handler = std::move(made);
    return OK;
}

}  // namespace net

/*
 * Answers HTTP Basic challenges with the user's name and password in base64. The factory sets up a
 * handler from the first challenge, and InitFromTokens keeps that challenge's realm in realm_.
 * MakeToken builds the header value at once, so its callback goes unused. A later challenge goes
 * to JudgeChallenge, which compares its realm with the one kept.
 */
#include "net/http/auth/basic_auth_handler.h"

#include "net/http/http_text.h"
#include "net/runtime/unicode.h"
#include "platform/base/encoding.h"

namespace net {

static bool ParseBasicRealm(const AuthChallengeTokenizer& challenge, std::string& realm) {
    NameValuePairsIterator parameters(challenge.Parameters());
    // A challenge without a realm leaves the caller's string as it was, and of several realms the
    // last one counts.
    while (parameters.Next())
        if (EqualsLowercaseLiteral(parameters.Name(), "realm") && !ConvertFromCodepageToUTF8(parameters.Value(), "ISO-8859-1", realm))
            return false;
    return parameters.IsValid();
}

bool BasicAuthHandler::InitFromTokens(const AuthChallengeTokenizer& challenge) {
    return HasOwnScheme(challenge) && ParseBasicRealm(challenge, realm_);
}

AuthorizationResult BasicAuthHandler::JudgeChallenge(const AuthChallengeTokenizer& challenge) {
    std::string realm;
    // Parsed into a local string, so that realm_ still holds the first challenge's realm for the
    // comparison.
    if (!ParseBasicRealm(challenge, realm)) return AuthorizationResult::kInvalid;
    // The same realm asking again means that the credentials were refused.
    return realm == realm_ ? AuthorizationResult::kReject : AuthorizationResult::kDifferentRealm;
}

int BasicAuthHandler::MakeToken(const AuthCredentials* credentials, const HttpRequestInfo&, CompletionCallback, std::string& token) {
    if (!credentials) return ERR_MISSING_AUTH_CREDENTIALS;
    // For the name "a" and the password "b" this is "a:b", and the token becomes "Basic YTpi".
    const std::string pair = dulm::utf8FromUtf16(credentials->username) + ":" + dulm::utf8FromUtf16(credentials->password);
    token = "Basic " + dulm::base64FromBytes(pair);
    return OK;
}

int BasicAuthHandlerFactory::CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL&, Reason, int,
                                           const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) {
    return SetUpHandler(std::make_unique<BasicAuthHandler>(), challenge, target, net_log, handler);
}

}  // namespace net

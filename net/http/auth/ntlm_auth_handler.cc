/*
 * Carries the NTLM handshake through HTTP headers. A bare "NTLM" challenge creates the handler,
 * and the first MakeToken sends a greeting. JudgeChallenge then stores the server's base64
 * challenge in auth_data_, and the next MakeToken decodes and answers it. The flag has_answered_
 * marks that point: a further challenge is a rejection, and a further MakeToken starts over with a
 * greeting.
 */
#include "net/http/auth/ntlm_auth_handler.h"

#include <unistd.h>

#include "net/http/auth/ntlm_message.h"
#include "net/runtime/logging.h"
#include "net/runtime/random.h"
#include "platform/base/encoding.h"

namespace net {

static std::string MachineHostName() {
    // If the name cannot be had, the result is empty. The greeting does not need it, but
    // GetNextNtlmToken then refuses to answer a challenge.
    char name[256] = {};
    return gethostname(name, sizeof(name) - 1) == 0 ? name : "";  // a name that is too long may come without its final zero
}

// The user may name a domain: `WORK\emma`.
static NtlmIdentity SplitNtlmIdentity(const AuthCredentials& credentials) {
    // The first backslash divides: `WORK\emma` has it at 4, which gives the domain "WORK" and the
    // user "emma". Without one the domain is empty.
    const size_t backslash = credentials.username.find(u'\\');
    if (backslash == std::u16string::npos) return {u"", credentials};
    return {credentials.username.substr(0, backslash), {credentials.username.substr(backslash + 1), credentials.password}};
}

bool NtlmAuthHandler::InitFromTokens(const AuthChallengeTokenizer& challenge) {
    // A first challenge must be empty, since data would answer a greeting that has not been sent.
    return HasOwnScheme(challenge) && challenge.Base64Parameter().empty();
}

AuthorizationResult NtlmAuthHandler::JudgeChallenge(const AuthChallengeTokenizer& challenge) {
    // Cleared first, so that a rejected or foreign challenge leaves nothing behind for MakeToken
    // to answer.
    auth_data_.clear();
    if (!HasOwnScheme(challenge)) return AuthorizationResult::kInvalid;
    if (!has_answered_) auth_data_ = challenge.Base64Parameter();
    return auth_data_.empty() ? AuthorizationResult::kReject : AuthorizationResult::kAccept;
}

int NtlmAuthHandler::MakeToken(const AuthCredentials* credentials, const HttpRequestInfo&, CompletionCallback, std::string& token) {
    if (!credentials) {
        LogError("Username and password are expected to be non-NULL.");
        return ERR_MISSING_AUTH_CREDENTIALS;
    }
    if (std::exchange(has_answered_, false)) auth_data_.clear();  // the connection was lost: another one begins with a greeting
    // Stays without a value in the first round, which is how GetNextNtlmToken knows to greet.
    std::optional<std::string> challenge;
    if (!auth_data_.empty()) {
        challenge = dulm::bytesFromBase64(auth_data_);
        if (!challenge) {
            LogError("Unexpected problem Base64 decoding.");
            return ERR_UNEXPECTED;
        }
        has_answered_ = true;
    }
    char client_nonce[kNtlmNonceSize];
    RandBytes(client_nonce, sizeof(client_nonce));
    NtlmIdentity identity = SplitNtlmIdentity(*credentials);
    std::string message;
    const int result = GetNextNtlmToken(challenge, identity, MachineHostName(), {client_nonce, sizeof(client_nonce)}, message);
    // Clears this local copy of the password before the result is looked at, so that a failure
    // does not skip it.
    identity.credentials.Zap();
    if (result == OK) token = "NTLM " + dulm::base64FromBytes(message);
    return result;
}

int NtlmAuthHandlerFactory::CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL&, Reason reason, int,
                                          const BoundNetLog& net_log, std::unique_ptr<AuthSchemeHandler>& handler) {
    if (reason == Reason::kPreemptive) return ERR_UNSUPPORTED_AUTH_SCHEME;  // a challenge answers one connection only
    return SetUpHandler(std::make_unique<NtlmAuthHandler>(), challenge, target, net_log, handler);
}

}  // namespace net

/*
 * Answers HTTP Digest challenges by hashing the password together with the server's nonce, so that
 * the password itself is not sent. InitFromTokens runs first and has TakeParameter store realm,
 * nonce, opaque, algorithm and qop. MakeToken then writes the header from these fields, and
 * MakeResponse computes the hash in it from the same strings. JudgeChallenge looks at a later
 * challenge without changing the stored fields.
 */
#include "net/http/auth/digest_auth_handler.h"

#include "net/base/hosts_and_ports.h"
#include "net/http/http_request_info.h"
#include "net/http/http_text.h"
#include "net/runtime/random.h"
#include "net/runtime/unicode.h"
#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/system/security.h"

namespace net {

std::string RandomDigestNonce() {
    char bytes[8];
    RandBytes(bytes, sizeof(bytes));
    // The length is given because random bytes may contain a zero, which would end a plain C
    // string early.
    return dulm::lowercaseHex({bytes, sizeof(bytes)});
}

// A missing nonce and an empty one are refused alike, since every response hashes it. Names are
// put into lower case here because TakeParameter compares them exactly.
bool DigestAuthHandler::InitFromTokens(const AuthChallengeTokenizer& challenge) {
    if (!HasOwnScheme(challenge)) return false;
    NameValuePairsIterator parameters(challenge.Parameters());
    while (parameters.Next())
        if (!TakeParameter(lowercaseAscii(parameters.Name()), parameters.Value())) return false;
    return parameters.IsValid() && !nonce_.empty();
}

// Returns false to refuse the whole challenge: for a realm that cannot be converted or an
// algorithm other than the two known. Names it does not know are passed over.
bool DigestAuthHandler::TakeParameter(std::string_view name, const std::string& value) {
    if (name == "realm") {
        // Both forms are needed: the byte 0xE9 becomes two bytes in realm_, but the server hashes
        // what it sent, so the answer uses raw_realm_.
        raw_realm_ = value;
        return ConvertFromCodepageToUTF8(value, "ISO-8859-1", realm_);
    }
    if (name == "nonce") nonce_ = value;
    if (name == "opaque") opaque_ = value;
    if (name == "algorithm") {
        algorithm_ = EqualsLowercaseLiteral(value, "md5")        ? Algorithm::kMD5
                     : EqualsLowercaseLiteral(value, "md5-sess") ? Algorithm::kMD5Sess
                                                                 : Algorithm::kUnspecified;
        return algorithm_ != Algorithm::kUnspecified;
    }
    if (name == "qop") {
        // The value is a list: "auth-int,auth" turns this on, while "auth-int" alone leaves it
        // off, and the answer then takes the form without qop.
        uses_qop_ = false;
        for (ValuesIterator values(value); values.Next();) uses_qop_ |= EqualsLowercaseLiteral(values.Value(), "auth");
    }
    return true;
}

// A stale nonce says nothing against the password, so it is told apart from a refusal. It wins as
// soon as it is met, whatever the realm.
AuthorizationResult DigestAuthHandler::JudgeChallenge(const AuthChallengeTokenizer& challenge) {
    if (!HasOwnScheme(challenge)) return AuthorizationResult::kInvalid;
    std::string realm;
    for (NameValuePairsIterator parameters(challenge.Parameters()); parameters.Next();) {
        if (EqualsLowercaseLiteral(parameters.Name(), "stale") && EqualsLowercaseLiteral(parameters.Value(), "true"))
            return AuthorizationResult::kStale;
        if (EqualsLowercaseLiteral(parameters.Name(), "realm")) realm = parameters.Value();
    }
    // Both sides are the realm as it came, without conversion.
    return realm == raw_realm_ ? AuthorizationResult::kReject : AuthorizationResult::kDifferentRealm;
}

int DigestAuthHandler::MakeToken(const AuthCredentials* credentials, const HttpRequestInfo& request, CompletionCallback,
                                 std::string& token) {
    if (!credentials) return ERR_MISSING_AUTH_CREDENTIALS;
    // What the proxy sees of a request for a tunnel.
    const bool is_tunnel = target() == AuthTarget::kProxy && (request.url.HasScheme("https") || request.url.IsWebSocketScheme());
    // A proxy asked for a tunnel sees CONNECT with a host and port, not the method and path meant
    // for the server behind it. Hashing the inner request would give a response the proxy cannot
    // reproduce.
    const std::string method = is_tunnel ? "CONNECT" : request.method;
    const std::string path = is_tunnel ? FormatUrlHostAndPort(request.url) : request.url.PathAndQuery();

    const std::string username = dulm::utf8FromUtf16(credentials->username), password = dulm::utf8FromUtf16(credentials->password);
    // The count is eight hexadecimal digits, so 26 becomes "0000001a". Both strings are made once
    // and used for hash and header alike, for the server repeats the calculation with what the
    // header says.
    const std::string nonce_count = dulm::format("%08x", nonce_count_), client_nonce = nonce_generator_();

    token = "Digest username=" + AddQuotes(username) + ", realm=" + AddQuotes(raw_realm_) + ", nonce=" + AddQuotes(nonce_) +
            ", uri=" + AddQuotes(path);
    if (algorithm_ != Algorithm::kUnspecified) token += algorithm_ == Algorithm::kMD5 ? ", algorithm=MD5" : ", algorithm=MD5-sess";
    token += ", response=\"" + MakeResponse(username, password, method, path, nonce_count, client_nonce) + "\"";
    if (!opaque_.empty()) token += ", opaque=" + AddQuotes(opaque_);
    // Neither qop nor nc stands in quotes, unlike the other values taken from strings.
    if (uses_qop_) token += ", qop=auth, nc=" + nonce_count + ", cnonce=" + AddQuotes(client_nonce);
    return OK;
}

// Gives 32 lowercase digits. Where one hash goes into another, these digits go in, not the 16 raw
// bytes.
static std::string HexMD5(const std::vector<std::string>& parts) { return dulm::lowercaseHex(dulm::md5(JoinStrings(parts, ":"))); }

std::string DigestAuthHandler::MakeResponse(const std::string& username, const std::string& password, const std::string& method,
                                            const std::string& path, const std::string& nonce_count,
                                            const std::string& client_nonce) const {
    // For emma with the password "p" in the realm "r" this hashes "emma:r:p".
    std::string secret = HexMD5({username, raw_realm_, password});
    // The session variant mixes both nonces into the secret, so it differs from one client nonce
    // to the next.
    if (algorithm_ == Algorithm::kMD5Sess) secret = HexMD5({secret, nonce_, client_nonce});
    const std::string request = HexMD5({method, path});
    // For GET and "/b" the request part is the hash of "GET:/b". With qop the count and client
    // nonce are hashed too, in this fixed order.
    return uses_qop_ ? HexMD5({secret, nonce_, nonce_count, client_nonce, "auth", request}) : HexMD5({secret, nonce_, request});
}

int DigestAuthHandlerFactory::CreateHandler(const AuthChallengeTokenizer& challenge, AuthTarget target, const QURL&, Reason,
                                            int digest_nonce_count, const BoundNetLog& net_log,
                                            std::unique_ptr<AuthSchemeHandler>& handler) {
    // Each handler gets its own copy of the generator, so it does not depend on the factory living
    // on.
    return SetUpHandler(std::make_unique<DigestAuthHandler>(digest_nonce_count, nonce_generator_), challenge, target, net_log, handler);
}

}  // namespace net

#include "net/http/header_logging.h"

#include "net/http/auth/auth_challenge_tokenizer.h"
#include "net/http/http_text.h"

namespace net {

/// The name and password in an address.
static std::string_view UserInfoOf(std::string_view address) {
    const size_t slashes = address.find("//");
    if (slashes == address.npos) return {};
    address.remove_prefix(slashes + 2);
    address = address.substr(0, address.find_first_of("/?#"));
    const size_t at = address.rfind('@');
    return address.substr(0, at == address.npos ? 0 : at);
}

/// A view into the value, or empty.
static std::string_view SensitivePartOfHeader(std::string_view name, std::string_view value) {
    if (IsAnyOfIgnoringCase(name, {"set-cookie", "set-cookie2", "cookie", "authorization", "proxy-authorization"})) return value;
    if (IsAnyOfIgnoringCase(name, {"location", "content-location", "refresh", "referer"})) return UserInfoOf(value);
    if (!IsAnyOfIgnoringCase(name, {"www-authenticate", "proxy-authenticate"})) return {};
    // Only schemes of several rounds have secrets in their challenges, and those are base64, which has no commas.
    const AuthChallengeTokenizer challenge(value);
    if (value.find(',') != value.npos || IsAnyOfIgnoringCase(challenge.Scheme(), {"basic", "digest"})) return {};
    return challenge.Parameters();
}

std::string StripSensitiveHeaderValueForLog(NetLogDetailLevel detail_level, std::string_view name, std::string_view value) {
    std::string shown(value);
    const std::string_view secret = detail_level.IncludesCredentials() ? "" : SensitivePartOfHeader(name, value);
    if (secret.empty()) return shown;
    return shown.replace(size_t(secret.data() - value.data()), secret.size(),
                         "[" + std::to_string(secret.size()) + " bytes were stripped]");
}

}  // namespace net

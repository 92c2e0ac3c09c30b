#include "sso/utilities.h"

#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/system/security.h"
#include "platform/text/unicode.h"

namespace dulm {

constexpr const char* userIDSalt = "Pd3\x01zRb";

Scopes SSOUtilities::arrayWithScopes(const std::vector<Scopes>& lists) {
    Scopes all;
    for (auto& list : lists)
        for (auto& scope : list)
            if (!scope.empty() && std::find(all.begin(), all.end(), scope) == all.end()) all.push_back(scope);
    return all;
}

static bool equalIgnoringCase(std::string_view a, std::string_view b) { return compare(a, b, kCFCompareCaseInsensitive) == 0; }

/// The part before the "@", without the dots that don't count, and the domain.
static std::pair<std::string, std::string> mailboxOf(const std::string& email) {
    const size_t at = email.find('@');
    std::string name = email.substr(0, at);
    std::string domain = at == std::string::npos ? "" : email.substr(at + 1);
    domain = domain.substr(0, domain.find_first_of("\r\n"));
    if (domain.empty()) domain = hosts::consumerMailDomains[0];
    for (auto* consumerDomain : hosts::consumerMailDomains)
        if (equalIgnoringCase(domain, consumerDomain)) std::erase(name, '.');
    return {name, domain};
}

bool SSOUtilities::isEmail(const std::string& email, const std::string& equalToEmail) {
    if (email.empty() || equalToEmail.empty()) return false;
    if (equalIgnoringCase(email, equalToEmail)) return true;
    const auto [name, domain] = mailboxOf(email);
    const auto [otherName, otherDomain] = mailboxOf(equalToEmail);
    return !name.empty() && equalIgnoringCase(domain, otherDomain) && equalIgnoringCase(name, otherName);
}

std::string SSOUtilities::hashedString(const std::string& text) {
    return trim(encodedWebSafeBase64WithData(hashedDataFromString(text)), "=");
}

Data SSOUtilities::hashedDataFromString(const std::string& text) { return Data(md5(userIDSalt + text)); }

std::string SSOUtilities::encodedWebSafeBase64WithData(const Data& data) { return base64FromBytes(data.view(), Base64::webSafe); }

}  // namespace dulm

#include "accounts/web/page_headers.h"

#include "foundation/categories/url_arguments.h"
#include "foundation/web/url_classification.h"

namespace dulm {

/// Over plain http, whoever runs the network may say it.
static bool isHeard(const NSHTTPURLResponse& response) {
    return equalIgnoringAsciiCase(response.URL.scheme(), "https") && isMakersHost(response.URL.host());
}

std::optional<std::string> autoLoginArgs(const NSHTTPURLResponse& response) {
    if (!isHeard(response)) return std::nullopt;
    const auto header = response.allHeaderFields.find("X-Page-Sign-In");
    if (header == response.allHeaderFields.end()) return std::nullopt;
    const Dictionary arguments = bvk_dictionaryWithHttpArgumentsString(header->second);
    const auto args = arguments.find("args");
    return args == arguments.end() ? std::nullopt : std::optional(args->second.string());
}

bool isSignOutResponse(const NSHTTPURLResponse& response) {
    return isHeard(response) && response.allHeaderFields.contains("Quemba-Accounts-SignOut");
}

}  // namespace dulm

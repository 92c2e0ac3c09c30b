/*
 * Compiles the pattern that a link has to match, after putting the domains into it, and writes a
 * mapping out as text, with a line for each way of handing over that is set.
 */
#include "platform_utils/open_in_app/url_scheme_mapping.h"

#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

// Each domain gets a group of its own, so that an alternation inside one can't reach its
// neighbours: "com" and "co\.uk" give "(?:(?:com)|(?:co\.uk))".
static std::string anyOf(const std::vector<std::string>& domains) {
    return domains.size() == 1 ? "(?:" + domains[0] + ")" : "(?:(?:" + join(domains, ")|(?:") + "))";
}

void VRNURLSchemeMapping::setSourcePattern(std::string pattern, const std::vector<std::string>& tldList) {
    sourcePattern_ = tldList.empty() ? std::move(pattern) : replaceAll(std::move(pattern), "$TLD$", anyOf(tldList));
    // Cleared first, so that an empty or wrong pattern doesn't leave the former expression in
    // force.
    regexp_.reset();
    if (sourcePattern_.empty()) return;
    if (auto compiled = NSRegularExpression::regularExpressionWithPattern(sourcePattern_, NSRegularExpressionCaseInsensitive))
        regexp_ = *compiled;
}

std::string VRNURLSchemeMapping::description() const {
    std::string text;
    if (!destScheme.empty())
        text += format("%@ -> %@", sourceScheme, destScheme) + (destURLParameter.empty() ? "" : "?" + destURLParameter) + "\n";
    if (!sourcePattern_.empty()) text += format("%@ -> (%@ => %@)\n", sourceScheme, sourcePattern_, destPattern);
    if (!xCallbackScheme.empty()) {
        text += format("%@ -> %@://x-callback-url/%@", sourceScheme, xCallbackScheme, xCallbackAction);
        // `std::exchange` hands out "?" for the first parameter and leaves "&" for those after it.
        const char* separator = "?";
        if (!xCallbackParamName.empty()) text += std::exchange(separator, "&") + xCallbackParamName + "=<url>";
        for (const auto& [name, value] : xCallbackActionParameters) text += std::exchange(separator, "&") + name + "=" + describe(value);
        text += "\n";
    }
    if (text.empty()) text = format("%@ -> %@\n", sourceScheme, sourceScheme);
    return shouldSecureURLCall ? text + "Secure URL Call -> YES\n" : text;
}

}  // namespace dulm

/*
 * Builds the User-Agent text that the program sends, as an application token, a space and a system
 * token. Names, the application's version and the hardware strings pass through one cleaning
 * function, so a space or slash inside them can't be taken for a divider.
 */
#include "fetcher/session/user_agent.h"

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/system/device.h"
#include "platform/system/process_info.h"
#include "platform/text/character_set.h"

namespace dulm {

// Turns each space or comma into an underscore and drops the separators and other white space, so
// "My App, v(2)" becomes "My_App__v2".
std::string CleanUserAgentToken(std::string_view text) {
    static const NSCharacterSet separators("()<>@;:\\\"/[]?={}");
    std::string token;
    for (size_t at = 0; at < text.size();) {
        const size_t begin = at;
        // Moves "at" past the whole character; the loop has no other step forward.
        const char32_t character = nextCodePoint(text, at);
        if (character == ' ' || character == ',')
            token += '_';
        else if (!separators.contains(character) && !NSCharacterSet::whitespaceAndNewlineCharacterSet().contains(character))
            token += text.substr(begin, at - begin);
    }
    return token;
}

std::string UserAgentAppToken(const NSBundle& bundle) {
    const Value info = bundle.infoDictionary();
    std::string name = info["BVKUserAgentID"].string(), version = info["CFBundleShortVersionString"].string();
    if (name.empty()) name = !bundle.bundleIdentifier.empty() ? bundle.bundleIdentifier : "proc_" + processName();
    if (version.empty()) version = info["CFBundleVersion"].string();
    // Cleaned before the emptiness test, so a version of "()" leaves no trailing slash.
    version = CleanUserAgentToken(version);
    return CleanUserAgentToken(name) + (version.empty() ? "" : "/" + version);
}

std::string UserAgentSystemToken() {
    const auto& device = UIDevice::current();
    return format("%@/%@ hw/%@", CleanUserAgentToken(device.model), device.systemVersion,
                  device.machine.empty() ? "unk" : CleanUserAgentToken(device.machine));
}

std::string StandardUserAgent(const NSBundle& bundle) { return format("%@ %@", UserAgentAppToken(bundle), UserAgentSystemToken()); }

}  // namespace dulm

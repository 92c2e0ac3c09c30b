/*
 * Puts what the stack knows into the terms of the phone's URL loading. A response is built from
 * the request's address, status and headers, which pass through FieldsForPlatform to be converted
 * to UTF-8 and merged; data URLs have no HTTP headers and take a shorter way. The user agent is
 * put together separately, from the device's model and system version.
 */
#include "net/loader/responses.h"

#include <cstdio>

#include "net/loader/platform_url.h"
#include "net/runtime/strings.h"
#include "net/runtime/unicode.h"
#include "platform/system/device.h"

namespace net {

// Empty if the encoding cannot be detected or converted; the caller then drops that line and keeps
// the others.
static std::optional<std::string> HeaderValueInUtf8(const std::string& value) {
    if (dulm::isValidUtf8(value)) return value;
    std::string encoding, converted;
    if (!DetectCharacterEncoding(value, encoding) || !ConvertFromCodepageToUTF8(value, encoding, converted)) return {};
    return converted;
}

static dulm::HTTPHeaderFields FieldsForPlatform(const URLRequest& request) {
    dulm::HTTPHeaderFields fields;
    bool has_content_type = false;
    std::string name, line;
    const auto& headers = request.ParsedResponseHeaders();
    for (size_t iterator = 0; headers && headers->NextHeaderLine(iterator, name, line);) {
        // The server's own caching rules are left out because "no-store" takes their place below.
        if (!dulm::isValidUtf8(name) || EqualsIgnoringAsciiCase(name, "cache-control")) continue;
        if (EqualsIgnoringAsciiCase(name, "content-type")) {
            // One spelling, so that the lookup below finds the field however the server wrote it.
            name = "Content-Type";
            has_content_type = true;
        }
        const auto value = HeaderValueInUtf8(line);
        if (!value) continue;
        const auto [place, is_new] = fields.emplace(name, *value);
        // Repeated fields become one: "a" and then "b" give "a,b".
        if (!is_new) place->second += "," + *value;
    }
    if (const std::string type = request.ResponseMimeType(); !has_content_type && !type.empty()) fields.set("Content-Type", type);
    // Joined content types are cut back to the first: "text/html,text/plain" becomes "text/html".
    // Without a comma, find gives npos and min keeps the full length.
    if (const auto type = fields.find("Content-Type"); type != fields.end())
        type->second.resize(std::min(type->second.find(','), type->second.size()));
    fields.set("Cache-Control", "no-store");
    return fields;
}

std::shared_ptr<dulm::NSURLResponse> MakeResponseForRequest(const URLRequest& request) {
    const dulm::NSURL url = NSURLFromQURL(request.Url());
    // The -1 says that the length is unknown.
    if (request.Url().HasScheme("data"))
        return dulm::make<dulm::NSURLResponse>(url, request.ResponseMimeType(), -1, request.ResponseCharset());
    const auto& headers = request.ParsedResponseHeaders();
    // Major version in the upper 16 bits, minor in the lower: 0x10001 gives "HTTP/1.1".
    const auto version = uint32_t(headers ? headers->parsed_version() : HttpVersion::k1_1);
    return dulm::make<dulm::NSHTTPURLResponse>(url, request.ResponseStatusCode(),
                                               dulm::format("HTTP/%d.%d", int(version >> 16), int(version & 0xFFFF)),
                                               FieldsForPlatform(request));
}

// The user agent

struct OSVersion {
    int major = 0, minor = 0, patch = 0;
    friend auto operator<=>(const OSVersion&, const OSVersion&) = default;
};

static OSVersion OSVersionNumbers() {
    OSVersion version;
    // Parts that the text lacks stay 0, so "8.4" becomes 8, 4, 0.
    std::sscanf(dulm::UIDevice::current().systemVersion.c_str(), "%d.%d.%d", &version.major, &version.minor, &version.patch);
    return version;
}

std::string BuildStackUserAgent(const std::string& product) {
    struct Browser {
        OSVersion since;
        const char *web_kit, *safari;
    };
    // Newest first, as the search takes the first entry that is not newer than the phone: 7.0.6
    // passes over 8.0 and 7.1 and stops at 7.0. The entry for 0.0 must stay last, for it ends the
    // search.
    constexpr Browser browsers[] = {
        {{8, 0}, "600.1.4", "600.1.4"}, {{7, 1}, "537.51.2", "9537.53"}, {{7, 0}, "537.51.1", "9537.53"}, {{0, 0}, "536.26", "8536.25"}};
    const dulm::UIDevice& phone = dulm::UIDevice::current();
    const OSVersion version = OSVersionNumbers();
    const Browser* browser = browsers;
    while (version < browser->since) ++browser;
    std::string numbers = dulm::format("%d_%d", version.major, version.minor);
    if (version.patch != 0) numbers += dulm::format("_%d", version.patch);
    // The first word only, so "iPod touch" gives "iPod"; a model without a blank stays whole.
    const std::string device = phone.model.substr(0, phone.model.find(' '));
    const std::string platform = dulm::format("%@; CPU %@ %@ like Mac OS X", device, device == "iPad" ? "OS" : "iPhone OS", numbers);
    return dulm::format("Mozilla/5.0 (%@) AppleWebKit/%@ (KHTML, like Gecko) %@ Mobile/%@ Safari/%@", platform, browser->web_kit, product,
                        phone.systemBuild, browser->safari);
}

}  // namespace net

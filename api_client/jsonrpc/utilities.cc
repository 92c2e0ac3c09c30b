/*
 * Escapes text for URLs and headers, appends parameters to a URL and compares dotted version
 * numbers.
 */
#include "api_client/jsonrpc/utilities.h"

#include "api_client/common/json_values.h"
#include "foundation/categories/url_arguments.h"
#include "platform/base/text.h"
#include "platform/text/scanner.h"

namespace dulm {

std::string PWXUtilities::stringByURLEncodingStringParameter(std::string_view text) {
    // Blanks stand as "%20" only after the escaping, so the order matters: "a b" ends as "a+b".
    return replaceAll(bvk_stringByEscapingForURLArgument(text), "%20", "+");
}

std::string PWXUtilities::stringByPercentEncodingUTF8ForString(std::string_view text) {
    std::string escaped;
    // Unsigned bytes keep those above 0x7e from turning negative. "é" takes two bytes in UTF-8 and
    // becomes "%C3%A9".
    for (const uint8_t byte : text)
        escaped += byte == '%' || byte < 0x20 || byte > 0x7e ? format("%%%02X", byte) : std::string(1, char(byte));
    return escaped;
}

NSURL PWXUtilities::URLWithString(const std::string& url, const Dictionary& queryParameters) {
    if (url.empty() || queryParameters.empty()) return NSURL::fromString(url);
    std::vector<std::string> pairs;
    for (auto& name : keysIgnoringCase(queryParameters)) {
        const std::string value = queryParameters.at(name).string();
        pairs.push_back(format("%@=%@", stringByURLEncodingStringParameter(name), stringByURLEncodingStringParameter(value)));
    }
    // "x" with b=2 gives "x?b=2", and "x?a=1" gives "x?a=1&b=2".
    return NSURL::fromString(format("%@%c%@", url, url.find('?') == std::string::npos ? '?' : '&', join(pairs, "&")));
}

static std::array<int, 4> numbersOfVersion(std::string_view version) {
    NSScanner scanner{std::string(version)};
    std::array<int, 4> numbers{};
    for (int& number : numbers) {
        // Skips repeated dots too, so "1..2" reads as 1, 2, 0, 0.
        while (scanner.scanString(".")) {}
        // The scanner stays in front of what isn't a number, so "1.2b3" reads as 1, 2, 0, 0.
        number = scanner.scanInt().value_or(0);
    }
    return numbers;
}

std::strong_ordering PWXUtilities::compareVersion(std::string_view version, std::string_view toVersion) {
    return numbersOfVersion(version) <=> numbersOfVersion(toVersion);
}

}  // namespace dulm

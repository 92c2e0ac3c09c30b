/*
 * Turns amounts, URLs and query strings into the texts that hits carry, and back. The number
 * functions share one step that trims zeros after the decimal point; the query functions split
 * first and decode afterwards, so an escaped "&" or "=" stays inside its value.
 */
#include "analytics/string_util.h"

#include "foundation/categories/url_arguments.h"
#include "platform/base/text.h"
#include "platform/url/url.h"

namespace dulm::DZWStringUtil {

constexpr uint64_t microsPerUnit = 1000000;

static std::string withoutTrailingZeros(std::string number) {
    // Without a point the zeros count: "100" must not become "1".
    if (number.find('.') == std::string::npos) return number;
    // "2.50" becomes "2.5"; "3.00" becomes "3." and then loses its point below.
    number.erase(number.find_last_not_of('0') + 1);
    if (number.back() == '.') number.pop_back();
    return number;
}

std::string urlParams(std::string_view url) {
    const size_t mark = url.find('?');
    return mark == std::string::npos ? "" : std::string(url.substr(mark + 1));
}

std::string stripLeadingAmpersand(std::string_view text) { return std::string(text.substr(text.starts_with('&') ? 1 : 0)); }

std::string decimalString(double value, int decimals) { return withoutTrailingZeros(format("%.*f", decimals, value)); }

std::string currencyMicrosString(int64_t micros) {
    if (micros == 0) return "0";
    // Negating as unsigned also works for the smallest int64_t, whose magnitude doesn't fit in the
    // signed type.
    const uint64_t magnitude = micros < 0 ? 0 - uint64_t(micros) : uint64_t(micros);
    const std::string units = magnitude < microsPerUnit ? "" : std::to_string(magnitude / microsPerUnit);
    // Six padded digits keep the place value: 1050000 gives "1.050000" and then "1.05", and
    // -250000 gives "-.25".
    return withoutTrailingZeros(format("%s%@.%06d", micros < 0 ? "-" : "", units, magnitude % microsPerUnit));
}

std::string percentEncode(std::string_view text) { return replaceAll(bvk_stringByEscapingForURLArgument(text), "%20", "+"); }

std::optional<std::string> percentDecode(std::string_view text) { return bvk_stringByUnescapingFromURLArgument(text); }

Dictionary decodeParametersFromQuery(std::string_view query) {
    Dictionary parameters;
    for (const auto& piece : split(query, "&")) {
        const size_t equals = piece.find('=');
        // The first "=" divides: "a=b=c" gives "b=c" for "a". Without one the whole piece is the
        // name and its value is empty.
        const auto key = percentDecode(piece.substr(0, equals));
        const auto value = percentDecode(equals == std::string::npos ? "" : piece.substr(equals + 1));
        if (key && value) parameters[*key] = *value;
    }
    return parameters;
}

std::optional<Dictionary> decodeParametersFromUrl(std::string_view text) {
    const NSURL url = NSURL::fromString(text);
    if (!url) return std::nullopt;
    return url.query().empty() ? Dictionary() : decodeParametersFromQuery(url.query());
}

}  // namespace dulm::DZWStringUtil

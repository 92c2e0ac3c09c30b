/*
 * Writes percentages and file sizes for a locale; in sizes the digits follow the locale, while the
 * unit names are the same everywhere.
 */
#include "platform/text/number_text.h"

#include <unicode/numfmt.h>

#include <memory>

#include "platform/text/icu.h"

namespace dulm {

std::string percentText(double fraction, const NSLocale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::NumberFormat> format(icu::NumberFormat::createPercentInstance(icuLocale(locale), status));
    mustSucceed(status, "write a percentage");
    icu::UnicodeString text;
    return fromIcu(format->format(fraction, text));
}

std::string byteCountText(uint64_t bytes, const NSLocale& locale) {
    static constexpr struct {
        const char* name;
        int fractionDigits;
    } units[] = {{" bytes", 0}, {" KB", 0}, {" MB", 1}, {" GB", 2}, {" TB", 2}};
    if (bytes == 1) return decimalText(1, 0, 0, locale) + " byte";
    double count = double(bytes);
    const auto* unit = units;
    // Judges the number as it will be printed: 999.5 KB without decimals would read "1000 KB", so
    // it moves on to "1 MB". With one decimal the limit is 999.95, with two 999.995.
    const auto roundsToThousand = [&] { return count >= 1000 - 0.5 / std::pow(10, unit->fractionDigits); };
    // Stops at the last unit, so beyond that the count of TB just grows.
    for (; roundsToThousand() && unit + 1 != std::end(units); ++unit) count /= 1000;
    return decimalText(count, 0, unit->fractionDigits, locale) + unit->name;
}

}  // namespace dulm

/*
 * Reads strings, runs of characters and numbers from a text, with `at_` as the sole mark of
 * progress. Each scan computes its start with afterSkipped(), which moves nothing, and sets `at_`
 * once it has found something; that is how a failed scan leaves the place alone, skipped
 * characters included. The pieces of text go through take(), while the number scans set the place
 * themselves.
 */
#include "platform/text/scanner.h"

#include <charconv>

#include "platform/base/text.h"

namespace dulm {

static bool isDigit(std::string_view text, size_t at) { return at < text.size() && text[at] >= '0' && text[at] <= '9'; }
// Passes over one sign at most, so "+-5" isn't a number.
static size_t afterSign(std::string_view text, size_t at) { return at + (at < text.size() && (text[at] == '-' || text[at] == '+')); }

size_t NSScanner::afterSkipped() const { return skipCharacters(text_, skipped_, at_); }

std::optional<std::string> NSScanner::take(size_t from, size_t to) {
    // An empty piece counts as a failure, so the place doesn't move even past the skipped
    // characters.
    if (from == to) return std::nullopt;
    at_ = to;
    return text_.substr(from, to - from);
}

bool NSScanner::scanString(std::string_view literal) {
    // Anchored, so that the literal has to stand right at the start; a later occurrence doesn't
    // count.
    const unsigned options = kCFCompareAnchored | comparing_;
    const NSRange found = rangeOfString(text_, literal, options, afterSkipped());
    if (found.found()) at_ = found.end();
    return found.found();
}

std::optional<std::string> NSScanner::scanUpToString(std::string_view literal) {
    const size_t from = afterSkipped();
    const NSRange found = rangeOfString(text_, literal, comparing_, from);
    return take(from, found.found() ? found.location : text_.size());
}

std::optional<std::string> NSScanner::scanCharactersFromSet(const NSCharacterSet& set) {
    const size_t from = afterSkipped();
    return take(from, skipCharacters(text_, set, from));
}

std::optional<std::string> NSScanner::scanUpToCharactersFromSet(const NSCharacterSet& set) {
    const size_t from = afterSkipped();
    // The minimum keeps the piece within the text when the location lies past its end.
    return take(from, std::min(rangeOfCharacter(text_, set, from).location, text_.size()));
}

std::optional<int64_t> NSScanner::scanLongLong() {
    const size_t from = afterSkipped();
    size_t end = afterSign(text_, from);
    if (!isDigit(text_, end)) return std::nullopt;
    while (isDigit(text_, end)) ++end;
    // The place moves behind all the digits before they are converted: "-12px" gives "-12" to
    // integerFromText and stops at the "p".
    at_ = end;
    return integerFromText(std::string_view(text_).substr(from, end - from));
}

std::optional<int> NSScanner::scanInt() {
    const auto number = scanLongLong();
    if (!number) return std::nullopt;
    // Clamped before the cast, which would otherwise change the value: 3000000000 becomes
    // 2147483647.
    return int(std::clamp<int64_t>(*number, INT_MIN, INT_MAX));
}

std::optional<double> NSScanner::scanDouble() {
    const size_t from = afterSkipped(), digits = afterSign(text_, from);
    // ".5" and "-.5" are numbers, but a point without a digit after it isn't.
    const bool isNumber = isDigit(text_, digits) || (digits < text_.size() && text_[digits] == '.' && isDigit(text_, digits + 1));
    if (!isNumber) return std::nullopt;  // from_chars would read "inf"
    double number = 0;
    // Starts behind the sign because from_chars doesn't accept a "+"; a minus is applied at the
    // end.
    const auto [end, error] = std::from_chars(text_.data() + digits, text_.data() + text_.size(), number);
    // from_chars leaves `number` untouched here and doesn't say in which direction it failed.
    // strtod does: "1e999" is infinite, "1e-999" is 0.
    if (error == std::errc::result_out_of_range) number = std::strtod(text_.c_str() + digits, nullptr);  // 0 or infinite
    at_ = size_t(end - text_.data());
    return text_[from] == '-' ? -number : number;
}

std::optional<uint32_t> NSScanner::scanHexInt() {
    size_t from = afterSkipped();
    const std::string_view text = text_;
    // The prefix counts only with a hex digit behind it: "0x1F" is 31, but "0xg" is read as 0 and
    // the place stops at the "x". The "| 32" lets a capital "X" pass too.
    const bool prefixed = text.size() > from + 2 && text[from] == '0' && (text[from + 1] | 32) == 'x' && isxdigit(uint8_t(text[from + 2]));
    if (prefixed) from += 2;
    uint32_t number = 0;
    const auto [end, error] = std::from_chars(text.data() + from, text.data() + text.size(), number, 16);
    if (error == std::errc::invalid_argument) return std::nullopt;
    at_ = size_t(end - text.data());
    // The end lies behind all the digits even when the number is too large, so the next scan
    // doesn't start in the middle of it.
    return error == std::errc::result_out_of_range ? UINT32_MAX : number;
}

}  // namespace dulm

/*
 * Compiles patterns with ICU and searches UTF-8 texts with them. Both ways to make an expression
 * go through regularExpressionWithPattern, and copies share the compiled pattern, which stays
 * constant. The searches all end in matches(), which makes a matcher for each call, so no state of
 * a search outlives it. Replacing puts a new text together from the ranges found, which are
 * counted in bytes.
 */
#include "platform/text/regular_expression.h"

#include <unicode/regex.h>

#include "platform/text/icu.h"

namespace dulm {

// Counted in the matcher's rounds, not in time: with 10,000 tries to a round, a search ends after
// about 20 million.
constexpr int mostRoundsOfASearch = 2000;

// Defined here so that the header can do without ICU's types.
struct NSRegularExpression::Pattern {
    std::unique_ptr<const icu::RegexPattern> compiled;
};

// The option bits have other values than ICU's flags, so they are translated one by one; bits that
// aren't in the table are ignored. 17, which is 1 + 16, gives UREGEX_CASE_INSENSITIVE |
// UREGEX_MULTILINE.
static uint32_t icuFlags(unsigned options) {
    constexpr std::pair<unsigned, uint32_t> flags[] = {
        {NSRegularExpressionCaseInsensitive, UREGEX_CASE_INSENSITIVE}, {NSRegularExpressionAllowCommentsAndWhitespace, UREGEX_COMMENTS},
        {NSRegularExpressionIgnoreMetacharacters, UREGEX_LITERAL},     {NSRegularExpressionDotMatchesLineSeparators, UREGEX_DOTALL},
        {NSRegularExpressionAnchorsMatchLines, UREGEX_MULTILINE},
    };
    uint32_t result = 0;
    for (auto [option, flag] : flags)
        if (options & option) result |= flag;
    return result;
}

Result<NSRegularExpression> NSRegularExpression::regularExpressionWithPattern(std::string_view pattern, unsigned options) {
    UErrorCode status = U_ZERO_ERROR;
    UParseError place;
    std::unique_ptr<const icu::RegexPattern> compiled(icu::RegexPattern::compile(toIcu(pattern), icuFlags(options), place, status));
    if (U_FAILURE(status))
        return NSError("NSCocoaErrorDomain", 2048,
                       {{NSError::localizedDescriptionKey, "The value “" + std::string(pattern) + "” is invalid."},
                        {"NSInvalidValue", std::string(pattern)}});
    NSRegularExpression expression;
    expression.pattern_ = std::make_shared<const Pattern>(Pattern{std::move(compiled)});
    return expression;
}

NSRegularExpression::NSRegularExpression(std::string_view pattern, unsigned options) {
    auto made = regularExpressionWithPattern(pattern, options);
    if (!made) fail("a regular expression that doesn't compile: " + std::string(pattern));
    *this = std::move(*made);
}

// ICU takes a plain function and a context pointer, so the address of the caller's std::function
// travels as the context. That object must live as long as the search; matches() holds it by
// reference throughout. The answer false ends the search with a failure status.
static UBool askWhetherSearchGoesOn(const void* mayGoOn, int32_t) { return (*static_cast<const NSRegularExpression::MayGoOn*>(mayGoOn))(); }

std::vector<NSTextCheckingResult> NSRegularExpression::matches(std::string_view text, size_t atMost, const MayGoOn& mayGoOn) const {
    UErrorCode status = U_ZERO_ERROR;
    UText input = UTEXT_INITIALIZER;  // reads UTF-8 as it is, so that places are in bytes
    // An empty view may have a null pointer; "" gives ICU a real address then.
    utext_openUTF8(&input, text.data() ? text.data() : "", int64_t(text.size()), &status);
    const std::unique_ptr<icu::RegexMatcher> matcher(pattern_->compiled->matcher(status));
    mustSucceed(status, "match a regular expression");
    // Exactly one brake is set: the caller's question if there is one, else the fixed limit.
    // Without either, a pattern that backtracks a lot could run almost without end.
    if (mayGoOn)
        matcher->setMatchCallback(askWhetherSearchGoesOn, &mayGoOn, status);
    else
        matcher->setTimeLimit(mostRoundsOfASearch, status);
    matcher->reset(&input);

    std::vector<NSTextCheckingResult> results;
    // The count is tested before find(), so that with `atMost` 1 no second search begins.
    while (results.size() < atMost && matcher->find(status)) {
        NSTextCheckingResult result;
        // groupCount() leaves out the whole match, hence "<=": a pattern with two groups gives
        // three ranges.
        for (int group = 0; group <= matcher->groupCount(); ++group) {
            const int64_t start = matcher->start64(group, status);
            // A group without a part in the match still gets an entry, so that the index in
            // `ranges` stays the number of the group.
            if (start < 0)
                result.ranges.emplace_back();
            else
                result.ranges.push_back({size_t(start), size_t(matcher->end64(group, status) - start)});
        }
        results.push_back(std::move(result));
    }
    // With a caller's question a stop is an expected end and isn't reported. Matches found before
    // the stop are returned in either case.
    if (U_FAILURE(status) && !mayGoOn) complain(std::string("a regular expression gave up: ") + u_errorName(status));
    utext_close(&input);
    return results;
}

std::vector<NSTextCheckingResult> NSRegularExpression::matchesInString(std::string_view text) const {
    return matches(text, SIZE_MAX, nullptr);
}

std::optional<NSTextCheckingResult> NSRegularExpression::firstMatchInString(std::string_view text) const {
    return firstMatchInString(text, nullptr);
}

std::optional<NSTextCheckingResult> NSRegularExpression::firstMatchInString(std::string_view text, const MayGoOn& mayGoOn) const {
    auto found = matches(text, 1, mayGoOn);
    if (found.empty()) return std::nullopt;
    return std::move(found.front());
}

static void appendReplacement(std::string& result, std::string_view replacement, std::string_view text, const NSTextCheckingResult& match) {
    auto isDigit = [&](size_t at) { return at < replacement.size() && replacement[at] >= '0' && replacement[at] <= '9'; };
    for (size_t at = 0; at < replacement.size(); ++at) {
        // A backslash at the very end has nothing to protect and is written as it is, like a "$"
        // without a digit after it.
        if (replacement[at] == '\\' && at + 1 < replacement.size()) {
            result += replacement[++at];
        } else if (replacement[at] == '$' && isDigit(at + 1)) {
            size_t group = replacement[++at] - '0';
            // "$12" is group 12 if there is one, else group 1 and a "2".
            while (isDigit(at + 1) && group * 10 + (replacement[at + 1] - '0') < match.ranges.size())
                group = group * 10 + (replacement[++at] - '0');
            // A number beyond the last group adds nothing: "$7" vanishes when the pattern has two
            // groups.
            if (group < match.ranges.size()) result += match.ranges[group].in(text);
        } else {
            result += replacement[at];
        }
    }
}

std::string NSRegularExpression::stringByReplacingMatchesInString(std::string_view text, std::string_view replacement) const {
    std::string result;
    size_t done = 0;
    // `done` is the end of the last match, and the text between two matches is copied unchanged.
    // For "a1b22" with "\d+" and "<$0>", the matches at 1 and 3 give "a<1>" and "b<22>".
    for (auto& match : matchesInString(text)) {
        result += text.substr(done, match.range().location - done);
        appendReplacement(result, replacement, text, match);
        done = match.range().end();
    }
    return result += text.substr(done);
}

}  // namespace dulm

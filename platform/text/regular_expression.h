#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/index.h"
#include "platform/base/result.h"

namespace dulm {

enum NSRegularExpressionOptions : unsigned {
    NSRegularExpressionCaseInsensitive = 1,
    NSRegularExpressionAllowCommentsAndWhitespace = 2,
    NSRegularExpressionIgnoreMetacharacters = 4,
    NSRegularExpressionDotMatchesLineSeparators = 8,
    NSRegularExpressionAnchorsMatchLines = 16,
};

/// Where an expression matched: the whole, then its groups; a group that took no part isn't found.
struct NSTextCheckingResult {
    std::vector<NSRange> ranges;
    NSRange range() const { return ranges.front(); }
};

/// A compiled pattern, with look-ahead, possessive quantifiers and Unicode's classes. A value that any thread may use.
class NSRegularExpression {
public:
    /// For patterns that stand in the code: a wrong one stops the program.
    explicit NSRegularExpression(std::string_view pattern, unsigned options = 0);
    /// For all others.
    static Result<NSRegularExpression> regularExpressionWithPattern(std::string_view pattern, unsigned options = 0);

    std::vector<NSTextCheckingResult> matchesInString(std::string_view text) const;
    std::optional<NSTextCheckingResult> firstMatchInString(std::string_view text) const;
    size_t numberOfMatchesInString(std::string_view text) const { return matchesInString(text).size(); }
    /// "$1" stands for the first group, "$0" for the whole match; a backslash takes the next character as it is.
    std::string stringByReplacingMatchesInString(std::string_view text, std::string_view replacement) const;

    /// For a pattern from outside, whose search may go through all ways to match a text. It asks after every 10,000 tries, each of
    /// which may read all of the text, and finds nothing once the answer is no. (The others complain and stop after 2,000 such rounds.)
    using MayGoOn = std::function<bool()>;
    std::optional<NSTextCheckingResult> firstMatchInString(std::string_view text, const MayGoOn& mayGoOn) const;

private:
    struct Pattern;
    NSRegularExpression() = default;
    std::vector<NSTextCheckingResult> matches(std::string_view text, size_t atMost, const MayGoOn& mayGoOn) const;
    std::shared_ptr<const Pattern> pattern_;
};

}  // namespace dulm

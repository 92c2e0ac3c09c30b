/*
 * Matches a text against a LIKE or GLOB style pattern in one pass from left to right.
 * `matchesSQLPattern` hands both to `matches`, which cuts the pattern into wildcards, character
 * sets and plain text and moves a position through the value as each piece fits. The helpers that
 * read the pattern advance the caller's index and throw `BadPattern` when it is malformed; the
 * exception ends in `matchesSQLPattern`, which turns it into an `NSError`.
 */
#include "foundation/data/sqlite_pattern.h"

#include "foundation/data/sqlite.h"
#include "platform/base/text.h"
#include "platform/text/unicode.h"

namespace dulm {
namespace {

struct BadPattern {
    const char* reason;
};

/// "[a-z]", "[^]x]": what stands between the brackets.
class CharacterSet {
public:
    /// Reads from behind the opening bracket to behind the closing one.
    CharacterSet(std::string_view pattern, size_t& at) {
        if (at < pattern.size() && pattern[at] == '^') {
            negated_ = true;
            if (++at == pattern.size()) throw BadPattern{"LIKE or GLOB CF implementation found unclosed character set after negation"};
        }
        // A closing bracket in first place is a member: "[]x]" holds "]" and "x". It can't begin a
        // range.
        if (at < pattern.size() && pattern[at] == ']') {
            ranges_.emplace_back(']', ']');
            if (++at == pattern.size()) throw BadPattern{"LIKE or GLOB CF implementation found unclosed character set after escaped ]"};
        }
        while (at < pattern.size()) {
            const char32_t first = nextCodePoint(pattern, at);
            if (first == ']') return;
            char32_t last = first;
            // A hyphen makes a range only between two characters: "[a-]" holds "a" and "-", while
            // "[a-c]" holds three letters.
            if (at + 1 < pattern.size() && pattern[at] == '-' && pattern[at + 1] != ']') last = nextCodePoint(pattern, ++at);
            ranges_.emplace_back(first, last);
        }
        throw BadPattern{"LIKE or GLOB CF implementation found unclosed character set"};
    }

    bool contains(char32_t character) const {
        return negated_ != std::any_of(ranges_.begin(), ranges_.end(),
                                       [&](auto& range) { return range.first <= character && character <= range.second; });
    }

private:
    std::vector<std::pair<char32_t, char32_t>> ranges_;
    bool negated_ = false;
};

/// The plain text up to the next wildcard.
std::string takeLiteral(std::string_view pattern, size_t& at, const SQLPatternRules& rules) {
    std::string literal;
    for (; at < pattern.size(); ++at) {
        // The character behind an escape is taken whatever it means elsewhere: with the escape
        // "!", "50!%" gives "50%".
        if (!rules.escape.empty() && pattern.substr(at).starts_with(rules.escape)) {
            at += rules.escape.size();
            if (at == pattern.size()) throw BadPattern{"LIKE or GLOB CF implementation found escape character at end of pattern"};
        } else if (pattern[at] == rules.anyRun || pattern[at] == rules.oneCharacter || (rules.characterSets && pattern[at] == '[')) {
            break;
        }
        literal += pattern[at];
    }
    return literal;
}

// A set takes exactly one code point. Anchored, only the one at `from` may fit.
NSRange find(const CharacterSet& set, std::string_view value, size_t from, bool anchored) {
    for (size_t at = from; at < value.size();) {
        const size_t start = at;
        if (set.contains(nextCodePoint(value, at))) return {start, at - start};
        if (anchored) break;
    }
    return {};
}

bool matches(std::string_view value, std::string_view pattern, const SQLPatternRules& rules) {
    size_t position = 0;  // in the value
    bool anchored = true;
    for (size_t at = 0; at < pattern.size();) {
        if (pattern[at] == rules.anyRun) {
            // Lifting the anchor lets the next set or literal begin anywhere from `position` on. A
            // one-character wildcard leaves it lifted, so "%_b" fits "xxb".
            anchored = false;
            ++at;
            continue;
        }
        if (pattern[at] == rules.oneCharacter) {
            if (position == value.size()) return false;
            position = composedCharacterAt(value, position).end();
            ++at;
            continue;
        }
        NSRange found;
        if (rules.characterSets && pattern[at] == '[') {
            if (position == value.size()) return false;
            const CharacterSet set(pattern, ++at);
            found = find(set, value, position, anchored);
        } else {
            const std::string literal = takeLiteral(pattern, at, rules);
            // The literal is never empty here, so this also answers for a value that is used up.
            if (utf16Length(literal) > utf16Length(value.substr(position))) return false;
            found = rangeOfString(value, literal, rules.comparisonOptions | (anchored ? unsigned(kCFCompareAnchored) : 0), position);
        }
        if (!found.found()) return false;
        position = found.end();
        anchored = true;
    }
    // "%a" on "aXa" gets here with position 1 of 3 and the anchor set again: false. With "a%" the
    // anchor is still lifted, and the rest may be anything.
    return !anchored || position == value.size();
}

}  // namespace

Result<bool> matchesSQLPattern(std::string_view value, std::string_view pattern, const SQLPatternRules& rules) {
    try {
        return matches(value, pattern, rules);
    } catch (const BadPattern& bad) {
        return NSError(BVKSQLiteDatabase::errorDomain, SQLiteError, {{NSError::localizedDescriptionKey, bad.reason}});
    }
}

}  // namespace dulm

/*
 * Builds frozen sets of code points and scans UTF-8 text with them. A set sits behind a shared
 * pointer to const, so copies of it share one ICU set and readers need no lock. The searches
 * decode the text character by character in next(), but the places and lengths they give count
 * bytes. rangeOfCharacter() and skipCharacters() ask next() opposite questions; split() rests on
 * the first, and trim() uses the second for the front of the text.
 */
#include "platform/text/character_set.h"

#include <unicode/uniset.h>
#include <unicode/utf8.h>

#include "platform/text/icu.h"

namespace dulm {

struct NSCharacterSet::Set {
    icu::UnicodeSet members;  // frozen
};

NSCharacterSet NSCharacterSet::matching(const char* unicodeClasses) {
    UErrorCode status = U_ZERO_ERROR;
    auto set = std::make_shared<Set>(Set{icu::UnicodeSet(toIcu(unicodeClasses), status)});
    mustSucceed(status, "make a set of characters");
    set->members.freeze();
    return NSCharacterSet(std::move(set));
}

const NSCharacterSet& NSCharacterSet::whitespaceCharacterSet() {
    static const NSCharacterSet set = matching("[[:Zs:]\\t]");
    return set;
}
const NSCharacterSet& NSCharacterSet::newlineCharacterSet() {
    static const NSCharacterSet set = matching("[\\u000a-\\u000d\\u0085\\u2028\\u2029]");
    return set;
}
const NSCharacterSet& NSCharacterSet::whitespaceAndNewlineCharacterSet() {
    // The union of the two sets above: Z holds the blanks of Zs and also U+2028 and U+2029.
    static const NSCharacterSet set = matching("[[:Z:]\\u0009-\\u000d\\u0085]");
    return set;
}
const NSCharacterSet& NSCharacterSet::letterCharacterSet() {
    static const NSCharacterSet set = matching("[[:L:][:M:]]");
    return set;
}
const NSCharacterSet& NSCharacterSet::punctuationCharacterSet() {
    static const NSCharacterSet set = matching("[:P:]");
    return set;
}

const NSCharacterSet& NSCharacterSet::alphanumericCharacterSet() {
    static const NSCharacterSet set = matching("[[:L:][:M:][:N:]]");
    return set;
}

// Characters stand for themselves here, unlike in matching(): "a-z" gives a set of three, not a
// range.
NSCharacterSet::NSCharacterSet(std::string_view characters) {
    auto set = std::make_shared<Set>();
    set->members.addAll(toIcu(characters));
    set->members.freeze();
    set_ = std::move(set);
}

// A frozen set can't be changed, so the complement is cut out of a new, full one.
NSCharacterSet NSCharacterSet::invertedSet() const {
    auto set = std::make_shared<Set>(Set{icu::UnicodeSet(0, 0x10ffff)});
    set->members.removeAll(set_->members);
    set->members.freeze();
    return NSCharacterSet(std::move(set));
}

bool NSCharacterSet::contains(char32_t character) const { return set_->members.contains(UChar32(character)); }

/// The next character that is in the set, or isn't.
static NSRange next(std::string_view text, const NSCharacterSet& set, bool inside, size_t from) {
    for (size_t at = from; at < text.size();) {
        const size_t start = at;
        UChar32 character;
        // Malformed bytes count as U+FFFD, and the macro moves on by at least one byte, so the
        // loop ends.
        U8_NEXT_OR_FFFD(text.data(), at, text.size(), character);
        if (set.contains(character) == inside) return {start, at - start};
    }
    return {};
}

NSRange rangeOfCharacter(std::string_view text, const NSCharacterSet& set, size_t from) { return next(text, set, true, from); }

size_t skipCharacters(std::string_view text, const NSCharacterSet& set, size_t from) {
    return std::min(next(text, set, false, from).location, text.size());
}

std::string trim(std::string_view text, const NSCharacterSet& set) {
    const size_t from = skipCharacters(text, set);
    size_t to = text.size();
    // Walks back over whole characters, and "to" moves only after one that is in the set. For "
    // ab " from is 2, "to" goes from 5 to 4, and "b" stops it.
    for (int32_t at = int32_t(to); at > int32_t(from); to = size_t(at)) {
        UChar32 character;
        U8_PREV_OR_FFFD(text.data(), int32_t(from), at, character);
        if (!set.contains(character)) break;
    }
    return std::string(text.substr(from, to - from));
}

std::vector<std::string> split(std::string_view text, const NSCharacterSet& separators) {
    std::vector<std::string> pieces;
    for (size_t from = 0;;) {
        const NSRange separator = rangeOfCharacter(text, separators, from);
        // Without another separator the rest becomes the last piece, so "a," gives "a" and an
        // empty one.
        pieces.emplace_back(text.substr(from, separator.location - from));
        if (!separator.found()) return pieces;
        from = separator.end();
    }
}

}  // namespace dulm

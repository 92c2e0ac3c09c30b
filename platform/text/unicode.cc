/*
 * Applies ICU's Unicode rules to UTF-8 text: normal forms, case, boundaries, direction, comparing
 * and searching. Some calls convert to UTF-16 and back, while those that give positions count the
 * bytes of the UTF-8 itself. Comparing and searching share fold, which turns one step of text into
 * a comparable form: compare folds both texts whole, and rangeOfString folds as it goes, to know
 * which bytes a match covers. Localized order leaves fold aside and asks a collator.
 */
#include "platform/text/unicode.h"

#include <unicode/brkiter.h>
#include <unicode/coll.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/uscript.h>
#include <unicode/utf8.h>

#include "platform/text/icu.h"

namespace dulm {

static const icu::Normalizer2& formC() {
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* normalizer = icu::Normalizer2::getNFCInstance(status);
    mustSucceed(status, "normalise text");
    return *normalizer;
}

static const icu::Normalizer2& formD() {
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* normalizer = icu::Normalizer2::getNFDInstance(status);
    mustSucceed(status, "normalise text");
    return *normalizer;
}

static bool isAscii(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) { return uint8_t(c) < 0x80; });
}

static std::string normalized(std::string_view text, const icu::Normalizer2& form) {
    // ASCII is the same in both forms, so the way through UTF-16 is spared.
    if (isAscii(text)) return std::string(text);
    UErrorCode status = U_ZERO_ERROR;
    const icu::UnicodeString result = form.normalize(toIcu(text), status);
    mustSucceed(status, "normalise text");
    return fromIcu(result);
}

std::string normalizedToFormC(std::string_view text) { return normalized(text, formC()); }
std::string normalizedToFormD(std::string_view text) { return normalized(text, formD()); }
std::string uppercase(std::string_view text, const NSLocale& locale) { return fromIcu(toIcu(text).toUpper(icuLocale(locale))); }
std::string lowercase(std::string_view text, const NSLocale& locale) { return fromIcu(toIcu(text).toLower(icuLocale(locale))); }
std::string capitalized(std::string_view text) { return fromIcu(toIcu(text).toTitle(nullptr, icu::Locale::getRoot())); }

/// The first boundaries in the text, without its start.
static std::vector<size_t> boundaries(const icu::BreakIterator& rules, std::string_view text, size_t atMost) {
    UErrorCode status = U_ZERO_ERROR;
    // The rules are shared between calls, and walking changes an iterator, so each call walks a
    // copy.
    const std::unique_ptr<icu::BreakIterator> iterator(rules.clone());
    UText input = UTEXT_INITIALIZER;
    // Opened as UTF-8, the text makes the iterator answer in bytes, so the results are offsets
    // into `text`. It is read in place and has to stay until utext_close.
    utext_openUTF8(&input, text.data(), int64_t(text.size()), &status);
    iterator->setText(&input, status);
    mustSucceed(status, "find where a piece of text ends");
    std::vector<size_t> result;
    // The limit is tested first, so no boundary is sought beyond those wanted.
    for (int32_t at; result.size() < atMost && (at = iterator->next()) != icu::BreakIterator::DONE;) result.push_back(size_t(at));
    utext_close(&input);
    return result;
}

NSRange composedCharacterAt(std::string_view text, size_t at) {
    if (at >= text.size()) return {};
    // An ASCII character before another one stands alone, except \r, which forms one character
    // with a following \n. Before a non-ASCII byte the rules must decide, as for an "e" with
    // U+0301 behind it.
    if (uint8_t(text[at]) < 0x80 && text[at] != '\r' && (at + 1 == text.size() || uint8_t(text[at + 1]) < 0x80)) return {at, 1};
    UErrorCode status = U_ZERO_ERROR;
    static const std::unique_ptr<const icu::BreakIterator> rules(
        icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status));
    return {at, boundaries(*rules, text.substr(at), 1).front()};
}

std::vector<size_t> lineBreaks(std::string_view text) {
    if (text.empty()) return {};
    UErrorCode status = U_ZERO_ERROR;
    static const std::unique_ptr<const icu::BreakIterator> rules(icu::BreakIterator::createLineInstance(icu::Locale::getRoot(), status));
    return boundaries(*rules, text, SIZE_MAX);
}

bool beginsRightToLeft(std::string_view text) {
    for (size_t at = 0; at < text.size();) {
        UChar32 character;
        U8_NEXT_OR_FFFD(text.data(), at, text.size(), character);
        const UCharDirection direction = u_charDirection(character);
        // Digits, blanks and punctuation have neither direction and are passed over, so a Hebrew
        // word after "12 " still gives true.
        if (direction == U_LEFT_TO_RIGHT) return false;
        if (direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC) return true;
    }
    return false;
}

// Comparing and searching. Both fold a text step by step: a step is one character, or a letter with its marks where these
// count as one, so that a match never begins or ends inside.

static icu::UnicodeString withPlainWidth(const icu::UnicodeString& text) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* compatibility = icu::Normalizer2::getNFKCInstance(status);
    mustSucceed(status, "normalise text");
    icu::UnicodeString result, plain;
    for (int32_t at = 0; at < text.length(); at = text.moveIndex32(at, 1)) {
        const UChar32 character = text.char32At(at);
        const int kind = u_getIntPropertyValue(character, UCHAR_DECOMPOSITION_TYPE);
        // Full-width Ａ becomes A, while other compatibility forms, such as the ligature ﬁ, stay;
        // normalising the whole text to NFKC would change them too.
        if ((kind == U_DT_WIDE || kind == U_DT_NARROW) && compatibility->getRawDecomposition(character, plain))
            result += plain;
        else
            result += character;
    }
    return result;
}

/// Marks that any letter can carry, not the vowel signs that belong to one script.
static icu::UnicodeString withoutDiacritics(const icu::UnicodeString& text) {
    icu::UnicodeString result;
    for (int32_t at = 0; at < text.length(); at = text.moveIndex32(at, 1)) {
        const UChar32 character = text.char32At(at);
        UErrorCode status = U_ZERO_ERROR;
        // U+0301 has the inherited script and goes; the Thai vowel U+0E35 is a non-spacing mark as
        // well, but has a script of its own and stays. A composed é shows no separate mark here,
        // so the text must be decomposed beforehand.
        if (u_charType(character) != U_NON_SPACING_MARK || uscript_getScript(character, &status) != USCRIPT_INHERITED) result += character;
    }
    return result;
}

/// Appends the step that begins at `at` and returns where the next one does.
static size_t fold(std::string_view text, size_t at, unsigned options, std::u16string& folded) {
    const auto first = uint8_t(text[at]);
    // The next byte is tested too, because a mark belonging to this letter would begin with a byte
    // of 0x80 or above.
    if (first < 0x80 && (at + 1 == text.size() || uint8_t(text[at + 1]) < 0x80)) {
        folded += options & kCFCompareCaseInsensitive && first >= 'A' && first <= 'Z' ? char16_t(first + 32) : char16_t(first);
        return at + 1;
    }
    const bool withMarks = options & (kCFCompareNonliteral | kCFCompareDiacriticInsensitive);
    icu::UnicodeString step;
    size_t end = at;
    do {
        UChar32 character;
        size_t next = end;
        U8_NEXT_OR_FFFD(text.data(), next, text.size(), character);
        // A character that can combine with what precedes it joins the step: for "e", U+0301 and a
        // blank, the step ends before the blank and is 3 bytes long. Without an option that joins
        // marks the loop runs once.
        if (end > at && formC().hasBoundaryBefore(character)) break;
        step += character;
        end = next;
    } while (withMarks && end < text.size());

    if (options & kCFCompareWidthInsensitive) step = withPlainWidth(step);
    if (options & kCFCompareCaseInsensitive) step.foldCase();
    // This comes after case folding, which can itself give composed letters, and before marks are
    // dropped, which works only where they stand apart.
    if (withMarks) {
        UErrorCode status = U_ZERO_ERROR;
        step = formD().normalize(step, status);
    }
    if (options & kCFCompareDiacriticInsensitive) step = withoutDiacritics(step);
    folded.append(step.getBuffer(), size_t(step.length()));
    return end;
}

static std::u16string folded(std::string_view text, unsigned options) {
    std::u16string result;
    for (size_t at = 0; at < text.size();) at = fold(text, at, options, result);
    return result;
}

static int compareNumerically(std::u16string_view a, std::u16string_view b) {
    auto isDigit = [](char16_t c) { return c >= '0' && c <= '9'; };
    auto takeNumber = [&](std::u16string_view& text) {  // without leading zeros
        size_t end = 0;
        while (end < text.size() && isDigit(text[end])) ++end;
        std::u16string_view number = text.substr(0, end);
        // For zeros alone nothing is found, and min turns npos into the whole length, so 0 becomes
        // empty and is shorter than any other number.
        number.remove_prefix(std::min(number.find_first_not_of(u'0'), number.size()));
        text.remove_prefix(end);
        return number;
    };
    while (!a.empty() && !b.empty()) {
        if (isDigit(a.front()) && isDigit(b.front())) {
            const auto x = takeNumber(a), y = takeNumber(b);
            // Without leading zeros the longer number is the larger, and equal lengths compare
            // digit by digit, so nothing is converted that could overflow: 10 beats 9 by two
            // digits to one.
            if (x.size() != y.size()) return x.size() < y.size() ? -1 : 1;
            if (const int order = x.compare(y)) return order;
        } else {
            if (a.front() != b.front()) return a.front() < b.front() ? -1 : 1;
            a.remove_prefix(1);
            b.remove_prefix(1);
        }
    }
    // The text with something left comes last: "a1" against "a" gives 1 - 0.
    return int(b.empty()) - int(a.empty());
}

static int compareLocalized(std::string_view a, std::string_view b, unsigned options, const NSLocale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::Collator> collator(icu::Collator::createInstance(icuLocale(locale), status));
    mustSucceed(status, "compare text");
    const bool anyCase = options & kCFCompareCaseInsensitive, anyMark = options & kCFCompareDiacriticInsensitive;
    // PRIMARY tells letters apart, SECONDARY accents too, TERTIARY also case. No strength skips
    // accents but keeps case, so that choice takes PRIMARY and adds the case level below.
    collator->setStrength(anyMark ? icu::Collator::PRIMARY : anyCase ? icu::Collator::SECONDARY : icu::Collator::TERTIARY);
    if (anyMark && !anyCase) collator->setAttribute(UCOL_CASE_LEVEL, UCOL_ON, status);
    if (options & kCFCompareNumerically) collator->setAttribute(UCOL_NUMERIC_COLLATION, UCOL_ON, status);
    const int order = collator->compareUTF8({a.data(), int32_t(a.size())}, {b.data(), int32_t(b.size())}, status);
    mustSucceed(status, "compare text");
    return order;
}

int compare(std::string_view a, std::string_view b, unsigned options, const NSLocale& locale) {
    int order;
    if (options & kCFCompareLocalized)
        order = compareLocalized(a, b, options, locale);
    else if (options & kCFCompareNumerically)
        order = compareNumerically(folded(a, options), folded(b, options));
    else
        order = folded(a, options).compare(folded(b, options));
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

NSRange rangeOfString(std::string_view text, std::string_view what, unsigned options, size_t from) {
    const bool anchored = options & kCFCompareAnchored;
    const std::u16string wanted = folded(what, options);
    // This also catches text that folds to nothing, such as a lone accent when accents are
    // ignored.
    if (wanted.empty()) return {};
    std::u16string seen;
    for (size_t start = from; start < text.size();) {
        seen.clear();
        size_t end = fold(text, start, options, seen);
        // After a miss the search resumes one step on, not at `end`: for "aab" in "aaab" the try
        // at 0 reads three letters and fails, and the one at 1 matches.
        const size_t next = end;
        while (end < text.size() && seen.size() < wanted.size() && wanted.starts_with(seen)) end = fold(text, end, options, seen);
        // Whole steps are compared, so with case ignored "s" isn't found in ß, which gives "ss".
        if (seen == wanted) return {start, end - start};
        if (anchored) return {};
        start = next;
    }
    return {};
}

}  // namespace dulm

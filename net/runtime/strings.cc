/*
 * Compares, trims, splits, matches and hashes byte strings without a locale. The splitters build
 * on one another: SplitTextAtAnyDelimiter finds views into the caller's text, SplitTextIntoPieces
 * copies them into strings, and SplitTextIntoStrings adds a rule for blank input. TextTokenizer
 * instead keeps a view of what is left and shortens it with each token, so the text must outlive
 * it. Wildcard matching works on code points, the rest on single units.
 */
#include "net/runtime/strings.h"

#include <unicode/utf8.h>

#include <algorithm>

namespace net {

// The first pair that differs after folding decides. If there is none, the shorter text comes
// first: "a" against "Ab" gives -1.
int CompareIgnoringAsciiCase(std::string_view a, std::string_view b) {
    for (size_t i = 0; i < a.size() && i < b.size(); ++i) {
        const char x = ToLowerAscii(a[i]), y = ToLowerAscii(b[i]);
        if (x != y) return x < y ? -1 : 1;
    }
    return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

bool EqualsLowercaseLiteral(std::string_view text, std::string_view lowercase) {
    // With both ends given for both ranges, std::equal also compares the lengths, so a mere prefix
    // doesn't match.
    return std::equal(text.begin(), text.end(), lowercase.begin(), lowercase.end(), [](char a, char b) { return ToLowerAscii(a) == b; });
}

static bool Matches(std::string_view a, std::string_view b, MatchCase mode) {
    return mode == MatchCase::kExact ? a == b : EqualsIgnoringAsciiCase(a, b);
}

bool StartsWithText(std::string_view text, std::string_view prefix, MatchCase mode) {
    return text.size() >= prefix.size() && Matches(text.substr(0, prefix.size()), prefix, mode);
}

bool EndsWithText(std::string_view text, std::string_view suffix, MatchCase mode) {
    // The size check comes first because the subtraction would wrap around for a suffix longer
    // than the text.
    return text.size() >= suffix.size() && Matches(text.substr(text.size() - suffix.size()), suffix, mode);
}

// Both gather all units before they look: the compiler does that many bytes at a time.
bool IsAsciiText(std::string_view text) {
    unsigned char all = 0;
    for (char c : text) all |= static_cast<unsigned char>(c);
    return all < 0x80;
}

bool IsAsciiText(std::u16string_view text) {
    // A unit of 0x80 or more has some bit set at or above 0x80, and the OR keeps it. Empty text
    // counts as ASCII.
    char16_t all = 0;
    for (char16_t c : text) all |= c;
    return all < 0x80;
}

std::string_view TrimPieceCharacters(std::string_view text, std::string_view characters, TrimPositions positions) {
    // With nothing but characters to trim, the search gives npos, and min turns that into the
    // whole length.
    if (positions & kTrimLeading) text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
    // Here npos + 1 wraps to 0, so a text without a character to keep is removed entirely.
    if (positions & kTrimTrailing) text.remove_suffix(text.size() - (text.find_last_not_of(characters) + 1));
    return text;
}

TrimPositions TrimAsciiWhitespace(std::string_view text, TrimPositions positions, std::string& output) {
    const std::string_view left = TrimPieceCharacters(text, kAsciiWhitespace, positions);
    int trimmed = kTrimNone;
    // When nothing is left, the pointers can't tell which end was trimmed, so the positions asked
    // for are reported.
    if (left.empty()) {
        if (!text.empty()) trimmed = positions;
    } else {
        // Both comparisons need the text's old buffer, so they come before the assignment to the
        // output.
        if (left.data() != text.data()) trimmed |= kTrimLeading;
        if (left.data() + left.size() != text.data() + text.size()) trimmed |= kTrimTrailing;
    }
    output = std::string(left);  // the text may be a view of the output
    return TrimPositions(trimmed);
}

void ReplaceAllAfterOffset(std::string& text, size_t offset, std::string_view find, std::string_view replacement) {
    // At or past the end there is nothing to replace, and substr would throw for an offset beyond
    // the size.
    if (offset >= text.size()) return;
    text = text.substr(0, offset) + dulm::replaceAll(text.substr(offset), find, replacement);
}

std::vector<std::string_view> SplitTextAtAnyDelimiter(std::string_view text, std::string_view delimiters, SplitWhitespace whitespace,
                                                      SplitResult result) {
    std::vector<std::string_view> pieces;
    if (text.empty()) return pieces;
    for (size_t from = 0;;) {
        const size_t to = text.find_first_of(delimiters, from);
        // For the last piece `to` is npos; the huge count is cut off at the end of the text.
        std::string_view piece = text.substr(from, to - from);
        if (whitespace == SplitWhitespace::kTrim) piece = TrimPieceCharacters(piece, kAsciiWhitespace);
        if (result == SplitResult::kAll || !piece.empty()) pieces.push_back(piece);
        if (to == std::string_view::npos) return pieces;
        // After a trailing delimiter `from` equals the size, which substr allows. So "a," yields
        // "a" and an empty piece.
        from = to + 1;
    }
}

std::vector<std::string> SplitTextIntoPieces(std::string_view text, std::string_view delimiters, SplitWhitespace whitespace,
                                             SplitResult result) {
    const auto pieces = SplitTextAtAnyDelimiter(text, delimiters, whitespace, result);
    return {pieces.begin(), pieces.end()};
}

std::vector<std::string> SplitTextIntoStrings(std::string_view text, char delimiter) {
    auto pieces = SplitTextIntoPieces(text, {&delimiter, 1});
    // "  " splits into one empty piece and becomes none; " , " splits into two empty pieces and
    // keeps them.
    if (pieces.size() == 1 && pieces[0].empty()) pieces.clear();
    return pieces;
}

/// For sets of a few characters, the quickest way.
static bool IsOneOf(std::string_view characters, char c) { return std::find(characters.begin(), characters.end(), c) != characters.end(); }

// May return 0, when the rest starts with a delimiter. An unclosed quote runs to the end of the
// text, and a character in both sets counts as a delimiter.
size_t TextTokenizer::TokenSize() const {
    if (quotes_.empty() && delimiters_.size() == 1) return std::min(rest_.find(delimiters_[0]), rest_.size());
    char quote = 0;
    for (size_t i = 0; i < rest_.size(); ++i) {
        const char c = rest_[i];
        if (quote) {
            // Backslashes count only inside quotes. One at the very end moves i past the size,
            // which just ends the loop.
            if (c == '\\')
                ++i;
            else if (c == quote)
                quote = 0;
        } else if (IsOneOf(delimiters_, c)) {
            return i;
        } else if (IsOneOf(quotes_, c)) {
            quote = c;
        }
    }
    return rest_.size();
}

bool TextTokenizer::Next() {
    if (mode_ == Delimiters::kSkip)
        while (!rest_.empty() && IsOneOf(delimiters_, rest_.front())) rest_.remove_prefix(1);
    if (rest_.empty()) return false;
    // In kReturn mode a delimiter in front gives size 0. Taking at least one character makes it a
    // token and keeps the loop moving.
    token_ = rest_.substr(0, std::max<size_t>(TokenSize(), 1));
    rest_.remove_prefix(token_.size());
    return true;
}

// What isn't UTF-8 is one unit a byte.
static std::u32string CodePoints(std::string_view text) {
    std::u32string result;
    for (size_t i = 0; i < text.size();) {
        const size_t start = i;
        UChar32 c;
        U8_NEXT(text.data(), i, text.size(), c);
        // Values from 0x110000 lie above the last code point, so a stray byte equals only the same
        // stray byte. U8_NEXT may have passed several bytes; going back to start + 1 gives the
        // others their own turn.
        if (c < 0) c = 0x110000 + static_cast<unsigned char>(text[start]), i = start + 1;
        result += char32_t(c);
    }
    return result;
}

bool MatchWildcardPattern(std::string_view text, std::string_view pattern) {
    // reached[i]: the pattern so far matches the first i characters. Time is text times pattern, whatever the pattern.
    const std::u32string characters = CodePoints(text), wanted = CodePoints(pattern);
    // One flag more than there are characters: reached[0] stands for the empty beginning, which an
    // empty pattern matches.
    std::vector<char> reached(characters.size() + 1, false);
    reached[0] = true;
    for (size_t p = 0; p < wanted.size(); ++p) {
        const char32_t c = wanted[p];
        if (c == '*') {
            // Going upwards lets a flag spread through the whole rest, which is what a run of any
            // length means.
            for (size_t i = 1; i < reached.size(); ++i) reached[i] |= reached[i - 1];
        } else if (c == '?') {
            // Going downwards reads each neighbour's old value, so a match grows by one character
            // at most. For "ac" and "a?c" the flags are 0,1,0 after "a", 0,1,1 after "?" and 0,0,1
            // after "c".
            for (size_t i = reached.size() - 1; i > 0; --i) reached[i] |= reached[i - 1];
        } else {
            // A backslash that ends the pattern has nothing to escape and stands for itself.
            if (c == '\\' && p + 1 < wanted.size()) ++p;
            for (size_t i = reached.size() - 1; i > 0; --i) reached[i] = reached[i - 1] && characters[i - 1] == wanted[p];
            reached[0] = false;
        }
    }
    return reached.back();
}

uint32_t SuperFastHash(std::string_view bytes) {
    if (bytes.empty()) return 0;
    // Puts the low byte first by shifting, so the value doesn't depend on the machine's byte order
    // or on alignment.
    const auto pair = [&](size_t i) { return uint32_t(uint8_t(bytes[i])) | uint32_t(uint8_t(bytes[i + 1])) << 8; };
    // Sign-extends the odd last byte: 0x80 becomes 0xFFFFFF80. Reading it as unsigned would change
    // the hash of such input.
    const auto tail = [&](size_t i) { return uint32_t(int32_t(static_cast<signed char>(bytes[i]))); };

    uint32_t hash = uint32_t(bytes.size());
    size_t i = 0;
    for (; bytes.size() - i >= 4; i += 4) {
        hash += pair(i);
        hash = (hash << 16) ^ ((pair(i + 2) << 11) ^ hash);
        hash += hash >> 11;
    }
    // One to three bytes can be left, each count with its own shifts; with none left the switch
    // does nothing. "a" starts as its length 1, then goes through 98 and 100450 to 150675 before
    // the final mixing.
    switch (bytes.size() - i) {
        case 3:
            hash += pair(i);
            hash ^= hash << 16;
            hash ^= tail(i + 2) << 18;
            hash += hash >> 11;
            break;
        case 2:
            hash += pair(i);
            hash ^= hash << 11;
            hash += hash >> 17;
            break;
        case 1:
            hash += tail(i);
            hash ^= hash << 10;
            hash += hash >> 1;
            break;
    }
    hash ^= hash << 3;
    hash += hash >> 5;
    hash ^= hash << 4;
    hash += hash >> 17;
    hash ^= hash << 25;
    hash += hash >> 6;
    return hash;
}

}  // namespace net

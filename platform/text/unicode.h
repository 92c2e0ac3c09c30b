#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/index.h"
#include "platform/text/locale.h"

namespace dulm {

/// What counts as the same when texts are compared or searched. Without any, the characters themselves count.
enum CompareOptions : unsigned {
    kCFCompareCaseInsensitive = 1,
    kCFCompareAnchored = 8,      // a search succeeds only at its start
    kCFCompareNonliteral = 16,   // "é" equals "e" with an acute accent after it
    kCFCompareLocalized = 32,    // the order of a dictionary in the user's language; not for searching
    kCFCompareNumerically = 64,  // "file9" before "file10"; not for searching
    kCFCompareDiacriticInsensitive = 128,
    kCFCompareWidthInsensitive = 256,  // full-width letters equal plain ones
};

int compare(std::string_view a, std::string_view b, unsigned options = 0, const NSLocale& locale = NSLocale::autoupdatingCurrentLocale());
/// The first place at or after `from`; an empty text is nowhere.
NSRange rangeOfString(std::string_view text, std::string_view what, unsigned options = 0, size_t from = 0);

std::string normalizedToFormC(std::string_view text);  // one code for "é"
std::string normalizedToFormD(std::string_view text);  // "e" and its accent
std::string uppercase(std::string_view text, const NSLocale& locale = NSLocale::autoupdatingCurrentLocale());
std::string lowercase(std::string_view text, const NSLocale& locale = NSLocale::autoupdatingCurrentLocale());
std::string capitalized(std::string_view text);  // "Every Word", in no particular language

/// What a reader takes for one character: a letter with its marks, a flag, a family of emoji. `at` is where one begins.
NSRange composedCharacterAt(std::string_view text, size_t at);
/// Where a line may end: behind a word and its blanks, or between two characters of a language that writes without blanks;
/// last, the end of the text.
std::vector<size_t> lineBreaks(std::string_view text);
/// Whether the first letter belongs to a script that is written from right to left.
bool beginsRightToLeft(std::string_view text);

}  // namespace dulm

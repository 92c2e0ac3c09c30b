#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/text.h"

// Text is bytes here, and letters are those of ASCII: nothing depends on a locale. A piece of text that somebody else
// owns is a std::string_view.

namespace net {

constexpr std::string_view kAsciiWhitespace = "\t\n\v\f\r ";

constexpr char ToLowerAscii(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

using dulm::lowercaseAscii;

int CompareIgnoringAsciiCase(std::string_view a, std::string_view b);  // -1, 0 or 1
inline bool EqualsIgnoringAsciiCase(std::string_view a, std::string_view b) { return dulm::equalIgnoringAsciiCase(a, b); }
/// Folds the text only: a literal with a capital letter never matches.
bool EqualsLowercaseLiteral(std::string_view text, std::string_view lowercase);

enum class MatchCase { kExact, kIgnoreAscii };
bool StartsWithText(std::string_view text, std::string_view prefix, MatchCase mode = MatchCase::kExact);
bool EndsWithText(std::string_view text, std::string_view suffix, MatchCase mode = MatchCase::kExact);

bool IsAsciiText(std::string_view text);
bool IsAsciiText(std::u16string_view text);

enum TrimPositions { kTrimNone = 0, kTrimLeading = 1, kTrimTrailing = 2, kTrimAll = 3 };
std::string_view TrimPieceCharacters(std::string_view text, std::string_view characters, TrimPositions positions = kTrimAll);
/// Tells which ends had anything to trim; of a text that is nothing but whitespace, all that were asked for.
TrimPositions TrimAsciiWhitespace(std::string_view text, TrimPositions positions, std::string& output);

inline std::string JoinStrings(const std::vector<std::string>& strings, std::string_view separator) {
    return dulm::join(strings, separator);
}
void ReplaceAllAfterOffset(std::string& text, size_t offset, std::string_view find, std::string_view replacement);

enum class SplitWhitespace { kKeep, kTrim };
enum class SplitResult { kAll, kNonEmpty };  // judged after trimming
/// The pieces between delimiters, as views into the text. Any character of the set splits; an empty text has no pieces.
std::vector<std::string_view> SplitTextAtAnyDelimiter(std::string_view text, std::string_view delimiters,
                                                      SplitWhitespace whitespace = SplitWhitespace::kTrim,
                                                      SplitResult result = SplitResult::kAll);
std::vector<std::string> SplitTextIntoPieces(std::string_view text, std::string_view delimiters,
                                             SplitWhitespace whitespace = SplitWhitespace::kTrim, SplitResult result = SplitResult::kAll);
/// Trimmed pieces; none when there is nothing but whitespace.
std::vector<std::string> SplitTextIntoStrings(std::string_view text, char delimiter);

/// Walks the non-empty pieces between delimiters: `while (tokens.Next()) use(tokens.Token());`
/// Between two of the same quote character nothing is a delimiter, and a backslash takes the next character literally.
class TextTokenizer {
public:
    enum class Delimiters { kSkip, kReturn };  // kReturn: each of them is a token, too
    TextTokenizer(std::string_view text, std::string_view delimiters, std::string_view quotes = {}, Delimiters mode = Delimiters::kSkip)
        : rest_(text), delimiters_(delimiters), quotes_(quotes), mode_(mode) {}
    bool Next();  // false at the end; the token is then unchanged
    std::string_view Token() const { return token_; }

private:
    size_t TokenSize() const;  // of the rest, up to a delimiter
    std::string_view rest_, delimiters_, quotes_, token_;
    Delimiters mode_;
};

/// "*" stands for any run of characters, "?" for one or none, and "\" takes the next character literally. The whole text
/// must match.
bool MatchWildcardPattern(std::string_view text, std::string_view pattern);

/// Paul Hsieh's hash. Stored files hold its values: it never changes.
uint32_t SuperFastHash(std::string_view bytes);

}  // namespace net

#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "platform/base/data.h"

namespace dulm {

// For files that other programs have written, and that don't say how their texts are encoded.

/// The lines of a file, whatever ends them there: a long file takes no more memory than its longest line. What it marks as UTF-16 becomes
/// UTF-8; any other letters stay as they are.
class ForeignLines {
public:
    static constexpr size_t longest = 16 << 20;  // of a line, such as somebody's picture: what follows there is left out

    explicit ForeignLines(std::function<Data()> readOn);  // gives the next bytes of the file, an even number but at its end; then none
    explicit ForeignLines(std::string_view file);

    bool append(std::string& text);  // the next line; false when there is none
    /// The same, without its first blank, if that line goes on with the one before, as in calendars and cards.
    bool appendFolded(std::string& text);

private:
    void findNext();
    size_t findEnd(size_t from) const;

    const std::function<Data()> readOn_;
    std::string bytes_, mark_, lineEnd_, next_;
    size_t at_ = 0;  // where the line after the next one begins
    bool hasNext_ = true;
};

/// Always UTF-8: bytes that aren't are read as Latin-1, with the quotes and dashes that Windows adds to it, and those beside them stay what
/// they are.
std::string textFromUtf8OrLatin1(std::string_view bytes);

/// The letter set of a page or a style sheet from the web. Its first bytes may mark it; else the one that came with it counts, then what it
/// declares of itself, then what it looks like.
std::string letterSetOfWebText(std::string_view bytes, const std::string& announced = "");

/// Bytes that mean nothing in its letter set become U+FFFD, and the others stay what they are.
std::string textFromWeb(std::string_view bytes, const std::string& announced = "");

/// An answer in the letter set of a page. Letters that it hasn't become numbers, such as "&#8364;".
std::string textForWeb(std::string_view text, const std::string& letterSet);

}  // namespace dulm

#pragma once
#include <string>
#include <string_view>

namespace dulm {

// For files that other programs have written, and that don't say how their texts are encoded.

/// The file's content without its byte-order mark; what that marks as UTF-16 becomes UTF-8.
std::string withoutByteOrderMark(std::string_view file);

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

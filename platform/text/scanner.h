#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/text/character_set.h"
#include "platform/text/unicode.h"

namespace dulm {

/// Reads a text from front to back, piece by piece. Each reading first passes over the characters to be skipped; one that
/// fails leaves the place where it was. Literals are compared without regard to case unless told otherwise.
class NSScanner {
public:
    explicit NSScanner(std::string text) : text_(std::move(text)) {}

    const std::string& string() const { return text_; }
    size_t scanLocation() const { return at_; }  // in bytes
    void setScanLocation(size_t location) { at_ = std::min(location, text_.size()); }
    const NSCharacterSet& charactersToBeSkipped() const { return skipped_; }
    void setCharactersToBeSkipped(NSCharacterSet set) { skipped_ = std::move(set); }
    void setCaseSensitive(bool caseSensitive) { comparing_ = caseSensitive ? 0u : kCFCompareCaseInsensitive; }
    bool isAtEnd() const { return afterSkipped() == text_.size(); }

    bool scanString(std::string_view literal);
    /// What stands before the literal, or before the end when it doesn't come; none when that is nothing.
    std::optional<std::string> scanUpToString(std::string_view literal);
    std::optional<std::string> scanCharactersFromSet(const NSCharacterSet& set);
    std::optional<std::string> scanUpToCharactersFromSet(const NSCharacterSet& set);
    std::optional<int> scanInt();  // clamped
    std::optional<int64_t> scanLongLong();
    std::optional<double> scanDouble();    // "." is the decimal point everywhere
    std::optional<uint32_t> scanHexInt();  // with or without "0x"; clamped

private:
    size_t afterSkipped() const;
    std::optional<std::string> take(size_t from, size_t to);

    std::string text_;
    size_t at_ = 0;
    NSCharacterSet skipped_ = NSCharacterSet::whitespaceAndNewlineCharacterSet();
    unsigned comparing_ = kCFCompareCaseInsensitive;
};

}  // namespace dulm

#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/index.h"

namespace dulm {

/// A set of characters, in the sense of Unicode's code points. A value that any thread may use.
class NSCharacterSet {
public:
    static const NSCharacterSet& whitespaceCharacterSet();  // blanks of any width, and the tab
    static const NSCharacterSet& newlineCharacterSet();
    static const NSCharacterSet& whitespaceAndNewlineCharacterSet();
    static const NSCharacterSet& punctuationCharacterSet();
    static const NSCharacterSet& letterCharacterSet();        // with their marks
    static const NSCharacterSet& alphanumericCharacterSet();  // letters, marks and numbers of any script

    NSCharacterSet() : NSCharacterSet(std::string_view()) {}
    explicit NSCharacterSet(std::string_view characters);
    NSCharacterSet invertedSet() const;
    bool contains(char32_t character) const;

private:
    struct Set;
    explicit NSCharacterSet(std::shared_ptr<const Set> set) : set_(std::move(set)) {}
    static NSCharacterSet matching(const char* unicodeClasses);
    std::shared_ptr<const Set> set_;
};

NSRange rangeOfCharacter(std::string_view text, const NSCharacterSet& set, size_t from = 0);
size_t skipCharacters(std::string_view text, const NSCharacterSet& set, size_t from = 0);  // to the first that isn't in the set
std::string trim(std::string_view text, const NSCharacterSet& set);
std::vector<std::string> split(std::string_view text, const NSCharacterSet& separators);  // keeps empty pieces

}  // namespace dulm

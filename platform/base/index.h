#pragma once
#include <compare>
#include <cstdint>
#include <set>
#include <string_view>
#include <vector>

namespace dulm {

/// A piece of something counted from 0. In a text it counts bytes of UTF-8, so that `range.in(text)` costs nothing.
struct NSRange {
    static constexpr size_t notFound = std::string_view::npos;
    size_t location = notFound;
    size_t length = 0;

    bool found() const { return location != notFound; }
    size_t end() const { return location + length; }
    bool contains(size_t index) const { return index >= location && index - location < length; }
    std::string_view in(std::string_view text) const { return found() ? text.substr(location, length) : std::string_view(); }
    friend bool operator==(const NSRange&, const NSRange&) = default;
};

using NSIndexSet = std::set<size_t>;

/// The way down a tree: the index in the first list, then in that member's list, and so on. In a table or a collection
/// it is a section and a row.
struct NSIndexPath {
    std::vector<size_t> indexes;

    static NSIndexPath forRow(size_t row, size_t section) { return {{section, row}}; }
    size_t section() const { return indexes.at(0); }
    size_t row() const { return indexes.at(1); }
    friend bool operator==(const NSIndexPath&, const NSIndexPath&) = default;
    friend auto operator<=>(const NSIndexPath&, const NSIndexPath&) = default;
};

}  // namespace dulm

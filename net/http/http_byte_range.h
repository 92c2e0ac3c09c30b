#pragma once
#include <cstdint>
#include <string>

namespace net {

/// A part of a resource as a request asks for it: from one byte to another, from one byte to the end, or the last so many bytes.
struct ByteRange {
    static constexpr int64_t kUnset = -1;
    int64_t first = kUnset, last = kUnset;  // both belong to the range
    int64_t suffix_length = kUnset;
    bool is_resolved = false;

    static ByteRange Bounded(int64_t first, int64_t last) { return {first, last, kUnset}; }
    static ByteRange Suffix(int64_t length) { return {kUnset, kUnset, length}; }
    bool HasFirst() const { return first != kUnset; }
    bool HasLast() const { return last != kUnset; }
    bool HasSuffix() const { return suffix_length != kUnset; }

    bool IsWellFormed() const { return suffix_length > 0 || (first >= 0 && (!HasLast() || last >= first)); }
    /// As a "Range" header says it. It has to be well-formed.
    std::string RangeHeaderValue() const;
    /// Finds the first and the last byte in a resource of that size. Once only: false when it is resolved already, or lies outside.
    bool ResolveAgainstSize(int64_t size);

    friend bool operator==(const ByteRange&, const ByteRange&) = default;
};

}  // namespace net

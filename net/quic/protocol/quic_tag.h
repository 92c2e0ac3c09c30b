#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace net {

/// Four characters, the first in the lowest byte. They name versions, handshake messages and what these hold: `"CHLO"_tag`.
/// A tag of three letters ends in a zero byte.
using QuicTag = uint32_t;
using QuicTagVector = std::vector<QuicTag>;

constexpr QuicTag operator""_tag(const char* text, size_t length) {
    QuicTag tag = 0;
    for (size_t i = 0; i < length; ++i) tag |= QuicTag(uint8_t(text[i])) << (8 * i);
    return tag;
}
constexpr QuicTag kCertificateTag = "CRT\xFF"_tag;

/// "CHLO"; in decimal when a character can't be shown. Of a last byte that is no letter, a space is left.
std::string TagToText(QuicTag tag);

inline bool ContainsTag(std::span<const QuicTag> tags, QuicTag tag) { return std::find(tags.begin(), tags.end(), tag) != tags.end(); }

/// Whose order decides, where both sides support several.
enum class TagPriority { kOurs, kTheirs };
/// The first tag that both lists have. The index is its place in their list.
bool FindMutualTag(std::span<const QuicTag> ours, std::span<const QuicTag> theirs, TagPriority priority, QuicTag* tag,
                   size_t* index = nullptr);

}  // namespace net

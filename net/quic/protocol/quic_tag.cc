/*
 * Turns tags into readable text and finds a tag that two lists share.
 */
#include "net/quic/protocol/quic_tag.h"

namespace net {

std::string TagToText(QuicTag tag) {
    std::string text;
    for (int i = 0; i < 4; ++i) text += char(tag >> (8 * i));
    // Only the fourth byte is excused: a zero further in makes the text unprintable and gives the
    // decimal form.
    if (text[3] == '\0' || text[3] == '\xFF') text[3] = ' ';
    const bool is_printable = std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c <= '~'; });
    return is_printable ? text : std::to_string(tag);
}

bool FindMutualTag(std::span<const QuicTag> ours, std::span<const QuicTag> theirs, TagPriority priority, QuicTag* tag, size_t* index) {
    const auto [first, second] = priority == TagPriority::kOurs ? std::pair(ours, theirs) : std::pair(theirs, ours);
    const auto found = std::find_if(first.begin(), first.end(), [&second = second](QuicTag each) { return ContainsTag(second, each); });
    if (found == first.end()) return false;
    *tag = *found;
    // `found` may point into our list, so the place in theirs is looked up anew.
    if (index) *index = size_t(std::find(theirs.begin(), theirs.end(), *found) - theirs.begin());
    return true;
}

}  // namespace net

/*
 * Keeps texts in a fixed array that is searched from the front, with an empty key marking a free
 * entry. Keys are cut before they are compared, so two that differ only after byte 255 share an
 * entry.
 */
#include "feedback/crash/fixed_string_table.h"

namespace dulm::quemba_shunwick {

static FixedStringTable::Text cutToFit(std::string_view text) {
    FixedStringTable::Text fixed{};
    text.copy(fixed.data(), fixed.size() - 1);
    return fixed;
}

/// The empty key finds a free entry.
std::optional<size_t> FixedStringTable::find(std::string_view key) const {
    const Text wanted = cutToFit(key);
    for (size_t index = 0; index < entries_.size(); ++index)
        if (std::string_view(entries_[index].key.data()) == wanted.data()) return index;
    return std::nullopt;
}

void FixedStringTable::set(std::string_view key, std::optional<std::string_view> value) {
    if (!value) return remove(key);
    if (key.empty()) return;
    auto index = find(key);
    if (!index) index = find("");
    if (index) entries_[*index] = {cutToFit(key), cutToFit(*value)};
}

void FixedStringTable::remove(std::string_view key) {
    // With an empty key this clears an entry that is already free, which changes nothing.
    if (const auto index = find(key)) entries_[*index] = {};
}

const char* FixedStringTable::get(std::string_view key) const {
    const auto index = find(key);
    // An empty key does find a free entry; the check for use turns that into null.
    return index && entries_[*index].isUsed() ? entries_[*index].value.data() : nullptr;
}

}  // namespace dulm::quemba_shunwick

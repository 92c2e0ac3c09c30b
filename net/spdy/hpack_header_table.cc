/*
 * Keeps the fields that HPACK can name by number: a fixed static list and a dynamic queue, both
 * with a sorted set of pointers for lookup by text. Adding a field evicts from the old end until
 * it fits, and queue, set and byte count change together. An entry stores the running number of
 * its insertion, from which its current index is computed, so nothing is renumbered when others
 * come and go.
 */
#include "net/spdy/hpack_header_table.h"

#include <tuple>

#include "net/runtime/logging.h"
#include "net/spdy/hpack_constants.h"

namespace net {

bool HpackEntryOrder::operator()(const HpackTableEntry* a, const HpackTableEntry* b) const {
    // The insertion number lets equal fields stand side by side in the set, and makes an erase hit
    // the right copy.
    return std::tie(a->name, a->value, a->insertion_index) < std::tie(b->name, b->value, b->insertion_index);
}

bool HpackEntryOrder::operator()(const HpackTableEntry* entry, const Key& key) const {
    const int names = key.name.compare(entry->name);
    return names > 0 || (names == 0 && key.value > entry->value);
}

HpackStaticTable::HpackStaticTable(std::span<const Row> rows) {
    static_entries_.reserve(rows.size());  // the index points into it
    for (const Row& row : rows) {
        static_entries_.push_back({std::string(row.name), std::string(row.value), static_entries_.size(), true});
        static_index_.insert(&static_entries_.back());
    }
}

// Counting starts at 61, behind the static entries. The first dynamic entry gets number 61 and the
// total becomes 62, so IndexOfEntry gives 62 - 61 + 61 = 62.
HpackHeaderTable::HpackHeaderTable() : static_table_(SharedHpackStaticTable()), total_insertions_(static_table_.entries().size()) {}

const HpackTableEntry* HpackHeaderTable::EntryAt(uint64_t index) const {
    const std::vector<HpackTableEntry>& static_entries = static_table_.entries();
    if (index == 0) return nullptr;
    if (index <= static_entries.size()) return &static_entries[index - 1];
    index -= static_entries.size() + 1;
    return index < dynamic_entries_.size() ? &dynamic_entries_[index] : nullptr;
}

const HpackTableEntry* HpackHeaderTable::FindByName(std::string_view name) const {
    for (const HpackEntryIndex* index : {&static_table_.index(), &dynamic_index_}) {
        const auto found = index->lower_bound(HpackEntryOrder::Key{name, ""});
        // The bound may be another name: "coo" can land on "cookie".
        if (found != index->end() && (*found)->name == name) return *found;
    }
    return nullptr;
}

const HpackTableEntry* HpackHeaderTable::FindByNameAndValue(std::string_view name, std::string_view value) const {
    for (const HpackEntryIndex* index : {&static_table_.index(), &dynamic_index_}) {
        const auto found = index->lower_bound(HpackEntryOrder::Key{name, value});
        if (found != index->end() && (*found)->name == name && (*found)->value == value) return *found;
    }
    return nullptr;
}

uint64_t HpackHeaderTable::IndexOfEntry(const HpackTableEntry& entry) const {
    if (entry.is_static) return entry.insertion_index + 1;
    return total_insertions_ - entry.insertion_index + static_table_.entries().size();
}

void HpackHeaderTable::EvictUntilSizeIs(uint64_t most) {
    while (size_ > most) {
        size_ -= dynamic_entries_.back().Size();
        // The set compares the texts of the entry, so it must let go before the entry is
        // destroyed.
        dynamic_index_.erase(&dynamic_entries_.back());
        dynamic_entries_.pop_back();
    }
}

void HpackHeaderTable::SetMaximumSize(uint64_t size) {
    Check(size <= settings_size_bound_, "max_size <= settings_size_bound_");
    max_size_ = size;
    EvictUntilSizeIs(max_size_);
}

const HpackTableEntry* HpackHeaderTable::AddEntry(std::string_view name, std::string_view value) {
    const size_t needed = HpackTableEntry::Size(name, value);
    if (needed > max_size_) {
        EvictUntilSizeIs(0);
        return nullptr;
    }
    HpackTableEntry entry{std::string(name), std::string(value), total_insertions_};  // before its texts may go
    EvictUntilSizeIs(max_size_ - needed);
    // Adding or removing at the ends of a deque leaves its other elements in place, so the
    // pointers in the set hold.
    dynamic_entries_.push_front(std::move(entry));
    dynamic_index_.insert(&dynamic_entries_.front());
    size_ += needed;
    ++total_insertions_;
    return &dynamic_entries_.front();
}

}  // namespace net

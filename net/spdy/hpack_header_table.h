#pragma once
#include <cstdint>
#include <deque>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace net {

struct HpackTableEntry {
    /// What an entry takes of a table: RFC 7541, section 4.1.
    static size_t Size(std::string_view name, std::string_view value) { return name.size() + value.size() + 32; }
    size_t Size() const { return Size(name, value); }

    std::string name;
    std::string value;
    uint64_t insertion_index = 0;  // static entries: their place
    bool is_static = false;
};

/// Orders entries by name, then value, then age: the one inserted first comes first.
struct HpackEntryOrder {
    struct Key {  // stands before all entries with its name and value
        std::string_view name;
        std::string_view value;
    };
    using is_transparent = void;
    bool operator()(const HpackTableEntry* a, const HpackTableEntry* b) const;
    bool operator()(const HpackTableEntry* entry, const Key& key) const;
};

using HpackEntryIndex = std::set<const HpackTableEntry*, HpackEntryOrder>;

/// The 61 fields that both ends know from the start. SharedHpackStaticTable() has the only one.
class HpackStaticTable {
public:
    struct Row {
        std::string_view name;
        std::string_view value;
    };
    explicit HpackStaticTable(std::span<const Row> rows);
    HpackStaticTable(const HpackStaticTable&) = delete;

    const std::vector<HpackTableEntry>& entries() const { return static_entries_; }
    const HpackEntryIndex& index() const { return static_index_; }

private:
    std::vector<HpackTableEntry> static_entries_;
    HpackEntryIndex static_index_;
};

/// The fields that one direction of a connection can name by a number: 1 to 61 are the static ones, 62 is the field
/// that was added last, and higher numbers are older. Encoder and decoder must change their tables in step.
///
/// Entries that the table gives out are good until it changes.
class HpackHeaderTable {
public:
    HpackHeaderTable();
    HpackHeaderTable(const HpackHeaderTable&) = delete;

    const HpackTableEntry* EntryAt(uint64_t index) const;
    /// Static entries win, then the lowest value.
    const HpackTableEntry* FindByName(std::string_view name) const;
    /// Static entries win, then the oldest copy.
    const HpackTableEntry* FindByNameAndValue(std::string_view name, std::string_view value) const;
    uint64_t IndexOfEntry(const HpackTableEntry& entry) const;

    /// At most `settings_size_bound`. Drops the oldest entries that no longer fit.
    void SetMaximumSize(uint64_t size);
    /// Makes room by dropping the oldest entries. A field larger than the whole table empties it and gives none.
    /// The texts may belong to an entry that is dropped.
    const HpackTableEntry* AddEntry(std::string_view name, std::string_view value);

    uint64_t settings_size_bound() const { return settings_size_bound_; }
    uint64_t max_size() const { return max_size_; }
    uint64_t size() const { return size_; }

private:
    void EvictUntilSizeIs(uint64_t most);

    const HpackStaticTable& static_table_;
    std::deque<HpackTableEntry> dynamic_entries_;  // newest first
    HpackEntryIndex dynamic_index_;
    const uint64_t settings_size_bound_ = 4096;
    uint64_t size_ = 0;
    uint64_t max_size_ = settings_size_bound_;
    uint64_t total_insertions_;
};

}  // namespace net

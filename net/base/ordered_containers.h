#pragma once
#include <cstdint>
#include <list>
#include <map>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "net/runtime/logging.h"

// Maps with an order of their own. Positions stay valid until their entry goes. For one thread.

namespace net {

/// The stack's plain hash of a text. (What is stored takes SuperFastHash.)
struct TextHash {
    constexpr size_t operator()(std::string_view text) const {
        uint64_t hash = 0;
        for (const char byte : text) hash = hash * 131 + uint64_t(int64_t(int8_t(byte)));
        return hash;
    }
};

/// What both have in common: a list that owns the entries, and an index from keys into it.
template <class Key, class Value, class Index>
class IndexedList {
public:
    using List = std::list<std::pair<const Key, Value>>;
    using iterator = typename List::iterator;
    using const_iterator = typename List::const_iterator;

    IndexedList() = default;
    IndexedList(IndexedList&&) = default;  // no copy: its index would point into the original
    IndexedList& operator=(IndexedList&&) = default;

    iterator begin() { return list_.begin(); }
    iterator end() { return list_.end(); }
    const_iterator begin() const { return list_.begin(); }
    const_iterator end() const { return list_.end(); }
    size_t Size() const { return list_.size(); }
    bool empty() const { return list_.empty(); }

    /// Or `end()`. The order stays.
    iterator Find(const Key& key) {
        const auto found = index_.find(key);
        return found == index_.end() ? end() : found->second;
    }
    const_iterator Find(const Key& key) const { return const_cast<IndexedList*>(this)->Find(key); }

    /// Gives the next position.
    iterator EraseAt(iterator position) {
        const auto found = index_.find(position->first);
        Check(found != index_.end() && found->second == position,
              "found->second == position. Inconsisent iterator for map and list, or the iterator is invalid");
        index_.erase(found);
        return list_.erase(position);
    }
    size_t EraseKey(const Key& key) {
        const auto found = Find(key);
        if (found == end()) return 0;
        EraseAt(found);
        return 1;
    }
    void Clear() {
        index_.clear();
        list_.clear();
    }

protected:
    iterator InsertBefore(iterator position, Key key, Value value) {
        const auto inserted = list_.emplace(position, std::move(key), std::move(value));
        Check(index_.emplace(inserted->first, inserted).second, "Map and list are inconsistent");
        return inserted;
    }

    List list_;
    Index index_;
};

template <class Key, class Value>
using IndexedListPosition = typename std::list<std::pair<const Key, Value>>::iterator;

/// In the order of insertion.
template <class Key, class Value, class Hash = std::hash<Key>>
class LinkedHashMap : public IndexedList<Key, Value, std::unordered_map<Key, IndexedListPosition<Key, Value>, Hash>> {
public:
    /// False, and the entry as it was, for a key that is there.
    std::pair<IndexedListPosition<Key, Value>, bool> Insert(Key key, Value value) {
        if (const auto found = this->Find(key); found != this->end()) return {found, false};
        return {this->InsertBefore(this->end(), std::move(key), std::move(value)), true};
    }
};

/// The most recently used first; when it is full, the last makes room.
template <class Key, class Value>
class RecentlyUsedCache : public IndexedList<Key, Value, std::map<Key, IndexedListPosition<Key, Value>>> {
public:
    static constexpr size_t kNoLimit = 0;
    explicit RecentlyUsedCache(size_t max_size) : max_size_(max_size) {}

    IndexedListPosition<Key, Value> GetAndTouch(const Key& key) {
        const auto found = this->Find(key);
        if (found != this->end()) this->list_.splice(this->begin(), this->list_, found);
        return found;
    }
    IndexedListPosition<Key, Value> Put(Key key, Value value) {
        this->EraseKey(key);
        if (max_size_ != kNoLimit && this->Size() == max_size_) this->EraseAt(std::prev(this->end()));
        return this->InsertBefore(this->begin(), std::move(key), std::move(value));
    }

private:
    size_t max_size_;
};

}  // namespace net

#pragma once

namespace net {

/// The entries of a cache in the order of their use, the latest at the head. The links lie in the entries, which derive from `Links`, so
/// nothing here allocates; nor does it own them. Lives on the cache's thread.
template <class Entry>
class InMemoryRankings {
public:
    class Links {
        friend InMemoryRankings;
        Entry* next_ = nullptr;      // towards the tail
        Entry* previous_ = nullptr;  // towards the head
    };

    InMemoryRankings() = default;
    InMemoryRankings(const InMemoryRankings&) = delete;

    /// Only what isn't in the list.
    void PushFront(Entry* entry) {
        if (head_) head_->previous_ = entry;
        if (!tail_) tail_ = entry;
        entry->next_ = head_;
        head_ = entry;
    }
    // These two also take what isn't in the list.
    void Remove(Entry* entry) {
        if (entry == head_) head_ = entry->next_;
        if (entry == tail_) tail_ = entry->previous_;
        if (entry->previous_) entry->previous_->next_ = entry->next_;
        if (entry->next_) entry->next_->previous_ = entry->previous_;
        entry->next_ = entry->previous_ = nullptr;
    }
    void MoveToFront(Entry* entry) {
        Remove(entry);
        PushFront(entry);
    }

    // A walk begins and ends with null.
    Entry* NextOrHead(const Entry* entry) const { return entry ? entry->next_ : head_; }
    Entry* PreviousOrTail(const Entry* entry) const { return entry ? entry->previous_ : tail_; }

private:
    Entry* head_ = nullptr;
    Entry* tail_ = nullptr;
};

}  // namespace net

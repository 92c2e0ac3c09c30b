#pragma once
#include <cstdint>
#include <deque>
#include <unordered_map>

namespace dulm {

/// Keeps what can be computed again, up to a total cost; what came first goes first. For one thread at a time.
template <class Key, class T>
class TAGCostCache {
public:
    explicit TAGCostCache(uint64_t totalCostLimit) : totalCostLimit_(totalCostLimit) {}

    const T* find(const Key& key) const {
        const auto found = entries_.find(key);
        return found == entries_.end() ? nullptr : &found->second;
    }

    /// An entry that is there already stays as it is.
    void add(const Key& key, T value, uint64_t cost) {
        if (cost > totalCostLimit_ || !entries_.try_emplace(key, std::move(value)).second) return;
        costs_.emplace_back(key, cost);
        totalCost_ += cost;
        while (totalCost_ > totalCostLimit_) {
            entries_.erase(costs_.front().first);
            totalCost_ -= costs_.front().second;
            costs_.pop_front();
        }
    }

private:
    const uint64_t totalCostLimit_;
    uint64_t totalCost_ = 0;
    std::unordered_map<Key, T> entries_;
    std::deque<std::pair<Key, uint64_t>> costs_;  // oldest first
};

}  // namespace dulm

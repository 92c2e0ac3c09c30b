#pragma once
#include <deque>
#include <map>
#include <memory>
#include <mutex>

namespace dulm {

/// Keeps what can be made again, up to a number of things; what was put in first goes first. Any thread may ask.
template <class Key, class T>
class NSCache {
public:
    explicit NSCache(size_t countLimit) : countLimit_(countLimit) {}

    std::shared_ptr<T> objectForKey(const Key& key) const {  // null when there is none (any more)
        std::lock_guard guard(mutex_);
        const auto found = objects_.find(key);
        return found == objects_.end() ? nullptr : found->second;
    }
    void setObject(std::shared_ptr<T> object, const Key& key) {
        std::shared_ptr<T> dropped;  // released outside the lock
        std::lock_guard guard(mutex_);
        const auto [place, isNew] = objects_.try_emplace(key);
        dropped = std::exchange(place->second, std::move(object));
        if (!isNew) return;
        order_.push_back(key);
        if (order_.size() <= countLimit_) return;
        const auto oldest = objects_.find(order_.front());
        dropped = std::move(oldest->second);
        objects_.erase(oldest);
        order_.pop_front();
    }
    void removeAllObjects() {
        std::map<Key, std::shared_ptr<T>> dropped;
        std::lock_guard guard(mutex_);
        dropped.swap(objects_);
        order_.clear();
    }

private:
    mutable std::mutex mutex_;  // a leaf
    const size_t countLimit_;
    std::map<Key, std::shared_ptr<T>> objects_;
    std::deque<Key> order_;
};

}  // namespace dulm

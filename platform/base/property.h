#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/base/object.h"

namespace dulm {

/// A value that others may watch: they are called inside the setter, on the setting thread, after the value has changed,
/// with the old and the new one. A watcher that has gone is forgotten.
template <class T>
class Property {
public:
    using Watcher = std::function<void(const T& old, const T& now)>;
    Property(T value = {}) : value_(std::move(value)) {}

    T get() const {
        std::lock_guard guard(mutex_);
        return value_;
    }
    operator T() const { return get(); }

    void set(T value) {
        std::vector<std::pair<std::weak_ptr<NSObject>, Watcher>> told;
        T old;
        {
            std::lock_guard guard(mutex_);
            old = std::exchange(value_, value);
            std::erase_if(watchers_, [](auto& one) { return one.first.expired(); });
            told = watchers_;
        }
        for (auto& [owner, watcher] : told)
            if (auto alive = owner.lock()) watcher(old, value);
    }
    Property& operator=(T value) {
        set(std::move(value));
        return *this;
    }

    void watch(NSObject* owner, Watcher watcher) {
        std::lock_guard guard(mutex_);
        watchers_.emplace_back(strong(owner), std::move(watcher));
    }
    void unwatch(const NSObject* owner) {
        std::lock_guard guard(mutex_);
        std::erase_if(watchers_, [&](auto& one) { return one.first.expired() || one.first.lock().get() == owner; });
    }

private:
    mutable std::mutex mutex_;  // a leaf: watchers are called outside it
    T value_;
    std::vector<std::pair<std::weak_ptr<NSObject>, Watcher>> watchers_;
};

}  // namespace dulm

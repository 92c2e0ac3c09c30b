#pragma once
#include <algorithm>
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
        forget(nullptr);
        std::vector<Watching> told;
        T old;
        {
            std::lock_guard guard(mutex_);
            old = std::exchange(value_, value);
            told = watchers_;
        }
        for (auto& one : told)
            if (auto alive = one.owner.lock()) one.watcher(old, value);
    }
    Property& operator=(T value) {
        set(std::move(value));
        return *this;
    }

    void watch(NSObject* owner, Watcher watcher) {
        forget(nullptr);
        std::lock_guard guard(mutex_);
        watchers_.push_back({strong(owner), owner, std::move(watcher)});
    }
    void unwatch(const NSObject* owner) { forget(owner); }

private:
    struct Watching {
        std::weak_ptr<NSObject> owner;
        const NSObject* address;
        Watcher watcher;
    };
    void forget(const NSObject* owner) {  // and whoever has gone
        std::vector<Watching> forgotten;  // dies outside the mutex
        std::lock_guard guard(mutex_);
        const auto rest = std::stable_partition(watchers_.begin(), watchers_.end(),
                                                [&](const Watching& one) { return !one.owner.expired() && one.address != owner; });
        forgotten.assign(std::make_move_iterator(rest), std::make_move_iterator(watchers_.end()));
        watchers_.erase(rest, watchers_.end());
    }

    mutable std::mutex mutex_;  // a leaf: watchers are called, and die, outside it
    T value_;
    std::vector<Watching> watchers_;
};

}  // namespace dulm

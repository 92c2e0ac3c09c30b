#pragma once
#include <algorithm>
#include <memory>
#include <vector>

namespace dulm {

/// Listeners, held weakly and told in the order in which they were added. Who is added or removed meanwhile counts from the
/// next time on. Lives on one queue.
template <class T>
class Listeners {
public:
    void add(const std::shared_ptr<T>& listener) {
        std::erase_if(all_, [](auto& one) { return one.expired(); });
        if (listener && std::none_of(all_.begin(), all_.end(), [&](auto& one) { return one.lock() == listener; })) all_.push_back(listener);
    }
    void remove(const std::shared_ptr<T>& listener) {
        std::erase_if(all_, [&](auto& one) { return one.lock() == listener; });
    }
    template <class F>
    void tell(F call) const {
        for (auto& one : std::vector(all_))
            if (const auto alive = one.lock()) call(*alive);
    }

private:
    std::vector<std::weak_ptr<T>> all_;
};

}  // namespace dulm

#pragma once
#include <algorithm>
#include <limits>
#include <memory>
#include <vector>

namespace net {

/// Observers of one thread, told in the order in which they came. While they are told, they may add and remove observers,
/// and even destroy the list.
template <class Observer>
class ObserverList {
public:
    enum Notify {
        kAll,           // also those that are added meanwhile
        kExistingOnly,  // those that were there at the beginning
    };
    explicit ObserverList(Notify notify = kAll) : notify_(notify) {}
    ~ObserverList() { state_->observers.clear(); }
    ObserverList(const ObserverList&) = delete;

    void AddObserver(Observer* observer) {  // once, however often it is added
        if (!HasObserver(observer)) state_->observers.push_back(observer);
    }
    void RemoveObserver(Observer* observer) {
        auto& all = state_->observers;
        const auto found = std::find(all.begin(), all.end(), observer);
        if (found == all.end()) return;
        if (state_->depth > 0)
            *found = nullptr;  // the places must not move under whoever walks along them
        else
            all.erase(found);
    }
    bool HasObserver(const Observer* observer) const {
        return std::find(state_->observers.begin(), state_->observers.end(), observer) != state_->observers.end();
    }
    bool empty() const { return state_->observers.empty(); }  // at the earliest when nobody is being told any more

    /// `observers.ForEach([&](Observer& observer) { observer.OnChange(change); });`
    template <class Call>
    void ForEach(Call call) {
        struct Walk {
            std::shared_ptr<State> state;  // outlives the list
            explicit Walk(std::shared_ptr<State> s) : state(std::move(s)) { ++state->depth; }
            ~Walk() {
                if (--state->depth == 0) std::erase(state->observers, nullptr);
            }
        } walk(state_);
        const auto& all = walk.state->observers;
        const size_t limit = notify_ == kExistingOnly ? all.size() : std::numeric_limits<size_t>::max();
        for (size_t i = 0; i < std::min(limit, all.size()); ++i)
            if (Observer* observer = all[i]) call(*observer);
    }

private:
    struct State {
        std::vector<Observer*> observers;
        int depth = 0;  // of notifications under way
    };
    const Notify notify_;
    const std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace net

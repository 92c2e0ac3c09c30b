#pragma once
#include <cstddef>
#include <map>

namespace dulm {

/// A set whose members may be in it several times over: each has to be removed as often as it was added.
template <class T>
class NSCountedSet {
public:
    void add(const T& member) { ++counts_[member]; }
    void remove(const T& member) {
        auto found = counts_.find(member);
        if (found != counts_.end() && --found->second == 0) counts_.erase(found);
    }
    size_t countFor(const T& member) const {
        auto found = counts_.find(member);
        return found == counts_.end() ? 0 : found->second;
    }
    bool contains(const T& member) const { return countFor(member) > 0; }
    size_t size() const { return counts_.size(); }  // different members
    bool empty() const { return counts_.empty(); }

private:
    std::map<T, size_t> counts_;
};

}  // namespace dulm

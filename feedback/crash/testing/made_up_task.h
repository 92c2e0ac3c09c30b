#pragma once
#include <map>
#include <string>
#include <vector>

#include "feedback/crash/dump/task_source.h"

namespace dulm::quemba_shunwick {

/// A task that a test puts together.
struct MadeUpTask : TaskSource {
    TaskFacts known;
    std::vector<ThreadId> threadIds;
    std::map<ThreadId, ThreadState> states;
    std::vector<TaskImage> loaded;

    /// In the order of addresses.
    void map(uint64_t address, std::string bytes, bool isStack = false) {
        regions_.push_back({.start = address, .end = address + bytes.size(), .isStack = isStack});
        if (!memory_.empty() && memory_.rbegin()->first + memory_.rbegin()->second.size() == address)
            memory_.rbegin()->second += bytes;
        else
            memory_[address] = std::move(bytes);
    }

    const TaskFacts& facts() const override { return known; }
    std::span<const ThreadId> threads() const override { return threadIds; }
    std::optional<ThreadState> stateOfThread(ThreadId id) const override {
        return states.contains(id) ? std::optional(states.at(id)) : std::nullopt;
    }
    std::span<const MemoryRegion> regions() const override { return regions_; }
    std::span<const TaskImage> images() const override { return loaded; }
    bool read(uint64_t address, void* into, size_t size) const override {
        for (const auto& [start, bytes] : memory_)
            if (address >= start && address - start <= bytes.size())
                return bytes.copy(static_cast<char*>(into), size, address - start) == size;
        return false;
    }

private:
    std::vector<MemoryRegion> regions_;
    std::map<uint64_t, std::string> memory_;
};

}  // namespace dulm::quemba_shunwick

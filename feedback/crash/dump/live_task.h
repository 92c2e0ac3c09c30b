#pragma once
#include <ucontext.h>

#include "feedback/crash/dump/page_arena.h"
#include "feedback/crash/dump/task_source.h"

namespace dulm::quemba_shunwick {

/// This very process. For as long as it lives, all other threads stand still, wherever they were, also inside the allocator: so whoever
/// makes one keeps off the heap and off every lock. A thread that doesn't hear signals goes on, and is left out, but for the
/// one that has crashed: it waits anyway, and where it was is known.
class LiveTask : public TaskSource {
public:
    /// What doesn't change while the process runs. To be asked before a crash: it uses the heap.
    static TaskFacts gatherFacts();
    static ThreadId currentThread();
    static ThreadState stateFromContext(const ucontext_t& context);
    static int suspendingSignal();

    explicit LiveTask(const TaskFacts& gathered, ThreadId crashed = 0);
    ~LiveTask() override;

    const TaskFacts& facts() const override { return facts_; }
    std::span<const ThreadId> threads() const override { return threads_.all(); }
    std::optional<ThreadState> stateOfThread(ThreadId thread) const override;
    std::span<const MemoryRegion> regions() const override { return regions_.all(); }
    bool read(uint64_t address, void* into, size_t size) const override;
    std::span<const TaskImage> images() const override { return images_.all(); }

private:
    void suspendOtherThreads(ThreadId crashed);
    void readMemoryMap();
    void addMapping(char* line, std::string_view executable);

    TaskFacts facts_;
    bool hasSuspended_ = false;
    int memory_ = -1;  // as a file: reading a wrong address there is an error, not another crash
    PageArena arena_;
    ArenaList<ThreadId> threads_{arena_};
    ArenaList<MemoryRegion> regions_{arena_};
    ArenaList<TaskImage> images_{arena_};
};

/// The only way to wait that a signal handler has. False when the time ran out.
template <class Condition>
bool pollUntil(int mostMilliseconds, Condition holds) {
    constexpr timespec millisecond{.tv_nsec = 1'000'000};
    for (int waited = 0; waited < mostMilliseconds; ++waited) {
        if (holds()) return true;
        nanosleep(&millisecond, nullptr);
    }
    return holds();
}

}  // namespace dulm::quemba_shunwick

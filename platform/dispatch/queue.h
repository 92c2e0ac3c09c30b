#pragma once
#include <deque>
#include <set>

#include "platform/dispatch/engine.h"
#include "platform/dispatch/lock.h"

namespace dulm {

class Queue;
class RunLoop;
using QueueRef = std::shared_ptr<Queue>;

/// In which state of its loop a job may run: `Default` jobs wait while the user drags something, `Common` ones don't.
enum class LoopMode { Default, Tracking, Common };

/// Runs a block later, once or again and again, until it is invalidated; keeps the block alive as long. Made by
/// `queue->after(…)` and `RunLoop::current().after(…)`.
class Timer : public NSObject {
public:
    void invalidate();
    bool isValid() const;

private:
    friend class Queue;
    friend class RunLoop;
    void arm(Duration at);
    void fire();
    void repeat();
    QueueRef queue_;
    LoopMode mode_ = LoopMode::Common;
    const void* line_ = nullptr;
    Duration every_{}, next_{};
    std::shared_ptr<Job> block_;  // guarded by the kernel, like alarm_
    std::optional<Engine::Alarm> alarm_;
};

/// Runs a block on a queue whenever a descriptor can be read (or written), until it is invalidated. Real engine only.
class DescriptorWatch : public NSObject {
public:
    void invalidate();  // before the descriptor is closed
    /// The system's error number (such as EBADF) when the descriptor can't be watched: then the block is never run.
    int error() const { return error_; }

private:
    friend class Queue;
    void arm();
    void fire();
    std::atomic<int> error_ = 0;
    QueueRef queue_;
    int descriptor_ = -1;
    bool forWriting_ = false;
    std::shared_ptr<Job> block_;
    uint64_t watch_ = 0;
};

/// Runs jobs: the main queue on the main thread, a serial queue one after the other on any thread, a concurrent one side
/// by side, up to `mostSideBySide`. A job and all that it holds die on the queue, before the next job.
class Queue : public NSObject {
public:
    enum Kind { Loop, Serial, Concurrent };
    static constexpr int mostSideBySide = 64;
    Queue(Kind kind, std::string label, Process& process, QueueRef target = nullptr);
    /// A serial queue; with a target its jobs run on that queue, in turn with the target's own.
    static QueueRef serial(std::string label, QueueRef target = nullptr);
    /// The queue that runs the caller; the main queue on the main thread; on any other thread the global queue.
    static QueueRef current();

    /// Always later, also from the queue's own jobs. An exception that leaves the job is reported and dropped.
    void async(Job job);
    /// At once, on the calling thread, when the queue's turn comes; the main queue's jobs run on the main thread. Between
    /// two queues only one may ever wait for the other: the reverse ends the program, even if it would have gone well.
    void sync(const Job& job);
    /// Of timers that are due together any may go first; only those without a delay keep their order.
    std::shared_ptr<Timer> after(Duration delay, Job job, Duration every = {});
    /// For what travels on a wire: of the jobs that a serial queue is given this way, none overtakes one that is due with it.
    std::shared_ptr<Timer> afterInOrder(Duration delay, Job job);
    /// When the wall clock shows that date, or as soon as it is set or the device has slept: what day it is then, only the job can tell.
    std::shared_ptr<Timer> at(Date date, Job job);
    std::shared_ptr<DescriptorWatch> whenReadable(int descriptor, Job job) { return watch(descriptor, false, std::move(job)); }
    std::shared_ptr<DescriptorWatch> whenWritable(int descriptor, Job job) { return watch(descriptor, true, std::move(job)); }
    bool isCurrent() const;
    bool isConcurrent() const { return kind_ == Concurrent; }
    /// At once when the caller is on this queue already, else later.
    void perform(Job job) {
        if (isCurrent()) return job();
        async(std::move(job));
    }

    /// A value that code running on this queue, or on queues that target it, finds by `Queue::specific(key)`.
    void setSpecific(const void* key, std::shared_ptr<void> value) { attach(key, std::move(value)); }
    static std::shared_ptr<void> specific(const void* key);

    const std::string label;

private:
    friend class Process;
    friend class Timer;
    friend class DescriptorWatch;
    friend class RunLoop;
    friend class Thread;
    struct Item {
        Job job;
        LoopMode mode = LoopMode::Common;
        Waiter* waiter = nullptr;
    };
    using ItemRef = std::shared_ptr<Item>;
    std::shared_ptr<DescriptorWatch> watch(int descriptor, bool forWriting, Job job);
    std::shared_ptr<Timer> timer(Duration delay, Job job, Duration every, LoopMode mode, const void* line);
    void post(Job job, LoopMode mode);
    void enqueue(ItemRef item);  // kernel
    void drain(ItemRef first = nullptr);
    void perform(ItemRef item, bool evenAtTheEnd = false);
    void handOn();  // kernel
    void rememberWait();
    void waitForTurn();  // kernel
    void syncOnLoop(const Job& job);
    void dropItems();

    const Kind kind_;
    Process& process_;
    const QueueRef target_;
    std::deque<ItemRef> items_;
    int workers_ = 0;                   // threads that run its jobs; a serial queue has at most one
    Waiter* loopWaiter_ = nullptr;      // the loop's thread, while it waits for a job
    std::atomic<bool> closed_ = false;  // a loop that nobody will turn again
    const uint64_t id_;
    std::set<uint64_t> waitedFor_;  // ids of the queues whose jobs have waited for this one
};

/// A class that lives on one queue says so at its entrances: `livesOn(bluetoothQueue);`
inline void livesOn(const QueueRef& queue) {
    if (!queue->isCurrent()) fail("called off its queue: " + queue->label);
}

/// Waits for several jobs on any queues.
class Group : public NSObject {
public:
    void enter();
    void leave();
    void async(const QueueRef& queue, Job job);
    bool wait(Duration atMost = never);           // false when the time ran out
    void notify(const QueueRef& queue, Job job);  // once nothing is inside; at the next turn when nothing is

private:
    Lock lock_;
    Condition empty_;
    int inside_ = 0;
    std::vector<std::pair<QueueRef, Job>> notified_;
};

}  // namespace dulm

#pragma once
#include <atomic>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "platform/base/date.h"
#include "platform/base/object.h"
#include "platform/dispatch/checker.h"

namespace dulm {

class Process;
using Job = std::function<void()>;
constexpr Duration never = Duration::max();

struct Waiter {  // one waiting thread; lives on its stack
    std::atomic<int> woken{0};
    void* thread = nullptr;       // the simulation's
    bool outlastsTimers = false;  // in the simulation, what is due at its deadline comes first
};

/// What the real and the simulated world do differently: threads, clocks, chance. Queues, timers, locks and loops are
/// written once, above it. Callers use those; the operations between `lock` and `unlock` are for this folder only.
class Engine {
public:
    using Alarm = std::pair<Duration, uint64_t>;  // due time, then order of setting

    virtual ~Engine() = default;
    virtual bool simulated() const = 0;
    /// Time since the engine began, as every timer counts it. Stands still while the device sleeps.
    virtual Duration now() = 0;
    virtual Duration nowWithSleep() = 0;
    virtual Date wallClock() = 0;
    virtual uint64_t random() = 0;
    virtual void maySwitch() {}  // the simulation may let another thread go first here
    virtual void countJob(const std::string& /* queue */) {}

    // From here on only between lock() and unlock():
    virtual void lock() = 0;
    virtual void unlock() = 0;
    virtual void start(Job body) = 0;                          // on a pooled thread
    virtual bool wait(Waiter& waiter, Duration deadline) = 0;  // false when the deadline passed
    virtual void wake(Waiter& waiter) = 0;
    /// Alarms that are due together ring in any order, but those of one `line` in the order of setting.
    virtual Alarm setAlarm(Duration at, Process* owner, Job locked, const void* line);
    Job cancelAlarm(Alarm alarm);
    /// Calls `locked` once, when the descriptor can be read (or written) without waiting. 0, with `errno`, when it can't be watched.
    virtual uint64_t watch(int descriptor, bool forWriting, Process* owner, Job locked) = 0;
    virtual Job unwatch(uint64_t watch);
    /// Takes back one alarm or watch of a process that ends, with all that it holds.
    bool takeBack(Process* owner, Job& into);

    /// The line of alarms that are set for a date. They ring early when the wall clock is set or the device has slept.
    static const char forDates;

protected:
    struct Ringing {
        Process* owner;
        Job locked;
        const void* line;
    };
    struct Watch {
        int descriptor;
        uint32_t events;
        Process* owner;
        Job locked;
    };
    void wallClockHasJumped();

    std::map<Alarm, Ringing> alarms_;
    uint64_t alarmsSet_ = 0;
    std::map<uint64_t, Watch> watches_;
    uint64_t watchesSet_ = 0;
};

struct Kernel {  // the dispatch layer's own short critical sections
    Unseen unseen;
    Engine& engine;
    explicit Kernel(Engine& e) : engine(e) { engine.lock(); }
    ~Kernel() { engine.unlock(); }
    Kernel(const Kernel&) = delete;
};

/// Threads, the system's clocks, real descriptors. Waking a thread is what costs most here: nobody is woken who would only find
/// the lock taken, and setting a timer or watching a descriptor wakes nobody.
class RealEngine : public Engine {
public:
    explicit RealEngine(Duration idleThreadsRetireAfter = 5s);
    ~RealEngine() override;
    bool simulated() const override { return false; }
    Duration now() override { return std::chrono::steady_clock::now() - began_; }
    Duration nowWithSleep() override;
    Date wallClock() override;
    uint64_t random() override;
    void lock() override { mutex_.lock(); }
    void unlock() override;
    void start(Job body) override;
    bool wait(Waiter& waiter, Duration deadline) override;
    void wake(Waiter& waiter) override;
    Alarm setAlarm(Duration at, Process* owner, Job locked, const void* line) override;
    uint64_t watch(int descriptor, bool forWriting, Process* owner, Job locked) override;
    Job unwatch(uint64_t watch) override;

private:
    void work();
    Job nextBody(std::thread& retiredBefore);
    std::thread retire();
    void watchClockAndDescriptors();
    void fireAlarms();
    void fireWatches(int descriptor, uint32_t events);
    void ringAt(Duration at);
    bool listen(int descriptor);

    const std::chrono::steady_clock::time_point began_ = std::chrono::steady_clock::now();
    const Duration retireAfter_;
    std::mutex mutex_;
    std::atomic<int>* toWake_ = nullptr;  // once the lock is free
    std::vector<Waiter*> idle_;
    std::deque<Job> bodies_;  // for each, a thread was woken or made
    bool ended_ = false;
    const int clock_, wallClock_;  // the system's timers: for the first alarm, and for jumps of the wall clock
    const int events_;             // tells of them and of descriptors
    Duration ringsAt_ = never;
    std::list<std::thread> threads_;
    std::thread retired_;  // the last one; the next to retire joins it
};

/// The same threads, but one at a time, handing on a baton. The seed decides who goes next, also among timers that are due
/// together, and time is virtual: it moves on only when everybody waits. A failure comes back with its seed.
class Simulation : public Engine {
public:
    static constexpr uint64_t usualSeed = 1;
    explicit Simulation(uint64_t seed = usualSeed);
    ~Simulation() override;
    bool simulated() const override { return true; }
    Duration now() override { return now_; }
    Duration nowWithSleep() override { return now_ + slept_; }
    Date wallClock() override { return wallClockAtStart_ + seconds(now_ + slept_); }
    uint64_t random() override;
    void maySwitch() override;
    void countJob(const std::string& queue) override;
    void lock() override {}  // whoever runs holds the baton
    void unlock() override {}
    void start(Job body) override { ready_.push_back({nullptr, std::move(body)}); }
    bool wait(Waiter& waiter, Duration deadline) override;
    void wake(Waiter& waiter) override;
    uint64_t watch(int descriptor, bool forWriting, Process* owner, Job locked) override;

    void setWallClock(Date date) {
        Unseen unseen;  // like time that passes, for anybody may ask for it
        wallClockAtStart_ = date - seconds(now_ + slept_);
        wallClockHasJumped();
    }
    void deviceSleeps(Duration duration) {  // no timer moves meanwhile
        Unseen unseen;
        slept_ += duration;
        wallClockHasJumped();
    }

    uint64_t mostJobsAtOneInstant = 2'000'000;  // more are taken for a job that posts itself for ever
    uint64_t trace = 0;                         // a fingerprint of every choice made
    uint64_t handOvers = 0;

private:
    struct Thread;
    struct Choice {
        Thread* thread;
        Job body;
    };
    Job yield(bool idle);
    void give(Thread* next);
    void advance();
    bool hearOfFiles();
    std::map<Alarm, Ringing>::iterator chooseDueAlarm();

    uint64_t seed_;
    Duration now_{}, slept_{};
    uint64_t jobsAtThisInstant_ = 0;
    Date wallClockAtStart_ = Date(455000000);  // a June noon in 2015
    std::vector<Choice> ready_;
    std::vector<Thread*> idle_;
    Thread* outer_;
};

/// Chance, from the engine of the running process.
uint64_t randomBits();
uint32_t randomBelow(uint32_t bound);  // every number as likely as any other; 0 for 0
std::string randomBytes(size_t count);

}  // namespace dulm

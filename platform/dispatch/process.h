#pragma once
#include <atomic>
#include <list>
#include <map>

#include "platform/dispatch/lock.h"
#include "platform/dispatch/queue.h"
#include "platform/dispatch/run_loop.h"

namespace dulm {

constexpr size_t mostSharedTypes = 2048;  // a process can have one of each

struct Ended {};  // leaves every wait of a process that ends: never swallow catch (...)

/// One running program inside a world: its main thread, its queues, its single instances. A program has one; a test may
/// have a phone, a watch and a server side by side. Destroying one and making another is a relaunch.
///
///     end(), then destroyed     in order: it is told, what is queued runs, destructors save
///     kill(), then destroyed    like a crash: nothing more runs, and nothing more reaches the disk
///     only destroyed            as a test ends: queued jobs are dropped, for they may point into the test; destructors save
///
/// A destructor that runs at the end may wait: what it has posted runs then, and a wait for anything else gives up.
class Process {
public:
    Process(Engine& engine, std::string name);  // the calling thread becomes its main thread
    /// A process whose main thread is a thread of its own, running its loop until the process is destroyed.
    static std::unique_ptr<Process> launch(Engine& engine, std::string name, Job onMainThread);
    ~Process();
    static Process& current();
    static Process* currentOrNull();
    static const void* threadIdentity();

    /// Turns the main loop; false when the time ran out. `until` is asked between jobs.
    bool run(Duration atMost, const std::function<bool()>& until = {});
    bool isMainThread() const;

    /// From outside its jobs. Returns when all that was queued has run, or after `timeToEnd`; timers aren't waited for.
    void end();
    static constexpr Duration timeToEnd = 5s;
    void whenEnding(Job job);  // run by end(), first, on the main queue
    /// From anywhere, also from its own jobs. `run` still lets the time pass for the other processes.
    void kill();
    bool isEnding() const { return ending_; }
    /// For whoever writes to the disk: true on the threads of a process that was killed.
    static bool currentIsKilled();

    template <class T>
    T& shared();
    /// For objects that keep themselves alive while they have work to do: what still works when the process ends is
    /// released then, never leaked.
    void hold(std::shared_ptr<NSObject> object);
    void letGo(const NSObject* object);

    Engine& engine;
    const std::string name;
    QueueRef main, global, background;

private:
    friend class Queue;
    friend class Timer;
    friend class DescriptorWatch;
    friend class Lock;
    friend class Condition;
    friend class Semaphore;
    friend class RunLoop;
    friend class Thread;
    struct Slot {
        Lock lock;
        std::shared_ptr<NSObject> instance;
        std::atomic<NSObject*> ready{nullptr};
        bool making = false, gone = false;
    };
    struct Launched {};
    Process(Engine& engine, std::string name, Launched);
    static size_t nextSlotNumber();
    template <class T>
    static size_t slotNumber() {
        static const size_t number = nextSlotNumber();
        return number;
    }
    Slot& slot(size_t number);
    void addInstance(Slot& slot);
    void start(const void* publishedAs, Job body);         // kernel
    bool wait(Waiter& waiter, Duration deadline);          // kernel; throws Ended
    bool waitAtTheEnd(Waiter& waiter, Duration deadline);  // kernel
    bool runLastJob();                                     // kernel
    void pause(Duration duration);
    void stop();
    void releaseEverything();

    std::shared_ptr<Thread> mainThread_;
    std::list<Waiter*> waits_;
    Waiter* ender_ = nullptr;
    int running_ = 0;
    char after_ = 0;  // what the thread checker is told about run()
    std::atomic<bool> ending_ = false, killed_ = false;
    std::atomic<int64_t> unfinishedJobs_ = 0;
    std::vector<Job> whenEnding_;
    std::list<Job> takenBack_;  // its timers and watches, from the stop until they are released
    bool takesLastJobs_ = false;
    std::deque<Job> lastJobs_;                                 // posted by destructors, when no other thread is left
    std::array<std::atomic<Slot*>, mostSharedTypes> slots_{};  // read without a lock
    std::vector<Slot*> made_;
    std::map<const NSObject*, std::pair<uint64_t, std::shared_ptr<NSObject>>> held_;  // with the order of holding
    uint64_t holds_ = 0;
};

inline const QueueRef& mainQueue() { return Process::current().main; }
inline bool isMainThread() { return Process::current().isMainThread(); }

template <class T>
T& Process::shared() {
    Slot& s = slot(slotNumber<T>());
    if (auto* ready = s.ready.load(std::memory_order_acquire)) return static_cast<T&>(*ready);
    std::lock_guard guard(s.lock);
    if (!s.instance) {
        if (s.gone || s.making) fail(Class(typeid(T)).name() + (s.gone ? " is asked for after its end" : " needs itself while it is made"));
        struct Making {  // until it is made or has failed: then the next caller tries again
            bool& making;
            ~Making() { making = false; }
        } making{s.making = true};
        s.instance = make<T>();
        s.ready.store(s.instance.get(), std::memory_order_release);
        addInstance(s);
    }
    return static_cast<T&>(*s.instance);
}

/// The one T of the running process, made on first use, once whatever thread asks; the last made goes first when the
/// process ends.
template <class T>
T& shared() {
    return Process::current().shared<T>();
}

}  // namespace dulm

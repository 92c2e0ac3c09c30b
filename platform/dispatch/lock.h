#pragma once
#include <list>
#include <mutex>

#include "platform/dispatch/engine.h"

namespace dulm {

/// The lock for everything: recursive, and it may be held across a post or a wait. A std::mutex may guard only code that
/// can neither post nor wait: in the simulation it would hang.
class Lock {
public:
    void lock();
    void unlock();

private:
    std::recursive_mutex mutex_;   // the real engine's
    const void* owner_ = nullptr;  // the simulation's
    int depth_ = 0;
    std::vector<Waiter*> waiting_;
};

/// `std::lock_guard guard(lock);` and then wait until something that the lock guards has come true.
class Condition {
public:
    /// Lets go of the lock (held once) while it waits. False when the time ran out before `holds` did.
    bool wait(Lock& lock, Duration atMost, const std::function<bool()>& holds);
    void wakeAll();

private:
    std::list<Waiter*> waiting_;
};

class Semaphore {
public:
    explicit Semaphore(int count = 0) : count_(count) {}
    void signal();
    bool wait(Duration atMost = never);  // false when the time ran out

private:
    int count_;
    std::list<Waiter*> waiting_;
};

}  // namespace dulm

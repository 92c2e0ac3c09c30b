/*
 * Implements locking and waiting for both kinds of engine. Lock is a plain recursive mutex on the
 * real engine, and an owner, a depth and a list of waiters in the simulation, where a thread that
 * blocked in the system would keep the baton. Condition and Semaphore use the engine's wait and
 * wake in both worlds. The lists of waiters point into the stacks of the waiting threads and
 * change under the Kernel.
 */
#include "platform/dispatch/lock.h"

#include "platform/dispatch/context.h"

namespace dulm {

/// Outside any process, as in a plain test, a lock is just a lock.
static bool simulated() { return context.process && context.process->engine.simulated(); }

void Lock::lock() {
    if (!simulated()) return mutex_.lock();
    Process& process = *context.process;
    process.engine.maySwitch();
    {
        Kernel kernel(process.engine);
        const void* me = Process::threadIdentity();
        while (owner_ && owner_ != me) {
            Waiter waiter;
            waiting_.push_back(&waiter);
            process.engine.wait(waiter, never);  // never left by Ended: destructors lock too, and whoever holds it lets go
        }
        owner_ = me;
        ++depth_;
    }
    observes(this);
}

void Lock::unlock() {
    if (!simulated()) return mutex_.unlock();
    publishes(this);
    Kernel kernel(context.process->engine);
    if (--depth_) return;
    owner_ = nullptr;
    for (auto* waiter : waiting_) kernel.engine.wake(*waiter);
    waiting_.clear();
}

struct Rest {
    const Engine& engine;
    explicit Rest(const Engine& e) : engine(e) { publishesToRun(engine); }
    ~Rest() { observesRun(engine); }
};

/// Takes a waiter off its list however the wait ends.
struct Listed {
    std::list<Waiter*>& list;
    Waiter& waiter;
    ~Listed() { list.remove(&waiter); }
};

bool Condition::wait(Lock& lock, Duration atMost, const std::function<bool()>& holds) {
    Process& process = Process::current();
    // The deadline is fixed once, so wake-ups that find `holds` still false don't prolong the
    // wait: with 5s allowed and a vain wake-up after 2s, 3s are left.
    const Duration deadline = atMost == never ? never : process.engine.now() + atMost;
    while (!holds()) {
        const Rest rest(process.engine);
        struct Unlocked {
            Lock& lock;
            explicit Unlocked(Lock& l) : lock(l) { lock.unlock(); }
            ~Unlocked() { lock.lock(); }
        };
        bool woken = false;
        {
            Waiter waiter;
            {
                Kernel kernel(process.engine);
                waiting_.push_back(&waiter);  // before the lock is free, so that no wake-up is missed
            }
            // Leaving this block undoes it backwards, also when Ended is thrown: the waiter goes
            // off the list under the kernel, the kernel is freed, then the lock is taken again.
            // Lock::lock may itself need the kernel, so the last two can't change places.
            Unlocked unlocked(lock);
            Kernel kernel(process.engine);
            Listed listed{waiting_, waiter};
            woken = waiter.woken || process.wait(waiter, deadline);
        }
        if (!woken) return holds();
    }
    return true;
}

void Condition::wakeAll() {
    Engine& engine = Process::current().engine;
    Kernel kernel(engine);
    for (auto* waiter : waiting_) engine.wake(*waiter);
}

void Semaphore::signal() {
    publishes(this);
    Engine& engine = Process::current().engine;
    {
        Kernel kernel(engine);
        if (waiting_.empty()) {
            ++count_;
        } else {
            // The signal goes straight to the thread at the head of the list and count_ is left
            // alone, so nobody who arrives later can take it first.
            engine.wake(*waiting_.front());
            waiting_.pop_front();
        }
    }
    engine.maySwitch();
}

bool Semaphore::wait(Duration atMost) {
    Process& process = Process::current();
    const Rest rest(process.engine);
    {
        Kernel kernel(process.engine);
        if (count_ > 0) {
            --count_;
        } else {
            Waiter waiter;
            waiting_.push_back(&waiter);
            Listed listed{waiting_, waiter};
            if (!process.wait(waiter, atMost == never ? never : process.engine.now() + atMost)) return false;
        }
    }
    observes(this);
    return true;
}

}  // namespace dulm

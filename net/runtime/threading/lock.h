#pragma once
#include <list>
#include <memory>
#include <mutex>

#include "net/runtime/time.h"
#include "platform/dispatch/lock.h"

namespace net {

using dulm::Lock;
using AutoLock = std::lock_guard<Lock>;
using WaitCondition = dulm::Condition;  // `condition.wait(lock, timeout, [&] { return …; })`

/// Lets threads wait until something has happened. A manual one stays signalled for all who come; an automatic one lets one
/// thread go for each signal, the first that came, or the next to come.
class SignalEvent {
public:
    enum Reset { kAutomatic, kManual };
    explicit SignalEvent(Reset reset, bool is_signalled = false);
    void Signal();
    void Wait() { TimedWait(Duration::Max()); }
    bool TimedWait(Duration timeout);  // false when the time ran out

private:
    struct Waiter;
    struct State {  // outlives the event while somebody waits
        Lock lock;
        const bool is_manual;
        bool is_signalled;
        std::list<Waiter*> waiters;
    };
    const std::shared_ptr<State> state_;
};

}  // namespace net

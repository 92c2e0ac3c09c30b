#include "net/runtime/threading/lock.h"

namespace net {

struct SignalEvent::Waiter {
    bool is_fired = false;
    dulm::Semaphore fired;

    void Fire() {
        is_fired = true;
        fired.signal();
    }
};

SignalEvent::SignalEvent(Reset reset, bool is_signalled) : state_(new State{{}, reset == kManual, is_signalled, {}}) {}

void SignalEvent::Signal() {
    const auto state = state_;
    AutoLock guard(state->lock);
    if (state->is_signalled) return;
    if (state->is_manual) {
        for (Waiter* waiter : state->waiters) waiter->Fire();
        state->waiters.clear();
        state->is_signalled = true;
    } else if (state->waiters.empty()) {
        state->is_signalled = true;
    } else {
        state->waiters.front()->Fire();
        state->waiters.pop_front();
    }
}

bool SignalEvent::TimedWait(Duration timeout) {
    const auto state = state_;
    Waiter waiter;
    {
        AutoLock guard(state->lock);
        if (state->is_signalled) {
            state->is_signalled = state->is_manual;
            return true;
        }
        if (timeout == Duration()) return false;
        state->waiters.push_back(&waiter);
    }
    struct Leave {  // also when the process ends meanwhile; whoever fires the waiter is done with it once the lock is free
        State& state;
        Waiter& waiter;
        ~Leave() {
            AutoLock guard(state.lock);
            state.waiters.remove(&waiter);
        }
    };
    {
        Leave leave{*state, waiter};
        waiter.fired.wait(timeout < Duration() ? dulm::never : timeout.ForPlatform());
    }
    return waiter.is_fired;  // a signal that came as the time ran out counts
}

}  // namespace net

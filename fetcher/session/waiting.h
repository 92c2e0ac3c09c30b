#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Blocks until it is over; false when the time ran out first. The thread turns its loop meanwhile when what it waits for
/// happens there.
inline bool waitUntil(const std::function<bool()>& isOver, double seconds, bool turnsTheLoop) {
    constexpr Duration waitingStep = 1ms;
    Engine& engine = Process::current().engine;
    const Duration deadline = engine.now() + durationFromSeconds(seconds);
    while (!isOver()) {
        if (engine.now() >= deadline) return false;
        if (turnsTheLoop)
            RunLoop::current().run(waitingStep);
        else
            Semaphore().wait(waitingStep);
    }
    return true;
}

}  // namespace dulm

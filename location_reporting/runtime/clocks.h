#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Nanoseconds on the clock that stands still while the phone sleeps. Never 0, which stands for "not started".
inline uint64_t ULRAbsoluteTime() { return uint64_t(Process::current().engine.now().count()) + 1; }
inline double ULRSecondsFromTicks(uint64_t ticks) { return double(ticks) / 1e9; }

/// Seconds on the clock that goes on while the phone sleeps.
inline double ULRSystemUptime() { return seconds(Process::current().engine.nowWithSleep()); }

}  // namespace dulm

#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Starts threads that do nothing but turn their loops, until the process ends: `thread->loop().perform(job)`.
///
/// A phone gives a thread half a megabyte of stack, unless it is asked for a multiple. Here all threads have the same, much larger one, so
/// the multiplier is only checked: asking for more than there is raises.
struct VRNBackgroundThread {
    static std::shared_ptr<Thread> newBackgroundThread() { return newBackgroundThreadWithStackSizeMulitiplier(1); }
    static std::shared_ptr<Thread> newBackgroundThreadWithDoubleStackSize() { return newBackgroundThreadWithStackSizeMulitiplier(2); }
    static std::shared_ptr<Thread> newBackgroundThreadWithStackSizeMulitiplier(double multiplier);
};

}  // namespace dulm

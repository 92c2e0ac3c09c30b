#pragma once
#include <cerrno>

#include "platform/dispatch/process.h"

// How this folder calls the system. Both give the call's result: -1, with `errno`, for a failure.

namespace net {

/// Again, as long as a signal interrupts it.
template <class Call>
auto CallSystem(Call call) {
    for (;;) {
        const auto result = call();
        if (result != -1 || errno != EINTR) return result;
    }
}

/// For whatever changes the disk: a process that was killed does that no more.
template <class Call>
auto ChangeDisk(Call call) -> decltype(call()) {
    if (!dulm::Process::currentIsKilled()) return CallSystem(call);
    errno = EIO;
    return -1;
}

}  // namespace net

#pragma once
#include <cstddef>

namespace dulm {

/// Room for the signal handlers of the thread that makes it: without it, nobody can hear that the thread's own stack has overflowed.
/// Does nothing on a thread that has such room already. Every thread of the real engine has one.
class SignalStack {
public:
    SignalStack();
    ~SignalStack();  // on the same thread
    SignalStack(const SignalStack&) = delete;

    /// For a thread that isn't ours, such as the main thread: the room stays for good.
    static void giveToThisThread();

private:
    void* memory_;
};

}  // namespace dulm

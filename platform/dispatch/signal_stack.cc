/*
 * Gives each calling thread, once, a separate stack for signal handlers that ask for one, so they
 * can run even when the normal stack has overflowed.
 */
#include "platform/dispatch/signal_stack.h"

#include <sys/mman.h>

#include <csignal>

namespace dulm {

constexpr size_t signalStackBytes = 128 * 1024;  // takes no memory until it is used

namespace {
class SignalStack {
public:
    SignalStack() {
        stack_t present{};
        if (sigaltstack(nullptr, &present) != 0 || !(present.ss_flags & SS_DISABLE)) return;  // a run-time checker has given it some
        void* memory = mmap(nullptr, signalStackBytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (memory == MAP_FAILED) return;
        memory_ = memory;
        const stack_t stack{.ss_sp = memory, .ss_size = signalStackBytes};
        sigaltstack(&stack, nullptr);
    }
    ~SignalStack() {
        // Switched off before it is unmapped, so no handler lands on freed memory. A stack that
        // was already there leaves memory_ null and is not touched.
        const stack_t none{.ss_flags = SS_DISABLE};
        if (memory_ && sigaltstack(&none, nullptr) == 0) munmap(memory_, signalStackBytes);
    }
    SignalStack(const SignalStack&) = delete;

private:
    void* memory_ = nullptr;
};
}  // namespace

void giveSignalStackToThisThread() { thread_local const SignalStack stack; }

}  // namespace dulm

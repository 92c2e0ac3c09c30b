#include "platform/dispatch/signal_stack.h"

#include <dlfcn.h>
#include <pthread.h>
#include <sys/mman.h>

#include <cerrno>
#include <csignal>
#include <memory>
#include <tuple>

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
        const stack_t none{.ss_flags = SS_DISABLE};
        if (memory_ && sigaltstack(&none, nullptr) == 0) munmap(memory_, signalStackBytes);
    }
    SignalStack(const SignalStack&) = delete;

private:
    void* memory_ = nullptr;
};

struct ThreadStart {
    void* (*routine)(void*);
    void* argument;
};
}  // namespace

void giveSignalStackToThisThread() { thread_local const SignalStack stack; }

/// Nothing of its own lies on the stack: the address checker would still see it there when a library has cancelled the thread.
static void* runThreadWithSignalStack(void* given) {
    const auto* start = static_cast<ThreadStart*>(given);
    const auto routine = start->routine;
    void* const argument = start->argument;
    delete start;
    giveSignalStackToThisThread();  // first, so that it outlasts whatever else belongs to the thread
    return routine(argument);
}

}  // namespace dulm

extern "C" {
/// The run-time checkers': they must hear of each thread.
[[gnu::weak]] decltype(pthread_create) __interceptor_pthread_create;

/// Stands before the system's, also for all libraries.
[[gnu::visibility("default")]] int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*routine)(void*),
                                                  void* argument) noexcept {
    static const auto next = __interceptor_pthread_create ? __interceptor_pthread_create
                                                          : reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    std::unique_ptr<dulm::ThreadStart> start(new (std::nothrow) dulm::ThreadStart{routine, argument});
    if (!start) return EAGAIN;
    const int error = next(thread, attributes, dulm::runThreadWithSignalStack, start.get());
    if (error == 0) std::ignore = start.release();
    return error;
}
}

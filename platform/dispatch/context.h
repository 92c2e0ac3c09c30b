#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Where the calling thread stands. Only this folder knows.
struct Context {
    Process* process = nullptr;
    Queue* queue = nullptr;  // whose job runs; none for the loop of a library's own thread
    Thread* thread = nullptr;
    std::shared_ptr<Thread>* made = nullptr;  // where a pooled thread keeps its Thread, once somebody asks for it
    bool releases = false;                    // destructors are running, which no exception may leave
};
extern thread_local Context context;

struct Inside {  // for the time of a job
    const Context outer = context;
    Inside(Process* process, Queue* queue) {
        context.process = process;
        context.queue = queue;
    }
    ~Inside() { context = outer; }
    Inside(const Inside&) = delete;
};

struct Releasing {
    const bool outer = std::exchange(context.releases, true);
    ~Releasing() { context.releases = outer; }
};

/// Virtual time passes only when everybody in the world waits, whatever their process. So when `run` returns, a test may read what others
/// did before they waited, and when they go on, they may read what it did. The thread checker is told so by the engine's address.
inline void publishesToRun(const Engine& engine) {
    if (engine.simulated()) publishes(&engine);
}
inline void observesOthers(const Engine& engine) {
    if (engine.simulated()) observes(&engine);
}
inline void publishesToOthers(const Engine& engine) {
    if (engine.simulated()) publishes(reinterpret_cast<const char*>(&engine) + 1);
}
inline void observesRun(const Engine& engine) {
    if (engine.simulated()) observes(reinterpret_cast<const char*>(&engine) + 1);
}

/// Whether `Ended` may be thrown on this thread, as far as can be known.
inline bool mayThrowEnded() { return !context.releases && std::uncaught_exceptions() == 0; }

}  // namespace dulm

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

/// Whether `Ended` may be thrown on this thread, as far as can be known.
inline bool mayThrowEnded() { return !context.releases && std::uncaught_exceptions() == 0; }

}  // namespace dulm

#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// The named thread on which a library does all its work, for as long as the process lives. Jobs run in the order of their posting,
/// waited for or not. A library derives one and keeps it with `shared<T>()`.
class LibraryThread : public NSObject {
public:
    explicit LibraryThread(std::string name) : thread_(Thread::launch(std::move(name), [] { RunLoop::current().run(); })) {}

    bool isCurrent() const { return &Thread::current() == thread_.get(); }
    RunLoop& loop() { return thread_->loop(); }  // for timers, and for what must come later

    /// At once on the thread itself, ahead of what is queued; else later.
    void perform(Job job) { isCurrent() ? job() : loop().perform(std::move(job)); }

    /// The same, and waits for what the job answers. Never under a lock that the thread may want. The job holds copies, not references
    /// to the caller's variables: a process that ends leaves the wait at once.
    template <class F>
    std::invoke_result_t<F> performAndWait(F job) {
        if (isCurrent()) return job();
        if constexpr (std::is_void_v<std::invoke_result_t<F>>) {
            waitFor(std::move(job));
        } else {
            const auto answer = std::make_shared<std::optional<std::invoke_result_t<F>>>();
            waitFor([answer, job = std::move(job)] { answer->emplace(job()); });
            return std::move(answer->value());
        }
    }

private:
    void waitFor(Job job) {
        const auto done = std::make_shared<Semaphore>();
        loop().perform(std::move(job));
        loop().perform([done] { done->signal(); });  // a job of its own: the first may throw
        done->wait();
    }

    const std::shared_ptr<Thread> thread_;
};

}  // namespace dulm

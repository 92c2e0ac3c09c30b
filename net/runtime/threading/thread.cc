/*
 * Starts system threads and lets their owners wait for the end. A thread's work runs inside
 * ThreadEnd::Run under a lock that the owner takes after the end signal, so the owner can't go
 * while that work still uses it. Thread adds a message loop, made by the starter and bound on the
 * new thread; SimpleThread just runs one function.
 */
#include "net/runtime/threading/thread.h"

#include <system_error>

#include "net/runtime/threading/thread_names.h"
#include "platform/dispatch/process.h"

namespace net {

bool LaunchThread(const std::string& name, uint32_t id, Closure main) {
    try {
        dulm::Thread::launch(name, [=, main = std::move(main)]() mutable {
            AdoptThreadId(id, name);
            main();
            // What the closure holds dies here, on the new thread, while that still has its number
            // and name.
            main = nullptr;
        });
    } catch (const std::system_error& error) {
        LogRecord(kLogError).WithSystemError(error.code().value()) << "Can't create the thread " << name;
        return false;
    }
    return true;
}

void ThreadEnd::Run(const Closure& main) {
    // Declared before the lock below, so it signals after that is free.
    struct SignalAtEnd {  // however that comes
        SignalEvent& event;
        ~SignalAtEnd() { event.Signal(); }
    } at_end{ended_};
    AutoLock running(running_);
    if (!is_given_up_) main();
}

void ThreadEnd::Wait() {
    try {
        ended_.Wait();
    } catch (const dulm::Ended&) {}
    // When the process ends, the wait is cut short. So are the thread's waits; locks are what still can be waited for.
    AutoLock running(running_);
    is_given_up_ = true;  // in case that it hasn't begun
}

// ---- Thread ----

Thread::~Thread() { Stop(); }

bool Thread::StartWithSettings(ThreadStartSettings settings) {
    Check(!IsStarted(), "!IsStarted()");
    const auto type = settings.make_pump ? MessageLoop::kLoopCustom : settings.loop_type;
    auto loop = MessageLoop::CreateUnbound(type, std::move(settings.make_pump));
    runner_ = loop->task_runner();
    end_ = std::make_shared<ThreadEnd>();
    const PassedArgument<MessageLoop> passed(std::move(loop));
    // The thread has its own share of the ThreadEnd: once signalled, Stop may drop end_ while Run
    // is still returning.
    if (LaunchThread(name_, NewThreadId(), [this, passed, end = end_] { end->Run([&] { ThreadMain(passed.Take()); }); })) return true;
    end_ = nullptr;
    return false;
}

void Thread::ThreadMain(std::unique_ptr<MessageLoop> loop) {
    loop->BindToCurrentThread();
    Init();
    is_running_ = true;
    Run(*loop);
    is_running_ = false;
    CleanUp();
}

void Thread::StopSoon() {
    if (IsStarted() && !is_stopping_.exchange(true)) runner_->PostTask([] { MessageLoop::ForCurrentThread()->QuitWhenIdle(); });
}

void Thread::Stop() {
    if (!IsStarted()) return;
    StopSoon();
    end_->Wait();
    end_ = nullptr;
    // Otherwise StopSoon would post nothing after the next start, and the loop would never be told
    // to quit.
    is_stopping_ = false;
}

// ---- SimpleThread ----

void SimpleThread::Start() {
    id_ = NewThreadId();
    name_ += "/" + std::to_string(id_);
    const bool is_started = LaunchThread(name_, id_, [this, end = end_] { end->Run([this] { Run(); }); });
    Check(is_started, "the system has a thread left");
}

void SimpleThread::Join() { end_->Wait(); }

}  // namespace net

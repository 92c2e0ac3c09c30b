#pragma once
#include <memory>
#include <string>

#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/threading/lock.h"
#include "platform/base/retry.h"

namespace net {

/// How the owner of a thread waits for its end: also when the process ends and every other wait is left, since the thread may
/// still be using its owner then.
class ThreadEnd {
public:
    void Run(const Closure& main);  // on the thread: all that it does
    void Wait();

private:
    Lock running_;  // held by the thread
    bool is_given_up_ = false;
    SignalEvent ended_{SignalEvent::kManual};
};

struct ThreadStartSettings {
    MessageLoop::Type loop_type = MessageLoop::kLoopDefault;
    MessageLoop::MakePump make_pump;  // makes it a loop of the type kLoopCustom
};

/// A thread with a name that runs the tasks posted to it:
///
///     Thread thread("Cache");
///     thread.Start();
///     thread.task_runner()->PostTask([] { … });
///
/// It ends with this object, after the tasks that are due. A derived class must call `Stop` in its own destructor: later, its
/// `CleanUp` is gone.
class Thread {
public:
    explicit Thread(std::string name) : name_(std::move(name)) {}
    virtual ~Thread();
    Thread(const Thread&) = delete;

    bool Start() { return StartWithSettings({}); }
    bool StartWithSettings(ThreadStartSettings settings);  // false when the system has no thread left
    void StopSoon();                                       // once it has run what is due; from any thread
    void Stop();                                           // and waits for the end; not from the thread itself. It can then start again

    bool IsStarted() const { return end_ != nullptr; }
    bool IsRunning() const { return is_running_; }                             // between Init and CleanUp
    std::shared_ptr<ThreadTaskRunner> task_runner() const { return runner_; }  // while it is started
    const std::string& thread_name() const { return name_; }

protected:
    // All on the thread.
    virtual void Init() {}
    virtual void Run(MessageLoop& loop) { loop.Run(); }
    virtual void CleanUp() {}

private:
    void ThreadMain(std::unique_ptr<MessageLoop> loop);

    const std::string name_;
    std::shared_ptr<ThreadTaskRunner> runner_;
    std::shared_ptr<ThreadEnd> end_;  // of a started thread
    std::atomic<bool> is_running_ = false, is_stopping_ = false;
};

/// A thread without a loop, for the workers of pools: it does one thing and ends. Its name is the prefix and its number.
class SimpleThread {
public:
    explicit SimpleThread(std::string name_prefix) : name_(std::move(name_prefix)) {}
    virtual ~SimpleThread() = default;
    SimpleThread(const SimpleThread&) = delete;

    void Start();
    void Join();  // before the object dies
    uint32_t thread_id() const { return id_; }
    const std::string& name() const { return name_; }

protected:
    virtual void Run() = 0;

private:
    std::string name_;
    uint32_t id_ = 0;
    const std::shared_ptr<ThreadEnd> end_ = std::make_shared<ThreadEnd>();
};

/// Runs a function on a thread of its own. False when the system refuses one.
bool LaunchThread(const std::string& name, uint32_t id, Closure main);
/// When to ask it again.
inline constexpr dulm::Retry::Pauses kUntilThereIsAThread{std::chrono::milliseconds(100), std::chrono::seconds(10)};

}  // namespace net

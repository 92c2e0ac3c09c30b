#pragma once
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "net/runtime/message_loop/descriptor_watch.h"
#include "net/runtime/message_loop/message_pump.h"
#include "net/runtime/observer_list.h"
#include "net/runtime/tracing/posted_task_tracer.h"

namespace net {

/// Runs the tasks that any thread posts to it, one at a time, on its own thread: immediate ones in the order in which they came,
/// delayed ones when they are due. Only `task_runner` may be used elsewhere.
///
///     MessageLoop loop(MessageLoop::kLoopDefault);
///     loop.task_runner()->PostTask([&] { …; loop.QuitWhenIdle(); });
///     loop.Run();
///
/// Tasks that are left when it dies are released without having run; what their captures post meanwhile, too.
class MessageLoop : private MessagePump::Delegate {
public:
    enum Type { kLoopDefault, kLoopUI, kLoopCustom, kLoopIO };
    using MakePump = std::function<std::unique_ptr<MessagePump>()>;

    /// For the calling thread.
    explicit MessageLoop(Type type = kLoopDefault);
    /// For a thread that doesn't run yet. Tasks can be posted already; they wait.
    static std::unique_ptr<MessageLoop> CreateUnbound(Type type, MakePump make_pump = {});
    ~MessageLoop() override;
    void BindToCurrentThread();
    static MessageLoop* ForCurrentThread();  // or null

    std::shared_ptr<ThreadTaskRunner> task_runner() const;
    bool PostTask(Closure task, TrackedLocation from = TrackedLocation::Here()) { return task_runner()->PostTask(std::move(task), from); }
    bool PostDelayedTask(Closure task, Duration delay, TrackedLocation from = TrackedLocation::Here()) {
        return task_runner()->PostDelayedTask(std::move(task), delay, from);
    }
    bool IsType(Type type) const { return type_ == type; }

    /// Until somebody quits. Inside a task, a run serves everything on the thread's platform loop but further tasks.
    void Run();
    void QuitWhenIdle();  // the innermost run, once all that is due has run
    void QuitNow();
    /// For the main thread, whose loop the application turns: tasks run there from now on.
    void Attach();

    /// Tells the watcher, on this thread, when the descriptor can be read or written without waiting; again and again, or
    /// once. More kinds can be added to a watch. False when it already watches another descriptor, or in another way. Loops of
    /// the type kLoopIO only.
    bool WatchDescriptor(int descriptor, bool persistent, int mode, DescriptorWatch& watch, DescriptorWatch::Watcher* watcher);

    class DestructionObserver {
    public:
        virtual ~DestructionObserver() = default;
        virtual void WillDestroyCurrentLoop() = 0;
    };
    void AddDestructionObserver(DestructionObserver* observer) { destruction_observers_.AddObserver(observer); }
    void RemoveDestructionObserver(DestructionObserver* observer) { destruction_observers_.RemoveObserver(observer); }

private:
    class Inbox;
    class Runner;
    struct RunScope {
        RunScope* const previous;
        const int depth;
        const bool is_inside_task;
        bool quit_when_idle = false;
    };
    struct RunsLater {  // a heap keeps its largest element first
        bool operator()(const PostedTask& a, const PostedTask& b) const {
            if (a.delayed_run_time != b.delayed_run_time) return a.delayed_run_time > b.delayed_run_time;
            return a.sequence_number > b.sequence_number;
        }
    };
    MessageLoop(Type type, MakePump make_pump);

    bool RunPendingWork() override;
    bool RunDelayedWork(TimeTicks& next) override;
    bool RunIdleWork() override;
    bool RunOrDefer(PostedTask task);
    void RunTask(PostedTask task);
    void AddDelayed(PostedTask task);
    PostedTask TakeDelayed();
    bool DeleteAllTasks();
    bool IsNested() const { return run_scope_ && run_scope_->depth > 1; }

    const Type type_;
    MakePump make_pump_;
    std::unique_ptr<MessagePump> pump_;
    const std::shared_ptr<Inbox> inbox_;
    const std::shared_ptr<Runner> runner_;
    std::unique_ptr<CurrentTaskRunnerHandle> current_runner_;
    std::deque<PostedTask> work_;
    std::vector<PostedTask> delayed_;  // a heap
    std::deque<PostedTask> deferred_;  // that may not run inside a nested run
    TimeTicks recent_time_;
    bool is_running_task_ = false;
    RunScope* run_scope_ = nullptr;
    std::unique_ptr<RunScope> attached_;
    ObserverList<DestructionObserver> destruction_observers_;
};

}  // namespace net

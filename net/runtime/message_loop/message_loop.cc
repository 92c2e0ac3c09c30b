#include "net/runtime/message_loop/message_loop.h"

#include <algorithm>

#include "net/runtime/threading/lock.h"
#include "net/runtime/threading/thread_names.h"

namespace net {

// ---- Posting ----

/// Where posted tasks wait until the loop takes them all at once. Outlives the loop while somebody holds its runner.
class MessageLoop::Inbox {
public:
    explicit Inbox(MessageLoop* loop) : loop_(loop) {}

    bool Add(PostedTask task, Duration delay) {
        if (delay > Duration()) task.delayed_run_time = TimeTicks::Now() + delay;
        tracer.OnTaskQueued(task);  // which may write a line, so not under the lock
        AutoLock guard(lock_);
        if (!loop_) return false;  // and the task dies after the lock is free
        task.sequence_number = next_sequence_number_++;
        queue_.push_back(std::move(task));
        WakeUpLoop();
        return true;
    }

    void SwapInto(std::deque<PostedTask>& work) {
        AutoLock guard(lock_);
        if (queue_.empty())
            is_loop_scheduled_ = false;  // it will sleep now, so the next post wakes it
        else
            work.swap(queue_);
    }

    void StartScheduling() {
        AutoLock guard(lock_);
        is_ready_ = true;
        if (!queue_.empty()) WakeUpLoop();
    }

    void DetachLoop() {
        AutoLock guard(lock_);
        loop_ = nullptr;
    }

    const PostedTaskTracer tracer{"MessageLoop::PostTask", "MessageLoop::RunTask"};

private:
    void WakeUpLoop() {  // under the lock, so that the loop is still there
        if (is_ready_ && !std::exchange(is_loop_scheduled_, true)) loop_->pump_->WakeUp();
    }

    Lock lock_;
    std::deque<PostedTask> queue_;
    MessageLoop* loop_;
    uint64_t next_sequence_number_ = 0;
    bool is_loop_scheduled_ = false, is_ready_ = false;
};

class MessageLoop::Runner : public ThreadTaskRunner {
public:
    explicit Runner(std::shared_ptr<Inbox> inbox) : inbox_(std::move(inbox)) {}
    bool PostDelayedTask(Closure task, Duration delay, TrackedLocation from) override {
        return inbox_->Add({std::move(task), from}, delay);
    }
    bool PostNonNestableDelayedTask(Closure task, Duration delay, TrackedLocation from) override {
        return inbox_->Add({std::move(task), from, {}, false}, delay);
    }
    bool RunsTasksOnCurrentThread() const override { return thread_id_ == CurrentThreadId(); }
    void BindToCurrentThread() { thread_id_ = CurrentThreadId(); }

private:
    const std::shared_ptr<Inbox> inbox_;
    std::atomic<uint32_t> thread_id_ = 0;
};

std::shared_ptr<ThreadTaskRunner> MessageLoop::task_runner() const { return runner_; }

// ---- Life ----

namespace {
struct CurrentLoop {
    MessageLoop* loop = nullptr;
};
}  // namespace

static MessageLoop*& Current() { return dulm::Thread::current().local<CurrentLoop>().loop; }

MessageLoop* MessageLoop::ForCurrentThread() { return Current(); }

MessageLoop::MessageLoop(Type type, MakePump make_pump)
    : type_(type), make_pump_(std::move(make_pump)), inbox_(std::make_shared<Inbox>(this)), runner_(std::make_shared<Runner>(inbox_)) {}

MessageLoop::MessageLoop(Type type) : MessageLoop(type, {}) { BindToCurrentThread(); }

std::unique_ptr<MessageLoop> MessageLoop::CreateUnbound(Type type, MakePump make_pump) {
    return std::unique_ptr<MessageLoop>(new MessageLoop(type, std::move(make_pump)));
}

void MessageLoop::BindToCurrentThread() {
    Check(!Current(), "one message loop a thread");
    pump_ = make_pump_ ? make_pump_() : std::make_unique<RunLoopPump>();
    Current() = this;
    inbox_->StartScheduling();
    runner_->BindToCurrentThread();
    current_runner_ = std::make_unique<CurrentTaskRunnerHandle>(runner_);
}

MessageLoop::~MessageLoop() {
    // What a task holds may post again when it dies. That ends some time, or is given up.
    constexpr int most_passes = 100;
    for (int pass = 0; pass < most_passes; ++pass) {
        DeleteAllTasks();
        inbox_->SwapInto(work_);
        if (!DeleteAllTasks()) break;
    }
    destruction_observers_.ForEach([](DestructionObserver& observer) { observer.WillDestroyCurrentLoop(); });
    current_runner_.reset();
    inbox_->DetachLoop();
    if (pump_) Current() = nullptr;
    inbox_->SwapInto(work_);
    DeleteAllTasks();
}

/// In the order in which they would have run. False when there were none.
bool MessageLoop::DeleteAllTasks() {
    const bool had_tasks = !work_.empty() || !deferred_.empty() || !delayed_.empty();
    const auto take = [](std::deque<PostedTask>& queue) {
        PostedTask task = std::move(queue.front());
        queue.pop_front();
        return task;
    };
    while (!work_.empty()) {
        PostedTask task = take(work_);
        if (!task.delayed_run_time.IsNull()) AddDelayed(std::move(task));
    }
    while (!deferred_.empty()) take(deferred_);
    while (!delayed_.empty()) TakeDelayed();
    return had_tasks;
}

// ---- Running ----

void MessageLoop::Run() {
    RunScope scope{run_scope_, run_scope_ ? run_scope_->depth + 1 : 1, is_running_task_};
    struct Restore {
        MessageLoop& loop;
        ~Restore() {
            loop.run_scope_ = loop.run_scope_->previous;
            if (!loop.deferred_.empty()) loop.pump_->WakeUp();  // their time may have come
        }
    } restore{*this};
    run_scope_ = &scope;
    const RunStopwatch apart;  // what this takes isn't the time of the task around it
    pump_->Run(*this);
}

void MessageLoop::Attach() {
    Check(!run_scope_, "a loop is attached once, and not while it runs");
    attached_ = std::make_unique<RunScope>(RunScope{nullptr, 1, is_running_task_});
    run_scope_ = attached_.get();
    pump_->AttachTo(*this);
}

void MessageLoop::QuitWhenIdle() {
    if (run_scope_) run_scope_->quit_when_idle = true;
}

void MessageLoop::QuitNow() {
    if (run_scope_) pump_->Quit();
}

bool MessageLoop::WatchDescriptor(int descriptor, bool persistent, int mode, DescriptorWatch& watch, DescriptorWatch::Watcher* watcher) {
    Check(IsType(kLoopIO) && Current() == this, "descriptors are watched on the thread of an IO loop");
    return watch.Start(descriptor, persistent, mode, watcher);
}

bool MessageLoop::RunPendingWork() {
    if (is_running_task_) return false;
    for (;;) {
        if (work_.empty()) inbox_->SwapInto(work_);
        if (work_.empty()) return false;
        PostedTask task = std::move(work_.front());
        work_.pop_front();
        if (!task.delayed_run_time.IsNull()) {
            const TimeTicks due = task.delayed_run_time;
            AddDelayed(std::move(task));
            if (delayed_.front().delayed_run_time == due) pump_->WakeUpAt(due);
        } else if (RunOrDefer(std::move(task))) {
            return true;
        }
    }
}

bool MessageLoop::RunDelayedWork(TimeTicks& next) {
    next = {};
    if (is_running_task_ || delayed_.empty()) {
        recent_time_ = {};
        return false;
    }
    // As long as what is due was due at the last look, the clock isn't read again.
    const TimeTicks due = delayed_.front().delayed_run_time;
    if (due > recent_time_) recent_time_ = TimeTicks::Now();
    if (due > recent_time_) {
        next = due;
        return false;
    }
    PostedTask task = TakeDelayed();
    if (!delayed_.empty()) next = delayed_.front().delayed_run_time;
    return RunOrDefer(std::move(task));
}

bool MessageLoop::RunIdleWork() {
    // A run that somebody else has nested in a task goes idle, too, but this loop isn't.
    if (run_scope_ && is_running_task_ != run_scope_->is_inside_task) return false;
    if (!deferred_.empty() && !IsNested()) {
        PostedTask task = std::move(deferred_.front());
        deferred_.pop_front();
        RunTask(std::move(task));
        return true;
    }
    if (run_scope_ && run_scope_->quit_when_idle) pump_->Quit();
    return false;
}

bool MessageLoop::RunOrDefer(PostedTask task) {
    if (!task.nestable && IsNested()) {
        deferred_.push_back(std::move(task));
        return false;
    }
    RunTask(std::move(task));
    return true;
}

void MessageLoop::RunTask(PostedTask task) {
    struct Running {
        bool& flag;
        explicit Running(bool& f) : flag(f) { flag = true; }
        ~Running() { flag = false; }
    } running(is_running_task_);
    inbox_->tracer.Run(task);
    task.task = nullptr;  // what it held dies before the next task, and may post
}

void MessageLoop::AddDelayed(PostedTask task) {
    delayed_.push_back(std::move(task));
    std::push_heap(delayed_.begin(), delayed_.end(), RunsLater());
}

PostedTask MessageLoop::TakeDelayed() {
    std::pop_heap(delayed_.begin(), delayed_.end(), RunsLater());
    PostedTask task = std::move(delayed_.back());
    delayed_.pop_back();
    return task;
}

}  // namespace net

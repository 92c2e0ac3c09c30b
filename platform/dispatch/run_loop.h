#pragma once
#include <typeindex>
#include <unordered_map>

#include "platform/dispatch/queue.h"

namespace dulm {

/// The loop of one thread: what is put on it runs on that thread, and only while the thread turns the loop. The main
/// thread's loop also runs the main queue.
class RunLoop {
public:
    enum Activity { Entry, BeforeWaiting, AfterWaiting, Exit };
    static RunLoop& current();

    void perform(Job job, LoopMode mode = LoopMode::Common);  // from any thread; always later
    std::shared_ptr<Timer> after(Duration delay, Job job, Duration every = {}, LoopMode mode = LoopMode::Default);

    std::shared_ptr<DescriptorWatch> whenReadable(int descriptor, Job job) { return queue_->whenReadable(descriptor, std::move(job)); }
    std::shared_ptr<DescriptorWatch> whenWritable(int descriptor, Job job) { return queue_->whenWritable(descriptor, std::move(job)); }

    /// For whoever wants a queue to call back on. (Only the main thread's counts as current while its jobs run.)
    const QueueRef& queue() const { return queue_; }

    /// A call that its target can take back. Holds the target until then.
    void performAfterDelay(const std::shared_ptr<NSObject>& target, const void* selector, Duration delay, Job job);
    void cancelPerformRequests(const NSObject* target, const void* selector = nullptr);  // no selector: all of the target's

    /// Turns the loop: false when the time ran out, true once `until` holds (asked between jobs) or after `stop`. May be
    /// called from inside one of its jobs.
    bool run(Duration atMost = never, const std::function<bool()>& until = {}, LoopMode mode = LoopMode::Default);
    void stop();  // the innermost run; from any thread
    LoopMode mode() const { return tracking_ && mode_ == LoopMode::Default ? LoopMode::Tracking : mode_; }
    void setTracking(bool tracking) { tracking_ = tracking; }  // while the user drags; on the loop's own thread

    /// Called by the loop's own thread until the owner is gone.
    void observe(Activity activity, NSObject* owner, Job job);

private:
    friend class Process;
    friend class Thread;
    struct Observer {
        Activity activity;
        std::weak_ptr<NSObject> owner;
        Job job;
    };
    struct Request {
        const NSObject* target;
        const void* selector;
        std::shared_ptr<Timer> timer;
    };
    explicit RunLoop(QueueRef queue) : queue_(std::move(queue)) {}
    Queue::ItemRef take();  // kernel
    void tell(Activity activity);

    const QueueRef queue_;
    LoopMode mode_ = LoopMode::Default;  // as the innermost run asked
    bool tracking_ = false;
    bool stopped_ = false;  // kernel
    std::vector<Observer> observers_;
    Lock requestsLock_;
    std::vector<std::shared_ptr<Request>> requests_;
};

/// A thread of its own, with a name and a loop, for libraries that keep one. Everybody else uses queues.
class Thread : public NSObject {
public:
    /// Runs the body, which usually turns the loop: `Thread::launch("TAGThread", [] { RunLoop::current().run(); })`.
    static std::shared_ptr<Thread> launch(std::string name, Job body);
    static Thread& current();
    static Thread& main();

    Thread(std::string name, Process& process, QueueRef loop = nullptr);
    RunLoop& loop() { return loop_; }
    /// Its body has returned, or its queue has run dry. What is on its loop then, or is put there later, is released without running.
    bool isFinished() const { return loop_.queue_->closed_; }
    /// The thread's own T, made on first use: for what is costly to make and must not be shared between threads.
    template <class T>
    T& local() {
        auto& place = locals_[typeid(T)];
        if (!place) place = std::make_shared<T>();
        return *static_cast<T*>(place.get());
    }

    const std::string name;

private:
    RunLoop loop_;
    std::unordered_map<std::type_index, std::shared_ptr<void>> locals_;
};

}  // namespace dulm

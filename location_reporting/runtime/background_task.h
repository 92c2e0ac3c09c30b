#pragma once
#include "location_reporting/runtime/background_work.h"
#include "location_reporting/runtime/system_task.h"
#include "location_reporting/runtime/thread.h"

namespace dulm {

class ULRBackgroundObserver;

/// Time for a piece of work to finish after the user has left; to be had from the background observer. May be used on any thread.
///
/// When the time runs out, the handler runs once, on the thread that made the task, which already reads as expired; the main thread waits
/// for it meanwhile, so a handler never waits for the main thread. Where that thread has ended, or waits for the main thread itself, the
/// handler is dropped: whoever must not miss the expiry also looks at `isExpired`.
class ULRBackgroundTask : public NSObject, public ULRBackgroundObserverWork {
public:
    /// Null when the system grants no time.
    static std::shared_ptr<ULRBackgroundTask> create(const std::string& purpose, std::shared_ptr<ULRBackgroundObserver> observer,
                                                     Job expirationHandler);
    /// A task that is let go while it runs expires. A destructor may not wait, so its handler runs later; see `close`.
    ~ULRBackgroundTask() override;

    void markFinished();  // harmless a second time
    void expire();
    void close();  // lets go of it now: unless it has finished or expired, it expires before this returns
    bool isFinished() const { return finished_; }
    bool isExpired() const { return expired_; }

    std::string uniqueIdentifier() override { return ULRWorkIdentifier(isa(), number_, purpose_); }
    uint64_t startMachAbsoluteTime() override { return start_; }
    std::string description() const override;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRBackgroundTask(std::string purpose, std::shared_ptr<ULRBackgroundObserver> observer, Job expirationHandler);
    bool isRunning() const { return !finished_ && !expired_; }
    void logUnfinishedEnd() const;
    void giveTimeBack();

    const std::string purpose_;
    const uint64_t number_, start_;
    const std::shared_ptr<ULRBackgroundObserver> observer_;
    const std::shared_ptr<ULRThread> expirationThread_ = ULRThread::currentThread();
    const std::shared_ptr<ULRSystemTask> systemTask_ = make<ULRSystemTask>();
    Lock lock_;  // before the observer's
    Job expirationHandler_;
    std::atomic<bool> finished_ = false, expired_ = false;
};

/// How owners hold a task. One that the system refused behaves like one that never expires, so nobody has to ask.
class ULRTaskHandle {
public:
    ULRTaskHandle() = default;
    explicit ULRTaskHandle(std::shared_ptr<ULRBackgroundTask> task) : task_(std::move(task)) {}

    bool wasGranted() const { return task_ != nullptr; }
    bool isExpired() const { return task_ && task_->isExpired(); }
    void markFinished() const {
        if (task_) task_->markFinished();
    }
    void close() {
        if (const auto task = std::exchange(task_, nullptr)) task->close();
    }

private:
    std::shared_ptr<ULRBackgroundTask> task_;
};

}  // namespace dulm

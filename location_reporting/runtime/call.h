#pragma once
#include "location_reporting/runtime/background_observer.h"
#include "location_reporting/runtime/errors.h"

namespace dulm {

/// What those need of an operation who work on it, whatever its outcome is like.
class ULRTimedWork : public NSObject {
public:
    /// Whether there is no point in going on. Tells the callback, for the task's handler may have been dropped.
    virtual bool giveUpIfExpired() const = 0;
};

/// One asynchronous operation, with background time of its own. Its callback is called once at most, later, on the thread that began it:
/// with the outcome, or with an error when the time ran out first. Whoever works on the operation keeps it; let go without an outcome, it
/// counts as run out of time. Finished on any thread.
template <class... Results>
class ULRCall : public ULRTimedWork {
    struct Caller;

public:
    using Callback = std::function<void(const Results&..., const NSError&)>;

    struct Setup {
        ULRBackgroundObserver& observer;
        std::shared_ptr<ULRErrorTracker> analyticsManager;
        std::string purpose;
        NSError expired;    // what the callback gets when time runs out
        NSError refused;    // and when there is none to begin with; no error: the operation goes on without
        Callback callback;  // may be null
    };

    /// Null when the system refuses the time; then the callback gets to know that.
    static std::shared_ptr<ULRCall> begin(Setup setup) {
        const auto caller = std::make_shared<Caller>(std::move(setup));
        const Setup& kept = caller->setup;
        auto task = kept.observer.backgroundTaskWithPurpose(kept.purpose, [caller] { caller->fail(caller->setup.expired); });
        if (task.wasGranted() || !kept.refused) return make<ULRCall>(caller, std::move(task));
        caller->fail(kept.refused);
        return nullptr;
    }
    ULRCall(std::shared_ptr<Caller> caller, ULRTaskHandle task) : caller_(std::move(caller)), task_(std::move(task)) {}

    bool giveUpIfExpired() const override {
        if (!task_.isExpired()) return false;
        caller_->thread->performBlock([caller = caller_] { caller->fail(caller->setup.expired); });
        return true;
    }

    void answer(Results... results, NSError error) { answerAfter({}, std::move(results)..., std::move(error)); }
    void fail(NSError error) { answer(Results()..., std::move(error)); }
    /// With something to do just before the callback, if that is called.
    void answerAfter(Job first, Results... results, NSError error) {
        if (!caller_->setup.callback) return task_.markFinished();
        caller_->thread->performBlock([self = strong(this), first, results..., error] {
            self->deliver(first, results..., error);
            self->task_.markFinished();
        });
    }

private:
    /// What the task's handler needs, also when the operation is gone.
    struct Caller {
        explicit Caller(Setup setup) : setup(std::move(setup)) {}

        void fail(const NSError& error) {
            if (std::exchange(hasAnswered, true)) return;
            const std::string function = error.userInfo().at(ULRErrorFunctionKey).string();
            ULRLogAndTrackError(setup.analyticsManager.get(), error, function.c_str(), int(error.userInfo().at(ULRErrorLineKey).int64()));
            if (setup.callback) thread->performBlock([callback = setup.callback, error] { callback(Results()..., error); });
        }

        const Setup setup;
        const std::shared_ptr<ULRThread> thread = ULRThread::currentThread();
        bool hasAnswered = false;  // only the thread looks at it
    };

    void deliver(const Job& first, const Results&... results, const NSError& error) {
        if (task_.isExpired()) caller_->fail(caller_->setup.expired);  // here too, for the handler may have been dropped
        if (std::exchange(caller_->hasAnswered, true)) return;
        if (first) first();
        caller_->setup.callback(results..., error);
    }

    const std::shared_ptr<Caller> caller_;
    const ULRTaskHandle task_;
};

}  // namespace dulm

#pragma once
#include "foundation/async/pub_sub.h"
#include "foundation/async/queue_object.h"

namespace dulm {

inline constexpr const char* MZRPromiseErrorDomain = "MZRPromise";
inline constexpr const char* MZRPromiseExceptionKey = "exception";  // in the userInfo of an error of code -2: a Boxed<NSException>
inline constexpr const char* MZRPromiseResultsKey = "results";      // in the userInfo of a group's error: all outcomes
inline constexpr int64_t MZRPromiseErrorCodeNilError = -1;          // rejected without an error
inline constexpr int64_t MZRPromiseErrorCodeException = -2;         // a step raised an exception
inline constexpr int64_t MZRPromiseErrorCodeTimeout = 707;          // a wait ran out of time

/// The error of a step that raised: it carries the exception along.
NSError errorFromException(const std::exception& raised);

// What promises tell each other.
struct MZRPromiseSuccessEvent : KJEvent {
    Value result;
};
struct MZRPromiseFailureEvent : KJEvent {
    NSError error;
};
struct MZRPromiseProgressEvent : KJEvent {
    Value progress;
};
struct MZRPromiseParentCancelledEvent : KJEvent {
    bool cleanupOnly = false;
};
struct MZRPromiseChildCancelledEvent : KJEvent {};

/// What will become of some work: a result, an error, or cancellation. Callers who know the result's type use `Promise<T>`
/// (typed_promise.h), a small face over this.
///
/// Whoever does the work settles it, once; whoever waits attaches steps, each of which makes a child that follows this
/// promise and settles with what the step returns: a value, an error, or another promise to follow in turn.
///
/// Everything happens on the promise's queue: at once when the caller is there, else later. A child on the same queue
/// settles inside the call that settles its parent; attached to a parent that has settled already, it settles later. The
/// chain keeps itself alive while a step is left to run.
class MZRPromise : public NSObject {
public:
    using Ref = std::shared_ptr<MZRPromise>;
    struct Steps {
        std::function<Value(const Value&)> success = {};    // returns the next outcome
        std::function<Value(const NSError&)> failure = {};  // may return another error; never turns into a success
        std::function<Value(const Value&)> progress = {};   // null: tells nobody
        std::function<void()> cancel = {};
    };

    explicit MZRPromise(MZRQueue::Ref queue = MZRQueue::queueOnCurrentDispatchQueue()) : queue_(std::move(queue)) {}
    static Ref completedPromiseWithResult(Value result);
    static Ref failedPromiseWithError(NSError error);

    // Settling.
    void resolve(Value value);
    void reject(NSError error);
    void notifyProgress(Value value);
    virtual void cancel() { cancel(false); }

    // Attaching steps: they run on the queue given, or on the present one.
    Ref then(Steps steps, const QueueRef& queue = nullptr);
    Ref onSuccess(std::function<Value(const Value&)> success, const QueueRef& queue = nullptr) {
        return then({.success = std::move(success)}, queue);
    }
    Ref onFailure(std::function<Value(const NSError&)> failure, const QueueRef& queue = nullptr) {
        return then({.failure = std::move(failure)}, queue);
    }
    void onCancel(std::function<void()> cancelled, const QueueRef& queue = nullptr);

    /// Follows another promise from now on, unless it follows one or is settled.
    void linkToParent(const Ref& parent);

    bool isResolved() const { return state_ >= Succeeded; }
    bool hasResult() const { return state_ == Succeeded; }
    bool isCancelled() const { return state_ == Cancelled; }
    Value result() const;
    NSError error() const;
    Value progress() const;

protected:
    enum State { Pending, Settling, Succeeded, Failed, Cancelled };

    void attachToParent(const Ref& parent);
    virtual void settle(Value value, const Ref& parent);  // an error in the value fails the promise
    virtual bool follows(const Ref& parent) const { return parent_ == parent; }
    bool finish(const Value& outcome);
    void cancel(bool cleanupOnly);

    const MZRQueue::Ref queue_;
    mutable Lock lock_;  // held for moments, never while a step runs
    std::atomic<State> state_ = Pending;

private:
    void setParent(const Ref& parent);
    void leaveParents();
    void handleProgress(const Value& value);
    void updateLifetime();

    Steps steps_;
    bool cancelOnly_ = false;  // only watches its parent for cancellation
    std::atomic<bool> receivedProgress_ = false;
    Ref parent_;
    Value result_, progress_;
    NSError error_;
};

}  // namespace dulm

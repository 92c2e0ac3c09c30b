/*
 * Settles promises and passes outcomes, progress and cancellation along a chain by events, each
 * handled on the receiver's queue. A child is given its steps, then subscribes to its parent; an
 * outcome enters through settle, which claims the state, leaves the parent, runs at most one step
 * and ends in finish, or goes back to pending when the step returned another promise. Cancellation
 * runs both ways: down to the children, and up to a parent that nobody follows any more. state_
 * admits one settler, lock_ guards the fields for moments, and updateLifetime decides whether the
 * process keeps the promise alive.
 */
#include "foundation/async/promise.h"

#include "foundation/logging/log.h"

namespace dulm {

template <class Event, class T = Value>
static std::shared_ptr<Event> event(T Event::*field, T value) {
    auto made = make<Event>();
    (*made).*field = std::move(value);
    return made;
}

NSError errorFromException(const std::exception& raised) {
    auto* exception = dynamic_cast<const NSException*>(&raised);
    auto box = make<Boxed<NSException>>(exception ? *exception : NSException(NSException::generic, raised.what()));
    return NSError(MZRPromiseErrorDomain, MZRPromiseErrorCodeException, {{MZRPromiseExceptionKey, std::move(box)}});
}

/// Raises the exception that an error carries, if it carries one.
static void raiseAgain(const NSError& error) {
    if (error.domain() != MZRPromiseErrorDomain || error.code() != MZRPromiseErrorCodeException) return;
    auto found = error.userInfo().find(MZRPromiseExceptionKey);
    if (found == error.userInfo().end()) return;
    if (auto box = found->second.object<Boxed<NSException>>()) throw box->value;
}

MZRPromise::Ref MZRPromise::completedPromiseWithResult(Value result) {
    auto promise = make<MZRPromise>();
    promise->resolve(std::move(result));
    return promise;
}

MZRPromise::Ref MZRPromise::failedPromiseWithError(NSError error) {
    auto promise = make<MZRPromise>();
    promise->reject(std::move(error));
    return promise;
}

Value MZRPromise::result() const {
    std::lock_guard guard(lock_);
    return result_;
}
NSError MZRPromise::error() const {
    std::lock_guard guard(lock_);
    return error_;
}
Value MZRPromise::progress() const {
    std::lock_guard guard(lock_);
    return progress_;
}

static std::array<Class, 3> outcomeEvents() {
    return {Class(typeid(MZRPromiseSuccessEvent)), Class(typeid(MZRPromiseFailureEvent)), Class(typeid(MZRPromiseProgressEvent))};
}

// Following a parent

MZRPromise::Ref MZRPromise::then(Steps steps, const QueueRef& queue) {
    auto child = queue ? make<MZRPromise>(MZRQueue::queueWithDispatchQueue(queue)) : make<MZRPromise>();
    child->steps_ = std::move(steps);
    // The steps must be in place before setParent, which may deliver an outcome soon after;
    // updateLifetime sees them and keeps the child alive even if the caller drops the returned
    // Ref.
    child->updateLifetime();
    child->setParent(strong(this));
    return child;
}

void MZRPromise::onCancel(std::function<void()> cancelled, const QueueRef& queue) {
    auto child = queue ? make<MZRPromise>(MZRQueue::queueWithDispatchQueue(queue)) : make<MZRPromise>();
    child->steps_.cancel = std::move(cancelled);
    // A watcher subscribes to no outcomes, so it doesn't count as interested when the parent asks
    // whether anyone still follows it.
    child->cancelOnly_ = true;
    child->updateLifetime();
    child->setParent(strong(this));
}

void MZRPromise::linkToParent(const Ref& parent) {
    queue_->runAsyncInQueue([self = strong(this), parent] {
        if (!self->parent_ && !self->isResolved()) self->setParent(parent);
    });
}

void MZRPromise::setParent(const Ref& parent) {
    {
        std::lock_guard guard(lock_);
        parent_ = parent;
    }
    attachToParent(parent);
}

void MZRPromise::attachToParent(const Ref& parent) {
    queue_->runAsyncInQueue([self = strong(this), parent] {
        MZRPromise* child = self.get();
        const std::weak_ptr<MZRPromise> from = parent;
        const QueueRef& queue = child->queue_->dispatchQueue();
        if (!child->cancelOnly_) {
            subscribe<MZRPromiseChildCancelledEvent>(
                child, parent.get(),
                [from](auto&) {
                    auto parent = from.lock();  // the last child that was interested takes it along
                    if (parent && !hasSubscribersForEventClass(parent.get(), typeid(MZRPromiseFailureEvent)) &&
                        !hasSubscribersForEventClass(parent.get(), typeid(MZRPromiseSuccessEvent)) &&
                        !hasSubscribersForEventClass(parent.get(), typeid(MZRPromiseProgressEvent)))
                        parent->cancel();
                },
                queue);
            subscribe<MZRPromiseFailureEvent>(
                parent.get(), child, [child, from](auto& event) { child->settle(event.error, from.lock()); }, queue);
            subscribe<MZRPromiseSuccessEvent>(
                parent.get(), child, [child, from](auto& event) { child->settle(event.result, from.lock()); }, queue);
            subscribe<MZRPromiseProgressEvent>(
                parent.get(), child, [child](auto& event) { child->handleProgress(event.progress); }, queue);
        }
        subscribe<MZRPromiseParentCancelledEvent>(
            parent.get(), child, [child](auto& event) { child->cancel(event.cleanupOnly); }, queue);

        // Looked at only after subscribing: an outcome that lands in between may be both heard and
        // found here, and settle then refuses the second because the state or parent_ has moved
        // on.
        const bool hadProgress = !parent->progress().isNull();
        if (!parent->isResolved() && !hadProgress) return;
        child->queue_->queueAsync([self, parent, hadProgress] {  // later: a step never runs inside the call that attached it
            if (parent->isCancelled())
                self->cancel(false);
            else if (parent->hasResult())
                self->settle(parent->result(), parent);
            else if (parent->isResolved())
                self->settle(parent->error(), parent);
            else if (hadProgress && !self->receivedProgress_)
                self->handleProgress(parent->progress());
        });
    });
}

void MZRPromise::leaveParents() {
    for (Class kind : outcomeEvents()) unsubscribeFromEventClass(this, kind);
    unsubscribeFromEventClass(this, typeid(MZRPromiseParentCancelledEvent));
    removeAllSubscribersForEventClass(this, typeid(MZRPromiseChildCancelledEvent));
    Ref parent;  // dies outside the lock
    std::lock_guard guard(lock_);
    parent.swap(parent_);
    progress_ = Value();
}

// Settling

void MZRPromise::resolve(Value value) {
    // No parent is given, and follows accepts that only while parent_ is null, so a promise that
    // follows another can't be settled from outside.
    queue_->runAsyncInQueue([self = strong(this), value = std::move(value)] { self->settle(value, nullptr); });
}

void MZRPromise::reject(NSError error) {
    if (!error) error = NSError(MZRPromiseErrorDomain, MZRPromiseErrorCodeNilError);
    queue_->runAsyncInQueue([self = strong(this), error = std::move(error)] { self->settle(error, nullptr); });
}

void MZRPromise::settle(Value value, const Ref& parent) {
    const auto self = strong(this);
    Steps steps;
    {  // Claimed here and settled below without the lock: a step may well try to settle this promise again.
        std::lock_guard guard(lock_);
        // The first caller wins; later ones, and those from a parent no longer followed, end here.
        // Taking the steps out means that none can run twice.
        if (state_ != Pending || !follows(parent)) return;
        state_ = Settling;
        steps = std::exchange(steps_, {});
    }
    // Must come before the steps: the promise that one returns becomes the new parent_ below, and
    // leaving afterwards would cut it off.
    leaveParents();

    const bool rejected = value.getIf<NSError>() != nullptr;
    if (!rejected && steps.success) {
        try {
            value = steps.success(value);
        } catch (const std::exception& raised) { value = errorFromException(raised); }
    } else if (rejected && steps.failure) {
        try {
            // A failure step can only exchange the error: any other return value is dropped, and
            // if the step raises, the original error stays.
            Value other = steps.failure(*value.getIf<NSError>());
            if (other.getIf<NSError>()) value = std::move(other);
        } catch (const std::exception&) { logInfo("Caught an exception while handling error in promise on block %@.", this); }
    }
    if (auto next = value.object<MZRPromise>()) {
        {
            std::lock_guard guard(lock_);
            if (state_ != Settling) return;  // its own step has cancelled it
            // Back to pending with steps_ empty, so what `next` settles with passes through
            // unchanged: if it resolves to "late", this does too.
            state_ = Pending;
        }
        Process::current().hold(self);  // until it settles: perhaps nobody else knows that it goes on
        return setParent(next);
    }

    // Only errors that nobody heard go on. An error from this promise's own success step, or one
    // that came from a parent and met no failure step, is logged and, if it carries an exception,
    // raised to whoever settled the promise; a direct reject stays silent here.
    if (finish(value) || !error()) return;
    if (!rejected) {
        logError("MZRPromise resolve:forParent: success block error unhandled");
        logInfo("successBlock %@ yielded an error %@ but nobody is listening to this promise", this, error());
        raiseAgain(error());
    } else if (parent && !steps.failure) {
        logError("MZRPromise reject:forParent: error unhandled");
        logInfo("An error %@ was published on a promise with no |onError| block", error());
        raiseAgain(error());
    }
}

/// Tells the children; false when nobody heard of the outcome.
bool MZRPromise::finish(const Value& outcome) {
    auto* failure = outcome.getIf<NSError>();
    {
        std::lock_guard guard(lock_);
        if (state_ != Settling) return false;  // its own step has cancelled it
        if (failure)
            error_ = *failure;
        else
            result_ = outcome;
        state_ = failure ? Failed : Succeeded;
    }
    bool heard = true;
    std::exception_ptr raised;  // by a child's step, when nobody else listens
    // A child on this queue may raise right through the event. The exception is kept until
    // watchers and subscribers are gone, or the promise would stay held.
    try {
        heard = failure ? publishEvent(this, event(&MZRPromiseFailureEvent::error, *failure))
                        : publishEvent(this, event(&MZRPromiseSuccessEvent::result, outcome));
    } catch (const std::exception&) { raised = std::current_exception(); }
    publishEvent(this, event(&MZRPromiseParentCancelledEvent::cleanupOnly, true));  // who only watched for cancellation lets go
    // updateLifetime takes a success subscriber for a waiting child, so these have to go first.
    removeAllSubscribersForEventClass(this, typeid(MZRPromiseSuccessEvent));
    updateLifetime();
    if (raised) std::rethrow_exception(raised);
    return heard;
}

// Progress

void MZRPromise::notifyProgress(Value value) {
    {
        std::lock_guard guard(lock_);
        // Kept for children that attach later; attachToParent replays it to them.
        progress_ = value;
    }
    publishEvent(this, event(&MZRPromiseProgressEvent::progress, std::move(value)));
}

void MZRPromise::handleProgress(const Value& value) {
    std::function<Value(const Value&)> step;
    {  // on a concurrent queue another thread may settle the promise meanwhile
        std::lock_guard guard(lock_);
        // Without a progress step the progress ends here and reaches no grandchild. The step is
        // copied, since settle or cancel may empty steps_ while it runs.
        if (state_ != Pending || !steps_.progress) return;
        step = steps_.progress;
    }
    receivedProgress_ = true;
    Value next = step(value);
    if (!next.isNull()) notifyProgress(std::move(next));
}

// Cancelling

void MZRPromise::cancel(bool cleanupOnly) {
    // cleanupOnly comes from a parent that has settled: watchers go without running their step,
    // ordinary children stay.
    if (cleanupOnly && !cancelOnly_) return;
    queue_->runAsyncInQueue([self = strong(this), cleanupOnly] {
        MZRPromise* me = self.get();
        Steps steps;
        {
            std::lock_guard guard(me->lock_);
            // Settling isn't yet resolved, so a running step can still cancel its own promise;
            // settle and finish notice by the changed state.
            if (me->isResolved()) return;
            me->state_ = Cancelled;
            steps = std::exchange(me->steps_, {});
        }
        const Ref parent = std::exchange(me->parent_, nullptr);  // lives until it has been told
        // The order matters: the parent looks for outcome subscribers when it hears of the
        // cancelled child, so this one must have left before, or the parent would still count it
        // as interested.
        for (Class kind : outcomeEvents()) {
            unsubscribeFromEventClass(me, kind);
            removeAllSubscribersForEventClass(me, kind);
        }
        unsubscribeFromEventClass(me, typeid(MZRPromiseParentCancelledEvent));
        publishEvent(me, make<MZRPromiseChildCancelledEvent>());
        publishEvent(me, event(&MZRPromiseParentCancelledEvent::cleanupOnly, cleanupOnly));
        me->leaveParents();
        me->updateLifetime();
        // Last, because the step may raise, and nothing may be left held then.
        if (steps.cancel && !cleanupOnly) steps.cancel();
    });
}

/// Alive as long as a step is left to run or a child waits.
void MZRPromise::updateLifetime() {
    std::lock_guard guard(lock_);
    // Ordinary children subscribe to all three outcomes together, so asking for one is enough;
    // watchers don't count here.
    const bool busy = steps_.success || steps_.failure || steps_.progress || steps_.cancel ||
                      hasSubscribersForEventClass(this, typeid(MZRPromiseSuccessEvent));
    if (busy)
        Process::current().hold(strong(this));
    else
        Process::current().letGo(this);
}

}  // namespace dulm

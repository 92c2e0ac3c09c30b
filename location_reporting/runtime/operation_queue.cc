/*
 * Runs blocks one at a time, where a turn lasts until the operation is marked finished or expires,
 * not just until its block returns. Enqueuing joins an operation to the queue and requests its
 * background task; fireNextOperation takes the front one and starts it, fireOperation runs the
 * block, and finishOperation reports back so that the next can go. Queue and operation have a lock
 * each. The queue calls into an operation with its own lock held, so an operation must release its
 * lock before it reports back.
 */
#include "location_reporting/runtime/operation_queue.h"

namespace dulm {

// An operation

std::shared_ptr<ULROperation> ULROperation::create(std::string purpose, Block block) {
    ULRRequirements require(typeid(ULROperation));
    require(!purpose.empty(), "%@ requires a purpose.");
    require(block, "%@ requires an operation block.");
    return require.met() ? make<ULROperation>(std::move(purpose), std::move(block)) : nullptr;
}

ULROperation::~ULROperation() {
    if (state_ != State::Finished) ULRLog(ULRLogLevel::Misuse, "%@ deallocing unfinished operation: %@", isa(), this);
}

void ULROperation::log(ULRLogLevel level, const char* pattern) const { ULRLog(level, pattern, isa(), purpose); }

std::string ULROperation::description() const { return format("<%@:%p purpose=%@>", isa(), this, purpose); }

bool ULROperation::isFinished() {
    std::lock_guard guard(lock_);
    return state_ == State::Finished;
}

/// False when the queue has nothing to wait for.
bool ULROperation::join(ULROperationQueue& queue, ULRBackgroundObserver& observer) {
    std::lock_guard guard(lock_);
    if (std::exchange(wasQueued_, true)) {
        ULRLog(ULRLogLevel::Misuse, "%@ operations can only be queued once.", queue.isa());
        return false;
    }
    // Marked finished before it was queued: it never enters the queue, and no background task is
    // requested for it.
    if (state_ == State::Finished) return false;
    queue_ = weak(&queue);
    // The handler holds the operation weakly, so the task alone doesn't keep it alive.
    backgroundTask_ = observer.backgroundTaskWithPurpose(purpose, weakly(this, [this] { expire(); }));
    return true;
}

void ULROperation::start(ULROperationQueue& queue) {
    log(ULRLogLevel::Trace, "%@ starting: %@");
    std::lock_guard guard(lock_);
    if (state_ != State::Created) return;  // it has just finished, and is on its way to tell the queue
    state_ = State::Started;
    executing = true;
    // The block holds the operation strongly, so it lives until it has fired even if the queue
    // lets go of it.
    queue.performBlock([self = strong(this)] { self->fireOperation(); });
}

void ULROperation::fireOperation() {
    log(ULRLogLevel::Trace, "%@ firing: %@");
    std::unique_lock locked(lock_);
    // It may have expired or been marked between `start` and this turn. The queue has been told by
    // whoever finished it.
    if (state_ == State::Finished) return log(ULRLogLevel::Error, "%@ finished before firing: %@");
    if (!backgroundTask_.wasGranted()) log(ULRLogLevel::Misuse, "%@ missing background task: %@:");
    // Not left to the task's handler: that may have been dropped, and the queue would stand still for ever.
    if (backgroundTask_.isExpired()) return finishOperation(locked);
    try {
        runBlock(locked);
    } catch (const std::exception&) {  // nobody will mark it any more
        // The block threw while the lock was released, and finishOperation needs it held.
        // Finishing comes before the rethrow, so that the queue can go on.
        locked.lock();
        finishOperation(locked);
        throw;
    }
    state_ = State::Ran;
    // A mark made while the block ran has only set the flag, and takes effect here. Without one
    // the operation stays in Ran and keeps its turn, for work that goes on after the block
    // returns, until markFinished or `expire` ends it.
    if (markedFinished_) finishOperation(locked);
}

void ULROperation::runBlock(std::unique_lock<Lock>& locked) {
    state_ = State::Running;
    Block block = std::exchange(block_, nullptr);
    locked.unlock();
    // Called as a temporary, the block is destroyed at the end of this statement, so whatever it
    // captured is released before the lock is taken again.
    std::exchange(block, nullptr)(strong(this));
    locked.lock();
}

void ULROperation::markFinished() {
    log(ULRLogLevel::Trace, "%@ mark finished: %@");
    // Finishing makes the queue drop its reference, which may be the last one, so this one keeps
    // the object alive until the method returns.
    const auto self = strong(this);
    std::unique_lock locked(lock_);
    if (std::exchange(markedFinished_, true)) return log(ULRLogLevel::Error, "%@ already marked finished: %@");
    // While the block runs the flag is enough, since fireOperation looks at it afterwards. An
    // operation that has expired needs nothing more. From Created or Started it is finished
    // without its block ever running.
    if (state_ == State::Running || state_ == State::Finished) return;
    if (state_ == State::Created) log(ULRLogLevel::Error, "%@ marked finished before starting: %@");
    if (state_ == State::Started) log(ULRLogLevel::Error, "%@ marked finished before firing: %@");
    finishOperation(locked);
}

void ULROperation::expire() {
    const auto self = strong(this);
    std::unique_lock locked(lock_);
    if (state_ == State::Finished) return;
    if (state_ == State::Running) {
        log(ULRLogLevel::Trace, "%@ expiration marks as finished: %@");
        return markFinished();
    }
    log(ULRLogLevel::Trace, state_ == State::Ran ? "%@ expiring finishes: %@" : "%@ expiring unexecuted: %@");
    finishOperation(locked);
}

/// For when the task's handler was dropped, because the thread that queued the operation had ended or was waiting for the main thread.
void ULROperation::catchUpOnExpiry() {
    std::unique_lock locked(lock_);
    // Only Ran needs this check: an operation that hasn't fired yet looks at its task in
    // fireOperation.
    const bool missedIt = state_ == State::Ran && backgroundTask_.isExpired();
    locked.unlock();
    if (missedIt) expire();
}

void ULROperation::finishOperation(std::unique_lock<Lock>& locked) {
    log(ULRLogLevel::Trace, "%@ finishing: %@");
    state_ = State::Finished;
    if (executing) executing = false;
    // Kept in a local until the method returns, so that what an unrun block captured is destroyed
    // after the lock is released.
    const Block unused = std::exchange(block_, nullptr);
    const auto queue = queue_.lock();
    const ULRTaskHandle task = backgroundTask_;
    locked.unlock();  // the queue may be waiting for this lock, with its own held, to start this very operation
    // Null if the operation was never queued, or if the queue is gone.
    if (queue) queue->completeOperation(strong(this));
    // Comes last, so that the background task still covers the call for the next operation.
    task.markFinished();
}

// The queue

std::shared_ptr<ULROperationQueue> ULROperationQueue::create(std::string name, std::shared_ptr<ULRBackgroundObserver> observer) {
    return canBeMade(typeid(ULROperationQueue), name, observer) ? make<ULROperationQueue>(std::move(name), std::move(observer)) : nullptr;
}

void ULROperationQueue::enqueueOperation(const std::shared_ptr<ULROperation>& operation) {
    if (!operation) return ULRLog(ULRLogLevel::Misuse, "%@ requires an operation to enqueue.", isa());
    std::lock_guard guard(lock_);
    if (!operation->join(*this, *backgroundObserver_)) return;
    pendingOps_.push_back(operation);
    fireNextOperationSoon();
}

void ULROperationQueue::fireNextOperationSoon() {
    // The queue is held weakly, so a call still waiting doesn't keep it alive.
    performBlock(weakly(this, [this] { fireNextOperation(); }));
}

void ULROperationQueue::fireNextOperation() {
    std::unique_lock locked(lock_);
    // One operation at a time: while another has its turn, this call only checks whether that one
    // missed its expiry. The queue's lock is released first, because expiring leads back into
    // completeOperation.
    if (const auto ahead = inFlightOp_) {
        locked.unlock();
        return ahead->catchUpOnExpiry();
    }
    if (pendingOps_.empty()) return;
    inFlightOp_ = pendingOps_.front();
    pendingOps_.pop_front();
    inFlightOp_->start(*this);
}

void ULROperationQueue::completeOperation(const std::shared_ptr<ULROperation>& operation) {
    std::lock_guard guard(lock_);
    if (inFlightOp_ == operation) inFlightOp_ = nullptr;
    // An operation can also finish while it still waits in line, for instance by expiring, and
    // must not be started later.
    std::erase(pendingOps_, operation);
    // Sent for in either case; a call too many does no harm, as fireNextOperation returns when
    // nothing is pending.
    fireNextOperationSoon();
}

/// An operation that was queued on this very thread knows it by its background task: the two would keep each other for ever.
void ULROperationQueue::abandonWork() {
    std::unique_lock locked(lock_);
    // Both places are emptied under the lock, but the operations expire outside it, since each
    // reports back to completeOperation.
    auto left = std::exchange(pendingOps_, {});
    if (inFlightOp_) left.push_back(std::exchange(inFlightOp_, nullptr));
    locked.unlock();
    // With no running process the operations are just released, without expiring.
    if (!ULRProcessIsRunning()) return;
    for (auto& operation : left) operation->expire();
}

size_t ULROperationQueue::operationCount() const {
    std::lock_guard guard(lock_);
    // Two waiting and one having its turn give 3.
    return pendingOps_.size() + (inFlightOp_ ? 1 : 0);
}

std::string ULROperationQueue::description() const { return format("<%@:%p operationCount=%lu>", isa(), this, operationCount()); }

}  // namespace dulm

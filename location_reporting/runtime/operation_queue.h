#pragma once
#include "location_reporting/runtime/logger.h"
#include "location_reporting/runtime/work_thread.h"
#include "platform/base/property.h"

namespace dulm {

class ULROperationQueue;

/// One piece of work for an operation queue. It isn't over when its block returns, but when somebody says `markFinished`, mostly at the end
/// of what the block began; or when its background time runs out. May be used on any thread.
///
///     Created ─ start ─▶ Started ─ fire ─▶ Running ─ the block returns ─▶ Ran ─▶ Finished
///
/// Being marked or expiring finishes it from any state, but a block that is running returns first.
class ULROperation : public NSObject {
public:
    using Block = std::function<void(const std::shared_ptr<ULROperation>& self)>;
    static std::shared_ptr<ULROperation> create(std::string purpose, Block block);
    ~ULROperation() override;

    void markFinished();
    void expire();
    bool isExecuting() const { return executing; }
    bool isFinished();
    std::string description() const override;

    const std::string purpose;  // for the log, and the name of its background task
    Property<bool> executing;   // from its start until it has finished

private:
    friend class ULROperationQueue;
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    enum class State { Created, Started, Running, Ran, Finished };

    ULROperation(std::string purpose, Block block) : purpose(std::move(purpose)), block_(std::move(block)) {}
    bool join(ULROperationQueue& queue, ULRBackgroundObserver& observer);
    void start(ULROperationQueue& queue);
    void fireOperation();
    void runBlock(std::unique_lock<Lock>& locked);
    void catchUpOnExpiry();
    void finishOperation(std::unique_lock<Lock>& locked);
    void log(ULRLogLevel level, const char* pattern) const;

    Lock lock_;  // after the queue's
    State state_ = State::Created;
    bool wasQueued_ = false, markedFinished_ = false;
    Block block_;
    std::weak_ptr<ULROperationQueue> queue_;
    ULRTaskHandle backgroundTask_;
};

/// A work thread that runs operations strictly one at a time, in the order of their coming. Each has a background task from the moment it
/// is queued, so that what is queued can finish after the user has left. May be used on any thread.
class ULROperationQueue : public ULRWorkThread {
public:
    static std::shared_ptr<ULROperationQueue> create(std::string name, std::shared_ptr<ULRBackgroundObserver> observer);

    void enqueueOperation(const std::shared_ptr<ULROperation>& operation);  // once; its expiry is handled on the calling thread
    size_t operationCount() const;                                          // with the one in flight
    std::string description() const override;

private:
    friend class ULROperation;
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULROperationQueue(std::string name, std::shared_ptr<ULRBackgroundObserver> observer)
        : ULRWorkThread(std::move(name), std::move(observer)) {}
    void abandonWork() override;
    void completeOperation(const std::shared_ptr<ULROperation>& operation);
    void fireNextOperationSoon();
    void fireNextOperation();

    mutable Lock lock_;
    std::deque<std::shared_ptr<ULROperation>> pendingOps_;
    std::shared_ptr<ULROperation> inFlightOp_;
};

}  // namespace dulm

/*
 * Holds operations back until the start, then feeds them to a serial background queue. Whatever
 * way an operation is added, it ends in enqueue, either at once or when the delay queue's timer
 * fires, and there it is collected or run depending on hasStarted_. The start flips that flag and
 * empties the collection under one hold of lock_, so an operation added at the same moment can't
 * fall between the two.
 */
#include "app/background_operations.h"

#include "foundation/categories/delayed_block.h"
#include "foundation/logging/log.h"
#include "platform/base/encoding.h"
#include "platform/system/notification_center.h"

namespace dulm {

void JEUBackgroundOperationsManager::addOperationWithName(const std::string& name, bool requiresMainThread, Duration delayStart,
                                                          Job block) {
    addOperation(make<JEUSerialBlockOperation>(std::move(block)), name, requiresMainThread, delayStart);
}

void JEUBackgroundOperationsManager::addOperation(const Operation& operation) {
    addOperation(operation, operation->jeu_name, operation->jeu_requiresMainThread, durationFromSeconds(operation->jeu_delayTime));
}

void JEUBackgroundOperationsManager::addOperations(const std::vector<Operation>& operations) {
    for (const Operation& operation : operations) addOperation(operation);
}

void JEUBackgroundOperationsManager::addOperation(const Operation& operation, const std::string& name, bool requiresMainThread,
                                                  Duration delayStart) {
    Operation queued = operation;
    // The wrapper takes the place on the background queue. Its block merely posts the original to
    // the main queue, so the count may drop before the main-thread work has run.
    if (requiresMainThread)
        queued = make<JEUSerialBlockOperation>([operation] { mainQueue()->async([operation] { operation->start(); }); });
    queued->jeu_name = name.empty() ? makeUUID() : name;
    if (delayStart <= 0s) return enqueue(queued);
    // An operation isn't counted as remaining until its delay has passed.
    delayQueue_->after(delayStart, weakly(this, [this, queued] { enqueue(queued); }));
}

void JEUBackgroundOperationsManager::enqueue(const Operation& operation) {
    std::lock_guard guard(lock_);
    ++operationCount_;
    if (hasStarted_) return run(operation);
    collected_.push_back(operation);
}

void JEUBackgroundOperationsManager::run(const Operation& operation) {
    backgroundOperationsQueue_->async([operation] { operation->start(); });
    // Being queued behind the operation on a serial queue, the decrement waits until its start has
    // returned.
    backgroundOperationsQueue_->async(weakly(this, [this] { --operationCount_; }));  // also when it has raised
}

void JEUBackgroundOperationsManager::start() {
    {
        std::lock_guard guard(lock_);
        if (std::exchange(hasStarted_, true)) return logError("Tried to start background operations twice, ignoring");
        for (const Operation& operation : std::exchange(collected_, {})) run(operation);
    }
    // Posted after lock_ is released, because observers may call hasStarted or add operations, and
    // both take it.
    NSNotificationCenter::defaultCenter().post(JEUBackgroundOperationsManagerDidStart);
}

bool JEUBackgroundOperationsManager::hasStarted() const {
    std::lock_guard guard(lock_);
    return hasStarted_;
}

std::string JEUBackgroundOperationsManager::description() const {
    return format("%@:\nOperations remaining: %d\nRunning: %@", NSObject::description(), operationCount_.load(),
                  hasStarted() ? "YES" : "NO");
}

}  // namespace dulm

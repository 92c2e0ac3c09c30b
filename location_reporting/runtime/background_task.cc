#include "location_reporting/runtime/background_task.h"

#include "location_reporting/runtime/background_observer.h"
#include "location_reporting/runtime/clocks.h"
#include "location_reporting/runtime/logger.h"
#include "location_reporting/runtime/serial_number.h"

namespace dulm {

std::shared_ptr<ULRBackgroundTask> ULRBackgroundTask::create(const std::string& purpose, std::shared_ptr<ULRBackgroundObserver> observer,
                                                             Job expirationHandler) {
    ULRRequirements require(typeid(ULRBackgroundTask));
    require(!purpose.empty(), "%@ requires a purpose.");  // it only names the task, which is made all the same
    require(observer, "%@ requires a background observer.");
    if (!observer) return nullptr;

    const auto task = make<ULRBackgroundTask>(purpose, std::move(observer), std::move(expirationHandler));
    std::lock_guard guard(task->lock_);  // the observer hears of the start before it can hear of the expiry
    if (!task->systemTask_->begin(purpose, weakly(task.get(), [task = task.get()] { task->expire(); }))) {
        task->finished_ = true;
        return nullptr;
    }
    task->observer_->startedBackgroundTask(task);
    return task;
}

ULRBackgroundTask::ULRBackgroundTask(std::string purpose, std::shared_ptr<ULRBackgroundObserver> observer, Job expirationHandler)
    : purpose_(std::move(purpose)),
      number_(ULRNextSerialNumber<ULRBackgroundTask>()),
      start_(ULRAbsoluteTime()),
      observer_(std::move(observer)),
      expirationHandler_(std::move(expirationHandler)) {}

ULRBackgroundTask::~ULRBackgroundTask() {
    if (!isRunning() || !ULRProcessIsRunning()) return;
    logUnfinishedEnd();
    if (expirationHandler_) expirationThread_->performBlock([handler = std::move(expirationHandler_), time = systemTask_] { handler(); });
    observer_->stoppedBackgroundTask(*this);
}

void ULRBackgroundTask::markFinished() {
    Job handler;  // dies outside the lock
    std::lock_guard guard(lock_);
    if (finished_.exchange(true)) return;
    handler = std::exchange(expirationHandler_, nullptr);
    giveTimeBack();
}

void ULRBackgroundTask::expire() {
    const auto self = strong(this);
    Job handler;
    {
        std::lock_guard guard(lock_);
        if (!isRunning()) return;
        expired_ = true;
        handler = std::exchange(expirationHandler_, nullptr);
    }
    if (handler && !expirationThread_->performSynchronousBlock(handler))
        ULRLog(ULRLogLevel::Misuse, "%@ has expiration handler it cannot run on the proper thread.", isa());
    giveTimeBack();
}

void ULRBackgroundTask::close() {
    if (isRunning()) logUnfinishedEnd();
    expire();
}

void ULRBackgroundTask::giveTimeBack() {
    std::lock_guard guard(lock_);
    systemTask_->end();
    observer_->stoppedBackgroundTask(*this);
}

void ULRBackgroundTask::logUnfinishedEnd() const {
    ULRLog(ULRLogLevel::Trace, "%@ deallocing unfinished, unexpired background task: %@", isa(), this);
}

std::string ULRBackgroundTask::description() const {
    return format("<%@:%p uniqueIdentifer=%@>", isa(), this, format("(%llu) \"%@\"", number_, purpose_));
}

}  // namespace dulm

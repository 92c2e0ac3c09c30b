/*
 * Asks the installed service for background time and gives it back once, whether the owner or the
 * system ends it first. Each action takes the service that is installed when it is made, so a
 * later Install doesn't affect it.
 */
#include "net/runtime/critical_action.h"

#include "net/runtime/threading/lock.h"
#include "platform/dispatch/process.h"

namespace net {

namespace {

constexpr auto kBackgroundTaskVerbosity = LogSeverity(-3);

struct InstalledBackgroundTasks : dulm::NSObject {
    Lock lock;
    std::shared_ptr<BackgroundTaskService> service;
};

std::shared_ptr<BackgroundTaskService> CurrentBackgroundTaskService() {
    auto& installed = dulm::shared<InstalledBackgroundTasks>();
    AutoLock guard(installed.lock);
    return installed.service;
}

}  // namespace

void BackgroundTaskService::Install(std::shared_ptr<BackgroundTaskService> service) {
    auto& installed = dulm::shared<InstalledBackgroundTasks>();
    AutoLock guard(installed.lock);
    installed.service = std::move(service);
}

struct ScopedCriticalAction::Core {
    const std::shared_ptr<BackgroundTaskService> service = CurrentBackgroundTaskService();
    Lock lock;
    std::optional<uint64_t> task;

    /// The owner and the system may both come, on different threads: the first ends it.
    void End() {
        std::unique_lock guard(lock);
        const auto ended = std::exchange(task, std::nullopt);
        // The service is called without the lock; the exchange has already made this caller the
        // only one to end the task.
        guard.unlock();
        if (!ended) return;
        LogRecord(kBackgroundTaskVerbosity) << "Ending background task with id " << *ended;
        service->EndTask(*ended);
    }
};

ScopedCriticalAction::ScopedCriticalAction() : core_(std::make_shared<Core>()) {
    if (!core_->service) return;
    AutoLock guard(core_->lock);  // the time may run out before the task's number is known here
    // The handler holds the core, not the action, so it may still run after the action has died;
    // End then finds no task.
    core_->task = core_->service->BeginTask([core = core_] { core->End(); });
    if (core_->task) LogRecord(kBackgroundTaskVerbosity) << "Beginning background task with id " << *core_->task;
}

ScopedCriticalAction::~ScopedCriticalAction() { core_->End(); }

Closure MakeCriticalClosure(Closure closure) {
    // Copies of the closure share one action, which ends when the last copy is destroyed, not when
    // the work has run.
    return [action = std::make_shared<ScopedCriticalAction>(), closure = std::move(closure)] { closure(); };
}

}  // namespace net

#pragma once
#include <cstdint>
#include <memory>
#include <optional>

#include "net/runtime/task_runner.h"

namespace net {

/// The application's way to get time in the background; net/loader/ hands in the phone's. Called on any thread.
class BackgroundTaskService {
public:
    /// For the running process. Without one, critical actions ask for nothing.
    static void Install(std::shared_ptr<BackgroundTaskService> service);

    virtual ~BackgroundTaskService() = default;
    virtual std::optional<uint64_t> BeginTask(Closure expiration_handler) = 0;  // none when it is refused
    virtual void EndTask(uint64_t task) = 0;
};

/// Keeps the application running in the background for as long as this lives, or until the system's patience ends. It may die on any
/// thread.
class ScopedCriticalAction {
public:
    ScopedCriticalAction();
    ~ScopedCriticalAction();
    ScopedCriticalAction(const ScopedCriticalAction&) = delete;

private:
    struct Core;
    const std::shared_ptr<Core> core_;
};

/// The same work, in a critical action from now until it is released.
Closure MakeCriticalClosure(Closure closure);

}  // namespace net

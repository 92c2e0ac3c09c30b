#pragma once
#include "net/runtime/critical_action.h"
#include "platform/system/application.h"

namespace net {

/// Gets the stack's critical actions their time from the phone's application object. For `BackgroundTaskService::Install`.
class ApplicationBackgroundTasks : public BackgroundTaskService {
public:
    std::optional<uint64_t> BeginTask(Closure expiration_handler) override {
        const auto task = dulm::UIApplication::sharedApplication().beginBackgroundTask("", std::move(expiration_handler));
        return task == dulm::UIApplication::UIBackgroundTaskInvalid ? std::nullopt : std::optional(task);
    }
    void EndTask(uint64_t task) override {
        if (const auto application = application_.lock()) application->endBackgroundTask(task);  // it may have ended first
    }

private:
    const std::weak_ptr<dulm::UIApplication> application_ = dulm::weak(&dulm::UIApplication::sharedApplication());
};

}  // namespace net

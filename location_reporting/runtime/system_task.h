#pragma once
#include "platform/system/application.h"

namespace dulm {

/// The system's grant of background time, given back exactly once: by `end`, or when this goes away. May be used on any thread.
class ULRSystemTask : public NSObject {
public:
    ~ULRSystemTask() override { end(); }

    /// False when the system grants nothing. The handler runs on the main thread.
    bool begin(std::string name, Job expirationHandler) {
        std::lock_guard guard(lock_);
        identifier_ = application_->beginBackgroundTask(std::move(name), std::move(expirationHandler));
        return identifier_ != UIApplication::UIBackgroundTaskInvalid;
    }

    /// False when there was nothing to give back.
    bool end() {
        std::lock_guard guard(lock_);
        if (identifier_ == UIApplication::UIBackgroundTaskInvalid) return false;
        application_->endBackgroundTask(std::exchange(identifier_, UIApplication::UIBackgroundTaskInvalid));
        return true;
    }

private:
    const std::shared_ptr<UIApplication> application_ = strong(&UIApplication::sharedApplication());
    Lock lock_;
    UIApplication::BackgroundTask identifier_ = UIApplication::UIBackgroundTaskInvalid;
};

}  // namespace dulm

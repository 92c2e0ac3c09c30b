#pragma once
#include "analytics/tracker.h"
#include "platform/system/application.h"

namespace dulm {

/// Sends the stored hits when the user leaves, pass after pass, until none is left, one fails or the system's time is up; and once more
/// when the application ends. Lives on the gateway's queue.
class JEUAnalyticsBackgroundDispatch : public NSObject {
public:
    static constexpr double foregroundIntervalSeconds = 20;
    explicit JEUAnalyticsBackgroundDispatch(QueueRef queue) : queue_(std::move(queue)) {}

private:
    using Task = std::shared_ptr<UIApplication::BackgroundTask>;  // invalid once it is ended
    void didMake() override;
    void begin();
    void goOn(const Task& task, DZWDispatchResult lastPass);

    const QueueRef queue_;
};

}  // namespace dulm

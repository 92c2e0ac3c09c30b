/*
 * Keeps a background task open while stored hits are sent after the user leaves. A good pass
 * starts the next on the gateway's queue; another result, or the system's call that time is up,
 * ends the task and brings the periodic dispatch back.
 */
#include "analytics/gateway/background_dispatch.h"

#include "analytics/dzw.h"
#include "platform/system/notification_center.h"

namespace dulm {

void JEUAnalyticsBackgroundDispatch::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) { begin(); });
    center.addObserver(this, UIApplicationWillTerminateNotification, nullptr, [](auto&) { DZW::sharedInstance().dispatch(); });
}

// On the main thread: the task must have begun before the system's notification returns.
void JEUAnalyticsBackgroundDispatch::begin() {
    // Shared, because timeIsUp is made before the task's identifier is known.
    const auto task = std::make_shared<UIApplication::BackgroundTask>();
    const auto timeIsUp = weakly(this, [this, task] { goOn(task, DZWDispatchResult::Error); });
    *task = UIApplication::sharedApplication().beginBackgroundTask("Analytics", timeIsUp);
    // Queued, so that events logged before the user left come ahead of the first pass.
    goOn(task, DZWDispatchResult::Good);
}

void JEUAnalyticsBackgroundDispatch::goOn(const Task& task, DZWDispatchResult lastPass) {
    queue_->async(weakly(this, [this, task, lastPass] {
        // A pass may still report after time ran out; the task must be ended only once.
        if (*task == UIApplication::UIBackgroundTaskInvalid) return;
        DZW& library = DZW::sharedInstance();
        if (lastPass == DZWDispatchResult::Good)  // which also stops the periodic dispatch
            return library.dispatchWithCompletionHandler(weakly(this, [this, task](DZWDispatchResult result) { goOn(task, result); }));
        library.setDispatchInterval(foregroundIntervalSeconds);
        UIApplication::sharedApplication().endBackgroundTask(std::exchange(*task, UIApplication::UIBackgroundTaskInvalid));
    }));
}

}  // namespace dulm

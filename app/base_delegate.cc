/*
 * Tells a memory warning that closely follows another from a lone one. Both are counted, posted
 * and reported to analytics, but the urgent kind also leaves a mark in the user defaults and posts
 * a second notification.
 */
#include "app/base_delegate.h"

#include "analytics/gateway/analytics.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"
#include "ui/framework/base/image_reference.h"

namespace dulm {

constexpr Duration urgentMemoryWarningWithin = 6s;

void JEUBaseAppDelegate::applicationDidReceiveMemoryWarning(UIApplication&) {
    ++memoryWarnings_;
    NSNotificationCenter::defaultCenter().post(kJEUApplicationDidReceiveMemoryWarning);
    const bool isUrgent = !isTimeAgain(lastMemoryWarningTime_, seconds(urgentMemoryWarningWithin));
    if (isUrgent) {
        NSUserDefaults::standardUserDefaults().setObject(true, kJEUReceivedUrgentMemoryWarningKey);
        // Written out at once, since the system may end a process that is short of memory.
        NSUserDefaults::standardUserDefaults().synchronize();
        NSNotificationCenter::defaultCenter().post(kJEUUrgentMemoryWarning);
    }
    JEUAnalytics::receivedMemoryWarningUrgent(isUrgent, uint64_t(memoryWarnings_));
    lastMemoryWarningTime_ = Date::now();
}

}  // namespace dulm

#include "foundation/categories/minute_notification.h"

#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform/text/calendar.h"

namespace dulm {

constexpr double fromMinuteToPost = 60.1;  // a tenth of a second late, so that clocks show the new minute

void JEUMinuteNotificationPoster::minuteTick() { NSNotificationCenter::defaultCenter().post(kJEUMinuteNotificationName, strong(this)); }

void JEUMinuteNotificationProvider::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [this](auto&) { poster_->minuteTick(); });
    center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) { applicationDidEnterBackground(); });
    poster_->provider = weak(this);
    center.addObserver(this, kJEUMinuteNotificationName, nullptr, [this](auto&) { tickNextMinute(); });
    if (UIApplication::sharedApplication().applicationState() != UIApplication::Background) startTimer();
}

JEUMinuteNotificationProvider::~JEUMinuteNotificationProvider() { applicationDidEnterBackground(); }

void JEUMinuteNotificationProvider::startTimer() {
    if (!timer_) tickNextMinute();
}

void JEUMinuteNotificationProvider::tickNextMinute() {
    const Date now = Date::now();
    const double interval = NSCalendar::currentCalendar().rangeOfUnit(NSCalendarUnitMinute, now).start - now + fromMinuteToPost;
    if (timer_) timer_->invalidate();
    timer_ = RunLoop::current().after(durationFromSeconds(interval), [poster = poster_] { poster->minuteTick(); });
}

void JEUMinuteNotificationProvider::applicationDidEnterBackground() {
    if (timer_) timer_->invalidate();
    timer_ = nullptr;
}

}  // namespace dulm

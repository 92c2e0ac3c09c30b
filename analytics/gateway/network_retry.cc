/*
 * Runs the stored job again after a pause, and at once when the network returns or the application
 * becomes active. The job stays stored until `later()` replaces it or `stop()` clears it, so one
 * that has succeeded must call `stop()`, or the next activation runs it again.
 */
#include "analytics/gateway/network_retry.h"

#include "analytics/gateway/analytics.h"
#include "analytics/gateway/network_monitor.h"
#include "platform/system/application.h"

namespace dulm {

JEUNetworkRetry::JEUNetworkRetry(Retry::Pauses pauses) : retry_(pauses) {
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(ears_.get(), kJEUNotificationNetworkConnected, nullptr, [this](auto&) {
        if (job_) JEUAnalytics::networkErrorAutomaticRetryOnAppear(false);
        beginAnew();
    });
    center.addObserver(ears_.get(), UIApplicationDidBecomeActiveNotification, nullptr, [this](auto&) { beginAnew(); });
}

void JEUNetworkRetry::later(Job job) {
    job_ = std::move(job);
    retry_.later(mainQueue(), [this] { tryAgain(); });
}

void JEUNetworkRetry::stop() {
    retry_.stop();
    job_ = nullptr;
}

void JEUNetworkRetry::beginAnew() {
    // Stops only the timed retry; the job itself must remain for `tryAgain()`.
    retry_.stop();
    tryAgain();
}

void JEUNetworkRetry::tryAgain() {
    if (!job_ || UIApplication::sharedApplication().applicationState() == UIApplication::Background) return;
    const Job job = job_;  // it may replace or stop itself
    job();
}

}  // namespace dulm

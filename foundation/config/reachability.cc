/*
 * Turns what the network's watch reports into stored flags and a notification. Both ways of
 * starting register one watch and then read the flags in the background, and start() reads them
 * once beforehand on the caller's thread. hasPostedNotification_ decides between that background
 * answer and the watch: once the watch has reported, the answer is stale and is dropped.
 */
#include "foundation/config/reachability.h"

#include "foundation/logging/log.h"
#include "platform/dispatch/with_answer.h"

namespace dulm {

void VRNReachability::start() {
    if (monitoring_) return;
    const auto flags = PhoneNetwork::current().flags(hostName_);
    // Returns before anything is watched, so monitoring() stays false and start() can be called
    // again.
    if (!flags) return logError("Unable to get reachability flags");
    reachabilityFlags_ = *flags;
    startWithCompletionHandler({});
}

void VRNReachability::startWithCompletionHandler(std::function<void()> handler) {
    if (!monitoring_) {
        monitoring_ =
            PhoneNetwork::current().watch(strong(this), hostName_, weakly(this, [this](uint32_t flags) { callbackWithFlags(flags); }));
        if (!monitoring_) logError("Unable to schedule reachability in runloop");
    }
    // The strong self keeps the monitor alive until the answer is in. The handler runs even when
    // the flags could not be read.
    const auto take = [this, self = strong(this), handler](const Result<std::optional<uint32_t>>& answer) {
        const auto flags = answer.valueOr(std::nullopt);
        if (!flags)
            logError("Unable to get initial reachability flags");
        else if (!hasPostedNotification_)  // else newer ones have come meanwhile
            reachabilityFlags_ = *flags;
        if (handler) handler();
    };
    // The host is copied so that the background block needs nothing of the monitor; the answer
    // returns to the main queue, where hasPostedNotification_ may be read without a lock.
    Process::current().global->async(withAnswer([host = hostName_] { return PhoneNetwork::current().flags(host); }, take, mainQueue()));
}

void VRNReachability::stop() {
    // A second stop() ends here. Resetting hasPostedNotification_ below lets the first report
    // after a restart be posted even if the flags are the same.
    if (!monitoring_.exchange(false)) return;
    PhoneNetwork::current().unwatch(this);
    hasPostedNotification_ = false;
}

void VRNReachability::callbackWithFlags(uint32_t flags) {
    if (flags == reachabilityFlags_ && hasPostedNotification_) return;
    const uint32_t previous = reachabilityFlags_.exchange(flags);
    hasPostedNotification_ = true;
    NSNotificationCenter::defaultCenter().post(kVRNReachabilityChangedNotification, strong(this),
                                               {{kVRNReachabilityPreviousValueKey, previous}});
}

// A notification without the previous flags counts as "was not reachable".
bool VRNReachability::wasPreviouslyReachable(const NSNotification& notification) {
    const auto previous = notification.userInfo.find(kVRNReachabilityPreviousValueKey);
    return previous != notification.userInfo.end() && previous->second.int64() & kSCNetworkReachabilityFlagsReachable;
}

}  // namespace dulm

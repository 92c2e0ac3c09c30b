/*
 * Reduces what reachability says to a connection status, and posts a notification when that status
 * crosses between connected and not connected. Each crossing is also stored with its time, from
 * which the queries about recent events are answered. Separately, a counter of pushes and pops
 * drives the network activity indicator.
 */
#include "analytics/gateway/network_monitor.h"

#include "analytics/gateway/analytics.h"
#include "platform/system/application.h"

namespace dulm {

constexpr double connectionEventIsStaleAfterSeconds = 180;
constexpr size_t connectionEventsKeptUnpruned = 5;

static bool isStaleConnectionEvent(Date event) { return isTimeAgain(event, connectionEventIsStaleAfterSeconds); }

static JEUNetworkConnectionStatus connectionStatusOf(const VRNReachability& host) {
    using enum JEUNetworkConnectionStatus;
    if (!host.monitoring()) return Undetermined;
    if (!host.isReachable() || host.isDirect()) return NotConnected;
    // Asked before the required connection, so a cellular host counts as connected even if a
    // connection must still be set up; any other host then counts as not connected.
    if (host.isCellularNetwork()) return Cellular;
    return host.isConnectionRequired() ? NotConnected : WiFi;
}

void JEUNetworkConnectionMonitor::didMake() {
    // Sets the first status without posting anything, so later changes are measured against a real
    // state.
    updateNetworkStatus();
    notificationCenter_->addObserver(this, kVRNReachabilityChangedNotification, nullptr, [this](auto&) { reachabilityDidChange(); });
}

void JEUNetworkConnectionMonitor::updateNetworkStatus() { setCurrentNetworkStatus(connectionStatusOf(*reachability_)); }

void JEUNetworkConnectionMonitor::reachabilityDidChange() {
    JEUAnalytics::logReachability(*reachability_);
    const bool wasConnected = isConnected();
    updateNetworkStatus();
    // A change from cellular to WiFi updates the status but is no event.
    if (isConnected() == wasConnected) return;
    // Pruning comes before the push, so the newest event survives and its time can be told even
    // when it is stale. Fresh events stay however many there are.
    if (connectionEvents_.size() > connectionEventsKeptUnpruned) std::erase_if(connectionEvents_, isStaleConnectionEvent);
    connectionEvents_.push_back(Date::now());
    notificationCenter_->post(isConnected() ? kJEUNotificationNetworkConnected : kJEUNotificationNetworkDisconnected, strong(this));
}

std::optional<Date> JEUNetworkConnectionMonitor::timeOfLastNetworkEvent() const {
    return connectionEvents_.empty() ? std::nullopt : std::optional(connectionEvents_.back());
}

size_t JEUNetworkConnectionMonitor::numberOfRecentNetworkEvents() const {
    return std::count_if(connectionEvents_.begin(), connectionEvents_.end(), std::not_fn(isStaleConnectionEvent));
}

void JEUNetworkIndicator::pushEvent() {
    if (++networkEvents_ > 0) setIndicatorVisible(true);
}

void JEUNetworkIndicator::popEvent() {
    if (--networkEvents_ <= 0) setIndicatorVisible(false);
}

void JEUNetworkIndicator::resetEvent() {
    networkEvents_ = 0;
    setIndicatorVisible(false);
}

void JEUNetworkIndicator::setIndicatorVisible(bool visible) {
    UIApplication::sharedApplication().networkActivityIndicatorVisible = visible;
}

}  // namespace dulm

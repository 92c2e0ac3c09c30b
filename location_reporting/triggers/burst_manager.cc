#include "location_reporting/triggers/burst_manager.h"

namespace dulm {

constexpr double shortestBurstInSeconds = 120, longestBurstInSeconds = 7200;
constexpr Duration burstBeatPeriod = 5s;
constexpr float batteryTooLowForBursts = 0.15F;
constexpr double burstDistanceFilterInMeters = 1000;

void ULRBurstManager::setUp() {
    requestCache_ = makeCache<ULRBurstRequestCache>();
    locationManager_->setDistanceFilter(burstDistanceFilterInMeters);
    locationManager_->setDesiredAccuracy(kCLLocationAccuracyThreeKilometers);
    post([this, task = backgroundTask("restore")] {
        updateBurst();
        task.markFinished();
    });
}

void ULRBurstManager::setBurstsStarted(bool started) {
    if (burstsStarted_.exchange(started) != started) updateBurstSoon();
}

// The requests

Result<std::shared_ptr<ULRBurstRequest>> ULRBurstManager::reportingBurstWithDuration(double duration, double reportInterval) {
    if (const NSError refusal = refusalOfRequest(duration, reportInterval)) return report(refusal);
    const auto request = ULRBurstRequest::create(Date::now() + duration, reportInterval);
    {
        std::lock_guard guard(lock_);
        auto requests = burstRequests();
        requests.insert(request);
        requestCache_->setBurstRequests(requests);
    }
    updateBurstSoon();
    updateMonitorState();
    return request;
}

NSError ULRBurstManager::refusalOfRequest(double duration, double reportInterval) {
    const bool isValidDuration = duration >= shortestBurstInSeconds && duration <= longestBurstInSeconds;
    ULRRequirements require(isa());
    require(isValidDuration, "%@ requires a valid burst duration.");
    require(ULRBurstRequest::isValidReportInterval(reportInterval), "%@ requires a valid burst interval.");
    if (!isValidDuration) return ULRError(ULRErrorBurstDuration, format("%@ invalid reporting burst duration %0.2f", isa(), duration));
    if (!require.met())
        return ULRError(ULRErrorBurstInterval, format("%@ invalid reporting burst report interval %0.2f", isa(), reportInterval));
    if (!burstsStarted_) return ULRError(ULRErrorBurstsOff, format("%@ burst mode unavailable.", isa()));

    const bool isAnswered = ULRLocationManager::isLocationServicesPromptComplete();
    if (isAnswered && ULRLocationManager::authorizationStatus() != kCLAuthorizationStatusAuthorizedAlways)
        return ULRError(ULRErrorBurstAuthorization,
                        format("%@ cannot start reporting burst, inappropriate location authorization.", isa()));
    if (!isAnswered && !ULRLocationManager::isLocationServicesPromptAllowed())
        return ULRError(ULRErrorBurstAuthorization, format("%@ cannot start reporting burst until location access is authorized.", isa()));
    if (!powerAllowsBurst())
        return ULRError(ULRErrorBurstPower, format("%@ cannot start reporting burst, insufficient device battery power.", isa()));
    return {};
}

bool ULRBurstManager::powerAllowsBurst() {
    auto& device = UIDevice::current();
    device.batteryMonitoringEnabled = true;
    const UIDeviceBatteryState state = device.batteryState();
    const float level = device.batteryLevel();
    std::lock_guard guard(lock_);
    const bool isNewState = std::exchange(lastLoggedBatteryState_, state) != state;
    const bool isNewLevel = std::exchange(lastLoggedBatteryLevel_, level) != level;

    if (state == UIDeviceBatteryStateFull || state == UIDeviceBatteryStateCharging) {
        const bool isFull = state == UIDeviceBatteryStateFull;
        if (isNewState)
            trace(isFull ? "%@ device fully charged, reporting burst allowed." : "%@ device charging, reporting burst allowed.");
        return true;
    }
    const bool suffices = level > batteryTooLowForBursts;
    if (isNewLevel)
        trace(suffices ? "%@ device charge %0.2f, reporting burst allowed." : "%@ device charge %0.2f, reporting burst not allowed.",
              level);
    return suffices;
}

ULRBurstRequests ULRBurstManager::burstRequests() {
    std::lock_guard guard(lock_);
    const auto requests = requestCache_->burstRequests().value_or(ULRBurstRequests());
    if (std::exchange(cachePastFirstLoad_, true)) return requests;
    if (requests.empty())
        trace("%@ found no burst requests to restore.");
    else
        trace("%@ restored %lu burst requests.", requests.size());
    return requests;
}

void ULRBurstManager::cancelReportingBurst(const std::shared_ptr<ULRBurstRequest>& request) {
    std::lock_guard guard(lock_);
    auto requests = burstRequests();
    if (!requests.contains(request)) return;
    requests.erase(request);
    requestCache_->setBurstRequests(requests);
    updateBurstSoon();
    announce(ULRManagerBurstRequestCancellationNotification, {request});
}

void ULRBurstManager::cancelAllReportingBursts() {
    cancelAll("%@ cancelled %lu burst requests.");
    updateBurstSoon();
}

void ULRBurstManager::cancelAll(const char* line) {
    std::lock_guard guard(lock_);
    const auto requests = burstRequests();
    requestCache_->setBurstRequests(std::nullopt);
    if (!requests.empty()) trace(line, requests.size());
    announce(ULRManagerBurstRequestCancellationNotification, requests);
}

ULRBurstRequests ULRBurstManager::unexpiredBurstRequests() {
    std::lock_guard guard(lock_);
    ULRBurstRequests active, expired;
    for (auto& request : burstRequests()) (request->expired() ? expired : active).insert(request);
    if (!active.empty() || !expired.empty()) requestCache_->setBurstRequests(active);  // unchanged too: that makes up for a failed write
    if (!expired.empty()) trace("%@ expired %lu burst requests.", expired.size());
    announce(ULRManagerBurstRequestExpirationNotification, expired);
    return active;
}

void ULRBurstManager::announce(const char* notification, const ULRBurstRequests& requests) {
    for (auto& request : requests)
        ULRThread::mainThread()->performBlock(
            [notification, request] { NSNotificationCenter::defaultCenter().post(notification, request); });
}

// The burst

void ULRBurstManager::updateBurst() {
    const auto requests = unexpiredBurstRequests();
    const bool isNews = std::exchange(lastLoggedBurstRequests_, requests) != requests;
    if (!burstsStarted_) return clearBurstTaskAndTimer();
    if (requests.empty()) {
        if (burstTask_.isRunning()) trace("%@ ending burst");
        return endBurst();
    }
    if (isNews) trace("%@ bursting %@", ulrDescription(requests));

    locationManager_->stopUpdatingLocation();
    locationManager_->requestAlwaysAuthorization();
    locationManager_->startUpdatingLocationWithPurpose(purpose("heartbeat"));
    if (burstTask_.isHeld()) return;
    burstTask_.hold(backgroundTask("heartbeat", [this] { endBurst(); }));
    burstBeatTimer_.start(burstBeatPeriod, weakly(this, [this] { burstBeat(); }), burstBeatPeriod);
    updateMonitorState();
    burstBeat();
}

void ULRBurstManager::burstBeat() {
    const Duration now = Process::current().engine.nowWithSleep();
    auto requests = unexpiredBurstRequests();
    if (!burstsStarted_) return clearBurstTaskAndTimer();
    if (!requests.empty() && !powerAllowsBurst()) {
        cancelAll("%@ cancelled %lu burst requests due to power constraints.");
        requests = {};
    }
    if (requests.empty()) trace("%@ ending burst, all bursts complete.");
    if (requests.empty() || burstTask_.isExpired()) return endBurst();

    const auto isDue = [&](auto& request) {
        return !lastReport_ || now - *lastReport_ + burstBeatPeriod > durationFromSeconds(request->reportInterval);
    };
    if (std::none_of(requests.begin(), requests.end(), isDue)) return;
    lastReport_ = now;
    delegateThread_->performBlock([self = strong(this)] {
        if (const auto listener = self->delegate.lock()) listener->burstReportTriggerFromBurstManager(*self);
    });
}

void ULRBurstManager::locationManagerDidChangeAuthorizationStatus(ULRLocationManager&, CLAuthorizationStatus status) {
    if (arrivedOnWorkThread("locationManager:didChangeAuthorizationStatus:") && status != kCLAuthorizationStatusAuthorizedAlways)
        endBurst();
}

void ULRBurstManager::deniedLocationServicesPromptFromLocationManager(ULRLocationManager&) {
    if (arrivedOnWorkThread("deniedLocationServicesPromptFromLocationManager:", "ULRLocationManagerDelegate")) endBurst();
}

void ULRBurstManager::endBurst() {
    clearBurstTaskAndTimer();
    updateMonitorState();
}

void ULRBurstManager::clearBurstTaskAndTimer() {
    locationManager_->stopUpdatingLocation();
    burstBeatTimer_.stop();
    burstTask_.finish();
    lastReport_.reset();
    std::lock_guard guard(lock_);
    lastLoggedBatteryState_ = UIDeviceBatteryStateUnknown;
    lastLoggedBatteryLevel_ = -1;
}

void ULRBurstManager::updateMonitorState() {
    std::lock_guard guard(lock_);
    const auto current = burstsStarted_ ? burstRequests() : ULRBurstRequests();
    if (std::exchange(lastMonitorBurstRequests_, current) == current) return;
    tellMonitor("updateMonitor", WithoutTime::Drop, [current](ULRMonitor& monitor) {
        monitor.burstingWithRequests({current.begin(), current.end()});
    });
}

}  // namespace dulm

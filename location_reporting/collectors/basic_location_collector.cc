/*
 * Gathers one location per run. A start posts startRun, which opens the run, sets its timers and
 * takes a background task; each batch of fixes then replaces the candidate, and finishCollecting
 * hands out the one held last. Timers, an accurate fix and the end of background time all lead to
 * that same function. The accuracy asked of the location manager follows from shouldUseGPS and is
 * set again when the carrier or the debugging switch changes.
 */
#include "location_reporting/collectors/basic_location_collector.h"

#include "platform/system/device.h"

namespace dulm {

constexpr Duration longestCollection = 45s, waitForBetterFix = 15s;

namespace {

/// Phones have a satellite receiver, and so has whatever else can take a carrier's card.
struct SatelliteReceiver : NSObject {
    // True from the start if one of the three tests holds. Otherwise shouldUseGPS may set it
    // later, and nothing sets it back.
    std::atomic<bool> isKnown = CLLocationManager::deferredLocationUpdatesAvailable() ||
                                UIDevice::current().machine.starts_with("iPhone") ||
                                UIDevice::current().model.find("iPhone") != std::string::npos;
};

}  // namespace

void ULRBasicLocationCollector::setUp() {
    ULRLocationCollector::setUp();
    // With automatic pauses the system may withhold updates from a phone at rest, and a run would
    // then wait for its timers.
    locationManager_->setPausesLocationUpdatesAutomatically(false);
    const auto carrierChanged = [this](const std::optional<CTCarrier>&) { post([this] { updateLocationAccuracy(); }); };
    telephonyNetworkInfo_->setSubscriberCellularProviderDidUpdateNotifier(weakly(this, carrierChanged));
    // Comes after the notifier is installed, because shouldUseGPS removes it again if the receiver
    // is already known.
    updateLocationAccuracy();
}

// Accuracy

void ULRBasicLocationCollector::setGPSAllowed(bool allowed) {
    if (gpsAllowed_.exchange(allowed) != allowed) post([this] { updateLocationAccuracy(); });
}

bool ULRBasicLocationCollector::shouldUseGPS() {
    if (!gpsAllowed_) return false;
    auto& receiver = shared<SatelliteReceiver>();
    const auto carrier = telephonyNetworkInfo_->subscriberCellularProvider();
    if (carrier && *carrier != CTCarrier{"", "", "", ""}) receiver.isKnown = true;
    // The answer can no longer turn back to false, so carrier changes need no more watching. While
    // GPS is disallowed this is not reached and the notifier stays.
    if (receiver.isKnown) telephonyNetworkInfo_->setSubscriberCellularProviderDidUpdateNotifier(nullptr);
    return receiver.isKnown;
}

void ULRBasicLocationCollector::updateLocationAccuracy() {
    const bool usesGPS = shouldUseGPS();
    trace(usesGPS ? "%@ using GPS accuracy." : "%@ using WiFi accuracy.");
    locationManager_->setDesiredAccuracy(usesGPS ? kCLLocationAccuracyBest : kCLLocationAccuracyHundredMeters);
}

// A run

void ULRBasicLocationCollector::startRun(bool ignoringLastCollectionStart) {
    if (!beginRun(ignoringLastCollectionStart)) return;
    toReportLocation_ = locationIfFreshAndValid(locationManager_->location());
    trace("%@ starting collection.");
    finishAfter(collectionMaxTimer_, longestCollection);
    // Without a candidate only the 45 second limit runs, so the first usable fix is waited for.
    if (toReportLocation_) finishAfter(collectionQualityStepTimer_, waitForBetterFix);

    if (!collectionBackgroundTask_.hold(backgroundTask("collection", [this] { finishCollecting(); }))) {
        // Also stops the timers started above, which would otherwise finish a run that never
        // began.
        clearCollectionState();
        report(ULRError(ULRErrorCollectorWithoutTime, format("%@ could not obtain a background task for location collection.", isa())));
        return;
    }
    updateLocationAccuracy();
    locationManager_->startUpdatingLocationWithPurpose(purpose("collection"));
}

void ULRBasicLocationCollector::finishAfter(ULRHeldTimer& timer, Duration delay) {
    timer.start(delay, weakly(this, [this] { finishCollecting(); }));
}

void ULRBasicLocationCollector::locationManagerDidUpdateLocations(ULRLocationManager&, const CLLocations& fixes) {
    if (!arrivedOnWorkThread("locationManager:didUpdateLocations:")) return;
    if (!canRunGoOn()) return finishCollecting();
    // Only the last fix of a batch counts; if it is unusable, the earlier ones are not tried.
    const auto location = fixes.empty() ? nullptr : locationIfFreshAndValid(fixes.back());
    if (!location) return;

    // Only a strictly smaller radius restarts the 15 seconds. With 50 m at second 2 and again at
    // second 10, the run still ends at second 17.
    if (!toReportLocation_ || toReportLocation_->horizontalAccuracy() > location->horizontalAccuracy())
        finishAfter(collectionQualityStepTimer_, waitForBetterFix);
    toReportLocation_ = location;  // also a worse one: it is newer

    if (location->gpsAccurate()) {
        analyticsManager_->trackGPSAccurateLocationFixTimeInterval(Date::now() - *collectionStart_.get());
        finishCollecting();
    } else if (!shouldUseGPS() && location->wifiAccurate()) {
        finishCollecting();
    }
}

void ULRBasicLocationCollector::finishCollecting() {
    stopUpdates();
    const auto start = collectionStart_.get();
    collectionStart_ = std::optional<Date>();  // the delegate may ask before this function is through
    // The candidate and the background task are both needed here, so clearCollectionState has to
    // wait until after the hand-out.
    if (toReportLocation_ && canRunGoOn()) {
        handOut({toReportLocation_}, ULRCollectorState::Collecting, *start);
        trace("%@ finished collection with one reportable location.");
    } else {
        trace("%@ finished collection with no reportable locations.");
    }
    clearCollectionState();
}

void ULRBasicLocationCollector::clearCollectionState() {
    toReportLocation_ = nullptr;
    collectionMaxTimer_.stop();
    collectionQualityStepTimer_.stop();
    collectionBackgroundTask_.finish();
    collectionStart_ = std::optional<Date>();
}

}  // namespace dulm

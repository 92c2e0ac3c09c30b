/*
 * Passes on the arrivals and departures that the system notices. Monitoring is on when the
 * collector is both started and allowed; these two flags are kept apart, and posted blocks read
 * them again before they act. A visit is turned into up to two locations, checked against the
 * cached last arrival so that an arrival already reported isn't repeated, and handed to the
 * delegate and the monitor on their own threads.
 */
#include "location_reporting/collectors/visit_collector.h"

namespace dulm {

// On and off

void ULRVisitCollector::startCollecting() {
    // The wish to collect is remembered even when the collector isn't allowed, so that allowing it
    // later switches monitoring on without another start.
    const bool wasStarted = started_.exchange(true);
    if (!shouldUseVisitCollector()) return;
    if (!wasStarted) trace("%@ started visit collection.");
    post([this] { askAndEnableIfWanted(); });
}

void ULRVisitCollector::stopCollecting() {
    if (started_.exchange(false)) trace("%@ stopped visit collection.");
    post([this] {
        // If a start came in between, monitoring and the cached arrival are left as they are.
        if (started_) return;
        disableVisitMonitoring();
        clearCacheOrReport(*lastArrivalCache_);
    });
}

void ULRVisitCollector::setVisitCollectorAllowed(bool allowed) {
    if (allowed_.exchange(allowed) == allowed) return;
    post([this] {
        if (!started_) return;
        if (shouldUseVisitCollector()) return enableVisitMonitoring();
        // Unlike stopCollecting(), this keeps started_ and the cached arrival, so that collection
        // can resume where it was.
        disableVisitMonitoring();
    });
}

void ULRVisitCollector::locationManagerDidChangeAuthorizationStatus(ULRLocationManager&, CLAuthorizationStatus status) {
    if (!arrivedOnWorkThread("locationManager:didChangeAuthorizationStatus:", "ULRLocationManagerDelegate")) return;
    if (status != kCLAuthorizationStatusAuthorizedAlways || !started_) return;
    trace("%@ authorization change, enabling visit collection.");
    askAndEnableIfWanted();
}

void ULRVisitCollector::askAndEnableIfWanted() {
    if (!started_ || !shouldUseVisitCollector()) return;
    locationManager_->requestAlwaysAuthorization();
    enableVisitMonitoring();
}

void ULRVisitCollector::enableVisitMonitoring() {
    // Asked of the system on each call, even when monitoring is already on; the flag decides only
    // whether a line is logged.
    locationManager_->startMonitoringVisits();
    if (!visitMonitoringEnabled_.exchange(true)) trace("%@ enabled visit monitoring.");
}

void ULRVisitCollector::disableVisitMonitoring() {
    locationManager_->stopMonitoringVisits();
    if (visitMonitoringEnabled_.exchange(false)) trace("%@ disabled visit monitoring.");
}

// A visit

void ULRVisitCollector::locationManagerDidVisit(ULRLocationManager&, const CLVisit& visit) {
    if (!arrivedOnWorkThread("locationManager:didVisit:", "ULRLocationManagerDelegate")) return;
    if (!started_ || !shouldUseVisitCollector()) return;
    trace("%@ visit with arrival %@, departure %@.",
          visit.arrivalDate == Date::distantPast() ? "(distantPast)" : ulrDescription(visit.arrivalDate),
          visit.departureDate == Date::distantFuture() ? "(distantFuture)" : ulrDescription(visit.departureDate));

    const Date received = Date::now();
    auto arrival = locationOfVisit(visit, visit.arrivalDate, ULRLocationSourceVisitArrival, received);
    const auto departure = locationOfVisit(visit, visit.departureDate, ULRLocationSourceVisitDeparture, received);
    // A visit can come twice, first open and then with its departure. An arrival at 9:00 is handed
    // out and cached; when the visit returns with 9:00 and 10:30, the timestamps match, so the
    // arrival is dropped, the cache is cleared and the departure goes out alone.
    if (const auto known = arrival ? lastArrivalCache_->location() : nullptr; known && known->timestamp() == arrival->timestamp()) {
        arrival = nullptr;
        clearCacheOrReport(*lastArrivalCache_);
    }
    // Done after the comparison, which needs the previous arrival. A visit that comes with both
    // dates isn't cached.
    if (arrival && !departure) lastArrivalCache_->setLocation(arrival);
    if (arrival || departure) handOut(arrival, departure, received);
}

std::shared_ptr<ULRLocation> ULRVisitCollector::locationOfVisit(const CLVisit& visit, Date date, ULRLocationSource source,
                                                                Date received) const {
    // An open end of the visit yields null, which the callers take as "no such event".
    if (!ULRIsKnownVisitDate(date)) return nullptr;
    const auto fix = ULRFixOfVisit(visit, date);
    // The power reading is of this moment, so it isn't attached to a fix that is already stale.
    const auto power = ULRCLLocationStale(fix) ? nullptr : powerObserver_->powerReading();
    return ULRLocation::create({.location = fix, .powerReading = power, .source = source, .sourceTimestamp = received});
}

void ULRVisitCollector::handOut(const std::shared_ptr<ULRLocation>& arrival, const std::shared_ptr<ULRLocation>& departure, Date received) {
    if (arrival) trace("%@ collected visit arrival at %@ (%0.2f).", ulrDescription(arrival->timestamp()), arrival->horizontalAccuracy());
    if (departure)
        trace("%@ collected visit departure at %@ (%0.2f).", ulrDescription(departure->timestamp()), departure->horizontalAccuracy());
    const auto listener = delegate.lock();
    if (!listener) return;
    // The block holds the collector and the delegate strongly, so both outlive the wait for the
    // delegate thread.
    delegateThread_->performBlock([=, self = strong(this)] { listener->visitCollectorArrivedLocation(*self, arrival, departure); });
    ULRThread::mainThread()->performBlock([=] {
        if (const auto watching = listener->monitor())
            watching->collectedVisitArrival(arrival ? arrival->location : nullptr, departure ? departure->location : nullptr, received);
    });
}

}  // namespace dulm

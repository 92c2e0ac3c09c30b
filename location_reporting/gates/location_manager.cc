/*
 * Puts a permission gate, a declared purpose and background bookkeeping between callers and the
 * system's CLLocationManager. Calls that could prompt the user pass the gate first, and a refusal
 * goes to the delegate as a block on the caller's thread. Updates and ranging also store a purpose
 * under lock_ and report to the background observer; the identifier and start time of the work
 * follow from those purposes. The system's callbacks enter through the overrides at the end and go
 * on to the delegate, nearly all of them wrapped in immediate work named after the current
 * purposes.
 */
#include "location_reporting/gates/location_manager.h"

#include "location_reporting/gates/prompt_gate.h"
#include "location_reporting/gates/restricted_location_manager.h"
#include "location_reporting/runtime/clocks.h"
#include "location_reporting/runtime/errors.h"
#include "location_reporting/runtime/serial_number.h"
#include "platform/system/bundle.h"

namespace dulm {

namespace {

// The setting and the check both go through the one shared<LocationPromptGate>(), so allowing the
// prompt applies to all managers at once.
struct LocationPromptGate : ULRPromptGate {
    LocationPromptGate() : ULRPromptGate(typeid(ULRLocationManager), "Location Services") {}
};

// The default arguments are evaluated where the helper is called, so the error names the calling
// function and line, not this one. The text needs one %@ for the class name.
NSError locationRefusal(const char* text, const char* function = __builtin_FUNCTION(), int line = __builtin_LINE()) {
    return ULRError(ULRErrorLocationPromptNotAllowed, format(text, "ULRLocationManager"), {}, function, line);
}

}  // namespace

CLAuthorizationStatus ULRAuthorizationStatusFromSystemStatus(int32_t status) {
    // The unsigned cast lets one comparison catch both ends: -1 turns into 4294967295 and 5 lies
    // past the highest accepted value, 4, so both become denied, while 0 to 4 pass unchanged.
    // Since denied differs from not determined, an unknown status also counts as a completed
    // prompt.
    return uint32_t(status) <= kCLAuthorizationStatusAuthorizedWhenInUse ? CLAuthorizationStatus(status) : kCLAuthorizationStatusDenied;
}

CLAuthorizationStatus ULRLocationManager::authorizationStatus() {
    return ULRAuthorizationStatusFromSystemStatus(CLLocationManager::authorizationStatus());
}

bool ULRLocationManager::isLocationServicesPromptAllowed() { return shared<LocationPromptGate>().promptAllowed; }
void ULRLocationManager::setLocationServicesPromptAllowed(bool allowed) { shared<LocationPromptGate>().promptAllowed = allowed; }

std::shared_ptr<ULRLocationManager> ULRLocationManager::create(std::shared_ptr<ULRBackgroundObserver> observer) {
    ULRRequirements require(typeid(ULRLocationManager));
    require(observer, "%@ requires a background observer.");
    // Null without an observer: the methods below use backgroundObserver_ without checking it.
    return require.met() ? make<ULRLocationManager>(std::move(observer)) : nullptr;
}

// Done after construction, because a weak reference to this needs an object that a shared_ptr
// already owns. It stays weak since the manager owns target_, and a strong one back would close a
// cycle.
void ULRLocationManager::didMake() {
    // Core Location treats turning this on as a fatal error unless the application declares the
    // "location" background mode, so the value is read from the bundle.
    target_->allowsBackgroundLocationUpdates = NSBundle::mainBundle().backgroundModes.contains("location");
    target_->delegate = weak(this);
}

// The gate

/// When it says no, the delegate hears of that.
bool ULRLocationManager::canProceedWithLocationServicesAccess() {
    if (shared<LocationPromptGate>().canProceed(isLocationServicesPromptComplete())) return true;
    schedule([this](auto& listener) { listener.deniedLocationServicesPromptFromLocationManager(*this); });
    return false;
}

// For use after the gate has refused: the denial is then already scheduled, and this error comes
// second.
void ULRLocationManager::scheduleUpdateFailure() {
    const NSError error = locationRefusal("%@ cannot access location without prompting for Location Services.");
    schedule([this, error](auto& listener) { listener.locationManagerDidFailWithError(*this, error); });
}

void ULRLocationManager::schedule(Message message) {
    // Messages capture a bare this, so the strong reference in the block is what keeps the manager
    // alive until they run. The delegate is looked up at that time too; if it has gone by then,
    // the message is dropped.
    ULRThread::currentThread()->performBlock([self = strong(this), message = std::move(message)] {
        if (const auto listener = self->delegate()) message(*listener);
    });
}

void ULRLocationManager::startMonitoringSignificantLocationChanges() {
    if (!canProceedWithLocationServicesAccess()) return scheduleUpdateFailure();
    target_->startMonitoringSignificantLocationChanges();
}

void ULRLocationManager::startUpdatingHeading() {
    if (!canProceedWithLocationServicesAccess()) return scheduleUpdateFailure();
    target_->startUpdatingHeading();
}

void ULRLocationManager::startMonitoringForRegion(const std::shared_ptr<CLRegion>& region) {
    if (canProceedWithLocationServicesAccess()) return target_->startMonitoringForRegion(region);
    const NSError error = locationRefusal("%@ cannot monitor region without prompting for Location Services.");
    // Region and error are copied into the message, which runs after this call has returned. The
    // region tells the delegate which of its requests failed.
    schedule([this, region, error](auto& listener) { listener.locationManagerMonitoringDidFailForRegion(*this, region, error); });
}

void ULRLocationManager::startMonitoringVisits() {
    // There is no failure message for visits, nor for the two authorization requests below; the
    // delegate hears only of the denial.
    if (canProceedWithLocationServicesAccess()) target_->startMonitoringVisits();
}

void ULRLocationManager::requestWhenInUseAuthorization() {
    if (canProceedWithLocationServicesAccess()) target_->requestWhenInUseAuthorization();
}

void ULRLocationManager::requestAlwaysAuthorization() {
    if (canProceedWithLocationServicesAccess()) target_->requestAlwaysAuthorization();
}

// Work with a purpose

void ULRLocationManager::startUpdatingLocationWithPurpose(const std::string& purpose) {
    // Tested before the gate, so misuse is logged and the delegate hears nothing. An empty purpose
    // can't be stored, because an empty string is how the fields say that nothing runs.
    if (purpose.empty()) return ULRLog(ULRLogLevel::Misuse, "%@ cannnot start location updates without a purpose.", isa());
    if (!canProceedWithLocationServicesAccess()) return scheduleUpdateFailure();
    // Held over the purpose, the observer and the system call, so that a stop from another thread
    // falls wholly before or after this start.
    std::lock_guard guard(lock_);
    // The purpose comes first so that the manager has its period and name before the observer
    // learns of it, and the observer learns of it before the system starts.
    declarePurpose(locationPurpose_, purpose);
    backgroundObserver_->startedLocationManager(strong(this));
    ulr_startUpdatingLocationUnrestricted(*target_);
}

void ULRLocationManager::startRangingBeaconsInRegion(const std::shared_ptr<CLBeaconRegion>& region, const std::string& purpose) {
    if (purpose.empty()) return ULRLog(ULRLogLevel::Misuse, "%@ cannnot start ranging iBeacons without a purpose.", isa());
    if (!canProceedWithLocationServicesAccess()) {
        const NSError error = locationRefusal("%@ cannot range region without prompting for Location Services.");
        return schedule(
            [this, region, error](auto& listener) { listener.locationManagerRangingBeaconsDidFailForRegion(*this, region, error); });
    }
    std::lock_guard guard(lock_);
    declarePurpose(rangingPurpose_, purpose);
    backgroundObserver_->startedRangingBeaconsLocationManager(strong(this));
    target_->startRangingBeaconsInRegion(region);
}

/// Every start begins a new period of work, unless both kinds are running already.
void ULRLocationManager::declarePurpose(std::string& which, const std::string& purpose) {
    // Needs lock_ held. Updates start: both purposes are empty, so a period begins. Ranging joins:
    // its purpose is still empty, so another begins. Updates start again while both run: number
    // and time stay, and only the text changes.
    if (locationPurpose_.empty() || rangingPurpose_.empty()) {
        workPeriodStart_ = ULRAbsoluteTime();
        workPeriodNumber_ = ULRNextSerialNumber<ULRLocationManager>();
    }
    // Stored after the test. Stored before it, the second kind to start would look as if both had
    // been running and would get no new period.
    which = purpose;
}

void ULRLocationManager::stopUpdatingLocation() {
    std::lock_guard guard(lock_);
    target_->stopUpdatingLocation();
    backgroundObserver_->stoppedLocationManager(*this);
    // Clears just this half: if ranging still runs, the work keeps its number and start time under
    // the ranging purpose alone.
    locationPurpose_.clear();
}

void ULRLocationManager::stopRangingBeaconsInRegion(const std::shared_ptr<CLBeaconRegion>& region) {
    std::lock_guard guard(lock_);
    target_->stopRangingBeaconsInRegion(region);
    backgroundObserver_->stoppedRangingBeaconsLocationManager(*this);
    rangingPurpose_.clear();
}

void ULRLocationManager::allowDeferredLocationUpdatesUntilTraveled(double meters, double timeout) {
    // The observer is told before the deferral begins, and in the method below after it has ended,
    // so its view covers the whole span.
    backgroundObserver_->startedDeferringLocationManager(strong(this));
    target_->allowDeferredLocationUpdatesUntilTraveled(meters, timeout);
}

void ULRLocationManager::disallowDeferredLocationUpdates() {
    target_->disallowDeferredLocationUpdates();
    backgroundObserver_->stoppedDeferringLocationManager(*this);
}

std::string ULRLocationManager::uniqueIdentifier() {
    std::lock_guard guard(lock_);
    const bool both = !locationPurpose_.empty() && !rangingPurpose_.empty();
    // The comma appears only between two purposes: "trip" alone stays "trip", and with "shop" it
    // becomes "trip,shop".
    const std::string purposes = locationPurpose_ + (both ? "," : "") + rangingPurpose_;
    return purposes.empty() ? "" : ULRWorkIdentifier(isa(), workPeriodNumber_, purposes);
}

uint64_t ULRLocationManager::startMachAbsoluteTime() {
    std::lock_guard guard(lock_);
    // workPeriodStart_ keeps its old value after a stop, so the purposes decide whether work is
    // running; 0 means none.
    return locationPurpose_.empty() && rangingPurpose_.empty() ? 0 : workPeriodStart_;
}

// The system's messages

void ULRLocationManager::deliverAsImmediateWork(const Message& message) {
    // Read once, and the lock is released again before the delegate is told, so the delegate may
    // call start or stop from inside the message.
    const std::string identifier = uniqueIdentifier();
    // Without a purpose there is no name for the work, as when a region is crossed while neither
    // updates nor ranging run. The message is then delivered unwrapped.
    if (identifier.empty()) return tellDelegate(message);
    const auto work = backgroundObserver_->startedImmediateWorkWithIdentifier(identifier);
    tellDelegate(message);
    // Ended by the value that the start returned, not by the identifier, which the delegate may
    // have changed by stopping updates meanwhile.
    backgroundObserver_->stoppedImmediateWork(work);
}

void ULRLocationManager::locationManagerDidFinishDeferredUpdatesWithError(CLLocationManager&, const NSError& error) {
    // A deferral can end without a call to disallowDeferredLocationUpdates, so the observer has to
    // hear of the end here as well.
    backgroundObserver_->stoppedDeferringLocationManager(*this);
    tellDelegate([&](auto& listener) { listener.locationManagerDidFinishDeferredUpdatesWithError(*this, error); });
}

void ULRLocationManager::locationManagerDidUpdateLocations(CLLocationManager&, const CLLocations& fixes) {
    // Capturing by reference, here and below, relies on the message running before this method
    // returns. Anything given to schedule must copy instead.
    deliverAsImmediateWork([&](auto& listener) { listener.locationManagerDidUpdateLocations(*this, fixes); });
}

// The delegate gets the same message for refused updates; there the error is
// ULRErrorLocationPromptNotAllowed, here it is the system's own.
void ULRLocationManager::locationManagerDidFailWithError(CLLocationManager&, const NSError& error) {
    deliverAsImmediateWork([&](auto& listener) { listener.locationManagerDidFailWithError(*this, error); });
}

void ULRLocationManager::locationManagerDidChangeAuthorizationStatus(CLLocationManager&, CLAuthorizationStatus status) {
    deliverAsImmediateWork([&](auto& listener) { listener.locationManagerDidChangeAuthorizationStatus(*this, status); });
}

void ULRLocationManager::locationManagerDidVisit(CLLocationManager&, const CLVisit& visit) {
    deliverAsImmediateWork([&](auto& listener) { listener.locationManagerDidVisit(*this, visit); });
}

void ULRLocationManager::locationManagerDidEnterRegion(CLLocationManager&, const std::shared_ptr<CLRegion>& region) {
    deliverAsImmediateWork([&](auto& listener) { listener.locationManagerDidEnterRegion(*this, region); });
}

void ULRLocationManager::locationManagerDidExitRegion(CLLocationManager&, const std::shared_ptr<CLRegion>& region) {
    deliverAsImmediateWork([&](auto& listener) { listener.locationManagerDidExitRegion(*this, region); });
}

void ULRLocationManager::locationManagerMonitoringDidFailForRegion(CLLocationManager&, const std::shared_ptr<CLRegion>& region,
                                                                   const NSError& error) {
    deliverAsImmediateWork([&](auto& listener) { listener.locationManagerMonitoringDidFailForRegion(*this, region, error); });
}

void ULRLocationManager::locationManagerDidRangeBeacons(CLLocationManager&, const std::vector<CLBeacon>& beacons,
                                                        const std::shared_ptr<CLBeaconRegion>& region) {
    deliverAsImmediateWork([&](auto& listener) { listener.locationManagerDidRangeBeacons(*this, beacons, region); });
}

void ULRLocationManager::locationManagerRangingBeaconsDidFailForRegion(CLLocationManager&, const std::shared_ptr<CLBeaconRegion>& region,
                                                                       const NSError& error) {
    deliverAsImmediateWork([&](auto& listener) { listener.locationManagerRangingBeaconsDidFailForRegion(*this, region, error); });
}

}  // namespace dulm

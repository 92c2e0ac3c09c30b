/*
 * Holds what the phone knows of its place, permission, nearby beacons and monitored regions, and
 * turns changes into calls on the application's managers. A fix given to `report` goes to the
 * managers first and then to `lookAtRegions`, which compares each region with its last known state
 * and tells of crossings. `replay` feeds `report` point by point from a timer. Permission and
 * regions are stored as they change and read back in the constructor. Methods that hold `lock_`
 * call others that take it again, so it must admit the same thread twice; `lookAtRegions`,
 * `monitor` and `add` take no lock themselves.
 */
#include "platform/location/location_service.h"

#include "platform/location/motion.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr double trackAccuracyInMeters = 5;

static NSUserDefaults& locationMemory() { return NSUserDefaults::suiteNamed("LocationService"); }

/// At once: the service is no part of the application, and forgets nothing when that crashes.
static void rememberForLocation(const Value& value, const std::string& key) {
    locationMemory().setObject(value, key);
    locationMemory().synchronize();
}

// Maps a stored or given number to a status; outside 0 to 4 it becomes denied, so 7 gives 2. The
// wide parameter lets a stored number be checked before it is narrowed.
static CLAuthorizationStatus knownStatus(int64_t status) {
    return status >= 0 && status <= kCLAuthorizationStatusAuthorizedWhenInUse ? CLAuthorizationStatus(status)
                                                                              : kCLAuthorizationStatusDenied;
}

LocationService::LocationService() : authorization_(knownStatus(locationMemory().integerForKey("authorization"))) {
    for (const Value& fields : locationMemory().arrayForKey("regions").value_or(Array())) {
        const auto region = CLRegion::regionFromDictionary(fields);
        if (!region) continue;
        // A region saved without `inside` comes back as unknown, so the first look at it sets a
        // starting point and tells of no crossing. One saved as inside gives an exit if the phone
        // is found elsewhere after the relaunch.
        regions_[region->identifier] = {region, fields["inside"].isNull() ? std::nullopt : std::optional(fields["inside"].boolean())};
    }
}

LocationService::~LocationService() {
    if (replay_) replay_->invalidate();
}

// Changes `managers_` without locking, so the caller must hold `lock_`. The manager has to be in
// the list before `lookAtRegions` runs, as a crossing is held back while there is none; its status
// is told first.
void LocationService::add(CLLocationManager& manager) {
    std::erase_if(managers_, [](auto& one) { return one.expired(); });
    managers_.push_back(weak(&manager));
    tellAuthorization(manager);
    lookAtRegions();
}

// Hands out owning pointers, so a manager can't die while a caller goes through the list.
std::vector<std::shared_ptr<CLLocationManager>> LocationService::managers() {
    std::lock_guard guard(lock_);
    std::vector<std::shared_ptr<CLLocationManager>> alive;
    for (auto& one : managers_)
        if (auto manager = one.lock()) alive.push_back(std::move(manager));
    return alive;
}

// Permission

bool LocationService::isAlwaysAllowed() const { return enabled_ && authorization_ == kCLAuthorizationStatusAuthorizedAlways; }
// Relies on the order of the enum: 3 (always) and 4 (when in use) both pass. While the user is
// undecided and the switch is on, neither this nor `isRefused` is true.
bool LocationService::isAllowed() const { return enabled_ && authorization_ >= kCLAuthorizationStatusAuthorizedAlways; }
bool LocationService::isRefused() const { return !enabled_ || (!isAllowed() && authorization_ != kCLAuthorizationStatusNotDetermined); }

void LocationService::askFor(CLAuthorizationStatus wanted) {
    std::lock_guard guard(lock_);
    // The exchange stands last, so `isPrompting_` is set only when there really is something to
    // ask. While a question is open, further calls end here and `prompts_` doesn't grow.
    if (!enabled_ || authorization_ != kCLAuthorizationStatusNotDetermined || std::exchange(isPrompting_, true)) return;
    ++prompts_;
    if (answerToPrompt == Answer::None) return;
    const CLAuthorizationStatus answer = answerToPrompt == Answer::Allow ? wanted : kCLAuthorizationStatusDenied;
    mainQueue()->async(weakly(this, [this, answer] {
        std::lock_guard inner(lock_);
        // If `setAuthorization` was called before this ran, it has cleared `isPrompting_`, and the
        // automatic answer is dropped instead of overwriting that choice.
        if (isPrompting_) setAuthorization(answer);
    }));
}

void LocationService::setAuthorization(int32_t status) {
    std::lock_guard guard(lock_);
    // Cleared before the early return, so that even an unchanged status closes the question and a
    // later start can ask again.
    isPrompting_ = false;
    if (authorization_.exchange(knownStatus(status)) == knownStatus(status)) return;
    rememberForLocation(int(knownStatus(status)), "authorization");
    for (auto& manager : managers()) {
        tellAuthorization(*manager);
        manager->tellHowThingsStand();
    }
    // Crossings aren't looked for without the "always" permission; one that happened meanwhile is
    // found here once it is granted.
    lookAtRegions();
}

void LocationService::tellAuthorization(CLLocationManager& manager) {
    manager.tell(
        [status = authorization()](auto& listener, auto& self) { listener.locationManagerDidChangeAuthorizationStatus(self, status); });
}

// Unlike the permission, the switch isn't stored. Managers get no status call for it, only word of
// how things now stand for them.
void LocationService::setEnabled(bool enabled) {
    std::lock_guard guard(lock_);
    if (enabled_.exchange(enabled) == enabled) return;
    for (auto& manager : managers()) manager->tellHowThingsStand();
    lookAtRegions();
}

// Fixes

void LocationService::moveTo(CLLocationCoordinate2D coordinate, double accuracy) { report({make<CLLocation>(coordinate, 0, accuracy)}); }

void LocationService::report(const CLLocations& fixes) {
    std::lock_guard guard(lock_);
    for (auto& manager : managers()) manager->takeFixes(fixes);
    // Regions see the fixes one at a time, so a batch that leads into a region and out again gives
    // both an entry and an exit, though managers got it as one batch.
    for (auto& fix : fixes) {
        fix_ = fix;
        lookAtRegions();
    }
}

/// The phone is still where it was last.
std::shared_ptr<CLLocation> LocationService::measureAgain() {
    if (!fix_) return nullptr;
    const auto old = fix_;
    // Makes a new object instead of changing the old one, so a fix already handed out keeps its
    // own time.
    fix_ = make<CLLocation>(old->coordinate, old->altitude, old->horizontalAccuracy, old->verticalAccuracy, Date::now(), old->course,
                            old->speed);
    return fix_;
}

void LocationService::fail(CLError code) {
    std::lock_guard guard(lock_);
    for (auto& manager : managers())
        if (manager->updating_) manager->tellError(NSError(kCLErrorDomain, code));
}

void LocationService::visit(const CLVisit& visit) {
    std::lock_guard guard(lock_);
    // A visit without the "always" permission is dropped, not kept for later as a crossing is.
    if (!isAlwaysAllowed() || !capabilities.get().visits) return;
    for (auto& manager : managers())
        if (manager->monitorsVisits_) manager->tell([visit](auto& listener, auto& self) { listener.locationManagerDidVisit(self, visit); });
}

// Tracks

void LocationService::replay(Track track) {
    std::lock_guard guard(lock_);
    if (replay_) replay_->invalidate();
    // The first point is reported within this call, so the phone has a position as soon as
    // `replay` returns. An empty track just ends the running replay.
    if (!track.empty()) replayPoint(std::make_shared<const Track>(std::move(track)), 0);
}

// Reports point `index`, which must exist, and sets a timer for the one after it. Speed and course
// are those towards the next point: 111.2 m in 10.5 s gives 10.59 m/s. Points with equal or
// falling times give speed 0 and course -1, which also avoids a division by zero.
void LocationService::replayPoint(std::shared_ptr<const Track> track, size_t index) {
    std::lock_guard guard(lock_);
    const TrackPoint& here = (*track)[index];
    const TrackPoint& next = (*track)[std::min(index + 1, track->size() - 1)];  // at its end the phone stands still
    const double pause = next.seconds - here.seconds;
    const double speed = pause > 0 ? metersBetween(here.coordinate, next.coordinate) / pause : 0;
    const double course = speed > 0 ? courseBetween(here.coordinate, next.coordinate) : -1;
    const double verticalAccuracy = here.elevation ? trackAccuracyInMeters : -1;
    report({make<CLLocation>(here.coordinate, here.elevation.value_or(0), trackAccuracyInMeters, verticalAccuracy, Date::now(), course,
                             speed)});
    MotionService::current().moveAtSpeed(speed);
    // Compares addresses, not values: at the last point `next` was clamped to `here`, while two
    // equal points in a row must not end the replay.
    if (&next == &here) return;
    replay_ = mainQueue()->after(durationFromSeconds(pause), weakly(this, [this, track, index] { replayPoint(track, index + 1); }));
}

// Regions

static std::shared_ptr<CLRegion> copyOfRegion(const CLRegion& region) { return CLRegion::regionFromDictionary(region.dictionary()); }

// Gives nothing when the region was accepted. An undecided permission passes, so a region can be
// stored while the question is open; "when in use" is refused.
std::optional<CLError> LocationService::monitor(const CLRegion& region) {
    if (isRefused() || authorization_ == kCLAuthorizationStatusAuthorizedWhenInUse) return kCLErrorRegionMonitoringDenied;
    const Capabilities can = capabilities;
    const auto* circle = dynamic_cast<const CLCircularRegion*>(&region);
    const bool isPossible = !circle || (CLLocationCoordinate2DIsValid(circle->center) && circle->radius <= can.largestRadius);
    // With room for 20 regions, a 21st identifier is turned away, but replacing one of the 20
    // still works.
    const bool hasRoom = regions_.size() < can.mostRegions || regions_.contains(region.identifier);
    if (!isPossible || !hasRoom || !CLLocationManager::isMonitoringAvailableForClass(region.isa())) return kCLErrorRegionMonitoringFailure;
    // Keeps a copy, so later changes to the caller's object have no effect. The present state is
    // the starting point: being inside already gives no entry, and without a fix a circle starts
    // as unknown.
    regions_[region.identifier] = {copyOfRegion(region), isInside(region)};
    saveRegions();
    return std::nullopt;
}

void LocationService::forget(const std::string& identifier) {
    std::lock_guard guard(lock_);
    if (regions_.erase(identifier)) saveRegions();
}

std::vector<std::shared_ptr<CLRegion>> LocationService::regions() {
    std::lock_guard guard(lock_);
    std::vector<std::shared_ptr<CLRegion>> copies;
    for (auto& [identifier, monitored] : regions_) copies.push_back(copyOfRegion(*monitored.region));
    return copies;
}

void LocationService::setBeaconsNearby(std::vector<CLBeacon> beacons) {
    std::lock_guard guard(lock_);
    beacons_ = std::move(beacons);
    lookAtRegions();
}

std::vector<CLBeacon> LocationService::beaconsIn(const CLBeaconRegion& region) const {
    std::vector<CLBeacon> heard;
    std::copy_if(beacons_.begin(), beacons_.end(), std::back_inserter(heard), [&](auto& beacon) { return region.containsBeacon(beacon); });
    return heard;
}

std::optional<bool> LocationService::isInside(const CLRegion& region) const {
    // Beacon regions need no fix: hearing no matching beacon means outside, not unknown. Whatever
    // isn't a beacon region is cast to a circle below, so a further kind of region needs its own
    // branch before that.
    if (auto* beacons = dynamic_cast<const CLBeaconRegion*>(&region)) return !beaconsIn(*beacons).empty();
    if (!fix_) return std::nullopt;
    return static_cast<const CLCircularRegion&>(region).containsCoordinate(fix_->coordinate);
}

// Compares each region's state now with the remembered one. A first known state is only noted; a
// later change is a crossing. Only the state at each look counts: leaving and returning while
// there is no manager goes unnoticed.
void LocationService::lookAtRegions() {
    if (!isAlwaysAllowed()) return;
    for (auto& [identifier, monitored] : regions_) {
        const std::optional<bool> inside = isInside(*monitored.region);
        if (!inside || inside == monitored.inside) continue;
        const bool isCrossing = monitored.inside.has_value();
        if (isCrossing && managers().empty()) continue;  // the next manager hears of it, as after a launch for that purpose
        // Noted and saved before anybody is told, so a crash afterwards doesn't repeat the
        // crossing at the next launch. It is noted even if the region's flags keep it silent, or
        // the next crossing would be judged against an old state.
        monitored.inside = inside;
        saveRegions();
        if (!isCrossing || !(*inside ? monitored.region->notifyOnEntry : monitored.region->notifyOnExit)) continue;
        const auto crossed =
            *inside ? &CLLocationManagerDelegate::locationManagerDidEnterRegion : &CLLocationManagerDelegate::locationManagerDidExitRegion;
        for (auto& manager : managers())
            manager->tell(
                [crossed, region = copyOfRegion(*monitored.region)](auto& listener, auto& self) { (listener.*crossed)(self, region); });
    }
}

void LocationService::saveRegions() {
    Array saved;
    for (auto& [identifier, monitored] : regions_) {
        Dictionary fields = monitored.region->dictionary();
        // Left out while unknown; the constructor reads the missing field back as unknown.
        if (monitored.inside) fields["inside"] = *monitored.inside;
        saved.emplace_back(std::move(fields));
    }
    rememberForLocation(saved, "regions");
}

}  // namespace dulm

#pragma once
#include "platform/base/value.h"
#include "platform/location/region.h"

namespace dulm {

class ULRBurstRequest;
class ULRRegion;

enum class ULRCollectorState { Idle = 0, Collecting = 2, Undeferred = 3 };  // the last: fixes that could have been held back, and weren't

/// The crossings that led to one trigger.
struct ULRRegionCrossings {
    std::vector<std::shared_ptr<ULRRegion>> triggerRegions;  // all of the kind that were in force
    std::vector<std::shared_ptr<CLRegion>> enteredRegions, exitedRegions;
};

/// What a host application may hand to the location library to watch it at work, for debugging. Called on the main thread.
class ULRMonitor {
public:
    virtual ~ULRMonitor() = default;
    virtual void runningInBackgroundWithIdentifiers(const std::vector<std::string>&) {}  // the oldest work first
    virtual void stoppedInBackgroundSinceDate(Date) {}

    using Fix = std::shared_ptr<CLLocation>;
    virtual void collectedLocations(const CLLocations&, ULRCollectorState, Date /*collectionStart*/, Date /*collectionEnd*/) {}
    virtual void collectedVisitArrival(const Fix& /*arrival*/, const Fix& /*departure*/, Date /*received*/) {}  // one may be null

    virtual void updatedLocationTriggerRegions(const std::vector<std::shared_ptr<CLRegion>>&) {}
    virtual void updatedBeaconTriggerRegions(const std::vector<std::shared_ptr<CLRegion>>&) {}
    virtual void triggeredAtLocation(const Fix&) {}  // by a significant change
    virtual void triggeredByTimeAtLocation(const Fix&) {}
    virtual void triggeredByVisitAtLocation(const Fix&) {}
    virtual void triggeredByLocationRegionAtLocation(const Fix&, const ULRRegionCrossings&) {}
    virtual void triggeredByBeaconRegionAtLocation(const Fix&, const ULRRegionCrossings&) {}

    virtual void updatedBLEScannerState(ULRCollectorState) {}
    virtual void detectedBeacon(const std::string& /*hexadecimal*/, const std::string& /*type*/, int64_t /*RSSI*/, Date) {}
    virtual void reportedLocations(const CLLocations&, const std::string& /*userEmail*/, Date /*reportStart*/, Date /*reportEnd*/) {}
    virtual void reportedBeaconLocation(const Fix&, size_t /*beaconCount*/, const std::string& /*userEmail*/, Date, Date) {}
    virtual void burstingWithRequests(const std::vector<std::shared_ptr<ULRBurstRequest>>&) {}  // none: no burst
};

/// A component that tells the monitor what it does.
class ULRMonitorable {
public:
    virtual ~ULRMonitorable() = default;
    virtual void updateMonitorState() = 0;  // at once, whether or not anything has changed
};

/// Who knows the monitor. Asked on any thread, with the component's lock held.
class ULRMonitorableDelegate {
public:
    virtual ~ULRMonitorableDelegate() = default;
    virtual std::shared_ptr<ULRMonitor> monitor() = 0;  // mostly null
};

}  // namespace dulm

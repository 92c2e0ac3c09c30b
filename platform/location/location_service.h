#pragma once
#include "platform/location/location_manager.h"
#include "platform/location/track.h"

namespace dulm {

/// The phone's location service from the world's side: where the phone is, and what its user allows. Tests and the simulator say it here;
/// the application hears of it through its `CLLocationManager`s.
///
///     auto& service = LocationService::current();
///     service.setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
///     service.moveTo({47.37, 8.54});
///
/// At first the phone doesn't know where it is, and nobody has been asked. The permission and the monitored regions are remembered from
/// one launch to the next. May be used on any thread.
class LocationService : public NSObject {
public:
    static LocationService& current() { return shared<LocationService>(); }
    LocationService();
    ~LocationService() override;

    struct Capabilities {
        bool significantChanges = true, circularRegions = true, beacons = true, visits = true;
        bool deferredUpdates = true;
        bool alwaysAuthorization = true;  // may be asked for apart; older systems know only one permission
        double largestRadius = 400'000;  // metres
        size_t mostRegions = 20;
    };
    Property<Capabilities> capabilities;

    // The user

    enum class Answer { Allow, Deny, None };  // None: the question stays on the screen until `setAuthorization`
    std::atomic<Answer> answerToPrompt = Answer::Allow;
    int prompts() const { return prompts_; }  // how often the user has been asked
    void setAuthorization(int32_t status);    // what is no CLAuthorizationStatus counts as denied
    CLAuthorizationStatus authorization() const { return authorization_; }
    void setEnabled(bool enabled);  // the switch for the whole phone
    bool isEnabled() const { return enabled_; }

    // The world

    void moveTo(CLLocationCoordinate2D coordinate, double accuracy = 5);
    void report(const CLLocations& fixes);  // just these, with their own times, in one batch
    /// A fix at each point of the track when its time has come, from now on, and the fitting motion activity. Ends the replay before.
    void replay(Track track);
    void visit(const CLVisit& visit);
    void setBeaconsNearby(std::vector<CLBeacon> beacons);
    void fail(CLError code);  // to the managers that wait for updates

    std::vector<std::shared_ptr<CLLocationManager>> managers();  // that are alive, the oldest first

private:
    friend class CLLocationManager;
    struct Monitored {
        std::shared_ptr<CLRegion> region;
        std::optional<bool> inside;
    };
    void add(CLLocationManager& manager);
    bool isAllowed() const;
    bool isAlwaysAllowed() const;
    bool isRefused() const;
    void askFor(CLAuthorizationStatus wanted);
    void tellAuthorization(CLLocationManager& manager);
    std::shared_ptr<CLLocation> measureAgain();
    void replayPoint(std::shared_ptr<const Track> track, size_t index);

    std::optional<CLError> monitor(const CLRegion& region);  // why not
    void forget(const std::string& identifier);
    std::vector<std::shared_ptr<CLRegion>> regions();
    std::vector<CLBeacon> beaconsIn(const CLBeaconRegion& region) const;
    std::optional<bool> isInside(const CLRegion& region) const;
    void lookAtRegions();
    void saveRegions();

    Property<CLLocationManager::Interception> interception_;
    std::atomic<CLAuthorizationStatus> authorization_;
    std::atomic<bool> enabled_ = true;
    std::atomic<int> prompts_ = 0;
    Lock lock_;  // guards what follows, and the managers
    bool isPrompting_ = false;
    std::vector<std::weak_ptr<CLLocationManager>> managers_;
    std::shared_ptr<CLLocation> fix_;
    std::vector<CLBeacon> beacons_;
    std::map<std::string, Monitored> regions_;
    std::shared_ptr<Timer> replay_;
};

}  // namespace dulm

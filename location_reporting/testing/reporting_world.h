#pragma once
#include "location_reporting/records/location.h"
#include "location_reporting/runtime/background_observer.h"
#include "location_reporting/runtime/errors.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {

/// Keeps what would go to analytics.
class RecordedErrors : public virtual ULRErrorTracker {
public:
    void trackError(const NSError& error, const std::string& function, int line) override;
    std::vector<int64_t> codes();

private:
    Lock lock_;
    std::vector<int64_t> codes_;
};

/// A phone with what every component of the location library is handed. With a home folder, a second world is the next launch.
struct ReportingWorld : SimulatedWorld {
    explicit ReportingWorld(uint64_t seed = Simulation::usualSeed, const std::string& home = "");

    struct Host : ULRMonitorableDelegate {
        std::shared_ptr<ULRMonitor> monitor() override { return itsMonitor; }
        std::shared_ptr<ULRMonitor> itsMonitor;
    };
    const std::shared_ptr<Host> host = std::make_shared<Host>();
    const std::shared_ptr<RecordedErrors> errors = std::make_shared<RecordedErrors>();
    std::shared_ptr<ULRBackgroundObserver> observer;

    size_t logged(const std::string& part);  // how many lines on the console contain that
    void runOutOfBackgroundTime();           // the user leaves, and the system's patience ends
};

/// A good fix, that many seconds old, with nothing attached.
std::shared_ptr<ULRLocation> sampleLocation(double age = 0, CLLocationCoordinate2D coordinate = {47.37, 8.54});
/// One with something of every kind attached.
std::shared_ptr<ULRLocation> richLocation();

}  // namespace dulm

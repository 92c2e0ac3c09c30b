#include "location_reporting/testing/reporting_world.h"

#include "platform/system/system_log.h"

namespace dulm {

void RecordedErrors::trackError(const NSError& error, const std::string&, int) {
    std::lock_guard guard(lock_);
    codes_.push_back(error.code());
}

std::vector<int64_t> RecordedErrors::codes() {
    std::lock_guard guard(lock_);
    return codes_;
}

ReportingWorld::ReportingWorld(uint64_t seed, const std::string& home) : SimulatedWorld(seed) {
    if (!home.empty()) NSFileManager::defaultManager().setHomeFolder(home);
    UIApplication::sharedApplication().finishLaunching();
    observer = ULRBackgroundObserver::create(host);
}

size_t ReportingWorld::logged(const std::string& part) {
    const auto lines = SystemLog::system().lines();
    return std::count_if(lines.begin(), lines.end(), [&](auto& line) { return line.message.find(part) != std::string::npos; });
}

void ReportingWorld::runOutOfBackgroundTime() {
    UIApplication::sharedApplication().enterBackground();
    run(UIApplication::backgroundTimeLimit + 1s);
}

std::shared_ptr<ULRLocation> sampleLocation(double age, CLLocationCoordinate2D coordinate) {
    return ULRLocation::create({.location = make<CLLocation>(coordinate, 400, 10, 5, Date::now() - age)});
}

std::shared_ptr<ULRLocation> richLocation() {
    auto fields = sampleLocation(0.123456789)->fields();
    fields.placeReports = {ULRPlaceReport::create({.placeID = "home",
                                                   .reportType = ULRPlaceReportType::AtPlace,
                                                   .reportSource = ULRPlaceReportSource::InferredGeofencing,
                                                   .appSpecificTag = "",
                                                   .payload = make<ULRPlaceReportPayload>(),
                                                   .region = ULRCircularRegion::create(fields.location->coordinate, 50, "garden")})};
    fields.beacons = {
        ULRBLEBeacon::create(ULRBLEIBeaconUUID::create("68753A44-4D6F-1226-9C60-0050E4C00067", 1, 2), -70, 256),
        ULRBLEBeacon::create(make<ULRBLEVelBeaconV1UUID>(Data("12345")), -60, -4),
        ULRBLEBeacon::create(make<ULRBLEVelBeaconV3UUID>(Data("0123456789abcdef")), -50, 0),
    };
    fields.motionActivities = {make<ULRMotionActivity>(CMMotionActivity{.startDate = Date::now(), .stationary = true, .automotive = true})};
    fields.powerReading = ULRPowerReading::create(0.3F, ULRCharging::AC, Date::now());
    fields.source = ULRLocationSourceVisitArrival;
    fields.sourceTimestamp = Date::now();
    return ULRLocation::create(fields);
}

}  // namespace dulm

// What the library reads from outside: advertisements of any device nearby, and cache files that may be damaged. Nothing may crash or hang;
// a file that is refused must be gone, and what was taken from one must be fit to be described, judged and written again.
#include "location_reporting/records/beacon_info.h"
#include "location_reporting/runtime/logger.h"
#include "location_reporting/testing/list_cache.h"
#include "location_reporting/testing/reporting_world.h"

using namespace dulm;

namespace {

void readAsAdvertisement(const Data& input) {
    // With the lowest bit set the frame is 18 or 19 bytes long, as the next bit says: 1 in
    // input[0] gives 18, 3 gives 19. Otherwise it has 0 to 31 bytes, so 40 in input[1] gives 8.
    const Data frame = input.subdata(3, input[0] & 1 ? 18 + (input[0] >> 1 & 1) : input[1] % 32);
    const std::string company = input[0] & 4 ? "\xff\xff" : "";
    // Starts right behind what the frame has taken, so the two don't share bytes.
    const Data manufacturerData(company + input.subdata(3 + frame.size(), 23).string());
    ULRPEBeaconInfo::ServiceData services;
    if (input[0] & 8) services[ULRPEBeaconInfo::velBeaconVBv2ServiceID] = frame;
    if (input[0] & 16) services[ULRPEBeaconInfo::velBeaconV3ServiceID] = frame;

    const auto info = ULRPEBeaconInfo::parseVelBeaconManufacturerData(manufacturerData, int8_t(input[2]), services);
    // What isn't a beacon still goes through the telemetry check. Its answer is dropped, since it
    // just has to survive the input.
    if (!info) return void(ULRPEBeaconInfo::isTelemetryFrame(services));
    if (info->beaconID.beaconID.size() != 16) fail("an identifier of another length: " + info->description());
}

/// Mostly a good file with a few bytes changed: random bytes never get as far as the records.
Data damagedFile(const Data& input) {
    // A first byte below 32 passes the rest on as the whole file, without the good one.
    if (input[0] < 32) return input.subdata(1);
    const Array content{richLocation(), ULRBeaconRegion::create("68753A44-4D6F-1226-9C60-0050E4C00067", 1, 2, "door")};
    std::string bytes = NSKeyedArchiver::archivedData(Dictionary{{"cacheIdentifier", "a"}, {"cacheContent", content}})->string();
    // One to four changes of three bytes: two for the position, high byte first, and one for the
    // new value. The bytes 1, 2, 65 put 'A' at 258 modulo the length of the file.
    const Data changes = input.subdata(1, 3 * (1 + input[0] % 4));
    for (size_t at = 0; at + 3 <= changes.size(); at += 3)
        bytes[(changes[at] << 8 | changes[at + 1]) % bytes.size()] = char(changes[at + 2]);
    return Data(std::move(bytes));
}

void use(const ULRLocation& location) {
    const double longitude = ULRNormalizedLongitude(location.coordinate().longitude);
    if (std::abs(longitude) > 180) fail("a longitude out of range");
    const int32_t latitude = ULRLatitudeE7FromCoordinate(location.coordinate());
    // In units of 1e-7 degrees the pole is at 900,000,000. A place beyond it may come out of a
    // file, as long as it isn't reportable.
    if (location.reportable() && (latitude > 900'000'000 || latitude < -900'000'000)) fail("a place beyond the pole is reportable");
    // The results don't matter here or for the hash; a broken object would show by crashing.
    for (auto& beacon : location.beacons) beacon->uuid->bytes();
    location.hash();
}

void readAsCacheFile(ReportingWorld& world, const Data& bytes) {
    auto& files = NSFileManager::defaultManager();
    const std::string path = pathAppending(files.cachesFolder(), "ListCache-a");
    if (!files.write(bytes, path, false)) fail("no room for the file");
    const auto open = [&] { return ULRPersistentCache::create<ListCache>({"a", world.observer, world.errors}); };

    const auto cache = open();
    const Array elements = cache->elements();
    // An outcome of 0 stands for an accepted file, so the file must exist exactly then. The
    // outcome is looked up after elements() has asked for the content.
    if (files.exists(path) != (cache->readOutcomes.at(0) == 0)) fail("a refused file stays, or an accepted one is gone");
    ulrDescription(elements);
    for (auto& element : elements)
        if (const auto location = element.object<ULRLocation>()) use(*location);

    cache->add(sampleLocation());
    // Without this wait the second cache below could read the file before the new location is in
    // it.
    cache->waitForIOFinished();
    if (cache->writeFailures.empty() && open()->elements().size() != elements.size() + 1) fail("what was written can't be read");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    // The first three bytes steer how the rest is used, and input[2] is read without a further
    // check.
    if (size < 3) return 0;
    const Data input(bytes, size);
    ReportingWorld world;
    ULRLogger::sharedLogger().consoleLogLevel = ULRLogLevel::Off;
    readAsAdvertisement(input);
    readAsCacheFile(world, damagedFile(input));
    // A complaint counts as a failure even when nothing has crashed.
    for (const auto& complaint : world.complaints()) fail(complaint);
    return 0;
}

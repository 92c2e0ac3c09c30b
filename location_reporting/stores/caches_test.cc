#include <gmock/gmock.h>

#include "location_reporting/stores/beacon_trigger_cache.h"
#include "location_reporting/stores/burst_request_cache.h"
#include "location_reporting/stores/location_caches.h"
#include "location_reporting/testing/reporting_world.h"

namespace dulm {
using namespace testing;

namespace {

template <class Cache>
std::shared_ptr<Cache> openCache(ReportingWorld& world) {
    return ULRPersistentCache::create<Cache>({"allidentities", world.observer, world.errors});
}

template <class Cache>
void expectRefused(const Value& content, int64_t code) {
    ReportingWorld world;
    const auto cache = openCache<Cache>(world);
    cache->waitForIOFinished();
    const std::string path = *cache->cacheFilePath();
    const auto bytes = NSKeyedArchiver::archivedData(Dictionary{{"cacheIdentifier", "allidentities"}, {"cacheContent", content}});
    ASSERT_TRUE(NSFileManager::defaultManager().write(*bytes, path));
    openCache<Cache>(world)->waitForIOFinished();
    EXPECT_THAT(world.errors->codes(), ElementsAre(code));
    EXPECT_FALSE(NSFileManager::defaultManager().exists(path));
}

}  // namespace

TEST(LocationCaches, TakeWhatLiesInTheRecentPast) {
    ReportingWorld world;
    const auto reported = openCache<ULRLastReportedLocationCache>(world);
    const auto visit = openCache<ULRLastVisitArrivalCache>(world);
    const struct {
        double age, latitude;
        bool asReported, asVisit;
    } cases[] = {{-1, 0, false, false},    {0, 0, false, false},       {86'399, 0, true, true},
                 {86'401, 0, false, true}, {172'801, 0, false, false}, {10, 91, false, true}};
    for (auto& one : cases) {
        const auto location = sampleLocation(one.age, {one.latitude, 0});
        EXPECT_EQ(reported->isCacheableSingleLocation(*location), one.asReported) << one.age;
        EXPECT_EQ(visit->isCacheableSingleLocation(*location), one.asVisit) << one.age;
    }
}

TEST(BeaconTriggerCache, KeepsTheLastHourAlsoWhenAnEntryOvertakesTheFile) {
    for (int seed = 0; seed < seeds(20); ++seed) {
        ReportingWorld world(seed);
        const Date now = Date::now();
        const auto door = ULRBeaconRegion::create("68753A44-4D6F-1226-9C60-0050E4C00067", "door");
        for (const double age : {10, 3540, 3660, -1, 20}) {
            const auto cache = openCache<ULRBeaconTriggerCache>(world);
            cache->addTriggeredBeaconRegion(door, now - age);
            cache->waitForIOFinished();
        }
        const auto cache = openCache<ULRBeaconTriggerCache>(world);
        std::vector<double> ages;
        for (auto& entry : cache->beaconTriggerEntries()) ages.push_back(now - entry->triggerTimestamp);
        EXPECT_THAT(ages, ElementsAre(3540, 20, 10));

        cache->setTestingNowDate(now + 7200);
        EXPECT_THAT(cache->beaconTriggerEntries(), IsEmpty());
        cache->waitForIOFinished();
        EXPECT_FALSE(NSFileManager::defaultManager().exists(*cache->cacheFilePath()));
    }
}

TEST(ListCaches, DeleteAFileOfTheWrongShape) {
    for (const Value& content : {Value(Dictionary{{"a", 1}}), Value(Array{1})}) {
        expectRefused<ULRBeaconTriggerCache>(content, 1830);
        expectRefused<ULRBurstRequestCache>(content, 6100);
    }
}

}  // namespace dulm

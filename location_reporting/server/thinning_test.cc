/*
 * Checks the thinning rules on lists built from an age and a distance north of home, so that
 * expected results can be worked out by hand. Merging is tested directly on a few candidates; the
 * whole sequence goes through groomed(), which thins a copy and leaves the input for comparison.
 */
#include "location_reporting/server/thinning.h"

#include <gmock/gmock.h>

#include "location_reporting/testing/reporting_world.h"

namespace dulm {
using namespace testing;

namespace {

struct Thinning : Test, ReportingWorld {
    using Location = std::shared_ptr<ULRLocation>;

    /// So many seconds old, so many metres north of home.
    static Location at(double age, double meters = 0, ULRLocation::Fields more = {}, double accuracy = 10) {
        more.location =
            make<CLLocation>(CLLocationCoordinate2D{47 + ULRLatitudeDegreesFromMeters(meters), 8}, 400, accuracy, 5, Date::now() - age);
        return ULRLocation::create(more);
    }
    // A negative distance means no region; 0 is a region around home. The radius is 20 metres.
    static std::shared_ptr<ULRPlaceReport> report(double age, double regionMeters = -1) {
        const auto region = regionMeters < 0 ? nullptr : ULRCircularRegion::create(at(0, regionMeters)->coordinate(), 20, "region");
        return ULRPlaceReport::create({.placeID = "place",
                                       .reportType = ULRPlaceReportType::AtPlace,
                                       .reportSource = ULRPlaceReportSource::Inferred,
                                       .timestamp = Date::now() - age,
                                       .region = region});
    }
    static std::vector<int> agesOf(const ULRLocations& locations) {
        std::vector<int> ages;
        for (auto& one : locations) ages.push_back(int(std::lround(-one->timestamp().sinceNow())));
        return ages;
    }
    static ULRLocations groomed(ULRLocations locations) {
        groomLocations(locations, Date::now());
        return locations;
    }
};

}  // namespace

TEST_F(Thinning, KeepsOneLocationAMinuteOfTheLastDay) {
    EXPECT_THAT(agesOf(groomed({at(-1), at(86'401), at(86'399), at(0)})), ElementsAre(86'399, 0));
    // Built with the newest first, so sorting is tested too. All are equally accurate and carry
    // nothing more, so 160 stands for 140 and 120 as well.
    ULRLocations dense;
    for (int age = 0; age <= 180; age += 20) dense.push_back(at(age, age));
    EXPECT_THAT(agesOf(groomed(dense)), ElementsAre(180, 160, 100, 40)) << "the oldest of each run that is as good as the rest";
}

TEST_F(Thinning, ChoosesTheFixThatStandsForItsMinute) {
    const auto walk = make<ULRMotionActivity>(CMMotionActivity{.startDate = Date::now(), .walking = true});
    const ULRLocation::Fields visit{.source = ULRLocationSourceVisitArrival}, moving{.motionActivities = {walk}};
    // In the first case nobody has motion, so the visit wins by Places and Visit. In the second
    // the visit lacks motion, and the accurate one wins before visits alone are considered. In the
    // last the reported place holds just the less accurate candidate, 20 against 10, so accuracy
    // decides and the first is taken.
    const struct {
        const char* what;
        ULRLocations candidates;
        size_t chosen;
    } cases[] = {
        {"a visit, though less accurate", {at(20, 0), at(10, 0, visit, 50)}, 1},
        {"the accurate one, when only that tells the motion", {at(20, 0, visit, 50), at(10, 0, moving)}, 1},
        {"the older of two equals", {at(20), at(10)}, 0},
        {"the one near the place that was reported", {at(20, 0), at(10, 500, {.placeReports = {report(10, 500)}}, 20), at(5, 900)}, 0},
    };
    // Compared by time, because merging returns a new object and not the candidate itself.
    for (auto& one : cases)
        EXPECT_EQ(bestMergedMetadataLocationForCandidates(one.candidates)->timestamp(), one.candidates[one.chosen]->timestamp())
            << one.what;
}

TEST_F(Thinning, HandsPlaceReportsOnWhereTheyApply) {
    // From a fix 40 seconds later and 100 metres off to the more accurate one.
    const auto countAfterMerge = [](const std::shared_ptr<ULRPlaceReport>& place) {
        // The first wins by its accuracy of 5 against 10. The report without a region is 40
        // seconds away from it, within the 60 allowed.
        const ULRLocations run{at(50, 0, {}, 5), at(10, 10, {.placeReports = {place}})};
        return bestMergedMetadataLocationForCandidates(run)->placeReports.size();
    };
    EXPECT_EQ(countAfterMerge(report(10)), 1u);
    EXPECT_EQ(countAfterMerge(report(10, 0)), 1u);
    // The region reaches from 5 to 45 metres north. At 0 just the report without a region is
    // handed on, at 10 metres both are.
    const auto far = at(10, 25, {.placeReports = {report(10, 25), report(10)}});
    EXPECT_EQ(mergeMetadataFromLocation(*far, *at(50, 0))->placeReports.size(), 1u) << "the region doesn't reach so far";
    EXPECT_EQ(mergeMetadataFromLocation(*far, *at(50, 10))->placeReports.size(), 2u);
}

TEST_F(Thinning, DropsWhatTellsLeastWhenTooManyWait) {
    const ULRLocation::Fields visit{.source = ULRLocationSourceVisitDeparture};
    // A hundred, three minutes apart: thirty at one point with a visit among them, thirty within some metres, and forty on the way.
    ULRLocations locations;
    for (int i = 0; i < 100; ++i) {
        // In the second group neighbours differ by 1 or 3 metres: too far to be identical, near
        // enough to be stationary. The first group loses 29 and leaves 71, the second loses 11,
        // and at 60 the thinning stops before it reaches the forty on the way.
        const double meters = i < 30 ? 0 : i < 60 ? 1000 + i % 4 : i * 100;
        locations.push_back(at((100 - i) * 180, meters, i == 10 || i == 45 ? visit : ULRLocation::Fields{}));
    }
    const ULRLocations kept = groomed(locations);
    EXPECT_EQ(kept.size(), mostLocationsToUpload);
    EXPECT_EQ(std::count_if(kept.begin(), kept.end(), [](auto& one) { return one->source != 0; }), 2);
    EXPECT_EQ(kept.back(), locations.back());
    EXPECT_EQ(std::count_if(kept.begin(), kept.end(), [](auto& one) { return one->timestamp().sinceNow() > -40 * 180 - 1; }), 40);

    locations.clear();  // none at the same place as another, nor half an hour apart
    // Neither distance rule finds anything here, so half hours decide. Visits stay and mark their
    // anchor again and again, so the marking stops with 99 left, and the last cut in
    // groomLocations brings them down to 60.
    for (int i = 0; i < 200; ++i) locations.push_back(at((200 - i) * 61, i * 100, i % 3 == 0 ? visit : ULRLocation::Fields{}));
    const ULRLocations culled = groomed(locations);
    EXPECT_LE(culled.size(), mostLocationsToUpload);
    EXPECT_EQ(culled.back(), locations.back());
}

}  // namespace dulm

// The watch's side of it: the provider, and the one-shot service that feeds it.

#include <gmock/gmock.h>

#include "assistant/location/fused_location_provider.h"
#include "assistant/location/location_manager.h"
#include "foundation/config/service_locator.h"
#include "foundation/config/user_preferences.h"
#include "platform/location/location_service.h"
#include "platform/system/device.h"
#include "simulator/watch/apps/apps.h"
#include "simulator/watch/apps/location.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/link_world.h"

namespace dulm {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
constexpr CLLocationCoordinate2D start{47, 8};

// Links a simulated phone to a watch whose location app the tests drive through `wearer` and read
// through `fixes`. Times are in seconds after `began`, and each read first runs the world for 2 s.
struct LocatedWatch : LinkWorld {
    struct Module : ServiceModule {
        void configure() override { bindProtocol<BXRLocationRequestListener, BXRFusedLocationProvider>(); }
    };
    LocatedWatch() {
        UIApplication::sharedApplication().finishLaunching(true);  // so that only the watch wakes the location service
        BXRServiceLocator::sharedInstance().configureWithModules({make<Module>()});
        service.setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        // `app` is a bare pointer, so `watchParts` has to hold `made` for as long as the tests use
        // it.
        onWatch = [this](auto&) {
            const auto store = make<watch::DataStore>(watch);
            const auto made = make<watch::Location>(store);
            watch::install(made, *watch, *store);
            app = made.get();
            watchParts = {store, made};
        };
        open();
        EXPECT_TRUE(runUntil([this] { return isConnected(); }));
        manager.userReportsLocation = [] { return true; };
    }
    void wearer(const char* deed) {
        atWatch([this, deed] { app->act(deed, {}); });
        run(2s);
    }
    void offer(double seconds) { offerLocationToWatch(make<CLLocation>(start, 0, 5, -1, began + seconds)); }
    /// What the watch has got since the last call.
    Array fixes() {
        run(2s);
        Array all;
        atWatch([&] { all = *app->report()["fixes"].getIf<Array>(); });
        run(1ms);
        // The app's report lists the fixes since its start, so those that earlier calls returned
        // are cut off the front: with 3 seen and a report of 5, the last 2 are left.
        all.erase(all.begin(), all.begin() + ptrdiff_t(seen));
        seen += all.size();
        return all;
    }
    std::vector<double> times() {
        std::vector<double> all;
        for (const Value& fix : fixes()) all.push_back(std::round(Date::since1970(fix["milliseconds"].real() / 1000) - began));
        return all;
    }
    bool isLocating() {
        const auto all = service.managers();
        return std::any_of(all.begin(), all.end(), [](auto& one) { return one->activities().updates; });
    }

    LocationService& service = LocationService::current();
    JEULocationManager& manager = JEULocationManager::sharedLocationManager();
    const Date began = Date(std::floor(Date::now().sinceReferenceDate()));
    watch::Location* app = nullptr;
    size_t seen = 0;
};

TEST(WatchLocation, TheWatchFollowsAWalk) {
    LocatedWatch world;
    world.wearer("ask");
    Track track;
    // A walk at 1.5 m a second: 61 points, the last 900 m from the start.
    for (int second = 0; second <= 600; second += 10) track.push_back({coordinateFrom(start, second * 1.5), double(second)});
    world.service.replay(track);
    UIApplication::sharedApplication().enterForeground();
    world.run(400s);

    const Array fixes = world.fixes();
    ASSERT_EQ(fixes.size(), 4u);  // one for each time that the phone has looked
    // Looks are 125 s apart, so they fall at about 0, 125, 250 and 375 s, within the 400 s; the
    // last fix is due 562.5 m from the start, give or take 25.
    for (size_t i = 0; i < fixes.size(); ++i)
        EXPECT_NEAR(metersBetween(start, {fixes[i]["latitude"].real(), fixes[i]["longitude"].real()}), double(i) * 125 * 1.5, 25);

    world.service.setAuthorization(kCLAuthorizationStatusAuthorizedWhenInUse);
    world.run(200s);
    EXPECT_THAT(world.fixes(), IsEmpty());
}

TEST(WatchLocation, FixesGoOutWhileWantedAndTwentySecondsApart) {
    LocatedWatch world;
    // Not sent, as nobody has asked, yet kept: it's the 0 that the ask below brings.
    world.offer(0);
    EXPECT_THAT(world.times(), IsEmpty());
    world.wearer("ask");
    // After 0, 19.9 is too early and 20.0 just late enough; 5.0 is older than what went out; 41.0
    // is 21 s on; 45.0 comes only 4 s after that and is held back.
    for (const double seconds : {19.9, 20.0, 5.0, 41.0, 45.0}) world.offer(seconds);
    EXPECT_THAT(world.times(), ElementsAre(0, 20, 41));
    // An ask gets the latest fix at once, here 45, though the one before is only 4 s older.
    world.wearer("ask");
    EXPECT_THAT(world.times(), ElementsAre(45));
    world.wearer("stop");
    world.offer(100);
    EXPECT_THAT(world.times(), IsEmpty());
}

TEST(WatchLocation, WhoAsksHasANewFixWithinFiveSeconds) {
    LocatedWatch world;
    world.service.moveTo(start, 200);  // so poor that the phone tries for a better one as long as it may
    world.offer(0);
    world.wearer("ask");
    EXPECT_FALSE(world.isLocating()) << "there is a recent one";
    EXPECT_THAT(world.times(), ElementsAre(0));
    // By now the fix from 0 is too old to do, so the ask sends it once more and begins a search as
    // well.
    world.run(120s);
    world.wearer("ask");
    EXPECT_TRUE(world.isLocating());
    // With the 2 s in `wearer` and the 2 s in `times`, this makes five seconds since the ask, by
    // which the search must have ended.
    world.run(1s);
    EXPECT_THAT(world.times(), ElementsAre(0, testing::Gt(120)));
    EXPECT_FALSE(world.isLocating());

    world.run(120s);
    // Asks 2 s apart, read 8 s after the first. If each began the five seconds anew, the last
    // would end only at 9 s, too late for this read.
    for (int i = 0; i < 3; ++i) world.wearer("ask");  // who can't wait
    EXPECT_THAT(world.times(), Contains(testing::Gt(240)));

    world.engine.setWallClock(Date::now() - 24 * 3600);
    world.wearer("ask");
    world.run(1s);
    // Just the new fix, dated a day before `began`. The earlier ones now lie in the future and
    // aren't sent again.
    EXPECT_THAT(world.times(), ElementsAre(testing::Lt(0)));
}

TEST(WatchLocation, OnlyTheWatchThatHasAskedHearsOfItAndOnlyWhatTheUserShares) {
    LocatedWatch world;
    world.wearer("ask");
    world.offer(0);
    EXPECT_THAT(world.times(), ElementsAre(0));
    BXRSettingsManager::sharedInstance().clearPreviousTessalineDeviceInformation();  // as another watch is paired
    // 30 s after the last one, so the spacing alone wouldn't hold it back: the wish went with the
    // old watch.
    world.offer(30);
    EXPECT_THAT(world.times(), IsEmpty());

    world.manager.userReportsLocation = [] { return false; };
    world.run(120s);
    world.wearer("ask");
    EXPECT_FALSE(world.isLocating());
    EXPECT_THAT(world.times(), IsEmpty());
}

TEST(WatchLocation, ARequestThatIsGarbageEndsTheWish) {
    LocatedWatch world;
    world.wearer("ask");
    BXRWearableService::sharedInstance().locationProvider()->handleMessageWithRequestId(
        1, appKeyProtoForHomeApp(), "com/quemba/brisken/location/fused/wearable/LOCATION_REQUESTS", Data("\xff\xff"));
    // The ask had set the wish; a message that can't be read counts as asking for nothing.
    EXPECT_EQ(BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefWatchWantsLocationUpdates), Value(0));
}

TEST(WatchLocation, TheBundleHasItsFieldsInOrder) {
    const CLLocation fix(start, 0, 5, -1, Date::since1970(1'700'000'000.9876));
    const auto bundle = BXRFusedLocationProvider::buildDataBundleForLocation(fix);
    std::vector<std::string> names;
    for (auto&& field : bundle->fieldArray()) names.push_back(field->name());
    EXPECT_THAT(names, ElementsAre("PROVIDER", "LATITUDE", "LONGITUDE", "TIME_NS", "ELAPSED_REALTIME_NS", "ACCURACY", "SPEED", "MOCK"));
    // The value is in milliseconds, and cut off, not rounded: .9876 s gives 987 and not 988.
    EXPECT_EQ(valueInBundle(*bundle, "TIME_NS")->valueLong(), 1'700'000'000'987);
    EXPECT_EQ(valueInBundle(*bundle, "SPEED")->valueFloat(), -1);
}

TEST(CurrentLocation, EndsAtAGoodFixOrAtTheTimeout) {
    // An accuracy below 200 ends it at once, so 199 does and 200 itself waits for the timeout of
    // 10 s. On a full battery even 5 m waits that long.
    const struct {
        double accuracy;
        UIDeviceBatteryState battery;
        double seconds;
    } cases[] = {{199, UIDeviceBatteryStateUnplugged, 0}, {200, UIDeviceBatteryStateUnplugged, 10}, {5, UIDeviceBatteryStateFull, 10}};
    for (const auto& one : cases) {
        LocatedWatch world;
        world.wearer("ask");
        world.service.moveTo(start, one.accuracy);
        UIDevice::current().setBattery(1, one.battery);
        const auto retriever = make<BXRCurrentLocationService>();
        retriever->shortCircuitAccuracy = 200;
        std::vector<double> ends;
        retriever->retrieveLocationWithCompletion([&, from = Date::now()](auto& fix, auto&) {
            EXPECT_EQ(fix->horizontalAccuracy, one.accuracy);
            ends.push_back(std::round(Date::now() - from));
        });
        world.run(30s);
        EXPECT_THAT(ends, ElementsAre(one.seconds));
        EXPECT_EQ(world.fixes().size(), 1u);
        EXPECT_FALSE(world.isLocating());
    }
}

TEST(CurrentLocation, OnlyTheLastCompletionIsCalledAndItMayBeginAgain) {
    SimulatedWorld world;
    LocationService::current().moveTo(start);
    const auto retriever = make<BXRCurrentLocationService>();
    std::vector<std::string> calls;
    const auto note = [&](const char* name) {
        return [&calls, name](auto&, const NSError& error) { calls.push_back(error ? format("%@: %d", name, error.code()) : name); };
    };
    retriever->retrieveLocationWithCompletion(note("aborted"));
    retriever->abort();
    retriever->retrieveLocationWithCompletion(note("replaced"));
    world.run(5s);
    retriever->retrieveLocationWithCompletion([&](auto&, auto&) { retriever->retrieveLocationWithCompletion(note("again")); });
    world.run(19s);
    EXPECT_THAT(calls, IsEmpty());
    LocationService::current().fail(kCLErrorDenied);
    world.run(30s);
    // 1 is `kCLErrorDenied`. Just the request begun from within the third one's completion is
    // noted; the aborted and the replaced ones stay silent.
    EXPECT_THAT(calls, ElementsAre("again: 1"));
}

}  // namespace
}  // namespace dulm

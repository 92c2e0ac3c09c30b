/*
 * Runs the updater in the simulated world and judges it mostly by the files that the phone asks
 * its hosts for. The world here has a bare watch that states its build in one stored item, which
 * the phone reads when a check begins. A test then either calls the updater directly with the time
 * checks off, or sets the clock and lets the watch poll. The names of the fetched files show how
 * far the check went and which variants it chose.
 */
#include "watch_faces/transfer/hvq_core_updater.h"

#include <gmock/gmock.h>

#include "foundation/config/user_preferences.h"
#include "platform/text/calendar.h"
#include "watch_faces/testing/faces_world.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/settings_manager.h"

namespace dulm {
namespace {

using testing::Contains;
using testing::EndsWith;
using testing::IsEmpty;

constexpr const char* folder = "/dulm_ios/hvqcore/";
constexpr double anHour = 3600, aDay = 24 * anHour;

// By default this is a signed build without named interfaces, at version 100, so that an offer of
// 101 is just newer.
struct WatchsBuild {
    int32_t version = 100;
    std::string name = "1.0", type = "user", home = "1.3";
    std::vector<std::string> interfaces;
};

struct UpdateWorld : FacesWorld {
    explicit UpdateWorld(const WatchsBuild& build = {}) : FacesWorld(Bare) {
        using Util = BXRDataBundleUtil;
        const auto info = make<BFZDataBundle>();
        info->setFieldArray({Util::buildIntFieldWithName("HVQ_CORE_VERSION_CODE", build.version),
                             Util::buildStringFieldWithName("HVQ_CORE_VERSION_NAME", build.name),
                             Util::buildStringFieldWithName("BUILD_TYPE", build.type),
                             Util::buildStringFieldWithName("HOME_VERSION_NAME", build.home),
                             Util::buildStringArrayFieldWithName("SUPPORTED_ABIS", build.interfaces)});
        // The watch writes the item itself, and the two seconds in `atWatch` give it time to reach
        // the phone.
        atWatch([&](auto& store) { store.write("settings/home_info", info->data()); });
        // Version 0 isn't newer than any build used here, so a check stops after the metadata
        // unless a test offers something else.
        offer(R"({"package_id": "p", "version_code": 0})");
    }
    void offer(const std::string& json) {
        // All three files hold the same text, so only the fetched name tells which one the updater
        // chose.
        for (const std::string name : {"metadata.json", "dogfood_metadata.json", "test_metadata.json"}) host(folder + name, json);
    }
    /// The names of the files that are fetched meanwhile.
    std::string fetchedBy(const Job& deed) {
        // Only requests after this count are listed, each cut down to what follows the folder and
        // ended by a space. An empty text means that nothing was asked for.
        const size_t before = fetched(folder).size();
        deed();
        run(5s);
        std::string names;
        const auto all = fetched(folder);
        for (size_t i = before; i < all.size(); ++i) names += all[i].substr(all[i].find(folder) + strlen(folder)) + " ";
        return names;
    }
    std::string check(bool ignoreRollout = false, bool useTestVersion = false) {
        // Nothing but its own running fetches keeps this updater alive once the call returns.
        return fetchedBy(
            [&] { make<BXRHVQCoreUpdater>()->updateHVQCoreIfNecessaryWithTimeChecks(false, ignoreRollout, useTestVersion, Date::now()); });
    }
    bool pollChecks(double afterMidnight) {
        // The time is counted from the fixed midnight, not from the poll before, so a test may
        // also turn the clock back. Up to seven seconds pass during a call, which is why some
        // tests stay ten seconds clear of a limit.
        engine.setWallClock(midnight + afterMidnight);
        return !fetchedBy([this] { atWatch([](auto& store) { store.call("/alt_companion_polling/polling", {}); }); }).empty();
    }

    // This is the coming midnight, so that the first poll of a test lies ahead of the world's
    // start.
    const Date midnight = NSCalendar::currentCalendar().startOfDay(Date::now()) + aDay;
};

TEST(ServicesUpdate, ReachesTheWatchWhenItPollsAtNight) {
    FacesWorld world;
    world.engine.setWallClock(NSCalendar::currentCalendar().startOfDay(Date::now()) + aDay + anHour);
    world.atWatch([&](auto&) { world.watchsFaces->act("poll", {}); });
    world.run(2min);
    EXPECT_EQ(world.watchsFaces->report()["services"].int64(), services::WatchPackages::servicesVersion);
    // The digest that the phone noted is among the watch's assets, so the package itself has
    // arrived and not just word of it.
    EXPECT_TRUE(world.watchsStore->assets().contains(BXRWearableService::sharedInstance().HVQCoreAssetDigest));
}

TEST(ServicesUpdate, ChecksOnceANightUnlessItFailedOrHasNotForDays) {
    UpdateWorld world;
    // At 00:59:50 the window isn't open yet, and at 03:00 it has just closed.
    EXPECT_FALSE(world.pollChecks(anHour - 10));
    EXPECT_FALSE(world.pollChecks(3 * anHour));
    EXPECT_TRUE(world.pollChecks(aDay + anHour));
    // This is within the window, but only an hour after the last check.
    EXPECT_FALSE(world.pollChecks(aDay + 2 * anHour));

    // An empty file counts as a failed fetch: it is logged, and it forces the next check.
    world.offer("");
    EXPECT_TRUE(world.pollChecks(2 * aDay + anHour));
    EXPECT_THAT(world.log->lines(), Contains(EndsWith("/metadata.json #hvqcore")));
    world.offer("no JSON, but read");
    // Not two hours have passed since the failed check, yet the flag lets this one through at
    // 02:59:50. Its text is no JSON but did arrive, so the flag stays cleared and the next poll is
    // refused.
    EXPECT_TRUE(world.pollChecks(2 * aDay + 3 * anHour - 10));
    EXPECT_FALSE(world.pollChecks(2 * aDay + 3 * anHour - 5));

    // Metadata last came at about 02:59:50 on day 2. At 00:50 on day 5 that is still less than 72
    // hours ago, so the window holds; at 03:00 it is just over, and the closed window no longer
    // matters.
    EXPECT_FALSE(world.pollChecks(5 * aDay + 50 * 60));
    EXPECT_TRUE(world.pollChecks(5 * aDay + 3 * anHour));
    EXPECT_TRUE(world.pollChecks(4 * aDay + 12 * anHour));  // the clock was ahead: nobody knows how long ago that was
}

TEST(ServicesUpdate, ChecksAtAnyHourForOneOldModel) {
    // The poll comes at noon, so only the exception can let it through. The first two cases lie on
    // either side of the version limit.
    const std::tuple<const char*, int32_t, bool> cases[] = {{"reef", 8199999, true}, {"reef", 8200000, false}, {"other", 1, false}};
    for (const auto& [model, version, checks] : cases) {
        UpdateWorld world({.version = version});
        BXRSettingsManager::sharedInstance().setPairedDeviceInternalName(model);
        EXPECT_EQ(world.pollChecks(12 * anHour), checks) << model << version;
    }
}

TEST(ServicesUpdate, FetchesTheFileThatFitsTheWatch) {
    // The cases cover a watch that gets no compressed package, a first interface that outweighs
    // the second, the test metadata, a watch that is up to date and an engineering build, for
    // which not even metadata is fetched.
    const std::tuple<WatchsBuild, bool, const char*> cases[] = {
        {{}, false, "metadata.json 101/signed-HvqCore-hdpi-wearable-armeabi-v7a.pkg.xz "},
        {{.home = "1.2", .interfaces = {"x86_64"}}, false, "metadata.json 101/signed-HvqCore-hdpi-wearable-x86.pkg "},
        {{.type = "userdebug", .interfaces = {"arm", "x86"}}, false, "dogfood_metadata.json 101/HvqCore-hdpi-wearable-armeabi-v7a.pkg.xz "},
        {{.type = "userdebug", .interfaces = {"x86"}}, true, "test_metadata.json 101/HvqCore-hdpi-wearable-x86.pkg.xz "},
        {{.version = 101}, false, "metadata.json "},
        {{.name = "1.0 (eng.ada)"}, false, ""},
    };
    for (const auto& [build, useTestVersion, files] : cases) {
        UpdateWorld world(build);
        // At 100 percent every phone is eligible, so the random rollout ID can't change the
        // result.
        world.offer(R"({"package_id": "p", "version_code": 101, "rollout_percentage": 100})");
        EXPECT_EQ(world.check(false, useTestVersion), files);
    }
}

TEST(ServicesUpdate, SendsNothingDoubtful) {
    UpdateWorld world;
    for (const char* json : {"[]", R"({"version_code": 101})", R"({"package_id": "../p", "version_code": 101})"}) {
        world.offer(json);
        // The rollout is ignored here, so it must be the metadata itself that stops the update
        // before a package is fetched.
        EXPECT_EQ(world.check(true), "metadata.json ") << json;
    }
    world.offer(R"({"package_id": "p", "version_code": 101})");
    // The package is asked for but is empty, so nothing may reach the watch.
    world.host(folder + std::string("101/signed-HvqCore-hdpi-wearable-armeabi-v7a.pkg.xz"), "");
    EXPECT_THAT(world.check(true), EndsWith(".xz "));
    EXPECT_THAT(world.watchsStore->assets(), IsEmpty());
}

TEST(ServicesUpdate, ThatWasFetchedForTheOldWatchStaysAwayFromTheNewOne) {
    UpdateWorld world;
    world.offer(R"({"package_id": "p", "version_code": 101, "rollout_percentage": 100})");
    EXPECT_EQ(world.fetchedBy([&] {
        make<BXRHVQCoreUpdater>()->updateHVQCoreIfNecessaryWithTimeChecks(false, false, false, Date::now());
        // The watch changes while the metadata is still on its way. The answer is then dropped,
        // and no package is asked for.
        BXRSettingsManager::sharedInstance().setConnectedDeviceUUID("new");
    }),
              "metadata.json ");
    EXPECT_TRUE(BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefTessalineShouldForceHVQCoreCheck).boolean());
}

TEST(ServicesUpdate, IsRolledOutToItsShareOfPhones) {
    UpdateWorld world;
    const auto isReached = [&](int percentage) {
        world.offer(format(R"({"package_id": "p", "version_code": 101, "rollout_percentage": %d})", percentage));
        return world.check().ends_with(".xz ");
    };
    EXPECT_FALSE(isReached(0));
    int reached = 0;
    for (int phone = 0; phone < 60; ++phone) {
        // Without its stored ID the phone draws a new one and so stands for another phone.
        BXRUserPreferences::defaultUserPreferences().setValue({}, kJEUPrefTessalineDeviceId);
        const bool isEarly = isReached(25);
        reached += isEarly;
        // Asking again with the same ID must give the same answer.
        EXPECT_EQ(isReached(25), isEarly);
    }
    // A quarter of 60 phones is 15. The standard deviation is about 3.4, so a margin of 10 is
    // nearly three of them.
    EXPECT_NEAR(reached, 15, 10);
}

}  // namespace
}  // namespace dulm

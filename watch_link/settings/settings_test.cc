/*
 * Tests the settings manager from both ends of the link. change() alters a preference as the phone
 * does, watchWrites() brings in an item as if from the watch, and written() reads what is stored
 * afterwards. The tests mostly go through notifications, items and messages instead of calling the
 * manager's steps, so its observers, the table of switches and the RPC listener are exercised
 * along with it.
 */
#include <gtest/gtest.h>

#include "messages/link/rpc_request.proto.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/text/region.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/phone_world.h"
#include "watch_link/testing/refusing_disk.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/wire_processor.h"

namespace dulm {
namespace {

using Util = BXRDataBundleUtil;
constexpr const char* package = "com.quemba.brisken.tessaline.settings.";

struct SettingsWorld : PhoneWorld {
    BXRSettingsManager& settings = BXRSettingsManager::sharedInstance();
    // The manager takes the last part of an item's path from this peer; without it the addresses
    // below, which end in "/watch", would not be found.
    SettingsWorld() { link.wireProcessor()->setConnectOfPeer(outbox->peer); }

    static void change(const char* preference, bool value) {
        // The value must be stored before the post, because the manager's handler reads the
        // preference and not the notification for it.
        NSUserDefaults::standardUserDefaults().setObject(value, preference);
        NSNotificationCenter::defaultCenter().post("kJEUPrefDidChangeNotification", nullptr, {{"kJEUPref", preference}});
    }
    void watchWrites(const std::string& path, const std::vector<Util::Field>& fields) {
        auto bundle = make<BFZDataBundle>();
        bundle->setFieldArray(fields);
        EXPECT_TRUE(data().setDataItemFromTransport(home, item("dulm://watch/" + path, bundle->data()), "watch", false));
    }
    std::shared_ptr<BFZDataBundle> written(const std::string& address) {
        const auto item = data().dataItemWithAppKey(*home, address, false);
        // An empty bundle stands for a missing item, so a test can look for fields without asking
        // first whether there is one.
        return item ? item->dataBundle() : make<BFZDataBundle>();
    }
};

TEST(Settings, GoToTheWatchWhenThePhonesChange) {
    SettingsWorld world;
    const std::string general = world.address("settings/" + std::string(package) + "SETTINGS/watch");
    // The field says the opposite of the preference and is a number: previews on gives 0, previews
    // off gives 1.
    for (bool previews : {true, false}) {
        SettingsWorld::change("kJEUPrefTessalineCardPreviews", previews);
        EXPECT_EQ(valueInBundle(*world.written(general), "settings.PEEK_PRIVACY_MODE")->valueInt(), previews ? 0 : 1);
    }
    SettingsWorld::change("kJEUPrefTessalineTiltToWake", true);
    const std::string tilt = world.address("settings/" + std::string(package) + "TILT_TO_WAKE/watch");
    EXPECT_TRUE(valueInBundle(*world.written(tilt), "settings.TILT_TO_WAKE")->valueBoolean());
}

TEST(Settings, FollowAJourney) {
    SettingsWorld world;
    UIApplication::sharedApplication().finishLaunching();
    const std::string general = world.address("settings/" + std::string(package) + "SETTINGS/watch");
    for (const Region& region : {Region{.locale = "de_CH", .languages = {"de"}}, Region{.locale = "de_CH", .timeZone = "Asia/Tokyo"}}) {
        currentRegion() = region;
        const auto settings = world.written(general);
        EXPECT_EQ(valueInBundle(*settings, "settings.TIME_ZONE")->valueString(), region.timeZone);
        EXPECT_EQ(valueInBundle(*settings, "settings.locale.LANGUAGE")->valueString(), region.languages[0]);
        EXPECT_TRUE(valueInBundle(*settings, "settings.IS_24_HOUR")->valueBoolean());
    }
    // Throws away what the changes of region have sent, so that the single message counted below
    // can only come from the clock's jump. The general settings are the same as before and are not
    // expected again.
    world.outbox->take();
    world.engine.setWallClock(Date::now() + 3600);
    world.run(1s);
    const auto sent = world.outbox->take();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(bxr_descriptionArray(*dataBundleFromData(sent[0].message->rpcRequest()->data_p()))[0], "settings.COMMAND: 0")
        << "asks for the watch's time, to tell it the phone's";
}

TEST(Settings, ThatTheDiskRefusesGoToTheWatchLater) {
    int error = 0;
    // The lambda holds error by reference, so setting the variable makes the disk refuse or work
    // from then on.
    const RefusingDisk disk([&](auto&) { return error; });
    SettingsWorld world;
    const std::string tilt = world.address("settings/" + std::string(package) + "TILT_TO_WAKE/watch");
    error = ENOSPC;
    SettingsWorld::change("kJEUPrefTessalineTiltToWake", true);
    error = 0;
    EXPECT_TRUE(world.written(tilt)->fieldArray().empty());
    // The preference isn't changed a second time; the refused write has to be made good within
    // these two minutes.
    world.run(2min);
    EXPECT_TRUE(valueInBundle(*world.written(tilt), "settings.TILT_TO_WAKE")->valueBoolean());
}

/// The watch's switch changes a preference, which writes it back: the same value, so it ends there.
TEST(Settings, ComeFromTheWatchWithoutAnEcho) {
    SettingsWorld world;
    const std::string path = "settings/" + std::string(package) + "SETTINGS_SCREEN_ALWAYS_ON";
    // The values alternate so that the preference changes in each round after the first, and each
    // change sets off a write back to the watch's item.
    for (bool doze : {false, true, false}) {
        world.watchWrites(path, {Util::buildBooleanFieldWithName("settings.DISABLE_DOZE", doze)});
        EXPECT_EQ(NSUserDefaults::standardUserDefaults().boolForKey("kJEUPrefTessalineAlwaysOnScreen"), !doze);
        EXPECT_EQ(
            world.data().dataItemStorage()->fetchDataItemWithPath("dulm://watch/" + path, *world.home).valueOr(nullptr)->sourceNodeId(),
            "watch");
    }
    // The last round left the preference on, so this is a real change. It has to land in the
    // watch's own item, under the watch's address, since the phone makes none for this switch.
    SettingsWorld::change("kJEUPrefTessalineAlwaysOnScreen", false);
    EXPECT_TRUE(valueInBundle(*world.written("dulm://watch/" + path), "settings.DISABLE_DOZE")->valueBoolean());
}

TEST(Settings, StayAsTheyAreWhereTheWatchDoesntNameThem) {
    SettingsWorld world;
    // Both values are needed: a missing field that was read as false would turn tilt to wake off,
    // which goes unnoticed if it was off before. The language differs between the two rounds, so
    // the second item isn't a repeat of the first.
    for (const BXRSharedSwitch& one : BXRSettingsManager::sharedSwitches())
        for (bool chosen : {true, false}) {
            SettingsWorld::change(one.preference, chosen);
            world.watchWrites("settings/" + std::string(package) + one.item,
                              {Util::buildStringFieldWithName("settings.locale.LANGUAGE", chosen ? "de" : "fr")});
            EXPECT_EQ(NSUserDefaults::standardUserDefaults().boolForKey(one.preference), chosen) << one.preference;
        }
}

TEST(Settings, KnowTheWatch) {
    SettingsWorld world;
    auto atLeast = [&](int32_t minor) { return world.settings.homeGreaterOrEqualThanMajorVersion(1, minor); };
    EXPECT_FALSE(atLeast(0)) << "unknown";
    struct Case {
        const char* version;
        bool atLeast3, atLeast4;
    };
    // 2.0 passes by its major number although its minor one is lower than 3, and 7 fails for want
    // of a second part.
    for (auto& one : {Case{"1.3.9", true, false}, {"1.4.2", true, true}, {"2.0", true, true}, {"7", false, false}}) {
        world.watchWrites("settings/home_info", {Util::buildBooleanFieldWithName("IS_CIRCULAR", true),
                                                 Util::buildStringFieldWithName("HOME_VERSION_NAME", one.version)});
        EXPECT_EQ(atLeast(3), one.atLeast3) << one.version;
        EXPECT_EQ(atLeast(4), one.atLeast4) << one.version;
    }
    EXPECT_TRUE(world.settings.currentDeviceIsCircular());
    world.watchWrites("setup/oem_setup_info", {Util::buildStringFieldWithName("product_name", "Dulm One")});
    EXPECT_EQ(world.settings.pairedDeviceDisplayName(), "Dulm One");
    EXPECT_FALSE(world.settings.reloadWatchInfo()) << "nothing is missing";

    // This removes the display name but not the version. One missing piece is enough for
    // reloadWatchInfo to search the items again.
    world.settings.clearPreviousTessalineDeviceInformation();
    // reloadWatchInfo asks the queue writer for the peer, not the wire processor that
    // SettingsWorld has set up.
    world.link.queueWriter()->setConnectOfPeer(world.outbox->peer);
    EXPECT_TRUE(world.settings.reloadWatchInfo());
    EXPECT_EQ(world.settings.pairedDeviceDisplayName(), "Dulm One") << "found again among the items";
}

TEST(Settings, TellTheWatchTheTime) {
    SettingsWorld world;
    auto request = make<BFZMessage>();
    auto bundle = make<BFZDataBundle>();
    // Command 1 brings the watch's time. The 5000 has no meaning of its own and must come back
    // unchanged in the answer.
    bundle->setFieldArray({Util::buildIntFieldWithName("settings.COMMAND", 1), Util::buildLongFieldWithName("settings.HOME_TIME", 5000)});
    request->rpcRequest()->setAction("/settings/rpc");
    request->rpcRequest()->setData_p(bundle->data());
    world.link.rpcService()->rpcTransport()->messageTransportDidReceiveMessage(request, "watch");
    const auto sent = world.outbox->take();
    ASSERT_EQ(sent.size(), 1u);
    std::vector<std::string> lines = bxr_descriptionArray(*dataBundleFromData(sent[0].message->rpcRequest()->data_p()));
    ASSERT_EQ(lines.size(), 4u);
    EXPECT_EQ(lines[0], "settings.HOME_TIME: 5000");
    EXPECT_EQ(lines[1], "settings.COMMAND: 2");
    // Worked out as the manager does it, with the fraction of a second cut off before the
    // multiplication; the other way round the last three digits could differ.
    EXPECT_EQ(lines[2], "settings.COMPANION_TIME: " + std::to_string(int64_t(Date::now().since1970()) * 1000));
}

}  // namespace
}  // namespace dulm

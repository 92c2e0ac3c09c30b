/*
 * Imports customisations from a scripted web server and a simulated watch and checks what the
 * getters then say. CustomWorld pairs a watch by name and counts the notifications that end an
 * import, since that is how the tests learn that one is done. The cases follow the sources in
 * their order: the maker's file, then the watch's item. Others cover an answer that comes too
 * late, names with special characters and the limit for a dark header.
 */
#include "watch_link/settings/oem_customizations.h"

#include <gtest/gtest.h>

#include "foundation/drawing/web_colors.h"
#include "platform/url/testing/scripted_server.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/phone_world.h"

namespace dulm {
namespace {

using Util = BXRDataBundleUtil;

struct CustomWorld : PhoneWorld {
    ScriptedServer& servers = ScriptedServer::install();
    NSUserDefaults& defaults = NSUserDefaults::standardUserDefaults();
    int complete = 0;

    CustomWorld() {
        // The file's address is made from this name, so it has to be set before an import; the
        // space shows up as an underscore.
        BXRSettingsManager::sharedInstance().setPairedDeviceDisplayName("Model X");
        NSNotificationCenter::defaultCenter().addObserver(outbox.get(), "kTessalineWearableSetupCompleteNotification", nullptr,
                                                          [this](auto&) { ++complete; });
    }
    // An empty text stands for a missing file, answered with 404, and not for a file without
    // content.
    void serve(const std::string& file) {
        servers.on("https://static.quemba.test/dulm_ios/oem_customizations/",
                   [file](auto&) { return file.empty() ? ServerAnswer{.status = 404} : ServerAnswer{.body = file}; });
    }
    bool import() {
        // Reset first, so that the wait can't be satisfied by the notification of an earlier
        // import.
        complete = 0;
        // The promise isn't looked at; false from this method means that no notification came
        // within the simulated minute.
        bxr_OEMCustomizationsImportPromise(defaults);
        return runUntil([&] { return complete > 0; }, 60s);
    }
};

TEST(OEMCustomizations, ColoursOfTheMakersFileApply) {
    CustomWorld world;
    auto& defaults = world.defaults;
    EXPECT_TRUE(bxr_isWatchFaceStoreEnabled(defaults));
    EXPECT_FALSE(bxr_headerBackgroundColor(defaults));
    EXPECT_EQ(bxr_statusBarStyle(defaults), UIStatusBarStyleDefault);

    // One colour that counts and two that don't: "102030" lacks the leading sign, and 7 is no
    // text. Neither may spoil the first.
    world.serve(R"({"colors": {"header_background_color": "#80102030", "module_title_color": "102030", "main_button_color": 7}})");
    ASSERT_TRUE(world.import());
    EXPECT_EQ(world.servers.heard().at(0).url, "https://static.quemba.test/dulm_ios/oem_customizations/Model_X.json");
    EXPECT_EQ(bxr_headerBackgroundColor(defaults), bxr_colorFromARGB(0x80102030));
    EXPECT_FALSE(bxr_cardTitleTextColor(defaults));
    EXPECT_FALSE(bxr_mainButtonBackgroundColor(defaults));
    EXPECT_EQ(bxr_statusBarStyle(defaults), UIStatusBarStyleLightContent);
    EXPECT_TRUE(bxr_isWatchFaceStoreEnabled(defaults));

    // This file names no colours, so the header's colour from the first import has to go.
    world.serve(R"({"suppress_watchface_store": true})");
    ASSERT_TRUE(world.import());
    EXPECT_FALSE(bxr_headerBackgroundColor(defaults));
    EXPECT_FALSE(bxr_isWatchFaceStoreEnabled(defaults));
}

TEST(OEMCustomizations, WithoutAFileTheWatchHasTheWord) {
    CustomWorld world;
    world.serve("");
    bxr_OEMCustomizationsImportPromise(world.defaults);
    // Neither a file nor an item: the import stays open, and even a minute later nothing is
    // reported as complete.
    world.run(60s);
    EXPECT_EQ(world.complete, 0);

    auto setup = make<BFZDataBundle>(), colors = make<BFZDataBundle>();
    // As a signed number 0xff0000ff is -16776961; it has to come back as the same unsigned colour.
    colors->fieldArray().add(Util::buildIntFieldWithName("header_font_color", int32_t(0xff0000ff)));
    setup->setFieldArray({Util::buildDataBundleFieldWithName("oem_companion_colors", *colors),
                          Util::buildBooleanFieldWithName("suppress_get_watchfaces_link", true)});
    (void)world.data().setDataItem(world.item("dulm://watch/setup/oem_setup_info", setup->data()), *world.home);
    // No second import is started: the open one must finish by itself when the item arrives.
    EXPECT_TRUE(world.runUntil([&] { return world.complete == 1; }));
    EXPECT_EQ(bxr_headerTextColor(world.defaults), bxr_colorFromARGB(0xff0000ff));
    EXPECT_FALSE(bxr_isWatchFaceStoreEnabled(world.defaults));
    // The first case is the 404 of serve(), the others are answers that hold no JSON object. All
    // of them have to lead to the watch's item.
    for (const char* noObject : {"", "[1]", "null", "<title>Please accept our terms</title>"}) {
        // Makes each round prove itself, as the colour would otherwise still be there from the
        // round before.
        bxr_clearOEMCustomizations(world.defaults);
        world.serve(noObject);
        EXPECT_TRUE(world.import()) << "the item is stored by now";
        EXPECT_EQ(bxr_headerTextColor(world.defaults), bxr_colorFromARGB(0xff0000ff)) << noObject;
    }
}

TEST(OEMCustomizations, ALateFileDoesNotDressTheNextWatch) {
    CustomWorld world;
    auto& settings = BXRSettingsManager::sharedInstance();
    settings.setConnectedDeviceUUID("old watch");
    world.servers.on("https://static.quemba.test/dulm_ios/oem_customizations/",
                     always({.body = R"({"colors": {"main_button_color": "#ff102030"}})", .delay = 5s}));
    bxr_OEMCustomizationsImportPromise(world.defaults);
    // One second in, the request is under way, but its answer needs five; the watch changes in
    // between.
    world.run(1s);
    settings.clearPreviousTessalineDeviceInformation();
    settings.setConnectedDeviceUUID("new watch");
    bxr_clearOEMCustomizations(world.defaults);
    world.run(10s);
    // Shows that the file was really asked for, so the missing colour below comes from dropping
    // the answer and not from a request that never started.
    EXPECT_EQ(world.servers.heard().size(), 1u);
    EXPECT_FALSE(bxr_mainButtonBackgroundColor(world.defaults));
}

/// The name comes from the watch: it may only choose a file of that one folder.
TEST(OEMCustomizations, OddNamesStayInTheirFolder) {
    CustomWorld world;
    world.serve("{}");
    // Each name with the file it must lead to. Two spaces give two underscores, é is escaped as
    // its two UTF-8 bytes, and ".." may stay, since with its ending it becomes the plain file name
    // "...json".
    const std::pair<const char*, const char*> files[] = {
        {"//evil.test/x", "%2F%2Fevil.test%2Fx"}, {"..", ".."}, {"../a?b#c", "..%2Fa%3Fb%23c"}, {"a  b", "a__b"}, {"Uhr é", "Uhr_%C3%A9"}};
    for (auto& [name, file] : files) {
        BXRSettingsManager::sharedInstance().setPairedDeviceDisplayName(name);
        ASSERT_TRUE(world.import()) << name;
        EXPECT_EQ(world.servers.heard().back().url,
                  std::string("https://static.quemba.test/dulm_ios/oem_customizations/") + file + ".json");
    }
}

TEST(OEMCustomizations, AHeaderIsDarkUpToItsLimit) {
    SimulatedWorld world;
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // Widened to double, 0.38f is slightly below 0.38. The first is the limit itself and still
    // dark, the second lies just above it, so the brightness must not be rounded to float on the
    // way.
    for (const double brightness : {0.0, double(0.38f), 0.38, 1.0}) {
        setColorForOEMColorName(defaults, UIColor::colorWithRed(brightness, 0, 0), "header_background_color");
        EXPECT_EQ(bxr_statusBarStyle(defaults) == UIStatusBarStyleLightContent, brightness < 0.38) << brightness;
    }
}

}  // namespace
}  // namespace dulm

/*
 * Checks how links leave the application, from the launcher through the prompter to a simulated
 * phone that records each opened address. The fixture's delegate stands in for the application's
 * and opens a link once the user has agreed. Tests add schemes to the phone to install
 * applications, tap buttons to answer alerts, and compare the recorded addresses. They also cover
 * the memory of installed applications and the click tracker.
 */
#include <gmock/gmock.h>

#include "foundation/config/hosts.h"
#include "foundation/config/preference_keys.h"
#include "foundation/web/url_manipulation.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application_delegate.h"
#include "platform/system/notification_center.h"
#include "platform/url/testing/scripted_server.h"
#include "ui/framework/links/click_tracker.h"
#include "ui/framework/links/external_application_launcher.h"
#include "ui/framework/links/external_url_launcher.h"
#include "ui/framework/links/external_url_prompter.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

NSURL url(std::string_view text) { return NSURL::fromString(text); }

struct Links : testing::Test {
    struct Delegate : NSObject, UIApplicationDelegate, VRNOpenInAppControllerDelegate {
        std::optional<bool> openURL(const NSURL& link) override {
            // The user has already agreed when this is called; passing true would only ask again.
            JEUExternalURLLauncher::launcher()->openURL(link, false);
            return true;
        }
    };
    Links() { phone().setDelegate(delegate); }
    UIApplication& phone() { return UIApplication::sharedApplication(); }
    // Reading empties the record, so each check sees just what was opened since the one before.
    std::vector<std::string> opened() { return std::exchange(phone().openedURLs, {}); }
    void prefersMakersMaps(bool prefers) { NSUserDefaults::standardUserDefaults().setObject(prefers, kJEUPrefQuembaMapsEnabled); }
    // The simulated second before the tap lets the alert come up, and the one after lets it go and
    // its action run.
    void answer(const char* button) {
        world.run(1s);
        EXPECT_TRUE(world.user.tap(button)) << button;
        world.run(1s);
    }

    // Declared first, so the world exists before the delegate and the launcher are made and
    // outlasts them.
    FrameworkWorld world;
    std::shared_ptr<Delegate> delegate = make<Delegate>();
    std::shared_ptr<JEUExternalURLLauncher> launcher = JEUExternalURLLauncher::launcher();
    const NSURL map = url(hosts::https(hosts::maps, "/maps?daddr=Bern"));
};

TEST_F(Links, NoneLeavesUnaskedButAMap) {
    EXPECT_FALSE(launcher->launchURLExternally(url("https://a.test/")));
    EXPECT_TRUE(launcher->launchURLExternally(url("unknown://a"))) << "no web view could show it";
    EXPECT_FALSE(JEUExternalURLPrompter::sharedPrompter().isPromptOnScreen);

    // The capital scheme must still bring up the question about a call, with the number decoded,
    // while the address that is opened keeps its original spelling.
    EXPECT_TRUE(launcher->launchURLExternally(url("TEL:%2B41%2031")));
    EXPECT_TRUE(launcher->launchURLExternally(url("mailto:a@b.test"))) << "a second question is dropped";
    EXPECT_THAT(opened(), IsEmpty());
    world.run(1s);
    EXPECT_TRUE(world.user.find("Call +41 31?"));
    answer("Call");
    EXPECT_THAT(opened(), ElementsAre("TEL:%2B41%2031"));

    launcher->launchURLExternally(url("mailto:a@b.test"));
    answer("Cancel");
    EXPECT_THAT(opened(), IsEmpty());
    // A refusal must free the prompter as well, not just an agreement.
    EXPECT_FALSE(JEUExternalURLPrompter::sharedPrompter().isPromptOnScreen);

    // The phone's own map address opens without a question, because the one-argument launch warns
    // only when jeuNativeMapURL is empty.
    prefersMakersMaps(false);
    EXPECT_TRUE(launcher->launchURLExternally(map));
    EXPECT_THAT(opened(), ElementsAre("maps:daddr=Bern"));
}

TEST_F(Links, AMapOpensInTheApplicationThatTheUserPrefers) {
    prefersMakersMaps(true);
    EXPECT_FALSE(launcher->canLaunchURLExternally(map));
    // No map application is known yet, so the link itself goes out as a web address.
    EXPECT_TRUE(launcher->launchURLExternally(map, false));  // on the web, outside
    phone().knownSchemes.push_back("comquembamaps");
    EXPECT_TRUE(launcher->launchURLExternally(map));
    phone().knownSchemes.push_back("comquembamaps-x-callback");
    EXPECT_TRUE(launcher->launchURLExternally(map));
    // The record is read once, after three launches, so it shows the three stages in order: web
    // address, plain scheme, and the scheme with a way back.
    const auto links = opened();
    EXPECT_THAT(links, ElementsAre(map.absoluteString(), "comquembamaps://?mapsurl=https%3A%2F%2Fmaps.quemba.test%2Fmaps%3Fdaddr%3DBern",
                                   StartsWith("comquembamaps-x-callback://x-callback-url/open?")));
    EXPECT_EQ(queryValueWithKey(url(links.back()), "mapsurl"), map.absoluteString());
    // The path alone doesn't make a shared map; the host must contain "quemba." too.
    EXPECT_FALSE(jeuNativeMapURL(url("https://a.test/maps/i")));
    EXPECT_TRUE(jeuNativeMapURL(url(hosts::https(hosts::search, "/maps/i"))));
}

TEST_F(Links, TheMakersMapsAreOfferedOnce) {
    // With the phone's maps preferred, the link would find a handler and the offer would never be
    // reached.
    prefersMakersMaps(true);
    launcher->preferAppleMapsOverSafariForNavigation = true;
    launcher->launchURLExternally(map);
    answer("GET THE APP");
    EXPECT_THAT(opened(), ElementsAre(StartsWith("itms-apps://")));
    // The same link now skips the offer, since the flag was stored with the first one, and becomes
    // directions from the current location.
    launcher->launchURLExternally(map, false);
    EXPECT_THAT(opened(), ElementsAre(hosts::https(hosts::phoneMaps, "/?daddr=Bern&saddr=current%20location")));
    EXPECT_FALSE(JEUExternalURLLauncher::appleDirectionsURLFromURL(url("https://maps.quemba.test/maps?q=a")));
}

TEST_F(Links, OtherApplicationsAreLookedForAgainWhenTheUserHasBeenAway) {
    auto& others = JEUExternalApplicationLauncher::sharedLauncher();
    EXPECT_FALSE(others.isVastelInstalled());
    EXPECT_FALSE(others.openURLInVastel(url("https://a.test/")));
    phone().knownSchemes.insert(phone().knownSchemes.end(), {"quembavastel", "quembavastels"});
    // The scheme is known by now, but the earlier answer is still remembered; going to the
    // background is what discards it.
    EXPECT_FALSE(others.isVastelInstalled());
    NSNotificationCenter::defaultCenter().post(UIApplicationDidEnterBackgroundNotification);
    EXPECT_TRUE(others.isVastelInstalled());
    EXPECT_FALSE(others.isAppInstalled("nobody's"));

    EXPECT_TRUE(others.openURLInVastel(url("https://a.test/")));
    phone().knownSchemes.push_back("quembavastel-x-callback");
    // Once the callback scheme is known as well, the same call prefers it over the plain link.
    EXPECT_TRUE(others.openURLInVastel(url("https://a.test/")));
    const std::string back = "dulmapp%3A%2F%2F";
    EXPECT_THAT(opened(), ElementsAre("quembavastels://a.test/",
                                      "quembavastel-x-callback://x-callback-url/open?x-source=Dulm&x-success=" + back + "&x-error=" + back +
                                          "&x-cancel=" + back + "&create-new-tab&url=https%3A%2F%2Fa.test%2F"));
    for (const auto& app : others.appsInIntentsKit()) EXPECT_TRUE(others.appStoreURL(app.key)) << app.key;
}

TEST_F(Links, AFollowedLinkIsReported) {
    auto& servers = ScriptedServer::install();
    JEUBzhClickTracker::trackURL(url("https://www.quemba.test/url?rct=x&q=1"), url("https://www.quemba.test/search"));
    world.run(1s);
    // Stops the test here if nothing was sent, since the next line reads the first request.
    ASSERT_EQ(servers.heard().size(), 1U);
    // The tracker sends the followed link with "rct" changed from "x" to "j" and the rest of the
    // query kept.
    EXPECT_EQ(servers.heard()[0].url, "https://www.quemba.test/url?rct=j&q=1");
}

}  // namespace
}  // namespace dulm

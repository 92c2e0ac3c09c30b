/*
 * Exercises the link kit against a simulated phone. Tests that touch the phone begin with a
 * SimulatedWorld, add schemes to represent installed applications, and compare the URLs that were
 * opened or returned with the expected text. The watchdog test moves time with world.run, so that
 * it can place events between two looks. Most controller tests share a fixture with three ordinary
 * applications and one for the system; its presenter acts as the delegate and keeps the menu, so
 * that a test can press its entries.
 */
#include <gmock/gmock.h>

#include "foundation/categories/functional.h"
#include "foundation/config/hosts.h"
#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/storage/keychain.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/system/notification_center.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/window.h"
#include "platform/url/testing/scripted_server.h"
#include "platform_utils/open_in_app/app_parser.h"
#include "platform_utils/open_in_app/app_user_preferences.h"
#include "platform_utils/open_in_app/app_user_preferences_controller.h"
#include "platform_utils/open_in_app/app_watchdog.h"
#include "platform_utils/open_in_app/intents_kit_keychain.h"
#include "platform_utils/open_in_app/mailto_parser.h"
#include "platform_utils/open_in_app/native_url.h"
#include "platform_utils/open_in_app/open_in_app_controller.h"
#include "platform_utils/open_in_app/open_in_vastel_controller.h"
#include "platform_utils/open_in_app/pasteboard_manager.h"
#include "platform_utils/open_in_app/source_icon_url.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Texts = std::vector<std::string>;

NSURL url(std::string_view text) { return NSURL::fromString(text); }
UIApplication& phone() { return UIApplication::sharedApplication(); }
// The phone then counts as having an application with that scheme. Schemes are appended, so
// pop_back takes away the one installed last, as the watchdog test does.
void install(const std::string& scheme) { phone().knownSchemes.push_back(scheme); }

/// An entry of the list with these mappings.
Dictionary entry(const std::string& name, Array mapping, Dictionary more = {}) {
    more.insert({{"AppName", name}, {"Mapping", std::move(mapping)}});
    return more;
}

// Addresses

TEST(XCallbackURL, IsWrittenInOneOrder) {
    // A null value means a bare key. In the expected text the order ignores case, alpha, beta,
    // Zeta, whereas plain byte order would put the capital Z first.
    const Dictionary parameters{{"Zeta", "1"}, {"alpha", nullptr}, {"beta", "web://x/?a=b"}};
    EXPECT_EQ(URLWithXCallback({.scheme = "app", .action = "a/b"}), url("app://x-callback-url/a%2Fb"));
    const XCallbackURL whole{
        .scheme = "app", .action = "open", .source = "My App", .successURL = url("app2://done?x=1"), .parameters = parameters};
    EXPECT_EQ(URLWithXCallback(whole).absoluteString(),
              "app://x-callback-url/open?x-source=My%20App&x-success=app2%3A%2F%2Fdone%3Fx%3D1"
              "&alpha&beta=web%3A%2F%2Fx%2F%3Fa%3Db&Zeta=1");
    EXPECT_FALSE(URLWithXCallback({.action = "open"}));
    // Of two values for "a" the later one counts, a key without "=" gets null, and "=" alone gives
    // an empty key with an empty value. "%C3" is the first half of a two-byte UTF-8 character, so
    // that pair is dropped.
    EXPECT_EQ(xCallbackURL_queryParameters(url("app://x-callback-url/open?a=1&b&c=x%20y&a=2&=&%C3=1")),
              (Dictionary{{"a", "2"}, {"b", nullptr}, {"c", "x y"}, {"", ""}}));
    // A plus sign stays a plus sign: this is percent-decoding, not form decoding, where it would
    // mean a space.
    EXPECT_EQ(urlDecode("a+b"), "a+b");
    EXPECT_EQ(urlDecode("%zz"), std::nullopt);
    EXPECT_EQ(urlDecode("%C3"), std::nullopt);
}

TEST(SourceIconURL, ListsTheSizesOfAnIcon) {
    EXPECT_EQ(VRNSourceIconURL::sourceIconURL("web://h", "C# Maps", "%size%", {"29"}).absoluteString(),
              "web://h/C%23%20Maps/%25size%25?size=29");
    const NSURL icon = VRNSourceIconURL::sourceIconURL("web://h/icons", "Maps", "icon_%size%.png", {"29", "58"});
    EXPECT_EQ(icon.absoluteString(), "web://h/icons/Maps/icon_%25size%25.png?size=29%2C58");
    // The requested size replaces the placeholder and the query goes; a size that isn't listed
    // gives an empty URL.
    EXPECT_EQ(VRNSourceIconURL::URLForSize("58", icon).absoluteString(), "web://h/icons/Maps/icon_58.png");
    EXPECT_FALSE(VRNSourceIconURL::URLForSize("60", icon));
    EXPECT_EQ(VRNSourceIconURL::availableSizesForSourceIconURL(url("web://h?size=&size=29")), Texts{"29"});
    EXPECT_EQ(VRNSourceIconURL::availableSizesForSourceIconURL(url("web://h?=29")), std::nullopt);
}

TEST(NativeURL, TakesOverWebLinksOnlyOfTheWantedKinds) {
    SimulatedWorld world;
    using Native = VRNNativeURL;
    // Link, wanted types, expected result, with an empty text for none. 7 sets all three bits, 1 +
    // 2 + 4, and still the data, file and empty links are refused. "HTTP" in capitals isn't taken
    // for a web link and comes back unchanged. A video link is taken over from http but not from
    // https.
    const std::tuple<std::string, unsigned, std::string> cases[] = {
        {"tel:123", 0, "tel:123"},
        {"https://maps.quemba.test/maps?q=cafe", 0, ""},
        {"https://maps.quemba.test/maps?q=cafe", Native::MapsURLs, "maps:q=cafe"},
        {"http://maps.quemba.test/", Native::MapsURLs, "maps:"},
        {"http://www.quemba.test/search", Native::MapsURLs | Native::StoreURLs, ""},
        {"http://strovia.test/watch?feature=x&v=abc123&t=5", Native::VideoURLs, "strovia:abc123"},
        {"https://strovia.test/watch?v=abc123", Native::VideoURLs, ""},
        {hosts::https(hosts::appStore, "/app/id7"), Native::StoreURLs, hosts::https(hosts::appStore, "/app/id7")},
        {"HTTP://a.test/", 0, "HTTP://a.test/"},
        {"data:,x", 7, ""},
        {"file:///etc/passwd", 7, ""},
        {"", 7, ""},
    };
    for (const auto& [link, types, expected] : cases) {
        const auto native = Native::nativeURL(url(link), types);
        EXPECT_EQ(native ? native->url.absoluteString() : "", expected) << link;
    }
    EXPECT_EQ(Native::nativeURL(url("tel:1"))->applicationName, "Phone");
    EXPECT_FALSE(Native::nativeURL(url("other:1"))->hasRegisteredHandler);
    install("other");
    EXPECT_TRUE(Native::nativeURL(url("other:1"))->hasRegisteredHandler);
}

TEST(OpenInVastel, UsesWhatTheBrowserOffers) {
    SimulatedWorld world;
    auto& browser = OpenInVastelController::sharedInstance();
    EXPECT_FALSE(browser.openInVastel(url("https://h/p")));
    install("quembavastel");
    install("quembavastels");
    // With the two plain schemes alone, the https link goes out under "quembavastels", and the
    // return address and the wish for a new tab are left out.
    EXPECT_TRUE(browser.openInVastel(url("https://h/p"), url("dulmapp://"), true));
    install("quembavastel-x-callback");
    // Once the x-callback scheme is known it is preferred, and the same call carries the source,
    // the return address and a bare "create-new-tab".
    EXPECT_TRUE(browser.openInVastel(url("https://h/p"), url("dulmapp://"), true));
    EXPECT_FALSE(browser.openInVastel(url("mailto:a")));
    EXPECT_THAT(phone().openedURLs, ElementsAre("quembavastels://h/p",
                                                "quembavastel-x-callback://x-callback-url/open/?x-source=Dulm&url=https%3A%2F%2Fh%2Fp"
                                                "&x-success=dulmapp%3A%2F%2F&create-new-tab"));
}

TEST(SharedPreferences, AreNoticedByOtherApplications) {
    SimulatedWorld world;
    auto& preferences = VRNSharedPreferences::sharedInstance();
    EXPECT_EQ(preferences.openInVastelPreference(), 0);
    preferences.setOpenInVastelPreference(2);
    EXPECT_EQ(OpenInVastelController::sharedInstance().openInVastelPreference(), 2);

    // A second manager under the same pasteboard name plays the other application. Both must look
    // at the pasteboard again for each question, or they would miss what the other has written.
    const auto other = make<VRNPasteboardManager>(VRNSharedPreferences::vastelPasteboardName);
    EXPECT_EQ(other->owner(), NSBundle::mainBundle().bundleIdentifier);
    other->setObject("theirs", "other");
    EXPECT_EQ(preferences.vastelPasteboardManager().objectForKey("other"), Value("theirs"));
    EXPECT_EQ(preferences.openInVastelPreference(), 2);
    // Emptying the data loses the preference but not the owner; removing the pasteboard loses the
    // owner as well.
    other->setData({});
    EXPECT_EQ(preferences.openInVastelPreference(), 0);
    EXPECT_EQ(other->owner(), NSBundle::mainBundle().bundleIdentifier);
    preferences.removeVastelPasteboard();
    EXPECT_EQ(make<VRNPasteboardManager>(VRNSharedPreferences::vastelPasteboardName)->owner(), "");
}

// An application

TEST(App, TurnsALinkIntoItsOwn) {
    SimulatedWorld world;
    // Four mappings: a pattern with placeholders, a change of scheme for several schemes parted by
    // spaces, a mail pattern, and one that packs the whole link into a parameter. "$TLD$" matches
    // one of the endings given last. "%%" and the unknown "%none%" leave nothing behind.
    const auto app = VRNApp::appWithDictionary(
        entry("Test",
              {Dictionary{{"SourceScheme", "web"},
                          {"SourcePattern", R"(^web://maps\.$TLD$/(\w+)\?.*$)"},
                          {"DestinationPattern", "m://$1?q=%param_q%&src=%host%&p=%path%%%%none%"}},
               Dictionary{{"SourceScheme", "web  FTP"}, {"DestinationScheme", "x"}},
               Dictionary{{"SourceScheme", "mailto"}, {"SourcePattern", "^.*$"}, {"DestinationPattern", "x://to?%host%&%param_subject%"}},
               Dictionary{{"SourceScheme", "whole"}, {"DestinationScheme", "x"}, {"DestinationURLParameter", "url"}}},
              {{"AuthUserEnabled", true}}),
        {"com", "co\\.uk"});
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"web://maps.co.uk/show?q=cafe", "", "m://show?q=cafe&src=maps.co.uk&p=/show"},
        {"web://maps.com/a?q=$1\\", "", ""},
        {"web://maps.com/a?q=$1", "", "m://a?q=$1&src=maps.com&p=/a"},  // a stranger's "$1" is no group
        {"web://a/b", "U", "x://a/b?huid=U"},
        {"WEB://a/b?c=1#f", "U&", "x://a/b?c=1&huid=U%26#f"},
        {"ftp://a", "", "x://a"},
        {"whole://a/b?c", "", "x://?url=whole%3A%2F%2Fa%2Fb%3Fc"},
        {"mailto:me@a.test?subject=Hi", "", "x://to?me@a.test&Hi"},
        {"x://already/mine", "U", "x://already/mine?huid=U"},
        {"other://a", "", ""},
    };
    for (const auto& [link, user, expected] : cases) EXPECT_EQ(app->appURLforURL(url(link), user).absoluteString(), expected) << link;
    EXPECT_EQ(VRNApp::hashedUserIdForURL(url("x://a?b&huid=U%26#f")), "U&");
}

TEST(App, GetsItsXCallbackURLWithThePartsOfTheLinkAsTheyAreWritten) {
    SimulatedWorld world;
    // Of the action parameters only "where=%path%" has the form of one key and one value; "a=b=c"
    // and "odd" don't appear in the result.
    const Dictionary callback{{"x-Scheme", "xc"},
                              {"x-Action", "open"},
                              {"x-ParameterName", "url"},
                              {"x-ActionParameters", Array{"where=%path%", "a=b=c", "odd"}}};
    const auto app = VRNApp::appWithDictionary(entry("Test", {Dictionary{{"SourceScheme", "web"}, {"x-callback-url", callback}}},
                                                     {{"AuthUserEnabled", true}, {"IsSecureURLEnabled", true}}));
    // In "url" the whole link is encoded once more, so its "%26" becomes "%2526"; %path% is put in
    // as written, "/a%26b", without the slash at the end. The null "new-tab" gives a bare key.
    EXPECT_EQ(
        app->appXCallbackURLforURL(url("web://h/a%26b/"), {.successURL = url("me://"), .actionParameters = {{"new-tab", nullptr}}}, "U&")
            .absoluteString(),
        "xc://x-callback-url/open?x-success=me%3A%2F%2F&huid=U%26&new-tab&url=web%3A%2F%2Fh%2Fa%2526b%2F&where=/a%26b");
    EXPECT_TRUE(app->shouldSecureURL(url("WEB://h"), true));  // capitals don't get around the keychain
}

TEST(App, IsInstalledWhenOneOfItsSchemesOpens) {
    SimulatedWorld world;
    struct Permission : NSObject, VRNAppDelegate {
        bool appCanQueryScheme(const VRNApp&, const std::string& scheme) override {
            asked.push_back(scheme);
            return scheme != "secret";
        }
        Texts asked;
    };
    const auto permission = make<Permission>();
    install("secret");
    const Array secret{Dictionary{{"SourceScheme", "web"}, {"DestinationScheme", "secret"}}};
    // The phone does know the scheme, but the delegate's refusal outweighs that, so the
    // application counts as missing.
    EXPECT_FALSE(VRNApp::appWithDictionary(entry("A", secret), {}, permission)->isInstalled());
    EXPECT_THAT(permission->asked, testing::Contains("secret"));
    EXPECT_EQ(VRNApp::appWithDictionary(entry("A", secret))->appLaunchURL(), url("secret:"));
    EXPECT_TRUE(VRNApp::appWithDictionary(entry("A", {}, {{"IsSystemApp", true}}))->isInstalled());
    EXPECT_FALSE(
        VRNApp::appWithDictionary(entry("A", {Dictionary{{"SourceScheme", "web"}, {"DestinationPattern", "no colon"}}}))->isInstalled());
    for (const Dictionary& wrong : {Dictionary{{"AppName", 7}}, Dictionary{{"AppName", "A"}, {"FormatVersion", 2}}})
        EXPECT_EQ(VRNApp::appWithDictionary(wrong), nullptr);
}

TEST(App, IsServedByTheTableOfTheVersionThatThePhoneHas) {
    SimulatedWorld world;
    const auto version = [](const char* sentinel, const char* scheme, bool inStore = false) {
        return Dictionary{{"VersionScheme", sentinel},
                          {"IsInStoreVersion", inStore},
                          {"Mapping", Array{Dictionary{{"SourceScheme", "web"}, {"DestinationScheme", scheme}}}}};
    };
    const Dictionary empty{{"VersionScheme", "http"}, {"Mapping", Array()}};  // would always be there
    const Dictionary listed =
        entry("A", {Dictionary{{"SourceScheme", "web"}, {"DestinationScheme", "usual"}}},
              {{"MappingVersions", Array{empty, version("v3", "three", true), version("v2", "two"), version("v1", "one")}}});
    // Builds the application anew for each question, so that what was installed since the last one
    // counts.
    const auto schemeNow = [&] { return std::string(VRNApp::appWithDictionary(listed)->appURLforURL(url("web://a")).scheme()); };
    // Nothing is installed, so the version marked as the store's applies. From here on the usual
    // mapping wins once its scheme is there, then a version whose sentinel is found, and of two
    // such versions the one listed first.
    EXPECT_EQ(schemeNow(), "three");
    install("usual");
    EXPECT_EQ(schemeNow(), "usual");
    install("v1");
    EXPECT_EQ(schemeNow(), "one");
    install("v2");
    EXPECT_EQ(schemeNow(), "two");
}

TEST(AppParser, ReadsIconsOfBothFormats) {
    SimulatedWorld world;
    const auto icon = [](const Dictionary& entry) { return VRNApp::appWithDictionary(entry)->appIconURLWithSize({28.6, 10}); };
    // The 7 is no text and is passed over; of the two pictures the twofold one is picked, even
    // though the threefold one comes first.
    EXPECT_EQ(icon({{"AppName", "A"}, {"AppIconURLs", Array{"http://h/a-29x29-3x.png", "http://h/a-29x29-2x.png", 7}}}),
              "http://h/a-29x29-2x.png");
    EXPECT_EQ(icon({{"AppName", "A"}, {"FormatVersion", 1}, {"Icons", Array{"http://h/%@/a_29dp.png", "x_.png"}}}),
              "http://h/2x/a_29dp.png");
}

TEST(AppWatchdog, TellsWhenTheApplicationComesAndGoes) {
    SimulatedWorld world;
    const auto app = VRNApp::appWithDictionary(entry("A", {Dictionary{{"SourceScheme", "web"}, {"DestinationScheme", "a"}}}));
    const auto watchdog = make<VRNAppWatchdog>(app);
    std::vector<bool> told;
    // The notification is posted on a background queue; asking for the main queue lets the handler
    // and the test share `told` without a lock.
    const auto token = NSNotificationCenter::defaultCenter().addObserver(
        kVRNAppWatchdogNotification, watchdog, mainQueue(),
        [&](auto& news) { told.push_back(Value(news.userInfo)[kVRNAppWatchdogAppAvailabilityNotificationParameterKey].boolean()); });
    watchdog->start();
    // By default the first look comes after 1.5 seconds and the wait then doubles: 1.5, 1.5 + 3 =
    // 4.5, 4.5 + 6 = 10.5. The installation at 5 seconds is thus seen at 10.5, within the run that
    // ends at 11.
    world.run(5s);
    install("a");
    world.run(5s);  // the next look comes after 10.5 seconds
    EXPECT_THAT(told, IsEmpty());
    world.run(1s);
    phone().knownSchemes.pop_back();
    world.run(60s);
    EXPECT_THAT(told, ElementsAre(true, false));
    watchdog->stop();
    install("a");
    world.run(300s);
    EXPECT_EQ(told.size(), 2U);
}

// The keychain

TEST(IntentsKitKeychain, GivesALinkOnlyToWhomItIsMeant) {
    SimulatedWorld world;
    using Chain = VRNIntentsKitKeychain;
    const NSURL link = url("app://secret?token=1");
    EXPECT_FALSE(Chain::secureURLFromURL(link)) << "before it has joined the group";
    Chain::joinSharedAccessGroup();
    // One link at a time: making the second replaces the first, whose token must then fail below.
    const NSURL first = Chain::secureURLFromURL(link), second = Chain::secureURLFromURL(link);
    EXPECT_THAT(second.absoluteString(), testing::MatchesRegex("app://intentskit-secure/[0-9a-f]{10}"));
    const std::string me = NSBundle::mainBundle().bundleIdentifier;
    const auto original = [](const NSURL& received, const std::string& from) {
        return Chain::originalURLFromSecureURL(received, from, Chain::currentSecureURLEntry());
    };
    // A stale token, a foreign sender and an unnamed sender must each fail and leave the entry in
    // place, or the rightful attempt further down would find nothing.
    EXPECT_FALSE(original(first, me));
    EXPECT_FALSE(original(second, "com.evil"));
    EXPECT_FALSE(original(second, ""));
    Chain::clearSecureURLEntryForSourceApplication("com.other");
    EXPECT_EQ(original(second, me), link);
    EXPECT_EQ(Chain::currentSecureURLEntry(), std::nullopt);
    const NSURL third = Chain::secureURLFromURL(link);
    // On version 7 an unnamed sender is let through, though the token still has to match.
    UIDevice::current().systemVersion = "7.1";
    EXPECT_EQ(original(third, ""), link);
    for (auto* wrong : {"app://other/0123456789", "app://intentskit-secure/012345678", "app://intentskit-secure/012345678A"})
        EXPECT_EQ(Chain::tokenIDFromSecureURL(url(wrong)), std::nullopt) << wrong;
}

// The controller

struct Presenter : NSObject, VRNOpenInAppControllerDelegate {
    // Keeps the controller even when it answers false, so a menu offered at the wrong moment would
    // replace the earlier one and be noticed.
    bool openInAppControllerPresentViewController(VRNOpenInAppController&, const std::shared_ptr<UIViewController>& controller) override {
        shown = std::dynamic_pointer_cast<UIAlertController>(controller);
        return presents;
    }
    Texts titles() const {
        return map(shown->actions(), [](const UIAlertAction& action) { return action.title; });
    }
    std::shared_ptr<UIAlertController> shown;
    bool presents = true;
};

struct OpenInApp : testing::Test {
    // The name also serves as the destination scheme, so install("a") makes application "a"
    // available; its store identifier is "7a".
    static Dictionary app(const std::string& name, int priority, Dictionary more = {}) {
        more["AppPriority"] = priority;
        more["StoreID"] = "7" + name;
        return entry(name, {Dictionary{{"SourceScheme", "web"}, {"DestinationScheme", name}}}, more);
    }
    Texts names(const std::vector<std::shared_ptr<VRNApp>>& apps) {
        return map(apps, [](const auto& one) { return one->name(); });
    }
    OpenInApp() {
        install("a");
        install("b");
        controller->delegate = presenter;
    }
    void ask(const std::string& link) {
        controller->presentOpenInMenuForURL(url(link), std::nullopt, VRNOpenInAppController::atView(make<UIView>()));
    }

    // Stands before the controller because members are built in order of declaration and destroyed
    // in reverse: the controller is made and torn down while the world exists.
    SimulatedWorld world;
    // Only "b" wants its links kept in the keychain. The text "no entry" is there to be skipped,
    // and "Phone" becomes the system application.
    std::shared_ptr<VRNOpenInAppController> controller =
        make<VRNOpenInAppController>(Array{app("a", 5), app("b", 10, {{"IsSecureURLEnabled", true}}), app("c", 7), "no entry",
                                           Dictionary{{"AppName", "Phone"}, {"IsSystemApp", true}}});
    std::shared_ptr<Presenter> presenter = make<Presenter>();
};

TEST_F(OpenInApp, FindsWhoTakesALink) {
    // Priorities 10, 7 and 5 set the order, and the capitals in the scheme don't matter. "Phone"
    // is absent because others take the link.
    EXPECT_THAT(names(controller->knownAppsForURL(url("WEB://x"))), ElementsAre("b", "c", "a"));
    EXPECT_THAT(names(controller->availableAppsForURL(url("web://x"))), ElementsAre("b", "a"));
    EXPECT_THAT(names(controller->knownAppsForURL(url("https://x"))), ElementsAre("Phone"));
    EXPECT_THAT(names(controller->knownAppsForURL(url("unknown://x"))), IsEmpty());

    // The controller rebuilds its schemes when the preferences change, without being told
    // directly. appWithName still finds "b" afterwards, as it is switched off but included.
    VRNAppUserPreferences::setAppEnabled(*controller->appWithName("b"), false);
    EXPECT_THAT(names(controller->knownAppsForURL(url("web://x"))), ElementsAre("c", "a"));
    VRNAppUserPreferences::setAppEnabled(*controller->appWithName("b"), true);
    controller->configure({.areAllAppsEnabled = true, .blacklist = {.names = {"b"}, .storeIDs = {"7c"}}});
    EXPECT_THAT(names(controller->knownAppsForURL(url("web://x"))), ElementsAre("a"));
    EXPECT_EQ(controller->appWithName("b"), nullptr);
    // The new configuration replaces the last one, so "b" is back. "Phone" isn't on the whitelist,
    // which leaves https without a taker.
    controller->configure({.whitelist = {.names = {"b"}}});
    EXPECT_THAT(names(controller->knownAppsForURL(url("web://x"))), ElementsAre("b"));
    EXPECT_THAT(names(controller->knownAppsForURL(url("https://x"))), IsEmpty());
}

TEST_F(OpenInApp, HidesALinkFromOthersAndForgetsItWhenTheUserIsBack) {
    VRNIntentsKitKeychain::joinSharedAccessGroup();
    EXPECT_TRUE(controller->openURL(url("web://x"), controller->appWithName("a")));
    EXPECT_TRUE(controller->openURL(url("web://x"), controller->appWithName("b")));
    EXPECT_FALSE(controller->openURL(url("web://x"), controller->appWithName("c")));
    EXPECT_FALSE(controller->openURL(url("web://x"), nullptr));
    EXPECT_THAT(phone().openedURLs, ElementsAre("a://x", testing::StartsWith("b://intentskit-secure/")));
    // The wrong sender gets back the token link it came with. `hadEntry` is still true, since it
    // reports that an entry was there and not that it fitted.
    const auto received = VRNOpenInAppController::originalURLFromSecureURL(url(phone().openedURLs.back()), "com.evil");
    EXPECT_TRUE(received.hadEntry);
    EXPECT_EQ(received.url, url(phone().openedURLs.back()));
    // Coming back to the foreground removes the entry, because "b" was opened by way of one and
    // this application had stored it.
    NSNotificationCenter::defaultCenter().post(UIApplicationWillEnterForegroundNotification);
    EXPECT_EQ(VRNIntentsKitKeychain::currentSecureURLEntry(), std::nullopt);
}

TEST_F(OpenInApp, TheMenuOpensTheLinkItWasAskedFor) {
    controller->allowsAppsDownload = true;
    ask("web://first");
    EXPECT_THAT(presenter->titles(), ElementsAre("Open in b", "Download c", "Open in a", "Cancel"));
    ask("web://second");          // while the first menu is open
    presenter->presents = false;  // it shows the first menu
    ask("web://third");
    presenter->presents = true;
    EXPECT_EQ(controller->currentURL(), url("web://first"));
    // Index 2 is "Open in a". It must open the link of the menu on show and not one of those asked
    // for meanwhile.
    presenter->shown->actions()[2].handler();
    EXPECT_THAT(phone().openedURLs, ElementsAre("a://first"));

    // A menu that the delegate doesn't show must not count as open, or the fourth link would get
    // none.
    presenter->presents = false;
    ask("web://third");  // nobody sees this one
    presenter->presents = true;
    ask("web://fourth");
    controller->dismissMenu();
    // With "a" alone left and no menu wanted for a single application, the fifth link opens at
    // once; the third and fourth aren't opened, as nothing was chosen for them.
    controller->showsMenuForSingleApp = false;
    controller->configure({.whitelist = {.names = {"a"}}});
    ask("web://fifth");
    EXPECT_THAT(phone().openedURLs, ElementsAre("a://first", "a://fifth"));
    EXPECT_FALSE(controller->currentURL());
}

TEST_F(OpenInApp, TheUserSwitchesApplicationsOffAndInstallsThem) {
    struct Installer : NSObject, VRNAppUserPreferencesDelegate {
        void appUserPreferencesControllerDidSelectInstallApp(VRNAppUserPreferencesController&,
                                                             const std::shared_ptr<VRNApp>& app) override {
            install(app->name());
        }
    };
    Typesetter::use(make<FixedTypesetter>());
    const auto installer = make<Installer>();
    const auto screen = make<VRNAppUserPreferencesController>(controller->knownAppsForURL(url("web://x")));
    screen->delegate = installer;
    const auto window = make<UIWindow>();
    window->setRootViewController(screen);
    window->makeKeyAndVisible();
    world.run(1s);
    User user;
    EXPECT_TRUE(user.tap("b"));
    EXPECT_FALSE(VRNAppUserPreferences::isAppEnabled(*controller->appWithName("b")));
    EXPECT_TRUE(user.tap("Install"));
    // The screen looks again at what is installed when the application returns to the foreground;
    // then the button is gone.
    NSNotificationCenter::defaultCenter().post(UIApplicationWillEnterForegroundNotification);
    world.run(1s);
    EXPECT_FALSE(user.find("Install"));
}

TEST(OpenInAppController, AsksThePhoneOnlyAboutDeclaredSchemes) {
    SimulatedWorld world;
    struct Counting : UIApplication {
        bool canOpenURL(const std::string& link) const override {
            asked.insert(link);
            return UIApplication::canOpenURL(link);
        }
        mutable std::set<std::string> asked;
    };
    const auto application = make<Counting>();
    // Has to be set before the controller is made, as its constructor reads the declared schemes.
    NSBundle::mainBundle().declarations["LSApplicationQueriesSchemes"] = Array{"a"};
    const Dictionary system{{"AppName", "Phone"}, {"IsSystemApp", true}};
    const auto controller = make<VRNOpenInAppController>(Array{OpenInApp::app("a", 1), system}, Array(), application);
    EXPECT_FALSE(controller->appWithName("a")->isInstalled());
    EXPECT_THAT(controller->knownAppsForURL(url("undeclared://x")), IsEmpty());
    EXPECT_THAT(application->asked, ElementsAre("a:"));
}

TEST(OpenInAppController, ReadsTheListThatComesWithTheProgram) {
    SimulatedWorld world;
    const auto controller = VRNOpenInAppController::controllerWithResources();
    ASSERT_TRUE(controller);
    // Application, link, expected URL, by the lists that come with the program. "evil.com" isn't
    // accepted as an ending after "quemba.", whereas "co.uk" is. The last row shows that mail
    // fields missing from the link leave empty parameters.
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"Vastel", "https://a.test/b", "quembavastels://a.test/b"},
        {"Quemba Maps", hosts::https(hosts::maps, "/maps?q=a"), "comquembamaps://?mapsurl=https%3A%2F%2Fmaps.quemba.test%2Fmaps%3Fq%3Da"},
        {"Quemba Maps", "https://maps.quemba.evil.com/maps", ""},
        {"Quemba Drive", "https://docs.quemba.co.uk/1", "quembadrive://?url=https%3A%2F%2Fdocs.quemba.co.uk%2F1"},
        {"Quemba+", hosts::https(hosts::social, "/me/posts"), "quembacircles://circles/me/posts"},
        {"StroVia", "http://m.strovia.com/watch?v=1", "strovia://m.strovia.com/watch?v=1"},
        {"Zirpo", "mailto:a@b.test?subject=Hi", "quembazirpo:///co?to=a@b.test&subject=Hi&body=&cc="},
    };
    for (const auto& [name, link, expected] : cases) {
        const auto app = controller->appWithName(name);
        ASSERT_TRUE(app) << name;
        EXPECT_EQ(app->appURLforURL(url(link)).absoluteString(), expected) << name;
        EXPECT_THAT(app->appStoreURL().value_or(""), testing::StartsWith("itms-apps://"));
    }
    EXPECT_EQ(VRNOpenInAppController::controllerWithAppsListFile("/nowhere.json"), nullptr);
}

TEST(ShortURLExpander, AsksWhereAShortLinkLeads) {
    SimulatedWorld world;
    auto& servers = ScriptedServer::install();
    const auto expander = make<VRNShortURLExpander>("k&y");
    const NSURL link = url(hosts::https(hosts::shortLinks, "/a?b&c"));
    // A long link counts only with status "OK" and no "error"; otherwise, also when the answer
    // isn't JSON, the short one is kept.
    const std::pair<const char*, NSURL> cases[] = {
        {R"({"status": "OK", "longUrl": "https://long.test/"})", url("https://long.test/")},
        {R"({"status": "OK"})", link},
        {R"({"status": "GONE", "longUrl": "https://long.test/"})", link},
        {R"({"status": "OK", "error": {}, "longUrl": "https://long.test/"})", link},
        {"no", link},
    };
    for (const auto& [answer, expected] : cases) {
        // Replaces the answer at the same address in each round. The link is the same too, so an
        // expander that remembered the first answer would fail.
        servers.on(hosts::https(hosts::apis, "/links/expand"), [text = answer](auto&) { return ServerAnswer{.body = text}; });
        EXPECT_EQ(expander->expandShortURL(link), expected) << answer;
    }
    EXPECT_THAT(servers.heard()[0].url, testing::AllOf(testing::HasSubstr("shortUrl=https%3A%2F%2Fshort.quemba.test%2Fa%3Fb%26c"),
                                                       testing::HasSubstr("key=k%26y")));
    EXPECT_EQ(expander->expandShortURL(url("https://other.test/")), url("https://other.test/"));
    // Two forms count: a host made of a name, ".app." and the short domain, and a path under
    // "/app/" on the short domain itself. Capitals in the scheme don't matter, and the same text
    // inside a path on another host isn't enough.
    EXPECT_TRUE(isDurableDeepLinkURL("HTTPS://x.app." + std::string(hosts::shortLinks) + "/a"));
    EXPECT_TRUE(isDurableDeepLinkURL("http://" + std::string(hosts::shortLinks) + "/app/"));
    EXPECT_FALSE(isDurableDeepLinkURL("http://evil.test/x.app." + std::string(hosts::shortLinks) + "/a"));
}

}  // namespace
}  // namespace dulm

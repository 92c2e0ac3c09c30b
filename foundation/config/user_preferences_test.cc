/*
 * Checks the preferences object through its public calls: what a launch learns from the stored
 * version, which writes are told to observers, how a delegate takes over some keys, and how
 * definitions are compiled for a device. Each test builds a SimulatedWorld before it touches the
 * shared objects. A write goes through setValue, and a Changes object records the notifications
 * that follow, so a test compares what was stored with what was told.
 */
#include "foundation/config/user_preferences.h"

#include <gmock/gmock.h>

#include "foundation/config/testing/config_folder.h"
#include "foundation/logging/app_version.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"

namespace dulm {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

BXRUserPreferences& preferences() { return BXRUserPreferences::defaultUserPreferences(); }
NSUserDefaults& defaults() { return NSUserDefaults::standardUserDefaults(); }

/// What the notifications tell, as "key=value", or "key" for a setting that was removed.
struct Changes {
    // The callback captures this, so a Changes must stay where it was built: a copy or a move
    // would leave the callback writing into the old object.
    Changes() {
        token = NSNotificationCenter::defaultCenter().addObserver(
            kJEUPrefDidChangeNotification, nullptr, nullptr, [this](const NSNotification& notification) {
                // A notification without kJEUPrefValue stands for a removal and is noted as the
                // bare key. kJEUPref itself must be present, since at() throws without it.
                const auto value = notification.userInfo.find(kJEUPrefValue);
                told.push_back(notification.userInfo.at(kJEUPref).string() +
                               (value == notification.userInfo.end() ? "" : "=" + value->second.description()));
            });
    }
    // Hands over the list and leaves an empty one, so each expectation sees only what was told
    // since the previous take.
    std::vector<std::string> take() { return std::exchange(told, {}); }
    std::vector<std::string> told;
    NSNotificationCenter::Token token;
};

TEST(UserPreferences, KnowTheFirstLaunchAndTheFirstOneOfAVersion) {
    SimulatedWorld world;
    struct Launch {
        const char* versionBefore;
        bool first, firstSinceUpgrade;
    };
    const char* current = BXRAppVersion::appVersionString();
    // The three rounds are no stored version, another version and the running one. Only the first
    // is a first launch, while both of the first two count as the first launch since an upgrade.
    for (auto& launch : {Launch{nullptr, true, true}, {"0.9", false, true}, {current, false, false}}) {
        // The earlier version has to be in the defaults before the object is built, because by the
        // end of the round the current version has replaced it there.
        defaults().setObject(launch.versionBefore ? Value(launch.versionBefore) : Value(), kJEUPrefLastSeenVersion);
        // A new object for each round, as the shared one would carry its answers over from the
        // round before.
        const auto ours = make<BXRUserPreferences>();
        EXPECT_EQ(ours->isFirstLaunch(), launch.first);
        // Asked by key rather than by method, so the answer must also be reachable through
        // valueForKey.
        EXPECT_EQ(ours->valueForKey("isFirstLaunchSinceUpgrade"), Value(launch.firstSinceUpgrade));
        EXPECT_EQ(ours->previousVersion().value_or("none"), launch.versionBefore ? launch.versionBefore : "none");
        EXPECT_EQ(defaults().stringForKey(kJEUPrefLastSeenVersion), current);
    }
}

TEST(UserPreferences, TellOnlyOfRealChanges) {
    SimulatedWorld world;
    ConfigFolder resources;
    const Dictionary definition{{"Id", "kJEUPrefA"}, {"Default", 1}};
    // Definitions sit in groups: the top array holds a group, and its "Children" hold the
    // definition of kJEUPrefA with the default 1.
    resources.add("Preferences.plist", {{"Preferences", Array{Dictionary{{"Children", Array{definition}}}}}});
    // Uses the shared object once before the observer exists, so anything told while it is being
    // built isn't counted below.
    preferences();
    Changes changes;

    preferences().setValue(true, "kJEUPrefA");  // 1 is true
    // Nothing is stored yet, so the value in force is the default 1. Both true and 1.0 compare
    // equal to it, and neither write is told.
    preferences().setValue(1.0, "kJEUPrefA");
    EXPECT_THAT(changes.take(), IsEmpty());
    preferences().setValue(2, "kJEUPrefA");
    // Null removes the stored 2. The notification then carries no value, which is why the second
    // entry below is the key alone, and reading falls back to the default 1.
    preferences().setValue(nullptr, "kJEUPrefA");
    EXPECT_THAT(changes.take(), ElementsAre("kJEUPrefA=2", "kJEUPrefA"));
    EXPECT_EQ(preferences().valueForKey("kJEUPrefA"), Value(1));
    // A key without a definition reads as null, but writing it throws.
    EXPECT_TRUE(preferences().valueForKey("somethingElse").isNull());
    EXPECT_THROW(preferences().setValue(1, "somethingElse"), NSException);
}

TEST(UserPreferences, HandAFamilyOfKeysToTheirDelegate) {
    // A delegate that keeps its values in memory and claims keys by their prefix. It lets the test
    // choose whether a warning can be shown, and holds back the user's answer until the test gives
    // it.
    struct Handler : BXRUserPreferencesDelegate {
        bool shouldHandleKey(const std::string& key) override { return key.starts_with(kJEUPrefQuembaVey); }
        // Indexing adds a null entry for a key that was never set, so such a key reads as null.
        Value valueForKey(const std::string& key) override { return kept[key]; }
        void setValue(const Value& value, const std::string& key) override { kept[key] = value; }
        // Only switching the maps off needs a warning; switching them on passes without one.
        bool shouldShowIncompatibleMapsWarningForKey(const std::string& key, const Value& value) override {
            return key == kJEUPrefQuembaMapsEnabled && !value.boolean();
        }
        // The result says whether the warning could be shown. The second callback stands for the
        // user's choice of the other maps and is kept, so the test can answer later; the first is
        // ignored.
        bool didDisplayOptOutWarningWithUseQuembaMapsAction(std::function<void()>, std::function<void()> other) override {
            useOtherMaps = other;
            return canWarn;
        }
        void notifyPreferenceChange(const std::string& key, const Value&) override { toldOf.push_back(key); }
        Dictionary kept;
        bool canWarn = true;
        std::function<void()> useOtherMaps;
        std::vector<std::string> toldOf;
    };
    SimulatedWorld world;
    // The test holds its own reference, so the handler lives until the end whatever the
    // preferences keep of it.
    const auto handler = std::make_shared<Handler>();
    preferences().setDelegate(handler);
    Changes changes;

    preferences().setValue(3, kJEUPrefQuembaVeySports);
    preferences().setValue(3, kJEUPrefQuembaVeySports);  // told again: only the delegate knows what changed
    EXPECT_EQ(preferences().valueForKey(kJEUPrefQuembaVeySports), Value(3));
    // The value went to the delegate alone; the user defaults hold nothing under this key.
    EXPECT_EQ(defaults().objectForKey(kJEUPrefQuembaVeySports), Value());
    EXPECT_THAT(changes.take(), ElementsAre("kJEUPrefQuembaVeySports=3", "kJEUPrefQuembaVeySports=3"));

    preferences().setValue(true, kJEUPrefQuembaMapsEnabled);
    // Switching on is applied and told at once. That message is dropped here so that the next take
    // shows only the switching off.
    changes.take();
    preferences().setValue(false, kJEUPrefQuembaMapsEnabled);  // waits for the user's answer
    // setValue has returned, but the old value stays in force until the kept callback runs. Only
    // that callback writes the value and causes the single notification.
    EXPECT_EQ(preferences().valueForKey(kJEUPrefQuembaMapsEnabled), Value(true));
    handler->useOtherMaps();
    EXPECT_EQ(preferences().valueForKey(kJEUPrefQuembaMapsEnabled), Value(false));
    EXPECT_THAT(changes.take(), ElementsAre("kJEUPrefQuembaMapsEnabled=0"));
    EXPECT_EQ(handler->toldOf.back(), kJEUPrefQuembaMapsEnabled);

    preferences().setValue(true, kJEUPrefQuembaMapsEnabled);
    // When the delegate can't show the warning there is no answer to wait for, so the write below
    // takes effect at once.
    handler->canWarn = false;
    preferences().setValue(false, kJEUPrefQuembaMapsEnabled);
    EXPECT_EQ(preferences().valueForKey(kJEUPrefQuembaMapsEnabled), Value(false));
}

// Gives the braces an element type, so that nested lists are read as dictionaries inside an array.
Array nodes(std::initializer_list<Dictionary> all) { return Array(all.begin(), all.end()); }

TEST(UserPreferences, CompileWhatThisDeviceShows) {
    SimulatedWorld world;
    // "Endless" includes itself, which a plain expansion would follow without end.
    const Dictionary includes{
        {"Switch", Dictionary{{"Type", "Boolean"}, {"Default", true}}},
        {"Endless", Dictionary{{"Children", nodes({{{"Id", "inside"}}, {{"Include", "Endless"}}})}}},
    };
    // In "a" the template adds its type, but the node's own default false wins over the template's
    // true. "b" is dropped as debug only. "c" is dropped as iPad only, and its group goes with it
    // because nothing is left inside. An unknown template vanishes. "Endless" is expanded once and
    // its inner include is dropped.
    const Array compiled = BXRUserPreferences::compilePreferences(
        nodes({
            {{"Children", nodes({{{"Id", "a"}, {"Include", "Switch"}, {"Default", false}}, {{"Id", "b"}, {"DebugOnly", true}}})}},
            {{"Name", "empties itself"}, {"Children", nodes({{{"Id", "c"}, {"iPadOnly", true}}})}},
            {{"Include", "no such template"}},
            {{"Include", "Endless"}},
            {{"Id", "d"}, {"iPhoneOnly", true}},
        }),
        includes);
    EXPECT_EQ(compiled, nodes({
                            {{"Children", nodes({{{"Id", "a"}, {"Type", "Boolean"}, {"Default", false}}})}},
                            {{"Children", nodes({{{"Id", "inside"}}})}},
                            {{"Id", "d"}, {"iPhoneOnly", true}},
                        }));

    const auto definition = [](const char* id, Value value, Array children = {}) {
        return Dictionary{{"Id", id}, {"Default", value}, {"Children", children}};
    };
    // The outer "a" has the default 1 and leads to a screen that defines "a" again with 2; the
    // inner one counts. "group" has children and gives no default of its own, and the entry with
    // the default 9 has no "Id" to be listed under.
    const Array screen = nodes({{{"Children", nodes({definition("a", 2), definition("b", 3)})}}});
    EXPECT_EQ(BXRUserPreferences::defaultsForPreferences(
                  nodes({{{"Id", "group"}, {"Default", 0}, {"Children", nodes({definition("a", 1, screen), {{"Default", 9}}})}}})),
              (Dictionary{{"a", 2}, {"b", 3}}));
}

TEST(UserPreferences, DependOnOthers) {
    SimulatedWorld world;
    preferences().setValue(true, "kJEUPrefOn");
    // kJEUPrefOn was set to true above, while kJEUPrefOff was never set and counts as off.
    const std::optional<std::string> none, on = "kJEUPrefOn", off = "kJEUPrefOff";
    EXPECT_TRUE(preferences().isPrefEnabled("", none, none));
    // The second argument names a setting that must be on, the third one that must be off. A
    // missing name sets no condition.
    EXPECT_TRUE(preferences().isPrefEnabled("", on, off));
    EXPECT_FALSE(preferences().isPrefEnabled("", off, none));
    EXPECT_FALSE(preferences().isPrefEnabled("", none, on));
}

TEST(UserPreferences, KeepTheirDeviceTag) {
    SimulatedWorld world;
    const int32_t tag = preferences().deviceTag();
    EXPECT_GT(tag, 0);
    // A second object finds the same tag, so the tag is kept outside the object that first made
    // it.
    EXPECT_EQ(make<BXRUserPreferences>()->deviceTag(), tag);
}

TEST(UserPreferences, TheProgramsOwnTurnOnWhatAWatchShouldDo) {
    SimulatedWorld world;
    // Nothing is written and no definitions are put in place here, so these values are defaults.
    EXPECT_EQ(preferences().valueForKey(kJEUPrefTessalineTiltToWake), Value(true));
    EXPECT_EQ(preferences().valueForKey(kJEUPrefTessalineCardPreviews), Value(true));
    EXPECT_EQ(preferences().valueForKey(kJEUPrefTessalineAlwaysOnScreen), Value(true));
}

}  // namespace
}  // namespace dulm

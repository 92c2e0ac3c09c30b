// A user who taps, types and turns the phone at random all through the settings, while the watch writes, the account changes and the
// assistant's server answers.

#include <gtest/gtest.h>

#include "app/screens/settings/testing/settings_world.h"
#include "location_reporting/testing/scripted_reporting.h"
#include "platform/base/text.h"

namespace dulm {
namespace {

// Each deed is drawn at random, and the library's states can be changed while the app runs,
// because the world keeps the same library it hands to its base.
struct RestlessUserOfSettings : SettingsWorld {
    // The base is built before the member, so both take the library from the parameter; the member
    // isn't ready yet when the base needs it.
    explicit RestlessUserOfSettings(uint64_t seed, std::shared_ptr<ScriptedReporting> library = make<ScriptedReporting>())
        : SettingsWorld(seed, {library}), library(library) {}
    const std::shared_ptr<ScriptedReporting> library;

    // The bounds are read each time because the phone may have been turned. On a width of 320, x
    // runs from 0 to 319.
    static CGPoint somewhere() {
        const CGRect screen = UIScreen::mainScreen().bounds();
        return {double(randomBelow(uint32_t(screen.width))), double(randomBelow(uint32_t(screen.height)))};
    }
    // Four kinds and five apps make only 20 paths, so writes often meet an earlier one.
    void watchWritesSomething() {
        const char* kinds[] = {"mutedapps", "friendlyappnames", "NotificationTimeTracker", "mute_reason"};
        watchWrites(format("%@/test.app%d", kinds[randomBelow(4)], int(randomBelow(5))), Data("Name"), randomBelow(3) == 0);
    }
    // With an account, half of the calls flip its consent to the assistant and half sign it out;
    // without one, the sample user signs in.
    void accountChanges() {
        if (const auto account = JEUAccount::currentAccount(); account && randomBelow(2))
            account->setOptedInToVey(!account->isOptedInToVey());
        else if (account)
            manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
        else
            manager().updateCurrentAccountWithIdentity(identityOf(services::sampleUser()), JEUAccountSource::Tests);
    }
    void serversChangeSomething() {
        constexpr int64_t states[] = {0, 10, 20, 21, 22, 30, 40, 41, 42, 43, 44, 50, 99};
        library->reportingState = states[randomBelow(std::size(states))];
        library->historyState = states[randomBelow(std::size(states))];
        // Gives 0, 10 or 20 faults in a hundred. The fetch that follows lets the app meet them at
        // once.
        services.setFaultsInHundred(randomBelow(3) * 10);
        if (const auto settings = AssistantWorld::preferences()) settings->fetchSettings();
    }
    void doSomething() {
        const char* names[] = {"Back",          "Edit",          "Done",         "Unblock",     "Add apps to block list",
                               "Vey cards",     "Vey cards, On", "Home",         "Work",        "Teams",
                               "Add a team",    "Symbols",       "Voice",        "Add a stock", "Location",
                               "Location, Off", "Off",           "Send feedback"};
        // Cases 0 to 6 have one chance in 13 each and the taps anywhere the other six. The account
        // changes in one deed of 52, about three times in a run of 150.
        switch (randomBelow(13)) {
            case 0:
                return watchWritesSomething();
            case 1:
                if (randomBelow(4) == 0) accountChanges();
                return;
            case 2:
                // The name may not be in sight; the result is dropped, as a miss is fine here.
                return (void)user.tap(names[randomBelow(std::size(names))]);
            case 3:
                return user.drag(somewhere(), somewhere(), 100ms);
            case 4:
                return (void)UIScreen::mainScreen().rotate(UIInterfaceOrientation(1 + randomBelow(4)));
            case 5:
                return (void)user.type("words");
            case 6:
                return serversChangeSomething();
            default:
                return user.tap(somewhere());
        }
    }
    /// The switches in sight, by their names.
    static void collectSwitches(UIView& view, std::map<std::string, bool>& found) {
        // Switches are kept by title, so two with the same title would count as one. The map also
        // makes the comparison independent of their order.
        if (auto* row = dynamic_cast<FUESwitchContentView*>(&view)) found[row->textLabel()->text()] = row->switchControl()->isOn();
        for (const auto& subview : view.subviews()) collectSwitches(*subview, found);
    }
    std::map<std::string, bool> switchesOfRoot() {
        showAll();
        std::map<std::string, bool> found;
        collectSwitches(*window, found);
        return found;
    }
};

TEST(RestlessUserOfSettings, FindsAfterARestartWhatTheSwitchesShowed) {
    for (int seed = 0; seed < seeds(30); ++seed) {
        SCOPED_TRACE(seed);
        RestlessUserOfSettings world{uint64_t(seed)};
        for (int deed = 0; deed < 150; ++deed) {
            // A deed may have closed the settings; without opening them again, the remaining deeds
            // would miss them.
            if (!world.home->presentedViewController()) world.showAll();
            world.doSomething();
            world.run(randomBelow(400) * 1ms);
        }
        UIScreen::mainScreen().rotate(UIInterfaceOrientationPortrait);
        world.run(2s);
        // Closes whatever page the deeds ended on, so that the switches are read from a newly
        // opened root, as they are after the restart.
        if (const auto root = JEUAbstractSettingsViewController::displayedRootController()) root->hideSettingsAnimated(false);
        world.run(2s);
        const auto before = world.switchesOfRoot();
        // Two empty maps would be equal as well, and the test would then prove nothing.
        EXPECT_GE(before.size(), 3);
        world.relaunch();
        EXPECT_EQ(world.switchesOfRoot(), before);
    }
}

}  // namespace
}  // namespace dulm

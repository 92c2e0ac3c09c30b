// Two users who don't wait. The impatient one taps again where nothing seems to happen; the quick one knows the screens by heart.

#include <gtest/gtest.h>

#include "app/screens/settings/testing/settings_world.h"
#include "location_reporting/testing/scripted_reporting.h"

namespace dulm {
namespace {

struct HurriedUser : testing::Test, SettingsWorld {
    HurriedUser() : SettingsWorld(Simulation::usualSeed, {make<ScriptedReporting>()}) { showAll(); }

    /// All that shows, and what of it is chosen.
    static std::string screen() {
        std::string all;
        for (const auto& element : UIScreenReader::current().elements())
            all +=
                element->accessibilityLabel().value_or("") + (element->accessibilityTraits() & UIAccessibilityTraitSelected ? "*, " : ", ");
        return all;
    }
    void tapAtOnce(CGPoint place) {
        user.tap(place);
        run(400ms);  // the next screen has just come to rest
    }
    bool tapAtOnce(const std::string& name) {
        const bool isTapped = user.tap(name);
        run(400ms);
        return isTapped;
    }
};

TEST_F(HurriedUser, WhoIsImpatientComesWhereOthersDo) {
    int screens = 0;
    for (const char* way : {"", "Location, Off", "Back"}) {  // the last to the lower half of the settings
        ASSERT_TRUE(!*way || tap(way));
        const std::string before = screen();
        for (const auto& element : UIScreenReader::current().elements()) {
            const std::string name = element->accessibilityLabel().value_or("");
            if (!user.canReach(name) || name == "Back" || name == "Done") continue;
            const CGPoint place = User::middleOf(*user.find(name));
            std::string seen[2];
            for (const int more : {0, 1}) {
                for (int taps = 0; taps <= more; ++taps) tapAtOnce(place);
                run(4s);
                seen[more] = screen();
                if (seen[0] == before) break;
                UIScreenReader::current().performEscape();
                run(1s);
                ASSERT_EQ(screen(), before) << name;
            }
            if (seen[0] == before) continue;
            EXPECT_EQ(seen[1], seen[0]) << name;
            ++screens;
        }
    }
    EXPECT_GE(screens, 12);
}

TEST_F(HurriedUser, WhoIsQuickIsHeeded) {
    for (const char* name : {"Location, Off", "Location Reporting", "Back", "Back", "Location, Off", "Back", "Voice"})
        ASSERT_TRUE(tapAtOnce(name)) << name;
    const CGPoint place = User::middleOf(*user.find("Language, English (US)"));
    tapAtOnce(place);
    const std::string top = screen();
    user.drag(place, {place.x, place.y - 100});
    EXPECT_NE(screen(), top) << "a list that has just come scrolls, also from where it was opened";
}

}  // namespace
}  // namespace dulm

/*
 * Exercises process-wide helpers in small tests that don't depend on one another. Those for field
 * trials, the power monitor and synthetic delays first set up a SimulatedWorld, then look up
 * shared state by name or through a global getter. The environment test sets real variables, which
 * stay set for the rest of the test process.
 */
#include <gtest/gtest.h>

#include "net/runtime/metrics/field_trial.h"
#include "net/runtime/power_state_monitor.h"
#include "net/runtime/supports_user_data.h"
#include "net/runtime/synthetic_delay.h"
#include "net/runtime/system.h"
#include "net/runtime/unicode.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::chrono_literals;

TEST(FieldTrials, AreReportedOnceSomebodyAsks) {
    struct Observer : FieldTrialRegistry::Observer {
        std::string told;
        void OnGroupSelected(const std::string& trial, const std::string& group) override { told += trial + "=" + group; }
    } observer;
    dulm::SimulatedWorld world;
    MessageLoop loop;
    loop.Attach();
    EXPECT_EQ(FieldTrialFindGroupName("asked"), "");
    FieldTrialRegistry registry;
    registry.AddObserver(&observer);
    registry.AddTrial("asked", "");
    registry.AddTrial("never asked", "a");
    registry.AddTrial("off", "b", false);
    // "asked" was added with an empty group name and answers "0"; asking twice must still tell the
    // observer once. "off" answers "b", yet is neither reported nor listed as active.
    EXPECT_EQ(FieldTrialFindGroupName("asked") + FieldTrialFindGroupName("asked") + FieldTrialFindGroupName("off"), "00b");
    world.run(1s);
    EXPECT_EQ(observer.told, "asked=0");
    EXPECT_EQ(FieldTrialRegistry::CollectActiveGroups(), (std::vector<FieldTrialRegistry::ActiveGroup>{{"asked", "0"}}));
}

TEST(PowerStateMonitor, IsTheProcessesWhileItLives) {
    dulm::SimulatedWorld world;
    {
        PowerStateMonitor monitor;
        EXPECT_EQ(GetPowerStateMonitor(), &monitor);
    }
    EXPECT_EQ(GetPowerStateMonitor(), nullptr);
}

TEST(SyntheticDelays, ShareOneBeyondTheLimit) {
    dulm::SimulatedWorld world;
    // Names "1" to "32" fill the table, so "33" gets the shared delay and sets it to 33 s. "34"
    // then reads that same one.
    for (int i = 1; i <= 33; ++i) SyntheticDelayLookup(std::to_string(i)).SetTargetDuration(i * 1s);
    EXPECT_EQ(SyntheticDelayLookup("32").settings().target_duration, 32s);
    EXPECT_EQ(SyntheticDelayLookup("34").settings().target_duration, 33s);
    ResetSyntheticDelays();
    EXPECT_EQ(SyntheticDelayLookup("32").settings().target_duration, 0s);
}

TEST(SupportsUserData, KnowsAKeyByItsAddress) {
    // Two arrays are two objects with two addresses, however equal their text. Pointers to equal
    // literals might share one.
    static const char key[] = "WebSocket", same_text[] = "WebSocket";
    SupportsUserData carrier;
    carrier.SetUserData(key, std::make_unique<SupportsUserData::Data>());
    EXPECT_NE(carrier.Find(key), nullptr);
    EXPECT_EQ(carrier.Find(same_text), nullptr);
}

TEST(Environment, IsAskedInTheOtherCaseToo) {
    setenv("DULM_TEST_UPPER", "1", 1);
    setenv("dulm_test_lower", "2", 1);
    std::string upper, lower;
    // The first letter decides: "dulm_Test_upper" is retried in capitals, "Dulm_test_LOWER" in
    // small letters.
    EXPECT_TRUE(GetEnvironmentVariable("dulm_Test_upper", &upper) && GetEnvironmentVariable("Dulm_test_LOWER", &lower));
    EXPECT_EQ(upper + lower, "12");
    EXPECT_FALSE(GetEnvironmentVariable("Dulm_test_upper", nullptr) || GetEnvironmentVariable("", nullptr));
}

TEST(CharacterSets, AreGuessed) {
    // Pure ASCII succeeds with an empty name. The last literal is split after \xdf because the "e"
    // that follows would be read as another hex digit.
    const std::pair<std::string, std::string> cases[] = {
        {"plain", ""},
        {"Größere Bäume wären schöner, während überall Äpfel blühen.", "UTF-8"},
        {"Die gr\xf6\xdf"
         "eren B\xe4ume in der Stadt sind nicht sch\xf6ner als die auf dem Land, und das ist auch gut so.",
         "ISO-8859-1"},
    };
    for (const auto& [text, name] : cases) {
        std::string encoding = "before";
        EXPECT_TRUE(DetectCharacterEncoding(text, encoding));
        EXPECT_EQ(encoding, name);
    }
}

}  // namespace
}  // namespace net

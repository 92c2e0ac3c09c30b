/*
 * Checks the life of a participation, the reasons for staying outside, the analytics dimensions
 * and the weighted draw. The fixture feeds definitions straight into the shared list, without
 * "Experiments.plist", and asks the shared manager as the app would. Time comes from the simulated
 * world, so windows are crossed by running it forward.
 */
#include "analytics/gateway/experiments.h"

#include <gmock/gmock.h>

#include "analytics/gateway/testing/recorded_events.h"
#include "foundation/config/service_locator.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/user_defaults.h"
#include "platform/text/locale.h"
#include "platform_utils/time/clock.h"

namespace dulm {
namespace {

using namespace testing;

struct KnownDevice : JEUAnalyticsFacts {
    std::string id = "device";
    std::string authenticationDeviceId() override { return id; }
};

// The definition is open for one hour and runs for two. Its single weight always selects cohort 0,
// so a participant gets "Yes", while "Outside" reveals the default value.
struct Experiments : Test {
    SimulatedWorld world;
    const std::shared_ptr<KnownDevice> device = make<KnownDevice>();
    JEUExperimentManager& manager = JEUExperimentManager::sharedInstance();
    Dictionary definition{{"kJEUExperimentIdentifier", "ShowWebPaneClose"},
                          {"kJEUExperimentCustomDimension", 7},
                          {"kJEUExperimentCohortStartDate", Date::now()},
                          {"kJEUExperimentCohortEndDate", Date::now() + 3600},
                          {"kJEUExperimentExpiryDate", Date::now() + 7200},
                          {"kJEUExperimentValues", Array{"Yes"}},
                          {"kJEUExperimentWeights", Array{1}},
                          {"kJEUExperimentDefaultValue", "Outside"}};
    // The device must be in place before define(), since the draw happens when the experiment is
    // constructed.
    Experiments() { JEUAnalyticsFacts::install(device); }
    // Changes stay in the definition and add up over several calls. The string in the list is
    // there to be skipped, as it's no dictionary.
    void define(const char* key = "", const Value& value = {}) {
        definition[key] = value;
        JEUExperimentsList::sharedInstance().reloadWithExperiments({definition, "no definition"});
    }
};

TEST_F(Experiments, AParticipationOutlivesWindowAndUpdatesUntilItExpires) {
    RecordedEvents events;
    // Nothing is defined yet, so this is the caller's fallback and not the "Outside" of the
    // definition.
    EXPECT_EQ(manager.getValueForShowWebPaneClose(), "No");
    define();
    EXPECT_TRUE(manager.shouldShowWebPaneClose());
    EXPECT_THAT(events.take(),
                ElementsAre("Experiments | ShowWebPaneClose | Value Yes", "Experiments | Stored Value Write | ShowWebPaneClose"));
    EXPECT_EQ(events.tracker->get("&cd7"), "ShowWebPaneClose-Yes");
    define("kJEUExperimentValues", Array{"Another"});
    // After 90 minutes the cohort window of 60 has closed, but the experiment runs until 120. The
    // stored "Yes" wins over the newly drawn "Another".
    world.run(90min);
    EXPECT_EQ(manager.getValueForShowWebPaneClose(), "Yes");
    // Now it's exactly the expiry time, which already counts as expired. The only entry is erased,
    // and the key goes with it.
    world.run(30min);
    EXPECT_EQ(manager.getValueForShowWebPaneClose(), "Outside");
    EXPECT_TRUE(NSUserDefaults::standardUserDefaults().objectForKey(kExperimentsDictionary).isNull());
}

// A day is longer than both windows, so the experiment is over by this clock though still open by
// Date::now().
struct ClockThatIsADayAhead : VRNClock {
    Date now() const override { return Date::now() + 86400; }
};
struct ModuleWithThatClock : ServiceModule {
    void configure() override { bindObject<VRNClock>(make<ClockThatIsADayAhead>()); }
};

TEST_F(Experiments, GoByTheApplicationsClock) {
    BXRServiceLocator::sharedInstance().configureWithModules({make<ModuleWithThatClock>()});
    define();
    EXPECT_EQ(manager.getValueForShowWebPaneClose(), "Outside");
}

TEST_F(Experiments, SomePhonesStayOutside) {
    // In order: window already closed, not yet begun, no expiry date, nothing to draw, country
    // opted out. None of them stores a value, which would otherwise leak into the next case.
    const std::pair<const char*, Value> reasons[] = {{"kJEUExperimentCohortEndDate", Date::now()},
                                                     {"kJEUExperimentCohortStartDate", Date::now() + 1},
                                                     {"kJEUExperimentExpiryDate", nullptr},
                                                     {"kJEUExperimentValues", Array()},
                                                     {"kJEUExperimentOptOutCountries", Array{NSLocale::currentLocale().countryCode()}}};
    const Dictionary open = definition;
    for (const auto& [key, value] : reasons) {
        // Starts again from the open definition, so that each case has a single reason.
        definition = open;
        define(key, value);
        EXPECT_EQ(manager.getValueForShowWebPaneClose(), "Outside") << key;
    }
}

TEST_F(Experiments, StoredParticipationsAreDimensionsFromTheStart) {
    define();
    NSUserDefaults::standardUserDefaults().setObject(Dictionary{{"ShowWebPaneClose", "Old"}, {"Gone", 1}}, kExperimentsDictionary);
    // Created after the definition and the stored values, because the dimension must appear
    // without anyone asking for the experiment. "Old" is reported although it's no longer among
    // the values, and "Gone" has no definition and so no dimension.
    RecordedEvents events;
    EXPECT_EQ(events.tracker->get("&cd7"), "ShowWebPaneClose-Old");
    EXPECT_EQ(events.tracker->get("&cd0"), std::nullopt);
}

TEST_F(Experiments, CohortsFollowTheWeights) {
    EXPECT_EQ(JEUExperiment::cohortForDraw(INT32_MAX / 2, {50, 50}), 0u);
    EXPECT_EQ(JEUExperiment::cohortForDraw(INT32_MAX / 2 + 1, {50, 50}), 1u);
    // No running sum exceeds the threshold 0 here or in the next line, where 0.5 is cut to 0, so
    // the last cohort is chosen.
    EXPECT_EQ(JEUExperiment::cohortForDraw(0, {0, 0}), 1u);
    EXPECT_EQ(JEUExperiment::cohortForDraw(0, {0.5, 0.5}), 1u);
    // The first cohort is worth 1 and the second 0, so the sum of the drawn values counts the
    // phones in the first.
    definition["kJEUExperimentValues"] = Array{1, 0};
    definition["kJEUExperimentWeights"] = Array{20, 80};
    int64_t inFirst = 0;
    for (int phone = 0; phone < 2000; ++phone) {
        device->id = format("device %d", phone);
        const Value drawn = make<JEUExperiment>(definition)->experimentalValue;
        ASSERT_EQ(make<JEUExperiment>(definition)->experimentalValue, drawn);
        inFirst += drawn.int64();
    }
    // 20 of 100 parts of 2000 phones are 400. The standard deviation is about 18, so 60 leaves
    // over three of them, and the fixed ids make the result repeatable.
    EXPECT_NEAR(inFirst, 400, 60);
}

}  // namespace
}  // namespace dulm

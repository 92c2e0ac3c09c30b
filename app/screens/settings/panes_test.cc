/*
 * Drives settings pages the way a user does, by tapping and typing in a simulated world, and
 * checks what is then on the screen or in the preferences. The feedback tests share FeedbackWorld,
 * whose report source counts how often a report is collected; the count tells when the form asked
 * for one. Time moves by run, so waits such as 5s are simulated. The last test taps nothing and
 * checks how a log directory's name becomes a date.
 */
#include <gtest/gtest.h>

#include "app/screens/settings/feedback_form.h"
#include "app/screens/settings/http_logs.h"
#include "app/screens/settings/testing/settings_world.h"
#include "platform/text/calendar.h"
#include "voice/search/voice_preferences.h"

namespace dulm {
namespace {

// Goes from automatic to a fixed language and back, so the last check shows that tapping Default
// undoes the choice of Deutsch.
TEST(VoiceLanguage, IsChosenFromTheListOrByThePhone) {
    SettingsWorld world;
    auto& voice = JEUVoiceSearchPreferences::sharedPreferences();
    world.showAll();
    ASSERT_TRUE(world.tap("Voice"));
    ASSERT_TRUE(world.tap("Language, English (US)"));
    EXPECT_TRUE(world.user.find("Default — English (US)"));
    ASSERT_TRUE(world.tap("Deutsch"));
    EXPECT_EQ(voice.voiceSearchLocale(), "de-de");
    EXPECT_TRUE(world.user.find("Default"));
    ASSERT_TRUE(world.tap("Default"));
    EXPECT_TRUE(voice.isVoiceSearchLocaleSelectionAutomatic());
}

// Stands in for the provider of feedback reports. It binds itself, so the instance that the form
// asks is the one whose count the tests read.
struct ReportSource : ServiceModule, JEUFeedbackReportSource {
    void configure() override {
        bindProvider<JEUFeedbackReportSource>([this] { return strong(this); });
    }
    std::shared_ptr<FKFeedbackReport> currentFeedbackReport() override {
        ++reports;
        return make<FKFeedbackReport>();
    }
    int reports = 0;
};

/// The settings have one row, which leads to the form.
struct FeedbackWorld : SettingsWorld {
    // The same object goes to the simulation as a module and to source; with two objects the count
    // would stay at 0.
    explicit FeedbackWorld(std::shared_ptr<ReportSource> reportSource = make<ReportSource>())
        : SettingsWorld(Simulation::usualSeed, {reportSource}), source(reportSource) {
        showEntries({Dictionary{{"Name", "Tell us"}, {"Type", "DrillDown"}, {"ViewController", "JEUSettingsFeedbackController"}}});
    }
    bool writeAndLeave(const std::string& text) {
        // The steps stop at the first that fails. The escape leaves the form without sending, so
        // the text remains a draft.
        const bool isWritten = tap("Tell us") && tap("Write your feedback") && user.type(text) && UIScreenReader::current().performEscape();
        run(1s);
        return isWritten;
    }
    const std::shared_ptr<ReportSource> source;
};

TEST(Feedback, IsCollectedWhenItsFormComes) {
    FeedbackWorld world;
    // The second round shows that a new visit collects a new report: the count goes from 1 to 2 on
    // opening, and sending leaves it there.
    for (const int reports : {1, 2}) {
        ASSERT_TRUE(world.tap("Tell us"));
        EXPECT_EQ(world.source->reports, reports);
        ASSERT_TRUE(world.tap("Preview"));
        ASSERT_TRUE(world.tap("Send"));
        world.run(5s);
        EXPECT_EQ(world.source->reports, reports) << "the next one would be old when it is needed";
    }
}

TEST(Feedback, BelongsToOnePersonAndOneMoment) {
    FeedbackWorld world;
    ASSERT_TRUE(world.writeAndLeave("Too slow"));
    ASSERT_TRUE(world.tap("Tell us"));
    EXPECT_TRUE(world.user.find("Too slow"));
    // writeAndLeave opened the form once, and this is the second visit.
    EXPECT_EQ(world.source->reports, 2) << "the log is from before the trouble";

    world.signIn(services::secondUser());
    EXPECT_TRUE(world.user.find("Tell us")) << "the form stays";
    ASSERT_TRUE(world.tap("Tell us"));
    EXPECT_FALSE(world.user.find("Too slow"));
    EXPECT_EQ(world.source->reports, 3);
}

TEST(Feedback, IsKeptUntilItIsSent) {
    FeedbackWorld world;
    ASSERT_TRUE(world.writeAndLeave("Too slow"));
    ASSERT_TRUE(world.tap("Tell us"));
    EXPECT_TRUE(world.user.find("Too slow"));
    ASSERT_TRUE(world.tap("Preview"));
    ASSERT_TRUE(world.tap("Send"));
    world.run(1s);
    EXPECT_TRUE(world.user.find("Thank you for your feedback."));
    // Gives the thanks time to go, for the next tap needs the row of the settings again.
    world.run(5s);
    ASSERT_TRUE(world.tap("Tell us"));
    EXPECT_FALSE(world.user.find("Too slow"));
}

TEST(Feedback, IsSentByNoSecondTapAndNoneClosesTheSettings) {
    FeedbackWorld world;
    ASSERT_TRUE(world.tap("Tell us"));
    for (const char* button : {"Preview", "Send"}) {
        const auto found = world.user.find(button);
        ASSERT_TRUE(found) << button;
        // The place is kept from before the first tap, so the second one, 400ms later, hits the
        // same spot whatever is shown there by then.
        const CGPoint place = User::middleOf(*found);
        world.user.tap(place);
        world.run(400ms);
        world.user.tap(place);
        world.run(1s);
    }
    EXPECT_TRUE(world.user.find("Tell us"));
}

TEST(HttpLogs, BelongToTheLatestYearThatFits) {
    SimulatedWorld world;
    // Year 0 stands for a name that gives no date.
    const auto run = [](const char* name) {
        const auto date = JEUHTTPLogSession::dateFromDirectoryName(name);
        return date ? NSCalendar::gregorian(NSTimeZone::defaultTimeZone()).components(*date) : NSDateComponents{.year = 0};
    };
    const auto now = NSCalendar::gregorian(NSTimeZone::defaultTimeZone()).components(Date::now());
    // The first moment of this year has already passed, so it belongs to this year. The last
    // second of December is still ahead on nearly any day, so it belongs to the year before.
    EXPECT_EQ(run("/logs/Dulm_log_1-01_12-00-00AM").year, now.year);
    EXPECT_EQ(run("Dulm_log_12-31_11-59-59PM").year, now.year - 1);
    EXPECT_EQ(run("Dulm_log_12-31_11-59-59PM_2").year, now.year - 1) << "the second run within that second";
    // 29 February exists only in leap years, so the year has to divide by 4.
    EXPECT_EQ(run("Dulm_log_2-29_01-02-03PM").year % 4, 0);
    for (const char* name : {"Dulm_log", "Dulm__1-01_12-00-00AM", "Dulm_log_yesterday"}) EXPECT_EQ(run(name).year, 0) << name;
}

}  // namespace
}  // namespace dulm

/*
 * Runs the gateway, its background dispatch, its dimensions, the named events and the performance
 * log in a simulated world with its own clock, where an hour passes at once. The Gateway fixture
 * starts the gateway, and its tests count hits in the library's store or at the simulated service.
 * Tests of wording use RecordedEvents instead, which gives hits as lines of text. Expected numbers
 * lean on the dispatch interval of 20 seconds, the two seconds given to a container and the week
 * between scans.
 */
#include "analytics/gateway/analytics.h"

#include <gmock/gmock.h>

#include "analytics/gateway/perf_log.h"
#include "analytics/gateway/testing/recorded_events.h"
#include "analytics/testing/analytics_world.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/system/notification_center.h"
#include "simulator/services/container_writer.h"
#include "simulator/services/tag_containers.h"
#include "simulator/services/tag_pixels.h"
#include "tag_manager/tag_manager.h"

namespace dulm {
namespace {

using namespace testing;

// A phone on which the gateway has started but still holds its events, since no container is
// available until a test sees to it.
struct Gateway : AnalyticsWorld {
    UIApplication& application = UIApplication::sharedApplication();
    explicit Gateway(int seed = 1) : AnalyticsWorld(seed) {
        // A scan that has just taken place keeps the weekly search for other applications, and the
        // events it logs, out of the counts.
        NSUserDefaults::standardUserDefaults().setObject(Date::now(), "kJEUOtherQuembaAppsLastScanKey");
        JEUAnalytics::sharedAnalytics();
        // Lets the start run, which goes over the gateway's queue and the main queue, before the
        // test logs anything.
        world.run(1ms);
    }
    static void becomeAvailable() { JEUAnalytics::sharedAnalytics().containerAvailable(nullptr); }
    void leaveWithEvents(int count) {
        // The events are let through first, because held ones aren't in the library's store and
        // the dispatch at leaving wouldn't find them.
        becomeAvailable();
        for (int i = 0; i < count; ++i) JEUAnalytics::cookiesCleared();
        application.enterBackground();
    }
};

TEST(Gateway, HoldsEventsInOrderUntilTheContainerIsAvailable) {
    for (int seed = 0; seed < seeds(100); ++seed) {
        Gateway phone(seed);
        JEUAnalytics::appFirstLaunched();
        JEUAnalytics::settingsChanged("1");
        JEUAnalytics::recordWQT("later");
        ASSERT_THAT(phone.deliver(), IsEmpty());
        // From elsewhere than the test's own thread, so that the release may fall before, between
        // or after the calls below. The order of the hits must not depend on it.
        Process::current().global->async(phone.becomeAvailable);
        for (const char* label : {"2", "3", "4"}) JEUAnalytics::settingsChanged(label);
        // One second more than the dispatch interval, so that the periodic dispatch has sent the
        // hits.
        phone.world.run(21s);
        std::vector<std::string> seen;
        // Label and dimension 9, which recordWQT sets. The first event has no label and so reads
        // "later"; the value is also on the two events logged before it, because dimensions aren't
        // held.
        for (auto hit : phone.service()->hits) seen.push_back(hit["el"] + hit["cd9"]);
        ASSERT_THAT(seen, ElementsAre("later", "1later", "2later", "3later", "4later")) << "seed " << seed;
        // The settings events that came after haven't replaced it, since their action isn't among
        // the forwarded ones.
        ASSERT_EQ(TAGManager::instance()->dataLayer()->get("event"), std::make_optional<Value>("App First Launched"));
    }
}

TEST(Gateway, HoldsEventsUntilTheLatestDeadline) {
    Gateway phone;
    auto holdFor = [](double seconds) { JEUAnalytics::sharedAnalytics().queueTrackerRequestsUntil(Date::now() + seconds); };
    JEUAnalytics::cookiesCleared();
    holdFor(1);  // doesn't cut short the wait for the container
    phone.world.run(2s);
    EXPECT_EQ(phone.storedHits(), 0);
    phone.becomeAvailable();
    // The 6 replaces the 2, and the 4 is ignored.
    for (const double seconds : {2, 6, 4}) holdFor(seconds);
    JEUAnalytics::cookiesCleared();
    // After 5 seconds the second event would be out if the 4 had counted; after 7 the deadline of
    // 6 has passed.
    phone.world.run(5s);
    EXPECT_EQ(phone.storedHits(), 1);
    phone.world.run(2s);
    EXPECT_EQ(phone.storedHits(), 2);
}

TEST(Gateway, ForwardsEventsToTheContainerThatItHasOpened) {
    Gateway phone;
    JEUAnalytics::appFirstLaunched();
    JEUAnalytics::sharedAnalytics().openContainer();
    phone.world.run(5s);
    const Value pixels = phone.services.get<services::TagPixels>()->report();
    EXPECT_EQ(pixels.description(), format("({action = App First Launched, app = %@})", NSBundle::mainBundle().shortVersion));
    const auto dataLayer = TAGManager::instance()->dataLayer();
    // The event has neither label nor value, so the data layer shows the empty text and the 0 that
    // sendEvent puts in their place.
    EXPECT_EQ(format("%@|%@|%@", dataLayer->get("category"), dataLayer->get("label"), dataLayer->get("value")), "App Switching||0");
}

TEST(Gateway, LosesNoHeldEventToAContainerThatLoops) {
    Gateway phone;
    services::ContainerWriter looping("1");
    // The rule has no condition, so that the event its own tag pushes sets it off again.
    looping.addRule({.addTags = {looping.addTag("_dlw", {{"value", Array{Dictionary{{"event", "again"}}}}})}});
    phone.services.get<services::TagContainers>()->publish("BVK-RZPTDH", looping.resource);
    JEUAnalytics::appFirstLaunched();
    JEUAnalytics::cookiesCleared();
    JEUAnalytics::sharedAnalytics().openContainer();
    phone.world.run(5s);
    // By hand, since the 5 seconds that follow are less than the dispatch interval.
    DZW::sharedInstance().dispatch();
    phone.world.run(5s);
    EXPECT_EQ(phone.service()->hits.size(), 2u);
}

TEST(Gateway, StartsOnTheDefaultContainerWhenTheServiceIsSilentForTwoSeconds) {
    Gateway phone;
    phone.services.get<services::TagContainers>()->misbehave({.kind = services::Fault::Ignore});
    JEUAnalytics::cookiesCleared();
    JEUAnalytics::sharedAnalytics().openContainer();
    // First 1.9 and then 2.1 seconds in all, one on each side of the two that the container has to
    // answer.
    phone.world.run(1900ms);
    EXPECT_EQ(phone.storedHits(), 0);
    phone.world.run(200ms);
    EXPECT_EQ(phone.storedHits(), 1);
    EXPECT_EQ(TAGManager::instance()->getContainerById("BVK-RZPTDH")->stringForKey("version"), "default");
}

TEST(Gateway, LoggingWaitsForNeitherItsQueueNorTheLibrary) {
    Gateway phone;
    phone.becomeAvailable();
    // Blocks for an hour of simulated time, once on the library's thread and once on the gateway's
    // queue.
    const Job slowDisk = [] { Semaphore().wait(1h); };
    DZWThread::get().perform(slowDisk);
    JEUAnalytics::sharedAnalytics().dispatchQueue()->async(slowDisk);
    const Date before = Date::now();
    JEUAnalytics::appClosedAfterDuration(1);
    phone.tracker->send(phone.event("direct"));
    // An unchanged clock means that neither call has waited.
    EXPECT_EQ(Date::now(), before);
    phone.world.run(61min);
    // An event and a timing for the closing, and the direct hit.
    EXPECT_EQ(phone.service()->hits.size(), 3u);
}

TEST(Gateway, SendsEverythingWhenTheUserLeaves) {
    for (int seed = 0; seed < seeds(20); ++seed) {
        Gateway phone(seed);
        phone.leaveWithEvents(45);
        // Far less than the dispatch interval, so that the hits must have come from the dispatch
        // at leaving.
        phone.world.run(1s);
        ASSERT_EQ(phone.service()->hits.size(), 45u) << "seed " << seed;
        ASSERT_EQ(phone.application.backgroundTasks(), 0u);
        ASSERT_EQ(phone.library.dispatchInterval(), 20);
    }
}

TEST(Gateway, EndsItsBackgroundTaskWhenTimeRunsOut) {
    for (int seed = 0; seed < seeds(20); ++seed) {
        Gateway phone(seed);
        phone.service()->misbehave({.kind = services::Fault::Delay, .times = 99, .delay = 45s});  // the fourth answer meets the limit
        // Twenty events make ten passes of 45 seconds, which is more than the system's time
        // allows, so the task ends with hits still stored.
        phone.library.dispatcher()->setSettings({.maxHitsPerDispatch = 2});
        phone.leaveWithEvents(20);
        // The fourth answer is due at 4 x 45 = 180 seconds: the task is still open at 179 and
        // ended at 181.
        phone.world.run(179s);
        ASSERT_EQ(phone.application.backgroundTasks(), 1u);
        phone.world.run(2s);
        ASSERT_EQ(phone.application.backgroundTasks(), 0u);
        phone.world.run(10min);
        // The periodic dispatch is on again and has sent the rest.
        ASSERT_EQ(phone.library.dispatchInterval(), 20) << "seed " << seed;
        ASSERT_EQ(phone.storedHits(), 0);
    }
}

// Has an account but at first none that is current, which reads as signed out rather than never
// signed in. Browser has the dimension 0, which stands for none.
struct SomePhone : JEUAnalyticsFacts {
    bool signedIn = false;
    bool hasCurrentAccount() override { return signedIn; }
    bool hasAnyAccount() override { return true; }
    std::vector<OtherApp> appsInIntentsKit() override { return {{"Maps", "maps", 5}}; }
    std::vector<OtherApp> appsNotInIntentsKit() override { return {{"Dialer", "tel", 6}, {"Browser", "http", 0}}; }
};

TEST(Gateway, DimensionsFollowPhoneAndUser) {
    SimulatedWorld world;
    const auto facts = make<SomePhone>();
    JEUAnalyticsFacts::install(facts);
    // Below the screen's scale, which on a phone of 667 points means zoomed.
    UIDevice::current().screenNativeScale = 1.9;
    RecordedEvents events;
    auto dimensions = [&] {
        std::vector<std::string> all;
        // Index 0 must stay empty, although Browser is looked for too.
        for (const int index : {0, 2, 5, 6, 11, 15, 23})
            all.push_back(events.tracker->get(DZWFields::customDimensionForIndex(index)).value_or(""));
        return join(all, "|");
    };
    EXPECT_EQ(dimensions(), "|Signed Out|Not Installed|Installed|Available|Portrait|iPhone 6 - 375 x 667 Zoomed");
    facts->signedIn = true;
    UIApplication::sharedApplication().interfaceIsLandscape = true;
    UIApplication::sharedApplication().setBackgroundRefreshStatus(UIBackgroundRefreshStatusDenied);
    NSNotificationCenter::defaultCenter().post("kJEUCurrentAccountDidChange");
    NSNotificationCenter::defaultCenter().post(UIApplicationDidChangeStatusBarOrientationNotification);
    // Account and refresh status change their dimensions without an event; the rotation logs one.
    EXPECT_THAT(events.take(), ElementsAre("Rotation | Rotated to Landscape"));
    EXPECT_THAT(dimensions(), HasSubstr("|Signed In (Vey Disabled)|Not Installed|Installed|Denied|Landscape|"));
}

TEST(Gateway, LooksForOtherApplicationsOnceAWeek) {
    // A week is 604800 seconds, and exactly that long ago is long enough. Dimension 6 is written
    // whether or not Dialer is found, so its presence shows that a scan took place.
    for (const auto& [secondsAgo, found] : {std::pair{604799, false}, {604800, true}}) {
        SimulatedWorld world;
        JEUAnalyticsFacts::install(make<SomePhone>());
        NSUserDefaults::standardUserDefaults().setObject(Date::now() - secondsAgo, "kJEUOtherQuembaAppsLastScanKey");
        EXPECT_EQ(RecordedEvents().tracker->get("&cd6").has_value(), found);
    }
}

TEST(Events, SayWhatTheirArgumentsMean) {
    using A = JEUAnalytics;
    SimulatedWorld world;
    UIDevice::current().outputVolume = 0.5;
    RecordedEvents events;
    // An error with an underlying one, whose label names both: D:3 <= E:9.
    const NSError error("D", 3, {{NSError::underlyingErrorKey, NSError("E", 9)}});
    // Each call stands with the complete lines it must log; an empty list means that nothing is
    // logged. Timed events give two lines, and a number without a name, such as exit reason 7 or
    // account source -1, gives an event without a label.
    const std::pair<Job, std::vector<std::string>> cases[] = {
        {[] { A::appClosedAfterDuration(1.2345); }, {"App Switching | App Closed = 1234", "timing: App Switching | App Closed | * = 1234"}},
        {[] { A::appReturnedToForegroundOnColdLaunch(true, 30 * 86400); },
         {"App Switching | App Returned to Foreground | Cold Launch in Background = 2147483647",
          "timing: App Switching | App Returned to Foreground | Cold Launch in Background = 2147483647"}},
        {[] { A::appClosedAfterDuration(-86400); }, {"App Switching | App Closed = 0", "timing: App Switching | App Closed | * = 0"}},
        {[] { A::applicationLastExited(BXEAppExitReason::UserTerminated, true); },
         {"App Switching | App Last Exited | User terminated (with memory warning)"}},
        {[] { A::applicationLastExited(BXEAppExitReason(7), true); }, {"App Switching | App Last Exited"}},
        {[] { A::voiceSearchRetryStartedByHotword(true); }, {"Voice Search | Voice Search Retry (Started by hotword)"}},
        {[] { A::voiceSearchSettingChanged(false); }, {"Voice Search | Voice Search Setting Off"}},
        {[] { A::voiceSearchError({}, false); }, {}},
        {[] {
             A::voiceSearchError({{4, "no"}}, false);
         },
         {"Voice Search | Voice Search Error | 4: no"}},
        {[] { A::voiceQuerySubmitted(); }, {"Search | Voice Query Submitted | Output Volume 50%"}},
        {[] { A::switchedToNewAccountFromSource(10); }, {"User Sign-In | Switched to New Account | Tests (Internal)"}},
        {[] { A::switchedToNewAccountFromSource(-1); }, {"User Sign-In | Switched to New Account"}},
        {[] { A::addedAccountForTotalCount(1); }, {"User Sign-In | Added Account | 1 Total Account"}},
        {[] { A::addedAccountForTotalCount(5); }, {"User Sign-In | Added Account | 5 or More Accounts"}},
        {[] { A::logBackgroundLocationTrackingStatus(); }, {}},
        {[] { A::recordGeofenceError(NSError()); }, {"Geofence | Geofence Error | Unknown Error"}},
        {[&] { A::recordReminderError(error); }, {"Reminders | Reminder Error | D:3 <= E:9"}},
        {[] { A::logAssert("x > 0", "some/folder/file.cc", 7); }, {"Asserts | Assert Failed at file.cc:7 | x > 0"}},
        {[] { A::recentsExitedViaRecentTapIndex(2, 1000, 3); },
         {"Recents | Recents Exited | Item Tapped", "Recents | Tapped Index | 2", "Recents | Tapped Type | Web",
          "Recents | Tapped Age | 16 - 32 minutes"}},
    };
    for (const auto& [log, lines] : cases) {
        log();
        EXPECT_EQ(events.take(), lines);
    }
    // The scheme decides the label; for the last two the event has none.
    const std::pair<const char*, const char*> exits[] = {
        {"tel:1", " | Contact Call"}, {"quembamaps://a", " | Launch App"}, {"quembavastels://a", ""}, {"https://a.test", ""}};
    for (const auto& [url, label] : exits) {
        A::applicationDidExitFromURL(NSURL::fromString(url));
        // The first line alone is compared, so that anything else the exit logs doesn't matter.
        EXPECT_EQ(events.take().front(), format("App Switching | App Ended%@ = 0", label));
    }
}

TEST(PerfLog, ReportsWhatWasIdentifiedAndNotAbandoned) {
    SimulatedWorld world;
    RecordedEvents events;
    JEUPerfLog::startPlaceholderScenario(kPerfScenarioPlaceholderAppLaunch);
    JEUPerfLog::startScenario(kPerfScenarioAppResumeHomePeek);
    // The same scenario with 1 as second argument is a run of its own, which the abandoning below
    // leaves alone.
    JEUPerfLog::startScenario(kPerfScenarioAppResumeHomePeek, 1);
    // 2.625 is exact in binary, so that the result can be compared for equality.
    world.run(2625ms);
    JEUPerfLog::abandonAllResumePerfScenarios();
    EXPECT_EQ(JEUPerfLog::completeScenario(kPerfScenarioAppResumeHomePeek), -1);
    // A placeholder that hasn't been identified can't be completed, but the attempt doesn't end
    // it: identified afterwards, it still counts from its own start.
    EXPECT_EQ(JEUPerfLog::completeScenario(kPerfScenarioPlaceholderAppLaunch), -1);
    JEUPerfLog::identifyPlaceholderScenario(kPerfScenarioPlaceholderAppLaunch, kPerfScenarioAppLaunchHomePush);
    EXPECT_EQ(JEUPerfLog::completeScenario(kPerfScenarioAppLaunchHomePush), 2.625);
    EXPECT_THAT(events.take(), ElementsAre("timing: Performance | kPerfScenarioAppLaunchHomePush | * = 2625",
                                           "Performance | kPerfScenarioAppLaunchHomePush | 2500 - 2750"));
    EXPECT_GT(JEUPerfLog::completeScenario(kPerfScenarioAppResumeHomePeek, 1), 0);
    // The width of a bucket depends on scenario and time: for this launch it is 250 milliseconds
    // around 2.6 seconds but 1000 around 7.2. A negative time falls into the first bucket.
    EXPECT_EQ(JEUPerfLog::bucketForScenario(kPerfScenarioAppLaunchHomePush, 7.2), "7000 - 8000");
    EXPECT_EQ(JEUPerfLog::bucketForScenario(kPerfScenarioAppLaunchHomePush, -1), "0 - 100");
    EXPECT_EQ(JEUPerfLog::bucketForScenario(kPerfScenarioVoiceEndpointerToW6Success, 1.3), "1250 - 1500");
    EXPECT_EQ(JEUPerfLog::bucketForScenario(kPerfScenarioAppResumeHomePeek, 0.42), "0 - 1000");
}

}  // namespace
}  // namespace dulm

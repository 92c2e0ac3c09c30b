/*
 * Runs the conversion reporters in a simulated world against a simulated conversion service, and
 * checks the addresses sent, the pings kept and the hours stamped on usage pings. Another launch
 * replaces the world and the network script but keeps the home folder and the service, so settings
 * and the service's list of pings carry over. The network's own list of requests starts empty with
 * each launch.
 */
#include <gmock/gmock.h>

#include "analytics/conversion/application.h"
#include "analytics/conversion/display_ads.h"
#include "foundation/config/hosts.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/advertising.h"
#include "simulator/services/conversion_service.h"
#include "simulator/services/testing/reach.h"

namespace dulm {
namespace {

using namespace testing;
using services::Fault;

struct Pings : Test {
    services::Services services;
    TemporaryFolder home;
    std::optional<SimulatedWorld> world;
    ScriptedServer* network = nullptr;
    const Date start{455000000};

    Pings() { relaunchAt(0s); }
    // The old world ends before the new one is built. The network pointer is fetched anew each
    // time, and answers scripted on it must be set again.
    void relaunchAt(Duration sinceStart) {
        world.emplace();
        world->engine.setWallClock(start + seconds(sinceStart));
        NSFileManager::defaultManager().setHomeFolder(home.path);
        network = &reach(services);
    }
    auto service() { return services.get<services::ConversionService>(); }
    static size_t stored() { return ULBApplication::sharedApplication().pingerStore.allPingers().size(); }
    // Disabling comes first, because making the reporter queues an attempt to enable usage pings
    // for the id. The label is the same for every id.
    static void convert(const std::string& id = "1") {
        ULBAutomatedUsageTracker::disableAutomatedUsageReportingWithConversionID(id);
        ULBConversionReporter::reportWithConversionID(id, "label", "0", false);
    }
    /// The hours after the start with which the usage pings since the last call were stamped.
    std::vector<double> usageStamps() {
        // The second lets queued work and answers through. Emptying the service's list keeps a
        // later call from seeing the same pings; a stamp of start + 7200 s comes out as 2.
        world->run(1s);
        std::vector<double> hours;
        for (auto& ping : std::exchange(service()->pings, {}))
            if (ping.kind == "usage") hours.push_back((std::stod(ping.parameters["timestamp"]) - start.since1970()) / 3600);
        std::sort(hours.begin(), hours.end());
        return hours;
    }
};

TEST_F(Pings, EachKindHasItsAddress) {
    ASIdentifierManager::sharedManager().advertisingIdentifier = "ID";
    ASIdentifierManager::sharedManager().advertisingTrackingEnabled = false;
    ULBAutomatedUsageTracker::disableAutomatedUsageReportingWithConversionID("a/b");
    // The referrer decodes to conv=a/b, qclid=X+Y and ai=abc. The plus is kept, so the first case
    // expects X%2BY.
    ASSERT_TRUE(ULBConversionReporter::registerReferrer(NSURL::fromString("dulm://open?referrer=conv%3Da/b%26qclid%3DX+Y%26ai%3Dabc")));
    const std::string search = hosts::https(hosts::adServices, "/adping/conversion"),
                      display = hosts::https(hosts::displayAds, "/activity;");
    const std::pair<Job, std::string> cases[] = {
        {[] { ULBConversionReporter::reportWithConversionID("a/b", "x y", "1", true, "EUR"); },
         search + "/a%2Fb/"
                  "?ai=abc&appversion=1.6.10&bundleid=com.quemba.dulm&currencyCode=EUR&label=x%20y&lat=1&osversion=8.4&qclid=X%2BY&rdid=ID"
                  "&sdkversion=cvt-i-3.3.1&timestamp=NOW&usage_tracking_enabled=0&value=1"},
        {[] { ULBConversionReporter::reportWithProductID("p", {}, true); },
         search + "/?appversion=1.6.10&bundleid=com.quemba.dulm&lat=1&osversion=8.4&rdid=ID&sdkversion=cvt-i-3.3.1&sku=p&timestamp=NOW"},
        {[] {
             ULBConversionReporter::reportUniversalLinkWithUserActivity(
                 {NSUserActivityTypeBrowsingWeb, NSURL::fromString("https://a.test/?qclid=%41%2F")});
         },
         search +
             "/app/connect/com.quemba.dulm/?app_event_type=deep_link&appversion=1.6.10&idtype=idfa&lat=1&osversion=8.4&qclid=A%2F&rdid=ID"
             "&sdkversion=cvt-i-3.3.1&timestamp=NOW"},
        {[] {
             // The list gives data.b twice, the date is left out, and data.C follows data.b
             // because case doesn't count in the order.
             ULBRemarketingReporter::reportWithConversionID("a/b", {{"b", Array{"1", 2}}, {"C", "c"}, {"date", Date()}});
         },
         search +
             "/a%2Fb/?appversion=1.6.10&bundleid=com.quemba.dulm&data.b=1&data.b=2&data.C=c&lat=1&osversion=8.4&rdid=ID&remarketing_only=1"
             "&sdkversion=cvt-i-3.3.1&timestamp=NOW&usage_tracking_enabled=0"},
        {[] { QuembaConversionPing::pingWithConversionId("a/b", QuembaConversionPing::DisplayAds, "ignored", "2", true); },
         display + "ait=1;appversion=1.6.10;bundleid=com.quemba.dulm;lat=1;osversion=8.4;rdid=ID;sdkversion=cvt-i-3.3.1;timestamp=NOW;"
                   "value=2;xsp=a%2Fb"},
        {[] {
             // The given ad unit replaces the custom sm_iu; the semicolon in z is escaped, as it
             // would otherwise end the pair.
             PNWActivityReporter::reportWithAdUnitID("unit", "ppid", {{"sm_iu", "mine"}, {"z", "a;b"}});
         },
         display + "sm_iu=unit;sm_lat=1;sm_ppid=ppid;sm_rdid=ID;z=a%3Bb"},
    };
    for (const auto& [report, address] : cases) {
        const std::string now = Number(Date::now().since1970()).description();
        report();
        world->run(1s);
        EXPECT_EQ(network->heard().back().url, replaceAll(address, "NOW", now));
    }
    EXPECT_EQ(service()->pings.size(), std::size(cases));
    EXPECT_EQ(stored(), 0u);
}

TEST_F(Pings, WhatLacksSomethingIsNotSent) {
    convert("");
    ULBConversionReporter::reportUniversalLinkWithUserActivity({"another", NSURL::fromString("https://a.test/?qclid=a")});
    // Two equals signs make three parts, so this piece counts as no qclid.
    ULBConversionReporter::reportUniversalLinkWithUserActivity(
        {NSUserActivityTypeBrowsingWeb, NSURL::fromString("https://a.test/?qclid=a=b")});
    QuembaConversionPing::pingWithConversionId("1", QuembaConversionPing::Type(2), {}, {}, true);
    ASIdentifierManager::sharedManager().advertisingIdentifier = "";
    convert();
    ASIdentifierManager::sharedManager().advertisingIdentifier = "ID";
    ASIdentifierManager::sharedManager().isAvailable = false;
    ULBRemarketingReporter::reportWithConversionID("2", {});
    world->run(2h);
    EXPECT_THAT(network->heard(), IsEmpty());
}

TEST_F(Pings, ASuccessIsRememberedByLabelUnlessTheServerHadRefusedBefore) {
    service()->misbehave({.kind = Fault::Refuse});
    convert("1");
    // Reaches the retry round at 180 s. The refusal cost the ping its delegate, so this success
    // isn't noted and id 2 may still be sent with the same label.
    world->run(181s);
    ASSERT_EQ(service()->pings.size(), 1u);
    EXPECT_EQ(service()->pings[0].parameters["retry"], "1");
    // Here the server says nothing, so the delegate stays and the retry's success is noted. The
    // note outlives the relaunch and stops id 3, which has the same label.
    service()->misbehave({.kind = Fault::Ignore});
    convert("2");
    world->run(10min);
    ASSERT_EQ(service()->pings.size(), 2u);
    relaunchAt(1h);
    convert("3");
    world->run(10min);
    EXPECT_EQ(service()->pings.size(), 2u);
}

TEST_F(Pings, AreGivenUpAfterTwoHundredRetriesOrFourteenDays) {
    service()->misbehave({.kind = Fault::Refuse, .times = 1000});
    convert();
    world->run(24h);
    // The first attempt and 200 retries make 201. At a round every 180 s they take about ten
    // hours, so the count ends them, not the age.
    EXPECT_EQ(network->heard().size(), 201u);
    EXPECT_EQ(stored(), 0u);
    convert();
    world->run(1s);
    // Past its fourteenth day the kept ping gets one attempt from the new launch; once that is
    // refused, shouldRetry() is false and it leaves the store.
    relaunchAt(15 * 24h + 1min);
    EXPECT_EQ(stored(), 1u);
    world->run(1h);
    EXPECT_EQ(network->heard().size(), 1u);
    EXPECT_EQ(stored(), 0u);
}

TEST_F(Pings, FiveHundredAreKeptOverAKillAndGoFiftyAtATime) {
    Dictionary leftOver;
    for (int i = 0; i < 499; ++i)
        leftOver[hosts::https(hosts::adServices, format("/old/%d", i))] =
            Dictionary{{"quemba_ping_rc", 1}, {"quemba_ping_stalets", start + 9999}};
    NSUserDefaults::standardUserDefaults().setObject(leftOver, "quemba_ping_descriptor_store");
    // Status 204 is neither an error nor the 200 that counts as success, so a ping stays in the
    // store without joining the retry queue.
    auto answerWithoutSuccess = [&] { network->on("https://", [](auto&) { return ServerAnswer{.status = 204}; }); };
    answerWithoutSuccess();
    for (const char* product : {"kept", "one too many"}) ULBConversionReporter::reportWithProductID(product, {}, true);
    world->run(179s);
    // One round of 50 old pings and the first attempts of the two new ones. The second product is
    // sent too, though the store has no place left for it.
    EXPECT_EQ(network->heard().size(), 52u);
    world->phone.kill();
    relaunchAt(1h);
    answerWithoutSuccess();
    EXPECT_EQ(stored(), 500u);
    world->run(1h);
    ASSERT_EQ(network->heard().size(), 500u);
    EXPECT_THAT(network->heard(), Contains(Field(&ScriptedServer::Heard::url, ContainsRegex("sku=kept.*&retry=1$"))));
    // 500 pings at 50 a round make ten rounds: the first at once, the last after nine waits of 180
    // s.
    EXPECT_EQ(network->heard().back().at, 9 * 180s);
}

TEST_F(Pings, UsageHoursGoOnFromLaunchToLaunch) {
    ULBRemarketingReporter::reportWithConversionID("1", {});
    EXPECT_THAT(usageStamps(), ElementsAre(1));
    world->run(1h);
    EXPECT_THAT(usageStamps(), IsEmpty());
    world->run(1h);
    EXPECT_THAT(usageStamps(), ElementsAre(2));
    ULBAutomatedUsageTracker::disableAutomatedUsageReportingWithConversionID("1");
    world->run(1h);
    EXPECT_THAT(usageStamps(), IsEmpty());

    // The run before ended seconds after hour 3, in the hour that ends at 4. A launch at 5.5 hours
    // stamps 4 and 6, but not 5, in which nothing ran. One at 5.75 is in the same hour and stamps
    // 6 again. With the clock 48 hours back a new hour starts.
    const std::pair<Duration, std::vector<double>> launches[] = {{330min, {4, 6}}, {345min, {6}}, {-48h, {-47}}};
    for (const auto& [time, stamps] : launches) {
        relaunchAt(time);
        ULBAutomatedUsageTracker::enableAutomatedUsageReportingWithConversionID("1");
        EXPECT_EQ(usageStamps(), stamps);
    }
    world->engine.setWallClock(start - 240 * 3600.0);
    world->run(3h);
    EXPECT_EQ(usageStamps().size(), 2u) << "nobody waits for the hours of a clock that was ahead";
}

TEST_F(Pings, AHundredIdsMayHaveAReferrer) {
    auto click = [](const std::string& id, const std::string& clickID) {
        return ULBConversionReporter::registerReferrer(
            NSURL::fromString(format("dulm://?referrer=conv%%3D%@%%26qclid%%3D%@%%26ai%%3Da", id, clickID)));
    };
    // Both are turned away before anything is counted, so all hundred places are free for the loop
    // below.
    EXPECT_FALSE(click("0", ""));
    EXPECT_FALSE(click("0", "%00"));
    for (int id = 0; id < 100; ++id) ASSERT_TRUE(click(std::to_string(id), "first"));
    EXPECT_FALSE(click("100", "first"));
    // An id that has a referrer takes the new click even when all places are used.
    EXPECT_TRUE(click("7", "second"));
    EXPECT_EQ(ULBClickReferrer::forKeySuffix("7")->clickID, "second");
}

}  // namespace
}  // namespace dulm

/*
 * Checks the system services of a simulated phone: notifications, the application's life,
 * assertions, what belongs to the phone's user, version comparison and bundle paths. A
 * SimulatedWorld comes first in each test, before the shared objects are asked for, and its time
 * passes when world.run says so. Handlers append to a local string or counter that is compared
 * after each step, so an expected text such as "11b" states order and number at once.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/system/application.h"
#include "platform/system/assertion_handler.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/system/notification_center.h"
#include "platform/system/phone_user.h"
#include "platform/text/calendar.h"
#include "platform/text/date_formatter.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

struct Observer : NSObject {};

// The nested post carries a userInfo, which keeps the first observer from posting again without
// end. The second is removed before the inner post reaches it, and the outer post, still under
// way, must not tell it either: hence "11" without a 2.
TEST(NotificationCenter, TellsInOrderInsideThePostAndForgetsTheGone) {
    SimulatedWorld world;
    auto& center = NSNotificationCenter::defaultCenter();
    std::string seen;
    auto first = make<Observer>(), second = make<Observer>(), sender = make<Observer>();
    center.addObserver(first.get(), "a", nullptr, [&](auto& notification) {
        seen += '1';
        if (notification.userInfo.empty()) center.post("a", nullptr, {{"again", true}});
        center.removeObserver(second.get());
    });
    center.addObserver(second.get(), "a", nullptr, [&](auto&) { seen += '2'; });
    // With no name given it hears any name, but from this sender alone, so the later post by
    // second adds nothing. It hangs on first, as the one for "a" does, and one reset ends both.
    center.addObserver(first.get(), std::nullopt, sender, [&](auto& notification) { seen += notification.name; });
    center.post("a");
    EXPECT_EQ(seen, "11");
    center.post("b", sender);
    center.post("b", second);
    EXPECT_EQ(seen, "11b");
    first.reset();
    center.post("a");
    EXPECT_EQ(seen, "11b");

    // With a queue given, the observer is told in a job of that queue, so the q appears once the
    // world has run and not inside the post.
    auto token = center.addObserver("a", nullptr, mainQueue(), [&](auto&) { seen += 'q'; });
    center.post("a");
    EXPECT_EQ(seen, "11b");
    world.run(1s);
    EXPECT_EQ(seen, "11bq");
    center.removeObserver(token.get());
    center.post("a");
    world.run(1s);
    EXPECT_EQ(seen, "11bq");
}

// Each closure keeps alive a Leaves that is itself registered. When the center drops the closure
// of a gone observer, the destructor of Leaves calls removeObserver, so the center is entered
// again while it tidies up. Without b and c two posts give "adef" twice; the last post finds
// nobody left and has to get through all the same.
TEST(NotificationCenter, WhatAGoneObserverHeldMayLeaveToo) {
    SimulatedWorld world;
    struct Leaves : NSObject {
        ~Leaves() override { NSNotificationCenter::defaultCenter().removeObserver(this); }
    };
    auto& center = NSNotificationCenter::defaultCenter();
    std::string told;
    struct Observer : NSObject {};
    std::vector<std::shared_ptr<Observer>> observers;
    for (char name = 'a'; name < 'g'; ++name) {
        auto held = make<Leaves>();
        observers.push_back(make<Observer>());
        center.addObserver(held.get(), "n", nullptr, [](auto&) {});
        center.addObserver(observers.back().get(), "n", nullptr, [&told, name, held](auto&) { told += name; });
    }
    observers.erase(observers.begin() + 1, observers.begin() + 3);
    center.post("n");
    center.post("n");
    EXPECT_EQ(told, "adefadef");
    observers.clear();
    center.post("n");
}

TEST(Application, IsToldOfTheOrderlyEndOfItsProcess) {
    SimulatedWorld world;
    int told = 0;
    const auto observer = make<NSObject>();
    NSNotificationCenter::defaultCenter().addObserver(observer.get(), UIApplicationWillTerminateNotification, nullptr,
                                                      [&](auto&) { ++told; });
    UIApplication::sharedApplication().finishLaunching();
    world.phone.end();
    EXPECT_EQ(told, 1);
}

TEST(Application, BackgroundTasksExpireOnTheMainThread) {
    SimulatedWorld world;
    auto& application = UIApplication::sharedApplication();
    application.finishLaunching();
    int expired = 0;
    // Declared before the task begins because the handler captures it by reference and reads it on
    // expiry, long after the assignment.
    UIApplication::BackgroundTask ends = 0;
    ends = application.beginBackgroundTask("sync", [&] {
        EXPECT_TRUE(isMainThread());
        ++expired;
        application.endBackgroundTask(ends);
    });
    // Ended before its time is up, so its handler must stay silent: the final count is 1, not 2.
    const auto early = application.beginBackgroundTask("quick", [&] { ++expired; });
    application.endBackgroundTask(early);
    application.enterBackground();
    world.run(179s);
    EXPECT_EQ(expired, 0);
    world.run(2s);
    EXPECT_EQ(expired, 1);
    EXPECT_EQ(application.backgroundTasks(), 0u);
}

TEST(Application, TellsWhenItMayBeAnotherDay) {
    SimulatedWorld world;
    const auto zurich = *NSTimeZone::timeZoneWithName("Europe/Zurich");
    currentRegion() = Region{.timeZone = zurich.name()};
    world.engine.setWallClock(NSCalendar::gregorian(zurich).dateFromComponents({.year = 2015, .month = 3, .day = 28, .hour = 20}));
    UIApplication::sharedApplication().finishLaunching();
    std::string told;
    const auto observer = make<Observer>();
    const auto clock = make<NSDateFormatter>();
    clock->setDateFormat("d.HH:mm ");
    NSNotificationCenter::defaultCenter().addObserver(observer.get(), UIApplicationSignificantTimeChangeNotification, nullptr,
                                                      [&](auto&) { told += clock->stringFromDate(Date::now()); });
    const auto toldAfter = [&](Duration time) {
        world.run(time);
        return std::exchange(told, "");
    };
    // From 20:00 the first midnight is 4 hours away and the second comes 23 hours later, at hour
    // 27. The third would come at hour 51, so 50 hours bring two.
    EXPECT_EQ(toldAfter(50h), "29.00:00 30.00:00 ") << "the first of them has 23 hours";
    // It is 23:00 on the 30th now. The midnight that passes in sleep is told after waking, once,
    // with the time of waking.
    world.engine.deviceSleeps(24h);
    EXPECT_EQ(toldAfter(1s), "31.23:00 ");
    // Setting the clock back is told at once, at 29.23:00, and the next midnight is counted by the
    // new clock, one hour on.
    world.engine.setWallClock(Date::now() - 48 * 3600);
    EXPECT_EQ(toldAfter(2h), "29.23:00 30.00:00 ");
    // Zurich's 30.01:00 is 30.13:00 in this zone, 14 hours ahead of UTC. The change of zone is
    // told by itself, and midnight there follows 11 hours later.
    currentRegion() = Region{.timeZone = "Pacific/Kiritimati"};
    EXPECT_EQ(toldAfter(13h), "30.13:00 31.00:00 ");
}

TEST(Assertion, RaisesUnlessTheThreadHasAnotherHandler) {
    SimulatedWorld world;
    EXPECT_THROW(assertThat(false, "no row %d", 3), NSException);
    struct Silent : NSAssertionHandler {
        std::string text;
        void handleFailureInFunction(const std::string&, const std::string&, int64_t, const std::string& description) override {
            text = description;
        }
    };
    auto silent = make<Silent>();
    // A handler that returns lets assertThat return too, so the code after a failed assertion goes
    // on. The description arrives with its arguments already filled in.
    NSAssertionHandler::setCurrentHandler(silent);
    assertThat(false, "no row %d", 3);
    EXPECT_EQ(silent->text, "no row 3");
}

// The amounts 1, 10 and 100 show which answers got through. Naming a person who wasn't known yet
// continues the same turn, and so does naming Ada twice. Becoming "" ends her turn: the words are
// emptied and her pending answer is dropped, even though Ada comes back later. What the guest
// asked and wrote ends in the same way, which leaves the sum at 1.
TEST(PhoneUser, WhatBelongsToOneEndsWithTheirTurn) {
    SimulatedWorld world;
    auto& user = PhoneUser::current();
    const auto asker = make<Observer>();
    const Personal<std::string> words;
    int answers = 0;
    const auto ask = [&] {
        *words = "written by the one who asks";
        return forSamePerson(asker.get(), [&](int more) { answers += more; });
    };
    auto beforeItIsKnown = ask();
    user.becomes("Ada");
    beforeItIsKnown(1);
    auto adas = ask();
    user.becomes("Ada");
    EXPECT_FALSE(words->empty());
    user.becomes("");
    EXPECT_EQ(*words, "");
    auto guests = ask();
    user.becomes("Ada");  // another turn
    adas(10);
    guests(100);
    EXPECT_EQ(*words, "");
    EXPECT_EQ(answers, 1);
}

TEST(Device, ComparesVersionsPartByPart) {
    SimulatedWorld world;
    // As text "8.10" would sort before "8.9.3"; as numbers 10 is more than 9. A part that is
    // missing counts as 0, so 8.10 is at least 8.10.0.
    UIDevice::current().systemVersion = "8.10";
    EXPECT_TRUE(UIDevice::current().systemVersionIsAtLeast("8.9.3"));
    EXPECT_TRUE(UIDevice::current().systemVersionIsAtLeast("8.10.0"));
    EXPECT_FALSE(UIDevice::current().systemVersionIsAtLeast("9"));
}

TEST(Bundle, NeverLeavesItsFolder) {
    SimulatedWorld world;
    EXPECT_FALSE(NSBundle::mainBundle().pathForResource("../bin/platform_test", ""));
    // On a Unix system this file exists, so the empty answer comes from the kind of path and not
    // from a missing file.
    EXPECT_FALSE(NSBundle::mainBundle().pathForResource("/etc/passwd", ""));
}

}  // namespace
}  // namespace dulm

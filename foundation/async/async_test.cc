/*
 * Exercises publish/subscribe, event monitors, map tables, streams, channels, the error handler
 * and small category helpers in a simulated process. Each test builds a SimulatedWorld before the
 * objects under test, and where queued work must finish, world.run comes before the check. Where
 * no run stands between an action and its check, the test also pins down that the effect is
 * immediate. Lifetimes are driven by resetting shared pointers, so the checks after a reset show
 * what an owner's death ends.
 */
#include <gtest/gtest.h>

#include "foundation/async/channel.h"
#include "foundation/async/error_handler.h"
#include "foundation/async/event_monitor.h"
#include "foundation/async/stream.h"
#include "foundation/categories/attributes.h"
#include "foundation/categories/calendar_days.h"
#include "foundation/categories/functional.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

struct Thing : NSObject {};
struct Opened : KJEvent {
    int door = 0;
};
// Adds no field; it gives the class chain a third level below KJEvent and Opened.
struct OpenedWide : Opened {};

TEST(PubSub, TravelsByClassChainAndForgetsBothSides) {
    SimulatedWorld world;
    std::string seen;
    auto publisher = make<Thing>(), subscriber = make<Thing>();
    // Nobody subscribes yet, and the false result tells the publisher so.
    EXPECT_FALSE(publishEvent(publisher.get(), make<Opened>()));
    subscribe<KJEvent>(publisher.get(), subscriber.get(), [&](auto&) { seen += "any "; });
    subscribe<Opened>(publisher.get(), subscriber.get(), [&](const Opened& event) { seen += "door" + std::to_string(event.door) + " "; });
    subscribe<OpenedWide>(publisher.get(), subscriber.get(), [&](auto&) { seen += "wide "; });
    // One event reaches all three handlers, from its own class up to the base, which is the
    // reverse of the order of subscribing. The door is never set, so the middle handler writes
    // "door0 ".
    publishEvent(publisher.get(), make<OpenedWide>());
    EXPECT_EQ(seen, "wide door0 any ");
    // The roles don't swap: the subscriber, asked about as a publisher, has no subscribers.
    EXPECT_FALSE(hasSubscribersForEventClass(subscriber.get(), typeid(Opened)));
    EXPECT_TRUE(hasSubscriber(publisher.get(), subscriber.get(), typeid(Opened)));

    // Same publisher, subscriber and class as the earlier subscription, so only the name tells
    // them apart. Removing by that name must leave the unnamed one, which still writes "door0 "
    // below.
    addSubscriber(
        publisher.get(), subscriber.get(), typeid(Opened), [&](auto&) { seen += "named"; }, mainQueue(), "name");
    removeSubscriber(publisher.get(), subscriber.get(), Class(typeid(Opened)), "name");
    // Delivery walks up the class chain but removal doesn't: dropping KJEvent leaves the
    // subscription to Opened.
    removeSubscriber(publisher.get(), subscriber.get(), Class(typeid(KJEvent)));
    seen = "";
    publishEvent(publisher.get(), make<Opened>());
    EXPECT_EQ(seen, "door0 ");

    auto other = make<Thing>();
    subscribe<Opened>(other.get(), subscriber.get(), [](auto&) {});
    // The death of one publisher must not touch what the same subscriber has with another.
    publisher.reset();
    EXPECT_TRUE(isSubscribingToPublishersForEventClass(subscriber.get(), typeid(Opened)));
    subscriber.reset();
    EXPECT_FALSE(publishEvent(other.get(), make<Opened>()));
}

// A null publisher or subscriber matches nothing. Were it a wildcard, either removal would take
// away the real subscription that the last line looks for.
TEST(PubSub, NobodyIsNotEverybody) {
    SimulatedWorld world;
    auto publisher = make<Thing>(), subscriber = make<Thing>();
    subscribe<Opened>(publisher.get(), subscriber.get(), [](auto&) {});
    removeSubscriber(publisher.get(), nullptr);
    unsubscribeFromPublisher(subscriber.get(), nullptr);
    EXPECT_FALSE(hasSubscriber(publisher.get(), nullptr, typeid(Opened)));
    EXPECT_FALSE(isSubscribedToPublisher(subscriber.get(), nullptr, typeid(Opened)));
    EXPECT_TRUE(hasSubscriber(publisher.get(), subscriber.get(), typeid(Opened)));
}

TEST(PubSub, ASubscriberDiesOnItsOwnQueue) {
    struct Screen : NSObject {
        // The destructor is the real check: it fails if the last reference is dropped off the main
        // thread.
        ~Screen() override { EXPECT_TRUE(isMainThread()); }
    };
    for (uint64_t seed = 1; seed <= 50; ++seed) {
        SimulatedWorld world(seed);
        auto publisher = make<Thing>();
        auto screen = make<Screen>();
        // The handler drops the test's only reference in the middle of delivery, so any reference
        // that the delivery itself holds decides where the screen dies.
        subscribe<Opened>(publisher.get(), screen.get(), [&](auto&) { screen.reset(); });
        world.phone.global->async([&] { publishEvent(publisher.get(), make<Opened>()); });
        world.run(1s);
        EXPECT_EQ(screen, nullptr);
    }
}

TEST(PubSub, ACancelledCallbackDropsWhatItHadQueued) {
    SimulatedWorld world;
    auto owner = make<Thing>();
    int ran = 0;
    const auto queue = Queue::serial("q");
    Semaphore cancelled;
    // Blocks the serial queue, so that the message sent below is still waiting when the cancel
    // comes. Otherwise the callback could run first and the count would prove nothing.
    queue->async([&] { cancelled.wait(); });
    auto callback = make<ZVCallback>(
        owner.get(), [&](auto&) { ++ran; }, queue);
    callback->invokeWithMessage(make<Opened>());
    callback->cancel();
    cancelled.signal();
    world.run(1s);
    EXPECT_EQ(ran, 0);
}

TEST(PubSub, AFutureWaitsForItsMessage) {
    SimulatedWorld world;
    auto future = make<ZVFuture>(1s);
    // With nothing published, the wait ends in null instead of lasting for good, and the future
    // can still receive a message afterwards.
    EXPECT_EQ(future->message(), nullptr);
    auto publisher = make<Thing>();
    MZRPubSubRegistry::sharedRegistry().add(publisher.get(), future.get(), typeid(Opened), future->callback());
    publishEvent(publisher.get(), make<Opened>());
    EXPECT_NE(future->message(), nullptr);
}

TEST(EventMonitor, AnnouncesOnceNothingIsMissingAndCountsTheDeadAsDone) {
    SimulatedWorld world;
    auto monitor = make<MZREventMonitor>();
    auto listener = make<Thing>(), one = make<Thing>(), two = make<Thing>();
    std::vector<size_t> announced;
    subscribe<MZREventMonitorAllEventsReceived>(monitor.get(), listener.get(),
                                                [&](auto& event) { announced.push_back(event.eventResponses.size()); });
    monitor->waitForEvent(typeid(Opened), one.get());
    // Waiting twice for the same class and publisher is one wait, so the single event from the
    // first publisher settles it.
    monitor->waitForEvent(typeid(Opened), one.get());
    monitor->waitForEvent(typeid(Opened), two.get());
    publishEvent(one.get(), make<Opened>());
    EXPECT_TRUE(monitor->isWaitingForEvents());
    // The second publisher dies without its event. That completes the wait, but the announcement
    // is queued, so the list stays empty until the world runs.
    two.reset();
    EXPECT_TRUE(announced.empty());
    world.run(1s);
    // One announcement carrying one response: the dead publisher adds no event of its own.
    EXPECT_EQ(announced, std::vector<size_t>{1});
}

TEST(EventMonitor, WatchesAPublisherThatAnEarlierMonitorWatched) {
    SimulatedWorld world;
    auto publisher = make<Thing>(), listener = make<Thing>();
    int announced = 0;
    for (int i = 0; i < 3; ++i) {
        auto monitor = make<MZREventMonitor>();  // probably where the one before it was
        subscribe<MZREventMonitorAllEventsReceived>(monitor.get(), listener.get(), [&](auto&) { ++announced; });
        monitor->waitForEvent(typeid(Opened), publisher.get());
        // The first two monitors die unsatisfied at the end of their rounds while the publisher
        // lives on with what they attached to it. If such a leftover passed for the third
        // monitor's own, the publisher's death would go unnoticed and the count would stay 0.
        if (i < 2) continue;
        publisher.reset();
        world.run(1s);
    }
    EXPECT_EQ(announced, 1);
}

TEST(MapTable, OneEntryForAKeyWhoeverSetsIt) {
    for (uint64_t seed = 1; seed <= 50; ++seed) {
        SimulatedWorld world(seed);
        auto table = make<MZRMapTable>();
        // Three jobs compete for one key. Which value stays is left open; only the number of
        // entries is fixed.
        for (int i = 0; i < 3; ++i) world.phone.global->async([=] { table->setObject(i, "key"); });
        world.run(1s);
        EXPECT_EQ(table->count(), 1u);
    }
}

TEST(MapTable, EntriesLeaveWhenAWeaklyHeldSideDies) {
    using Option = MZRMapTableOption;
    SimulatedWorld world;
    auto key = make<Thing>(), other = make<Thing>(), value = make<Thing>();
    auto weakKeys = make<MZRMapTable>(Option::Weak, Option::Strong);
    // Watches the value without keeping it alive, to show when the table lets go of it.
    std::weak_ptr<Thing> held = value;
    weakKeys->setObject(value, key);
    weakKeys->setObject("second", other);
    auto weakValues = make<MZRMapTable>(Option::Copy, Option::Weak);
    weakValues->setObject(other, "a");
    // Replaces the other object under the same key. Its death below must then leave this entry
    // alone, as the count of 1 confirms.
    weakValues->setObject(key, "a");  // the old entry's guard goes with it
    // The table holds its values strongly, so this one lives on while its key does.
    value.reset();
    EXPECT_FALSE(held.expired());
    // This was the key of "second" in the first table, so one of the two entries there goes.
    other.reset();
    EXPECT_EQ(weakKeys->count(), 1u);
    EXPECT_EQ(weakValues->count(), 1u);
    EXPECT_EQ(weakValues->objectForKey(std::string("a")), Value(key));
    // The last key of one table is also the last value of the other, so both become empty, and the
    // strongly held value is released with its entry.
    key.reset();
    EXPECT_EQ(weakKeys->count() + weakValues->count(), 0u);
    EXPECT_TRUE(held.expired());

    auto identity = make<MZRMapTable>();
    auto pair = make<MZRPair>(1, nullptr), equalPair = make<MZRPair>(1, nullptr);
    EXPECT_TRUE(pair->isEqual(*equalPair));
    EXPECT_EQ(pair->hash(), equalPair->hash());
    identity->setObject(1, pair);
    identity->setObject(2, equalPair);
    // Object keys count by identity in a default table: two pairs with equal content and equal
    // hashes still make two entries.
    EXPECT_EQ(identity->count(), 2u);
}

TEST(Stream, FiltersInOrderGivesTheNextAndEndsWithItsOwner) {
    for (uint64_t seed = 1; seed < 20; ++seed) {
        SimulatedWorld world(seed);
        Stream<int> sizes;
        int next = 0;
        std::vector<int> large;
        auto owner = make<Thing>();
        auto admitted = sizes.filter([](int n) { return n > 10; });
        admitted.subscribe(
            owner.get(), [&](int n) { large.push_back(n); }, mainQueue());
        // The promise takes the first number that passes, 20, and ignores 30 and 40, while the
        // subscription above collects all three in order.
        sizes.filter([](int n) { return n > 10; }).next().onSuccess([&](int n) { next = n; });  // held by the last promise only
        for (int n : {3, 20, 30, 40}) sizes.publish(n);
        world.run(1s);
        EXPECT_EQ(next, 20);
        EXPECT_EQ(large, (std::vector<int>{20, 30, 40}));
        owner.reset();
        // 50 would pass the filter, but the subscription ended with its owner, so the size stays
        // 3.
        sizes.publish(50);
        world.run(1s);
        EXPECT_EQ(large.size(), 3u);
    }
}

TEST(Stream, ObservesPropertiesAndNotifications) {
    SimulatedWorld world;
    struct Model : NSObject {
        Property<std::string> name{"old"};
    };
    auto model = make<Model>();
    auto owner = make<Thing>();
    std::string seen;
    auto names = Stream<std::string>::observing(model, model->name);
    // Subscribing replays the present value, "old ", and the assignment then adds "new ", both
    // before any run.
    names.subscribe(owner.get(), [&](const std::string& name) { seen += name + " "; });
    model->name = "new";
    EXPECT_EQ(seen, "old new ");
    std::string replayed;
    // No assignment follows, so only the replayed present value can fulfil this promise.
    names.filter([](const std::string& name) { return name == "new"; }).next().onSuccess([&](const std::string& name) { replayed = name; });
    world.run(1s);
    EXPECT_EQ(replayed, "new");

    auto stream = streamWithNotificationName("kRing", nullptr, [](const NSNotification& note) { return note.userInfo.at("n"); });
    int rung = 0;
    stream->subscribe(owner.get(), [&](const Value& n) { rung += int(n.int64()); });
    NSNotificationCenter::defaultCenter().post("kRing", nullptr, {{"n", 2}});
    EXPECT_EQ(rung, 2);
}

TEST(Stream, TellsWhenAnObservedPropertyBecomesNull) {
    SimulatedWorld world;
    using ThingRef = std::shared_ptr<Thing>;
    struct Model : NSObject {
        Property<ThingRef> preview{make<Thing>()};
    };
    auto model = make<Model>();
    auto owner = make<Thing>(), otherOwner = make<Thing>();
    std::string seen;
    auto previews = Stream<ThingRef>::observing(model, model->preview);
    previews.subscribe(owner.get(), [&](const ThingRef& preview) { seen += preview ? "some " : "none "; });
    // The first preview isn't null and is filtered out, so this handler runs just once, for the
    // null, which counts as a value like any other.
    previews.filter([](const ThingRef& preview) { return !preview; }).subscribe(otherOwner.get(), [&](auto&&) { seen += "filtered"; });
    model->preview = nullptr;
    world.run(1s);
    EXPECT_EQ(seen, "some none filtered");
}

TEST(Stream, AFilteredStreamReplaysThePresentValueOnce) {
    SimulatedWorld world;
    struct Model : NSObject {
        Property<int> size{20};
    };
    auto model = make<Model>();
    auto owner = make<Thing>();
    std::vector<int> seen;
    auto large = Stream<int>::observing(model, model->size).filter([](int n) { return n > 10; });
    // 20 must arrive once, not once from the source and again from the filtered stream.
    large.subscribe(owner.get(), [&](int n) { seen.push_back(n); });
    world.run(1s);
    model->size = 30;
    world.run(1s);
    EXPECT_EQ(seen, (std::vector<int>{20, 30}));
}

TEST(Channels, DeliverInTheirMode) {
    SimulatedWorld world;
    std::string seen;
    auto note = [&](const char* what) { return [&seen, what](const Value&) { seen += what; }; };
    make<RDWBlockChannel>(note("q"), mainQueue())->send(1);
    // Sent second but seen first: the sender is already on the main thread, so this mode delivers
    // at once, while the queue mode waits for the run.
    make<RDWBlockChannel>(note("m"), RDWChannel::OnMainThread())->send(1);
    EXPECT_EQ(seen, "m");
    world.run(1s);
    EXPECT_EQ(seen, "mq");

    seen = "";
    auto broadcast = make<RDWBroadcast>();
    auto kept = broadcast->subscribe(note("k"));
    (void)broadcast->subscribe(note("dropped"));
    broadcast->send(1);
    EXPECT_EQ(seen, "k");
    EXPECT_EQ(broadcast->description(), "<RDWBroadcast> 1 subchannel(s).");

    auto countdown = make<RDWCountdown>(3, make<RDWBlockChannel>(note("!")));
    // The count goes 3, 2, 1, 0 and the third message fires the target; the fourth and fifth do
    // nothing.
    for (int i = 0; i < 5; ++i) countdown->send(1);
    EXPECT_EQ(seen, "k!");
    auto buffer = make<RDWBufferChannel>();
    buffer->send(1);
    buffer->send(2);
    EXPECT_EQ(buffer->get(), Value(1));
    EXPECT_EQ(buffer->get(), Value(2));
    EXPECT_TRUE(buffer->get().isNull());
    EXPECT_THROW(make<RDWCountdown>(0, nullptr), NSException);
}

TEST(ErrorHandler, RaisesUntilSomebodyRegistersOnce) {
    SimulatedWorld world;
    EXPECT_THROW(ZNEReportError("no %@", "luck"), NSException);
    std::vector<std::string> told;
    auto& handler = ZNEErrorHandler::sharedInstance();
    handler.registerErrorHandlerBlock([&](auto& error) { told.push_back(error.errorMessage); });
    ZNEReportError("no %@", "luck");
    // The second registration is refused and itself reported to the first block, as the second
    // message shows.
    handler.registerErrorHandlerBlock([](auto&) {});
    EXPECT_EQ(told, (std::vector<std::string>{"no luck", "An ErrorHandlerBlock was already set!."}));
    // The report that threw before anybody registered isn't counted.
    EXPECT_EQ(handler.errorCount(), 2);
}

TEST(Categories, CalendarDaysListsAndAttributes) {
    SimulatedWorld world;
    const auto zone = NSTimeZone::utc();
    // 23:30 and 00:30 UTC are one hour apart but on different days. One hour further west they
    // read 22:30 and 23:30, the same day.
    const Date evening = Date::since1970(23.5 * 3600), morning = Date::since1970(24.5 * 3600);
    EXPECT_EQ(zne_calendarDaysUntil(evening, morning, zone), 1);
    EXPECT_EQ(zne_calendarDaysUntil(morning, evening, zone), -1);
    EXPECT_EQ(zne_calendarDaysUntil(evening, evening - 3600, zone), 0);
    EXPECT_FALSE(zne_sameCalendarDay(evening, morning, zone));
    EXPECT_TRUE(zne_sameCalendarDay(evening, morning, NSTimeZone::timeZoneForSecondsFromGMT(-3600)));
    // The fraction is cut off, not rounded: 1999.9 becomes 1999.
    EXPECT_EQ(msecForSeconds(1.9999), 1999);

    const std::vector<int> numbers{1, 2, 3};
    // An empty optional leaves its element out, so 2 disappears while 1 and 3 become 10 and 30.
    EXPECT_EQ(map(numbers, [](int n) { return n % 2 ? std::optional(n * 10) : std::nullopt; }), (std::vector<int>{10, 30}));
    EXPECT_EQ(mapUsingBlock(numbers, [](int n, size_t i) { return n + int(i); }), (std::vector<int>{1, 3, 5}));
    EXPECT_EQ(foldLeft(
                  numbers, [](int sum, int n) { return sum + n; }, 0),
              6);

    const Dictionary dictionary{{"text", "12"}, {"large", int64_t(1) << 32}};
    EXPECT_EQ(intValueForKey(dictionary, "text"), 12);
    // 4294967296 doesn't fit a 32-bit int and comes out as 0.
    EXPECT_EQ(intValueForKey(dictionary, "large"), 0);
    EXPECT_FALSE(hasAttribute(dictionary, "none"));
    auto thing = make<Thing>();
    // Reading doesn't create the attributes; the writable accessor does.
    EXPECT_EQ(readOnlyExtraAttributes(thing.get()), nullptr);
    extraAttributes(thing.get())["a"] = 1;
    EXPECT_EQ(readOnlyExtraAttributes(thing.get())->size(), 1u);
}

}  // namespace
}  // namespace dulm

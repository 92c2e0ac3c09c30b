/*
 * Runs the tag manager as a whole against simulated services and simulated time: events that end
 * in a pixel request, experiments across launches, how long opening waits, and callers that get in
 * each other's way. A TagWorld publishes containers, opens them and lets time pass with run().
 * Tests that loop over seeds replay the same scene under different schedules and name the seed
 * that failed.
 */
#include <gmock/gmock.h>

#include "tag_manager/testing/tag_world.h"

namespace dulm {

namespace {

using namespace TAGContainerOpener;
using services::ContainerWriter;
using services::Fault;
using services::TagContainers;

// Atomic because the call may come from another thread than the test's.
struct Notifier : TAGContainerOpenerNotifier {
    std::atomic<int> calls = 0;
    void containerAvailable(const std::shared_ptr<TAGContainer>&) override { ++calls; }
};

TEST(TagManager, AnEventFiresATagWhosePixelArrives) {
    TagWorld world;
    ContainerWriter container("1");
    container.addMacro("plan", "_v", {{"name", "user.plan"}});
    // Without the escaping, the "&" in "gold & more" would end the parameter and the server would
    // see only a part of the plan.
    const Value url = ContainerWriter::joined({world.pixelUrl("?plan="), ContainerWriter::macro("plan", {TAGPValue_Escaping::EscapeUri})});
    // Two steps: the event "7" pushes the event "Bought" from within a tag, and that one fires the
    // pixel. This covers evaluation that starts inside another evaluation.
    container.fireOn("7", container.addTag("_dlw", {{"value", Array{Dictionary{{"event", "Bought"}}}}}));
    container.fireOn("Bought", container.addTag("_img", {{"url", url}}));
    world.publish(container);
    world.open();
    world.push({{"user.plan", "gold & more"}});
    // No rule waits for this one, so it must add no pixel.
    world.push({{"event", "Looked"}});
    world.push({{"event", 7}});
    // Gives the queued hit time to be sent.
    world.run(3min);
    EXPECT_EQ(world.pixels().description(), "({plan = gold & more})");
}

TEST(TagManager, AUserStaysInTheGroupThatAnExperimentDrew) {
    TagWorld world;
    const auto random = make<TAGPDzExperimentRandom>();
    // Both settings are needed: the lifetime of one day carries the number over the relaunch, and
    // retaining keeps the experiment from drawing again when the container is opened anew.
    random->setKey("experiment.group");
    random->setRetainOriginalValue(true);
    random->setLifetimeInMilliseconds(86'400'000);
    const auto supplemental = make<TAGPSupplemental>();
    supplemental->setName("dzExperiment:1");
    supplemental->experimentSupplemental()->experimentRandomArray().add(random);
    ContainerWriter container("1");
    container.addMacro("group", "_v", {{"name", "experiment.group"}});
    world.publish(container, {supplemental});

    const std::string group = world.open()->stringForKey("group");
    // Rules out that the comparison below passes with two empty strings.
    EXPECT_NE(group, "");
    world.relaunch();
    EXPECT_EQ(world.open()->stringForKey("group"), group);
}

// The saved ages of 11 and 13 hours lie on either side of the age at which a saved container stops
// counting as fresh. PreferNonDefault takes a saved one of 13 hours at once. PreferFresh waits for
// the network, but after 2 seconds settles for the saved one, or "saved" would not be the answer
// when the network takes 9. The version "" is that of the default container.
TEST(TagContainerOpener, WaitsForWhatWasAskedOrTwoSeconds) {
    const struct {
        std::optional<Duration> savedAge;
        OpenType type;
        Duration networkTakes;
        const char* version;
        double waits;
    } cases[] = {
        {{}, PreferNonDefault, 1s, "new", 1}, {{}, PreferNonDefault, 9s, "", 2}, {13h, PreferNonDefault, 1s, "saved", 0},
        {11h, PreferFresh, 1s, "saved", 0},   {13h, PreferFresh, 1s, "new", 1},  {13h, PreferFresh, 9s, "saved", 2},
    };
    for (const auto& one : cases) {
        TagWorld world;
        // Opening stores the container and the relaunch gives a process in which it isn't open
        // yet; only then does it age. The delay is set afterwards, so it doesn't slow this part
        // down.
        if (one.savedAge) {
            world.publish(ContainerWriter("saved"));
            world.open();
            world.relaunch();
            world.run(*one.savedAge);
        }
        world.publish(ContainerWriter("new"));
        world.services->get<TagContainers>()->misbehave({.kind = Fault::Delay, .delay = one.networkTakes});
        const Date start = Date::now();
        EXPECT_EQ(world.open(one.type)->resourceVersion(), one.version);
        EXPECT_NEAR(Date::now() - start, one.waits, 0.2);
    }
}

TEST(TagContainerOpener, DoesNotWaitOnceTheNetworkHasFailed) {
    TagWorld world;
    world.network->failOn("https://", NSURLErrorNotConnectedToInternet);
    const Date start = Date::now();
    EXPECT_TRUE(world.open()->isDefault());
    EXPECT_LT(Date::now() - start, 0.2);
    // It is still open although loading failed, so the manager refuses a second opening. The
    // opener below copes with that and is done at once.
    EXPECT_FALSE(TAGManager::instance()->openContainerById(world.id, nullptr));
    EXPECT_TRUE(openContainerWithId(world.id, TAGManager::instance(), PreferFresh)->isDone());
}

TEST(TagContainerOpener, TellsEveryOpenerExactlyOnce) {
    for (int seed = 0; seed < seeds(50); ++seed) {
        TagWorld world(seed);
        world.publish(ContainerWriter("1"));
        // Loading takes 0 to 3 seconds, while openers come in pairs at 0, 1 and 2 seconds. The
        // seeds so cover openers before, during and after the load, and waits that run out.
        world.services->get<TagContainers>()->misbehave({.kind = Fault::Delay, .delay = 1s * (seed % 4)});
        std::vector<std::shared_ptr<Notifier>> notifiers;
        for (int i = 0; i < 6; ++i) {
            Process::current().global->after(1s * (i / 2), [notifier = notifiers.emplace_back(std::make_shared<Notifier>())] {
                openContainerWithId(TagWorld::id, TAGManager::instance(), PreferFresh, std::nullopt, notifier);
            });
        }
        // Far beyond the last opener, so that a late second call would be counted too.
        world.run(13h);
        for (const auto& notifier : notifiers) ASSERT_EQ(notifier->calls, 1) << seed;
    }
}

// Each way into the manager can lead to the others: asking for "pushes" sends an event, the event
// runs a handler, the handler refreshes, and a loaded container's experiment pushes the event
// again. A lock held across one of these calls could block another caller.
TEST(TagManager, NoOrderOfCallersDeadlocks) {
    for (int seed = 0; seed < seeds(100); ++seed) {
        TagWorld world(seed);
        ContainerWriter writer("1");
        writer.addMacro("pushes", "_c", {{"value", 1}, {"push_after_evaluate", Dictionary{{"event", "e"}}}});
        writer.fireOn("e", writer.addTag("_func", {{"function_call_macro_name", "handler"}}));
        const auto supplemental = make<TAGPSupplemental>();
        supplemental->setName("dzExperiment:1");
        supplemental->experimentSupplemental()->valueToPushArray().add(TAGTypes::objectToValue(Dictionary{{"event", "e"}}));
        world.publish(writer, {supplemental});
        const auto container = world.open();
        // A raw pointer, since a handler that owned its container would keep it alive in a circle.
        container->registerFunctionCallTagHandler([container = container.get()](auto&, auto&) { container->refresh(); }, "handler");
        // Published after the opening, so that the refreshes have something new to load.
        world.publish(ContainerWriter("2"), {supplemental});

        const Job callers[] = {
            [&] {
                world.push({{"event", "e"}});
            },
            [&] { container->int64ForKey("pushes"); },
            [&] { container->refresh(); },
            [&] {
                TAGManager::instance()->previewWithUrl(
                    NSURL::fromString("tagmanager.c.x://preview/p?id=BVK-TEST&bvk_auth=a&bvk_preview=1"));
            },
            [&] { container->close(); },
        };
        std::atomic<size_t> done = 0;
        for (const auto& caller : callers) {
            // `done` and what the callers refer to are locals of this iteration, so the jobs have
            // to end within the run below.
            Process::current().global->async([&done, caller] {
                caller();
                ++done;
            });
        }
        world.run(1min);
        // A caller that is stuck never counts itself, which leaves `done` below 5.
        ASSERT_EQ(done, std::size(callers)) << seed;
    }
}

}  // namespace

}  // namespace dulm

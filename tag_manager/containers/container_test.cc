/*
 * Drives containers through the manager in a simulated world with its own services, network, log
 * and time, so that hours pass in a call to run(). Tests publish or replace the service's answers,
 * let time pass, and check what can be seen from outside: values, callbacks, requested URLs, log
 * lines and the saved file. A relaunch keeps the files but starts the count of requests anew,
 * which shows what a container takes from the disk and what it fetches. The last test feeds the
 * refresh tokens with dates of its own and needs no world.
 */
#include <gmock/gmock.h>

#include "platform/storage/property_list.h"
#include "platform/system/bundle.h"
#include "tag_manager/testing/tag_world.h"

namespace dulm {

namespace {

using services::ContainerWriter;
using services::TagContainers;

// The greeting is both the version and the macro's value, so a test can tell the version in use
// from the value and from the fingerprint in a URL.
ContainerWriter versionSaying(const std::string& greeting) {
    ContainerWriter container(greeting);
    container.addMacro("greeting", "_c", {{"value", greeting}});
    return container;
}

// Writes down outcomes in order, the refresh type first and then the failure: "failure0=0 ok1 "
// means that no saved version was found and the network then succeeded.
struct Outcomes : TAGContainerCallback {
    std::string heard;
    void containerRefreshSuccess(const Container&, TAGRefreshType type) override { heard += format("ok%d ", type); }
    void containerRefreshFailure(const Container&, TAGRefreshFailure failure, TAGRefreshType type) override {
        heard += format("failure%d=%d ", type, failure);
    }
};

struct TagContainer : testing::Test {
    TagWorld world;
    std::shared_ptr<Outcomes> outcomes;
    std::shared_ptr<TAGContainer> container;

    void load() {
        outcomes = std::make_shared<Outcomes>();
        container = TAGManager::instance()->openContainerById(world.id, outcomes);
        // One second is enough for the disk and for a fetch that follows at once, but not for
        // anything scheduled in hours.
        world.run(1s);
    }
    void relaunch() {
        // The test's own reference has to go first, or the old container would live on into the
        // new launch.
        container = nullptr;
        world.relaunch();
    }
    size_t requests() { return world.network->heard().size(); }
    std::string greeting() { return container->stringForKey("greeting"); }
    std::string savedFile() {
        return pathAppending(NSFileManager::defaultManager().libraryFolder(), "Application Support/Quemba/TagManager/resource_BVK-TEST");
    }
    void answerWith(ServerAnswer answer) {
        world.network->on(hosts::https(hosts::tagManager, "/r"), [answer](auto&) { return answer; });
    }
};

TEST_F(TagContainer, IsFetchedSavedAndRefreshedTwelveHoursAfterTheFetch) {
    world.publish(versionSaying("one"));
    load();
    EXPECT_EQ(outcomes->heard, "failure0=0 ok1 ");
    EXPECT_EQ(world.network->heard().at(0).url, hosts::https(hosts::tagManager, "/r?id=BVK-TEST&v=i97418231"));

    world.run(2h);
    relaunch();
    load();
    EXPECT_EQ(greeting(), "one");
    // The version was 2 h old at launch, so its fetch is due after 10 h. The first run stops a
    // minute short of that and the second passes it.
    world.run(10h - 1min);
    EXPECT_EQ(requests(), 0u);
    world.run(2min);
    EXPECT_EQ(outcomes->heard, "ok0 ok1 ");
    EXPECT_EQ(world.log->count("No change for container: BVK-TEST"), 1);

    world.publish(versionSaying("two"));
    relaunch();
    load();  // "unchanged" has counted as fresh
    // The "unchanged" reply came about a minute before this launch and renewed the saved time. So
    // 5 min short of 12 h "two" is still unknown, and 10 min later it has been fetched.
    world.run(12h - 5min);
    EXPECT_EQ(greeting(), "one");
    world.run(10min);
    EXPECT_EQ(greeting(), "two");
    EXPECT_EQ(requests(), 1u);
}

TEST_F(TagContainer, ABadAnswerLeavesNoTraceAndIsFollowedByAnotherTryInAnHour) {
    // Makes a valid reply, spoils it, and adds a supplemental that pushes the event "e". Tags that
    // fire on "e" therefore run while the reply is being accepted, which is what the last two
    // cases rely on.
    auto replyWith = [](const std::function<void(ContainerWriter&)>& spoil) {
        auto writer = versionSaying("bad");
        spoil(writer);
        const auto reply = make<TAGPSupplementedResource>();
        reply->setResource(writer.resource);
        const auto supplemental = make<TAGPSupplemental>();
        supplemental->setName("dzExperiment:1");
        supplemental->experimentSupplemental()->valueToPushArray().add(TAGTypes::objectToValue(Dictionary{{"event", "e"}}));
        reply->supplementalArray().add(supplemental);
        return ServerAnswer{.body = reply->data().string()};
    };
    const std::pair<ServerAnswer, const char*> cases[] = {
        {{.status = 404}, "failure1=4 "},
        {{.status = 500}, "failure1=3 "},
        {{.hangsUp = true}, "failure1=2 "},
        {{.body = "\xff\xff"}, "failure1=4 "},
        {replyWith([](ContainerWriter& writer) { writer.addRule({.addTags = {7}}); }), "failure1=4 "},
        {replyWith([](ContainerWriter& writer) { writer.resource->valueArray().add(make<TAGPValue>()); }), "failure1=4 "},
        {replyWith([](ContainerWriter& writer) {
             // The tag pushes the very event that fires it, so the evaluation would never come to
             // an end.
             writer.fireOn("e", writer.addTag("_dlw", {{"value", Array{Dictionary{{"event", "e"}}}}}));
         }),
         "failure1=4 "},
        {replyWith([](ContainerWriter& writer) {
             // Nothing goes round here, but ten tags pushing a million characters each are too
             // much work.
             for (int i = 0; i < 10; ++i) writer.fireOn("e", writer.addTag("_dlw", {{"value", std::string(1'000'000, 'x')}}));
         }),
         "failure1=4 "},
    };
    world.publish(versionSaying("good"));
    load();
    const Data saved = *NSFileManager::defaultManager().read(savedFile());
    // The fetch is due at 12 h and each failure brings another an hour later. Starting at 11 h 30
    // min puts every try in the middle of its one-hour run, so each case sees exactly one.
    world.run(11h + 30min);
    for (const auto& [answer, expected] : cases) {
        answerWith(answer);
        outcomes->heard = "";
        world.run(1h);
        EXPECT_EQ(outcomes->heard, expected);
        EXPECT_EQ(greeting(), "good");
        EXPECT_EQ(*NSFileManager::defaultManager().read(savedFile()), saved);
        // Request 1 is the first after "good" was loaded. An equal URL shows that the fingerprint
        // of a refused version was not kept.
        EXPECT_EQ(world.network->heard().back().url, world.network->heard().at(1).url);
    }
}

// An empty body with status 200 parses as a reply without a resource, which means "unchanged".
// With nothing loaded it has to count as a server error, 4.
TEST_F(TagContainer, UnchangedIsAFailureWhenNothingWasLoaded) {
    answerWith({.status = 200});
    load();
    EXPECT_EQ(outcomes->heard, "failure0=0 failure1=4 ");
    EXPECT_TRUE(container->isDefault());
}

// This reply has no fingerprint, so its version is sent instead. The space and the é must be
// escaped, é as its two UTF-8 bytes C3 A9, for the second request to go out at all.
TEST_F(TagContainer, AStrangeFingerprintDoesNotEndAllFetching) {
    const auto reply = make<TAGPSupplementedResource>();
    reply->setResource(versionSaying("1 é").resource);
    answerWith({.body = reply->data().string()});
    load();
    world.run(13h);
    EXPECT_THAT(world.network->heard().at(1).url, testing::EndsWith("&pv=1%20%C3%A9"));
}

TEST_F(TagContainer, AFailedSaveKeepsTheVersionBeforeAndADamagedFileIsFetchedAnew) {
    auto& files = NSFileManager::defaultManager();
    world.publish(versionSaying("one"));
    load();
    world.publish(versionSaying("two"));
    // With no space left, "two" is fetched but can't be saved, so the next launch finds "one" in
    // the file.
    files.setWriteFault([](auto&) { return ENOSPC; });
    container->refresh();
    world.run(1s);
    EXPECT_EQ(world.log->count("Error writing resource to disk."), 1);
    relaunch();
    load();
    EXPECT_EQ(greeting(), "one");

    // Twenty bytes are left of the record. It can't be read, which gives IoError (1) and not
    // NoSavedContainer (0), and a fetch follows at once.
    ASSERT_TRUE(NSFileManager::defaultManager().write(NSFileManager::defaultManager().read(savedFile())->subdata(0, 20), savedFile()));
    relaunch();
    load();
    EXPECT_EQ(outcomes->heard, "failure0=1 ok1 ");
    EXPECT_EQ(greeting(), "two");
}

TEST_F(TagContainer, ASavedFileOfTheOlderFormFromTheFutureIsTakenAndRefreshedInTwelveHours) {
    const auto record = make<TAGPResourceWithMetadata>();
    // The largest possible time stamp must neither make the record unusable nor put off the next
    // fetch for ever.
    record->setTimeStamp(INT64_MAX);
    record->setResource(versionSaying("old").resource);
    ASSERT_TRUE(NSFileManager::defaultManager().write(record->data(), make<TAGResourceStorage>(world.id)->resourceFilename()));
    load();
    EXPECT_EQ(greeting(), "old");
    world.run(12h + 1min);
    EXPECT_THAT(world.network->heard().at(0).url, testing::EndsWith("&pv=old"));
}

TEST_F(TagContainer, TheFirstDefaultThatCanBeReadCounts) {
    const TemporaryFolder resources;
    NSBundle::mainBundle().resourcePath = resources.path;
    TAGManager::instance()->setRefreshMode(TAGManager::DefaultContainer);
    // The files stay from step to step, so each step adds a candidate to those before. An
    // unreadable binary leaves an empty container; a property list with an unsupported value falls
    // back to the JSON; a readable one beats the JSON; and a good binary, written over the bad
    // one, beats both.
    const std::tuple<const char*, Data, const char*> steps[] = {
        {"", Data("\xff"), ""},
        {".json", Data(R"({"greeting": "json"})"), "json"},
        {".plist", *propertyListFromValue(Dictionary{{"greeting", Array()}}), "json"},
        {".plist", *propertyListFromValue(Dictionary{{"greeting", true}}), "true"},
        {"", versionSaying("binary").resource->data(), "binary"},
    };
    for (const auto& [extension, content, expected] : steps) {
        ASSERT_TRUE(NSFileManager::defaultManager().write(content, pathAppending(resources.path, std::string(world.id) + extension)));
        load();
        // In this mode a refresh by hand is ignored too, which the count of requests at the end
        // confirms.
        container->refresh();
        world.run(1s);
        EXPECT_EQ(greeting(), expected);
        // Closing takes the container off the manager, so the next step can open the same id and
        // read the defaults again.
        container->close();
    }
    EXPECT_EQ(requests(), 0u);
}

TEST_F(TagContainer, AnswersTypedValuesUntilItIsClosed) {
    ContainerWriter writer("1");
    writer.addMacro("number", "_c", {{"value", "2.5"}});
    writer.addMacro("flag", "_func", {{"function_call_macro_name", "ask"}});
    world.publish(writer);
    load();
    // No handler is registered yet, so the macro has no value and reads as false. Registering one
    // takes effect without loading again.
    EXPECT_FALSE(container->booleanForKey("flag"));
    container->registerFunctionCallMacroHandler([](auto&, auto&) { return TAGBoolean::yes(); }, "ask");
    EXPECT_TRUE(container->booleanForKey("flag"));
    EXPECT_EQ(container->doubleForKey("number"), 2.5);
    // The published value is the text "2.5", which the integer getter cuts to 2.
    EXPECT_EQ(container->int64ForKey("number"), 2);
    container->registerFunctionCallMacroHandler([](auto&, auto&) -> Value { throw NSException("Name", "Why."); }, "ask");
    EXPECT_FALSE(container->booleanForKey("flag"));
    EXPECT_EQ(world.log->count("Calling booleanForKey threw an exception: Why. Returning default value."), 1);
    EXPECT_THROW(container->loadWithCallback(nullptr), NSException);

    container->close();
    EXPECT_EQ(container->int64ForKey("number"), 0);
    EXPECT_EQ(world.log->count("int64ForKey called for closed container"), 1);
    container->refresh();
    // A day is twice the refresh period, so a fetch that was still scheduled would show. The one
    // request is that of load().
    world.run(24h);
    EXPECT_EQ(requests(), 1u);
}

TEST_F(TagContainer, APreviewIsFetchedButNeverSavedNorItsCodeLogged) {
    auto preview = [](const char* rest) {
        return TAGManager::instance()->previewWithUrl(
            NSURL::fromString(std::string("tagmanager.c.com.quemba.dulm://preview/p?id=") + rest));
    };
    world.publish(versionSaying("published"));
    world.services->get<TagContainers>()->offerPreview(world.id, versionSaying("draft").resource, "secret");
    load();
    // Without the code, or with "x" for the preview, the link is refused and changes nothing.
    EXPECT_FALSE(preview("BVK-TEST&bvk_preview="));
    EXPECT_FALSE(preview("BVK-TEST&bvk_auth=secret&bvk_preview=x"));

    // Two links end a preview: one for the same container with an empty preview, and one that
    // previews another container.
    for (const char* end : {"BVK-TEST&bvk_preview=", "BVK-OTHER&bvk_auth=secret&bvk_preview=1"}) {
        // Read again in each round, because the return to the published version may write the file
        // anew.
        const Data before = *NSFileManager::defaultManager().read(savedFile());
        EXPECT_TRUE(preview("BVK-TEST&bvk_auth=secret&bvk_preview=3"));
        world.run(10s);
        EXPECT_EQ(greeting(), "draft");
        EXPECT_EQ(*NSFileManager::defaultManager().read(savedFile()), before);
        EXPECT_TRUE(preview(end));
        world.run(10s);
        EXPECT_EQ(greeting(), "published");
    }
    EXPECT_EQ(world.log->count("secret"), 0);
}

TEST(TagRefreshTokens, ThirtyInABurstThenOneEachQuarterOfAnHour) {
    TAGRefreshTokens tokens;
    for (int i = 0; i < 30; ++i) {
        EXPECT_TRUE(tokens.useAvailableToken(Date(i * 600)));
        // Tokens are left here, but 4.9 s after the last use is too soon for another.
        EXPECT_FALSE(tokens.useAvailableToken(Date(i * 600 + 4.9)));
    }
    // Steps of 600 s are too short to earn a token back, so the 30 are gone after i = 29. The next
    // step is refused, the one after it, 1200 s from the last use, is accepted, and 600 s later
    // there is again none.
    EXPECT_FALSE(tokens.useAvailableToken(Date(30 * 600)));
    EXPECT_TRUE(tokens.useAvailableToken(Date(31 * 600)));
    EXPECT_FALSE(tokens.useAvailableToken(Date(32 * 600)));
}

}  // namespace

}  // namespace dulm

/*
 * Tests the data layer together with its SQLite store, the screen events and the click referrers
 * that are pushed through it. Most tests push maps, then compare what listeners heard or what the
 * model holds, as text. Tests of saving call relaunch on the world and build a new layer on the
 * same file, so that values can only come from the store. Several count log lines, since refused
 * input is logged and not raised.
 */
#include <gmock/gmock.h>

#include "foundation/data/sqlite.h"
#include "platform/ui/view_controller.h"
#include "tag_manager/data_layer/auto_event_tracking.h"
#include "tag_manager/data_layer/click_referrer.h"
#include "tag_manager/data_layer/persistent_store.h"
#include "tag_manager/testing/tag_world.h"

namespace dulm {

namespace {

struct Listener : TAGDataLayerListener {
    std::function<void(const Dictionary&)> hear;
    void changed(const Dictionary& update) override { hear(update); }
};

// The layer shares ownership of the listener, so a callback should hold the layer by reference or
// plain pointer; a shared pointer would keep both alive forever.
void listen(TAGDataLayer& layer, std::function<void(const Dictionary&)> hear) {
    const auto listener = std::make_shared<Listener>();
    listener->hear = std::move(hear);
    layer.registerListener(listener);
}

// Uses the nested form, the only one in which the layer looks for a lifetime.
Dictionary lasting(Value lifetime, Dictionary map) {
    map["bvk"] = Dictionary{{"lifetime", std::move(lifetime)}};
    return map;
}

std::shared_ptr<TAGDataLayer> savedLayer(int64_t rows = 2000) {
    auto layer = make<TAGDataLayer>(make<TAGDataLayerPersistentStoreImpl>("layer.db", rows));
    // Waits for the replay and lets go at once. Reading doesn't wait by itself, so without this a
    // test could look at the model before the saved values are in it.
    layer->holdPushes();
    return layer;
}

std::string at(const std::shared_ptr<TAGDataLayer>& layer, const char* key) {
    const auto value = layer->get(key);
    return value ? value->description() : "absent";
}

// The last case reads an empty component: "a..b" is stored as {a: {"": {b: 1}}}, and "a." looks up
// "a" and then the empty name. In the null case, "a.b.c" finds the cleared "a" and stops there.
TEST(DataLayer, MergesMapsByKeyAndListsByElement) {
    const struct {
        Dictionary first, second;
        const char *key, *expected;
    } cases[] = {
        {{{"a.b", 1}}, {{"a", Dictionary{{"c", 2}}}}, "a", "{b = 1, c = 2}"},
        {{{"a.b", 1}}, {{"a", 5}}, "a", "5"},
        {{{"a", 5}}, {{"a.x", 1}}, "a.x", "1"},
        {{{"l", Array{1, 2, 3}}}, {{"l", Array{9}}}, "l", "(9, 2, 3)"},
        {{{"l", Array{Dictionary{{"j", 0}}}}}, {{"l", Array{Dictionary{{"k", 1}}, 2}}}, "l", "({j = 0, k = 1}, 2)"},
        {{{"a.b", 1}}, {{"a", Value()}}, "a.b.c", "(null)"},
        {{{"a", "text"}}, {}, "a.b", "absent"},
        {{{"a..b", 1}}, {}, "a.", "{b = 1}"},
    };
    SimulatedWorld world;
    for (const auto& one : cases) {
        const auto layer = make<TAGDataLayer>();
        layer->push(one.first);
        layer->push(one.second);
        EXPECT_EQ(at(layer, one.key), one.expected);
    }
}

// Both listeners hear "a.b" before either of their own pushes is applied. pushValue expands
// "one.x" to {one: {x: 1}}, so the key heard is "one", whereas the directly pushed "a.b" keeps its
// dot.
TEST(DataLayer, ListenersHearMapsAsPushedAndTheirOwnPushesWait) {
    SimulatedWorld world;
    const auto layer = make<TAGDataLayer>();
    std::vector<std::string> heard;
    for (const std::string name : {"one", "two"}) {
        listen(*layer, [&, name](const Dictionary& update) {
            heard.push_back(name + " " + update.begin()->first);
            if (update.contains("a.b")) layer->pushValue(1, name + ".x");
        });
    }
    layer->push({{"a.b", 1}});
    EXPECT_THAT(heard, testing::ElementsAre("one a.b", "two a.b", "one one", "two one", "one two", "two two"));
}

// Each update heard pushes two more, so the queue would never run empty. The drain stops after
// 501, and the "calm" push is number 502 only because the leftovers were dropped.
TEST(DataLayer, EndsALoopOfPushesAndWorksOn) {
    SimulatedWorld world;
    const auto layer = make<TAGDataLayer>();
    int heard = 0;
    listen(*layer, [&](const Dictionary& update) {
        ++heard;
        if (!update.contains("loop")) return;
        layer->push(update);
        layer->push(update);
    });
    EXPECT_THROW(layer->push({{"loop", 1}}), NSException);
    EXPECT_EQ(heard, 501);
    layer->push({{"calm", 1}});
    EXPECT_EQ(heard, 502);
}

// The two calls are refused for different reasons. expandKey stops after 128 levels, so the first
// map nests too deep; the second arrives with a key of 1,000,001 components. Each logs one line.
TEST(DataLayer, RefusesWhatWouldNestWithoutEnd) {
    TagWorld world;
    const auto layer = make<TAGDataLayer>();
    layer->pushValue(1, std::string(1'000'000, '.'));
    layer->push({{std::string(1'000'000, '.'), 1}});
    EXPECT_EQ(at(layer, ""), "absent");
    EXPECT_EQ(world.log->count("nested too deeply"), 2);
}

TEST(DataLayer, ReadsLifetimes) {
    struct Store : TAGNoopDataLayerPersistentStore {
        // Stays 0 when the layer refuses the lifetime, because saveKeyValues isn't called then.
        uint64_t lifetime = 0;
        void saveKeyValues(const std::vector<TAGKeyValue>& entries, uint64_t milliseconds) override {
            // The list arrives whole under its path, and the lifetime isn't among the entries.
            EXPECT_EQ(entries, (std::vector<TAGKeyValue>{{"x.y", Array{1}}}));
            lifetime = milliseconds;
        }
    };
    const std::pair<Value, uint64_t> cases[] = {{"30", 30},
                                                {3600000, 3'600'000},
                                                {"5s", 5'000},
                                                {"2m", 120'000},
                                                {"2 h", 7'200'000},
                                                {"7d", 604'800'000},
                                                {"999999999999999d", INT64_MAX},
                                                {"1D", 0},
                                                {"1.5h", 0},
                                                {"-5s", 0},
                                                {"1 day", 0},
                                                {"0", 0}};
    TagWorld world;
    for (const auto& [lifetime, expected] : cases) {
        const auto store = make<Store>();
        make<TAGDataLayer>(store)->push(lasting(lifetime, {{"x", Dictionary{{"y", Array{1}}}}}));
        EXPECT_EQ(store->lifetime, expected) << lifetime.description();
    }
    // Of the refused texts only "0" matches the pattern and reaches this warning.
    EXPECT_EQ(world.log->count("warning: non-positive lifetime: 0"), 1);
}

TEST(DataLayer, ValuesWithALifetimeComeBackUntilItEnds) {
    TagWorld world;
    const Dictionary kinds{
        {"text", "a"}, {"real", 1.5}, {"flag", TAGBoolean::yes()}, {"none", Value()}, {"list", Array{1, Dictionary{{"k", Value()}}}}};
    savedLayer()->push(lasting("1h", {{"kinds", kinds}}));
    // This lifetime is cut to INT64_MAX, and the store must then add the current time without
    // overflow.
    savedLayer()->push(lasting("999999999999999d", {{"ever", 1}}));
    // The dotted key isn't taken for a lifetime, so "dotted" is expected to be gone after the
    // relaunch.
    savedLayer()->push({{"bvk.lifetime", "1h"}, {"dotted", 1}});

    world.relaunch();
    EXPECT_EQ(savedLayer()->get("kinds"), std::make_optional(Value(kinds)));
    EXPECT_EQ(at(savedLayer(), "dotted"), "absent");
    // An entry ends at the very millisecond its lifetime is over. Expired rows are dropped when
    // the store is next used, hence the new layers below.
    world.run(1h);
    EXPECT_EQ(at(savedLayer(), "kinds"), "absent");
    EXPECT_EQ(at(savedLayer(), "ever"), "1");
}

// The store is asked in the order of the updates: the outer map, the inner one, then the clearing.
// So "inner" replaces "outer", and clearing "a" takes "a" and "a.b" but leaves "ab".
TEST(DataLayer, WhatWonBeforeARestartWinsAfterIt) {
    TagWorld world;
    {
        const auto layer = savedLayer();
        listen(*layer, [layer = layer.get()](const Dictionary& update) {
            if (!update.contains("outer")) return;
            layer->push(lasting("1h", {{"x", "inner"}, {"a.b", 1}}));
            layer->clearPersistentKeysWithPrefix("a");
        });
        layer->push(lasting("1h", {{"outer", 1}, {"x", "outer"}, {"a", 1}, {"ab", 1}}));
    }
    world.relaunch();
    const auto layer = savedLayer();
    EXPECT_EQ(at(layer, "x") + " " + at(layer, "a") + " " + at(layer, "ab"), "inner absent 1");
}

TEST(DataLayer, AFullStoreDropsItsOldestRowsAndADamagedRowIsSkipped) {
    TagWorld world;
    Dictionary many;
    // Keys of four digits sort alike as text and as numbers, so the lowest numbers are the oldest
    // rows.
    for (int i = 1000; i < 2200; ++i) many[format("k%d", i)] = i;
    savedLayer(10)->push(lasting("1h", many));
    world.run(1s);
    savedLayer(10)->push(lasting("1h", {{"new", 1}}));
    world.run(1s);
    // The first save finds no rows to delete and writes all 1200. The second needs 1200 + 1 - 10 =
    // 1191 rows gone, which leaves k2191 to k2199 beside "new".
    EXPECT_EQ(world.log->count("DataLayer store full, deleting 1191 entries to make room."), 1);

    const auto database = BVKSQLiteDatabase::databaseWithPath(pathAppending(NSFileManager::defaultManager().libraryFolder(), "layer.db"));
    (*database)->executeSQL("UPDATE datalayer SET value = x'00ff' WHERE key = 'k2195'");
    const auto layer = savedLayer(10);
    EXPECT_EQ(at(layer, "k2190") + " " + at(layer, "k2191") + " " + at(layer, "k2195") + " " + at(layer, "new"), "absent 2191 absent 1");
}

TEST(DataLayer, KeepsValuesAgainOnceADamagedFileIsSetAside) {
    TagWorld world;
    savedLayer()->push(lasting("1h", {{"lost", 1}}));
    world.relaunch();
    const std::string path = pathAppending(NSFileManager::defaultManager().libraryFolder(), "layer.db");
    // Bytes that are no SQLite database take the place of the file, so "lost" can't come back, but
    // the next save must work.
    ASSERT_TRUE(NSFileManager::defaultManager().write(Data(std::string(8192, 'x')), path));

    world.expectComplaint("layer.db” is damaged");
    savedLayer()->push(lasting("1h", {{"new", 1}}));
    world.relaunch();
    EXPECT_EQ(at(savedLayer(), "lost") + " " + at(savedLayer(), "new"), "absent 1");
}

TEST(DataLayer, PushesWaitForTheReplayButNotThoseOfItsListeners) {
    for (int seed = 0; seed < seeds(20); ++seed) {
        TagWorld world(seed);
        savedLayer()->push(lasting("1h", {{"x", "saved"}}));
        world.relaunch();
        // Made directly, since savedLayer would wait for the replay and leave no race to test.
        const auto layer = make<TAGDataLayer>(make<TAGDataLayerPersistentStoreImpl>("layer.db"));
        listen(*layer, [layer = layer.get()](const Dictionary& update) {
            // During the replay this push runs on the replaying thread; if it waited like others,
            // the replay would never end.
            if (update.contains("x")) layer->push({{"echo", update.at("x")}});
        });
        layer->push({{"x", "new"}});
        world.run(1s);
        // Whichever thread comes first, "new" is applied after "saved", and its echo after any
        // echo of the saved value.
        ASSERT_EQ(at(layer, "x") + " " + at(layer, "echo"), "new new") << seed;
    }
}

TEST(ScreenEvents, ArePushedAsTheMaskSays) {
    TagWorld world;
    std::vector<std::string> heard;
    listen(*TAGManager::instance()->dataLayer(), [&](const Dictionary& update) { heard.push_back(Value(update).description()); });
    const auto screen = make<UIViewController>();
    // With 1 only the appearing is pushed, still under the title "0" of the round before. With 2
    // only the disappearing is pushed, after the title became "2".
    for (const unsigned mask : {0, 1, 2}) {
        TAGAutoEventTracking::setTAGAutoEventMask(mask);
        screen->viewDidAppear(false);
        screen->setTitle(format("%d", mask));
        screen->viewDidDisappear(false);
    }
    EXPECT_THAT(heard, testing::ElementsAre(
                           "{bvk = {activity_class_name = UIViewController, activity_screen_name = 0}, event = bvk.activity_started}",
                           "{bvk = {activity_class_name = UIViewController, activity_screen_name = 2}, event = bvk.activity_ended}"));

    // Pushes back all it hears, which makes an endless loop. The mask is still 2, so the screen's
    // event starts it, and the failure must end in the log and not in the view controller.
    listen(*TAGManager::instance()->dataLayer(), [&](const Dictionary& update) { world.push(update); });
    EXPECT_NO_THROW(screen->viewDidDisappear(false));
    EXPECT_EQ(world.log->count("infinite loop"), 1);
}

TEST(ClickReferrers, AreCaughtFromPushedLinksAndKept) {
    using TAGClickReferrerUtil::clickReferrerForConversionId;
    TagWorld world;
    // Decoded twice: the link's parameter gives "conv=123&x=a%20b+c", and the component x then
    // gives "a b+c", its plus untouched.
    world.push({{"bvk.url", "app://open?referrer=conv%3D123%26x%3Da%2520b+c"}});
    world.push({{"bvk", Dictionary{{"url", "app://open?referrer=conv%3D7"}}}});
    // The dotted key holds a number here, and the link in the nested map is expected to be passed
    // over.
    world.push({{"bvk.url", 5}, {"bvk", Dictionary{{"url", "app://open?referrer=conv%3D8"}}}});
    world.relaunch();
    EXPECT_EQ(clickReferrerForConversionId("123", "x"), "a b+c");
    EXPECT_EQ(clickReferrerForConversionId("7", std::nullopt), "conv=7");
    EXPECT_EQ(clickReferrerForConversionId("8", std::nullopt), std::nullopt);

    // "b" has no "=" and "c=2=3" has two, so both are dropped with a warning; of the two values of
    // "a" the later stays.
    EXPECT_THAT(TAGClickReferrerUtil::parseComponentsFromQueryParameters("a=1&b&c=2=3&a=4"), testing::ElementsAre(testing::Pair("a", "4")));
    EXPECT_EQ(world.log->count("warning: Invalid component: "), 2);
}

TEST(ClickReferrers, OutliveAFileThatCantBeReadForAMoment) {
    TagWorld world;
    world.expectComplaint("can't be read now");
    world.push({{"bvk.url", "app://open?referrer=conv%3D1"}});
    world.relaunch();
    const std::string path = NSFileManager::defaultManager().documentsFolder() + "/ClickReferrer", elsewhere = path + " elsewhere";
    auto& files = NSFileManager::defaultManager();
    ASSERT_TRUE(files.move(path, elsewhere) && files.makeFolder(path));  // no program can read a folder
    // Arrives while the saved referrers can't be read. It must neither get lost nor lead to a file
    // without the first one.
    world.push({{"bvk.url", "app://open?referrer=conv%3D2"}});
    world.run(1s);
    ASSERT_TRUE(files.remove(path) && files.move(elsewhere, path));
    world.push({{"bvk.url", "app://open?referrer=conv%3D3"}});
    world.run(1min);
    world.relaunch();
    for (const std::string id : {"1", "2", "3"}) EXPECT_EQ(TAGClickReferrerUtil::clickReferrerForConversionId(id, std::nullopt), "conv=" + id);
}

}  // namespace

}  // namespace dulm

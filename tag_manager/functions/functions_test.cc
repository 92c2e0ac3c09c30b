/*
 * Looks up macros, predicates and tags by id in the lists that TAGMacros, TAGPredicates and
 * TAGTrackingTags return, and evaluates them with plain objects turned into TAGValues. Macros and
 * predicates run row by row through tables that compare the answer as text, for macros also the
 * log. Tags are judged by what they leave behind: the pixels that reached the TagWorld, or the
 * content of the data layer. Relaunching or killing the world's process shows which facts about a
 * pixel outlive it.
 */
#include <gmock/gmock.h>

#include "tag_manager/testing/tag_world.h"

namespace dulm {

namespace {

struct TagFunctions : testing::Test {
    TagWorld world;
    // Both helpers below hand this same layer to the functions they build, so what a test pushes
    // is there for a later call.
    std::shared_ptr<TAGDataLayer> dataLayer = make<TAGDataLayer>();

    /// The answer as a text; "default" for the default value.
    std::string call(const std::vector<TAGFunctionCallImplementation>& functions, const std::string& id, const Dictionary& arguments) {
        TAGParameters parameters;
        for (const auto& [key, object] : arguments) parameters[key] = TAGTypes::objectToValue(object);
        // The required keys of a function aren't looked at here; a row reaches evaluate with
        // exactly the arguments it lists.
        for (const auto& function : functions) {
            if (function.instanceFunctionId != id) continue;
            TAGWorkBudget budget;
            const TAGValue value = function.evaluate({parameters, budget});
            // Compared before the conversion to text, so that a macro answering an empty text ("")
            // can be told from one that has no answer ("default").
            return value == TAGTypes::defaultValue() ? "default" : TAGTypes::valueToString(value).value;
        }
        return "unknown";
    }
    std::string macro(const std::string& id, const Dictionary& arguments) {
        // Gives its own input back, so the _func row can read from "[f, {a=1}]" which name and
        // which parameters reached the evaluator.
        auto echo = [](const std::string& name, const Dictionary& parameters) { return Value(Array{name, parameters}); };
        return call(TAGMacros(dataLayer, echo, "12", [] { return std::nullopt; }), id, arguments);
    }
    void tag(const std::string& id, const Dictionary& arguments) { call(TAGTrackingTags(dataLayer, nullptr), id, arguments); }
};

struct Case {
    const char* id;
    Dictionary arguments;
    const char* expected;
    // A part of what the row must log; left empty, the row must log nothing at all.
    const char* logged = "";
};

TEST_F(TagFunctions, Macros) {
    const Value yes = TAGBoolean::yes(), none = TAGTypes::defaultValue();
    dataLayer->push({{"a.b", 2}, {"cleared", Value()}});
    // Some rows traced: the bytes FB FF are the sextets 62, 63 and 60, in base64url "-_8" once the
    // padding is dropped. For _r, 5 to 6 is a range of 1, whose only offset is 0, hence 5. The
    // 3000 items with a separator of 3000 characters come to 3000 * (3000 + 1) = 9003000, over the
    // joiner's limit. "cleared" was pushed as null, so it answers the default value and not its
    // default_value, unlike "a.c", which was not pushed.
    const Case cases[] = {
        {"_enc", {{"arg0", "a\xc3\xbf"}}, "61C3BF"},
        {"_enc", {{"arg0", "ab"}, {"output_format", "base64"}}, "YWI="},
        {"_enc", {{"arg0", "fbff"}, {"input_format", "base16"}, {"output_format", "base64url"}, {"no_padding", yes}}, "-_8"},
        {"_enc", {{"arg0", "-_8"}, {"input_format", "base64url"}}, "FBFF"},
        {"_enc", {{"arg0", "Zh"}, {"input_format", "base64"}}, ""},
        {"_enc", {{"arg0", "abc"}, {"input_format", "base16"}}, "default", "odd number of characters"},
        {"_enc", {{"arg0", "a"}, {"output_format", "text"}}, "default", "Encode: unknown output format: text"},
        {"_enc", {{"arg0", ""}}, "default"},
        {"_hsh", {{"arg0", ""}}, "D41D8CD98F00B204E9800998ECF8427E"},
        {"_hsh", {{"arg0", "616263"}, {"input_format", "base16"}, {"algorithm", "SHA-1"}}, "A9993E364706816ABA3E25717850C26C9CD0D89D"},
        {"_hsh",
         {{"arg0", "abc"}, {"algorithm", "SHA-384"}},
         "CB00753F45A35E8BB5A03D699AC65007272C32AB0EDED1631A8B605A43FF5BED8086072BA1E7CC2358BAECA134C825A7"},
        {"_hsh", {{"arg0", "zz"}, {"input_format", "base16"}}, "default", "illegal char"},
        {"_hsh", {{"arg0", "a"}, {"algorithm", "md5"}}, "default", "Unknown algorithm"},
        {"_hsh", {{"arg0", none}}, "default"},
        {"_jn", {{"arg0", Array{"a,\\", "b=é"}}, {"item_separator", ",é"}, {"escape", "backslash"}}, "a\\,\\\\,éb\\=\\é"},
        {"_jn", {{"arg0", Dictionary{{"k", "a b"}, {"l", 1}}}, {"item_separator", "&"}, {"escape", "url"}}, "k=a%20b&l=1"},
        {"_jn", {{"arg0", "a"}, {"escape", "html"}}, "default", "Joiner: unsupported escape type"},
        {"_jn", {{"arg0", Array(3000, 1)}, {"item_separator", std::string(3000, ',')}}, "default", "too long"},
        {"_reg", {{"arg0", "é ID42"}, {"arg1", "id(\\d+)"}, {"ignore_case", yes}}, "42"},
        {"_reg", {{"arg0", "xab"}, {"arg1", "a(b)"}, {"group", 0}}, "ab"},
        {"_reg", {{"arg0", "ab"}, {"arg1", "a(b)"}, {"group", 2}}, "default"},
        {"_reg", {{"arg0", "ab"}, {"arg1", "a(b)"}, {"group", "1e300"}}, "default"},
        {"_reg", {{"arg0", "b"}, {"arg1", "(a)|b"}}, "default", "took no part"},
        {"_reg", {{"arg0", "a"}, {"arg1", "(a"}}, "default", "Invalid regex pattern: (a"},
        {"_reg", {{"arg0", "a"}, {"arg1", "a"}, {"group", "x"}}, "default", "Invalid group number: x"},
        {"_r", {{"min", 5}, {"max", 6}}, "5"},
        {"_r", {{"min", "1e300"}, {"max", "1e999"}}, "9223372036854775807"},
        {"_v", {{"name", "a.b"}, {"default_value", 1}}, "2"},
        {"_v", {{"name", "a.c"}, {"default_value", 1}}, "1"},
        {"_v", {{"name", "cleared"}, {"default_value", 1}}, "default"},
        {"_func", {{"function_call_macro_name", "f"}, {"additional_params", Dictionary{{"a", 1}}}}, "[f, {a=1}]"},
        {"_func", {{"function_call_macro_name", "f"}, {"additional_params", "a=1"}}, "default", "expected additional_params to be a map."},
        {"_rs", {}, "750x1334"},
        {"_ctv", {}, "12"},
    };
    for (const auto& one : cases) {
        // Cut to 100 characters because one row holds a list of 3000 members.
        SCOPED_TRACE(one.id + Value(one.arguments).description().substr(0, 100));
        EXPECT_EQ(macro(one.id, one.arguments), one.expected);
        // Taken after each row, also where nothing is expected, so that a line from one row can't
        // be blamed on the next.
        const std::string logged = world.log->take();
        EXPECT_TRUE(*one.logged ? logged.find(one.logged) != logged.npos : logged.empty()) << logged;
    }
}

TEST_F(TagFunctions, Predicates) {
    auto of = [](Value a, Value b) { return Dictionary{{"arg0", a}, {"arg1", b}}; };
    // "10" and "10.0" differ as texts but not as numbers, so _eq fails where _ge holds. INT64_MAX
    // and INT64_MAX - 1 become the same double, so the _gt row passes only if whole numbers are
    // compared as such. In the row with "other" the compared values are equal and the unrelated
    // default value alone makes it false. Sixty letters without a b against (a+)+b would take a
    // plain backtracking search an exponential number of steps; the row must still end, with
    // false.
    const Case cases[] = {
        {"_cn", of("", ""), "true"},
        {"_cn", of(Array{"a", "b"}, "b"), "true"},
        {"_cn", of("abc", "B"), "false"},
        {"_sw", of("abc", "ab"), "true"},
        {"_ew", of("abc", "ab"), "false"},
        {"_eq", of("10", "10.0"), "false"},
        {"_eq", of(TAGBoolean::yes(), "true"), "true"},
        {"_eq", of(TAGTypes::functionIdToValue("f"), ""), "false"},
        {"_eq", {{"arg0", 1}, {"arg1", 1}, {"other", TAGTypes::defaultValue()}}, "false"},
        {"_ge", of("10", "10.0"), "true"},
        {"_gt", of("10", "9"), "true"},
        {"_gt", of(INT64_MAX, INT64_MAX - 1), "true"},
        {"_lt", of(1, 1), "false"},
        {"_le", of(1, "1.5"), "true"},
        {"_le", of("x", 1), "false"},
        {"_re", {{"arg0", "xabcx"}, {"arg1", "ABC"}, {"ignore_case", TAGBoolean::yes()}}, "true"},
        {"_re", of("a", "("), "false"},
        {"_re", of(std::string(60, 'a'), "(a+)+b"), "false"},
    };
    for (const auto& one : cases)
        EXPECT_EQ(call(TAGPredicates(), one.id, one.arguments), one.expected) << one.id << Value(one.arguments).description();
}

TEST_F(TagFunctions, APixelGoesWholeOrNotAtAll) {
    tag("_img", {{"url", world.pixelUrl("?a=1")}, {"additional_params", Array{Dictionary{{"b c", "2&3"}}}}});
    // The second member isn't a map, so the good first one mustn't be sent either, and the
    // identifier "x" must stay unused.
    tag("_img", {{"url", world.pixelUrl()}, {"additional_params", Array{Dictionary{{"a", 2}}, "text"}}, {"unrepeatable", "x"}});
    tag("_img", {{"url", world.pixelUrl()}, {"additional_params", Dictionary{{"a", 3}}}});
    // Uses "x" again: it arrives only because the refused pixel above did not claim that
    // identifier.
    tag("_img", {{"url", world.pixelUrl()}, {"additional_params", Array{Dictionary{{"a", 4}}}}, {"unrepeatable", "x"}});
    world.run(5s);
    EXPECT_EQ(world.pixels().description(), "({a = 1, b c = 2&3}, {a = 4})");
    EXPECT_EQ(world.log->count("not sending partial hit"), 2);
}

TEST_F(TagFunctions, AnUnrepeatablePixelFiresOnceInAllLaunches) {
    // Three launches: the first tries "a" twice, the second adds "b", and in the third only "c" is
    // still new. The first checks the memory of the running process, the third what was read back
    // from the disk.
    for (const auto& ids : {std::vector{"a", "a"}, {"b"}, {"a", "b", "c"}}) {
        dataLayer = make<TAGDataLayer>();
        for (const std::string id : ids) tag("_img", {{"url", world.pixelUrl("?id=" + id)}, {"unrepeatable", id}});
        world.run(5s);
        world.relaunch();
    }
    EXPECT_EQ(world.pixels().description(), "({id = a}, {id = b}, {id = c})");
}

TEST_F(TagFunctions, AnUnrepeatablePixelThatCameInABurstFiresWhenItComesAgain) {
    // Sixty hits directly before the first attempt, so that the dispatcher may turn that one away.
    // An identifier whose hit wasn't stored must be free again for the second attempt, five
    // minutes later.
    for (int i = 0; i < 60; ++i) TAGDispatcher::instance().sendHitToUrl(world.pixelUrl());
    for (int time = 0; time < 2; ++time) {
        tag("_img", {{"url", world.pixelUrl("?id=a")}, {"unrepeatable", "a"}});
        world.run(5min);
    }
    EXPECT_EQ(world.pixels().getIf<Array>()->back()["id"], "a");
}

TEST(TagPixelsOverSeeds, NoKillLosesOrDoublesOneThatMayFireOnlyOnce) {
    for (int seed = 0; seed < seeds(300); ++seed) {
        TagWorld world(seed);
        // Makes its own data layer, parameters and budget at each call, since it runs once before
        // the kill and once after the relaunch.
        const auto fire = [&] {
            const TAGParameters parameters{{"url", TAGTypes::objectToValue(world.pixelUrl())},
                                           {"unrepeatable", TAGTypes::objectToValue("x")}};
            TAGWorkBudget budget;
            for (const auto& tag : TAGTrackingTags(make<TAGDataLayer>(), nullptr))
                if (tag.instanceFunctionId == "_img") tag.evaluate({parameters, budget});
        };
        mainQueue()->async(fire);
        // Counts steps by queueing itself again on the global queue, so the kill falls among the
        // work of the pixel. Seed 0 kills after 1 step, seed 11 after 12, and seed 12 after 1
        // again but in a world with another seed. The inner block refers to killAfter itself,
        // which therefore has to live as long as the queue may run it.
        std::function<void(int)> killAfter = [&](int steps) {
            if (steps == 0) return Process::current().kill();
            Process::current().global->async([&, steps] { killAfter(steps - 1); });
        };
        killAfter(seed % 12 + 1);
        world.relaunch();
        fire();
        TAGDispatcher::instance().dispatch();
        world.run(5s);
        // None would mean that the identifier was recorded without its hit being kept, two that
        // the hit was kept but not recognised when it was fired again.
        ASSERT_EQ(world.pixels().getIf<Array>()->size(), 1u) << "seed " << seed;
    }
}

TEST_F(TagFunctions, ADataLayerWritePushesTheMapsOfAListAndThenClears) {
    // A map that isn't inside a list is not pushed, so "single" must be missing from "w" below;
    // the default value as prefix must clear nothing.
    tag("_dlw", {{"value", Dictionary{{"w.single", 1}}}, {"clear_data_layer_prefix", TAGTypes::defaultValue()}});
    // The 5 is skipped without stopping the list: the map after it still raises w.a from 1 to 2.
    // The clearing comes last and therefore also hits w.b, which this same call pushed.
    tag("_dlw", {{"value", Array{Dictionary{{"w.a", 1}, {"w.b", 1}}, 5, Dictionary{{"w.a", 2}}}}, {"clear_data_layer_prefix", "w.b"}});
    EXPECT_EQ(dataLayer->get("w")->description(), "{a = 2, b = (null)}");
    EXPECT_FALSE(dataLayer->get(""));
}

}  // namespace

}  // namespace dulm

/*
 * Tests how containers are expanded and evaluated: which tags the rules pick, what macros yield,
 * what is cached and where work is cut off. Most tests fill a ContainerWriter, call start() and
 * then check values, handler calls and log lines. What a test adds has to be in place before
 * start(), which serializes the container as it is at that moment. The test of bounded work goes
 * through published containers and the shared TAGManager instead, because its work runs on from
 * data layer pushes to the tags they fire.
 */
#include <gmock/gmock.h>

#include "tag_manager/runtime/resource_util.h"
#include "tag_manager/runtime/serialization.h"
#include "tag_manager/testing/tag_world.h"

namespace dulm {

namespace {

using services::ContainerWriter;

Value macro(const std::string& name, std::vector<TAGPValue_Escaping> escapings = {}) { return ContainerWriter::macro(name, escapings); }

// `world` is declared first, so it is set up before the data layer and torn down after the
// runtime. `runtime` is null until start() or the test itself sets it.
struct TagRuntime : testing::Test {
    TagWorld world;
    ContainerWriter container{"1"};
    std::shared_ptr<TAGDataLayer> dataLayer = make<TAGDataLayer>();
    std::vector<std::string> called;
    std::shared_ptr<TAGRuntime> runtime;

    // The resource goes to bytes and back, so its extensions are readable only because the parser
    // is given the registry. One recorder serves as both handlers. It returns the number of calls
    // so far, so the first call in a test yields 1 and the second 2.
    void start() {
        auto record = [this](const std::string& name, const Dictionary&) {
            called.push_back(name);
            return Value(called.size());
        };
        const auto parsed = parseFromData<TAGPResource>(container.resource->data(), &TAGResourceUtil::extensionRegistry());
        runtime = TAGRuntime::runtimeWithResource(TAGResourceUtil::expandResource(*parsed), dataLayer, record, record);
    }
    // The result is the index by which rules refer to the tag; the name is what the recorder puts
    // into `called` when the tag runs.
    int32_t tag(const char* name) { return container.addTag("_func", {{"function_call_macro_name", name}}); }
    int32_t equals(Value a, Value b) { return container.addPredicate("_eq", {{"arg0", a}, {"arg1", b}}); }
    std::string text(const std::string& name) { return TAGTypes::valueToString(runtime->evaluateMacroReference(name).value).value; }
    bool fails(const std::string& name) { return runtime->evaluateMacroReference(name).isDefaultResult; }
};

// A tag runs when some rule that holds adds it and no rule that holds removes it. A rule holds
// when all of `when` are true and none of `unless` is.
TEST_F(TagRuntime, RulesChooseTheTags) {
    const int32_t yes = equals(1, 1), no = equals(1, 2);
    const int32_t always = tag("always"), removed = tag("removed"), spared = tag("spared");
    container.addRule({.addTags = {always, removed, container.addTag("_nobody", {})}});
    // Holds, since 1 equals 1 and 1 doesn't equal 2. It adds "always" a second time, which must
    // still run just once, and its removal beats the first rule's adding of "removed".
    container.addRule({.when = {yes}, .unless = {no}, .addTags = {always, spared}, .removeTags = {removed}});
    // One false condition voids the whole rule, its removals included, which is why "spared" still
    // runs.
    container.addRule({.when = {yes, no}, .addTags = {tag("one false")}, .removeTags = {spared}});
    container.addRule({.when = {yes}, .unless = {yes}, .addTags = {tag("forbidden")}});
    // Without "arg1" the predicate can't be evaluated, and the rule then counts as not holding.
    container.addRule({.when = {container.addPredicate("_eq", {{"arg0", 1}})}, .addTags = {tag("incomplete")}});
    container.fireOn("this", tag("this"));
    container.fireOn("that", tag("that"));
    start();
    runtime->evaluateTags("this");
    EXPECT_THAT(called, testing::UnorderedElementsAre("always", "spared", "this"));
    // A tag without an implementation is logged and doesn't keep the others from running.
    EXPECT_EQ(world.log->count("error: _nobody has no backing implementation."), 1);
    EXPECT_EQ(world.log->count("error: Incorrect keys for function _eq required (arg0, arg1) had (arg0, function)"), 1);
    // The name of the event doesn't outlast evaluateTags().
    EXPECT_EQ(runtime->evaluateMacroReference("event").value, TAGTypes::defaultValue());
}

TEST_F(TagRuntime, RulesChooseAmongMacrosAndWhatCanChangeIsNotCached) {
    container.addMacro("plan", "_v", {{"name", "plan"}});
    container.addMacro("price", "_c", {{"value", "usual"}});
    // Two macros share the name "price". This one is left out of the choice until a rule adds it,
    // so "usual" is the answer while the rule below doesn't hold.
    const int32_t cheap = container.addMacro("price", "_c", {{"value", "cheap"}, {"not_default_macro", true}});
    container.addRule({.when = {equals(macro("plan"), "gold")}, .addMacros = {cheap}});
    // A constant in form only: its text refers to "price", whose choice hangs on "plan" in the
    // data layer. Caching it would freeze "it is usual" beyond the push.
    container.addMacro("label", "_c", {{"value", ContainerWriter::joined({"it is ", macro("price")})}});
    container.addMacro("asked", "_func", {{"function_call_macro_name", "counter"}});
    start();
    EXPECT_EQ(text("label"), "it is usual");
    dataLayer->push({{"plan", "gold"}});
    EXPECT_EQ(text("label"), "it is cheap");
    // The handler's count rises from 1 to 2, which shows that it was really called again.
    EXPECT_EQ(text("asked"), "1");
    EXPECT_EQ(text("asked"), "2");
}

TEST_F(TagRuntime, AStaticMacroIsComputedOnceButPushesEveryTime) {
    // The reference is resolved at each push, so "counter" gives 1 and then 2. The 5 can't be
    // pushed and costs one log line each time.
    const Array pushed{Dictionary{{"n", macro("counter")}}, 5};
    container.addMacro("counter", "_func", {{"function_call_macro_name", "counter"}});
    // Both macros named "m" are added with equal values, so whichever is picked yields "a". The
    // ambiguity is logged when the value is computed, so a count of 1 after two questions shows
    // that the second answer came from the cache.
    container.addRule({.addMacros = {container.addMacro("m", "_c", {{"value", "a"}, {"push_after_evaluate", pushed}}),
                                     container.addMacro("m", "_c", {{"value", "a"}, {"push_after_evaluate", pushed}})}});
    start();
    EXPECT_EQ(text("m") + text("m"), "aa");
    EXPECT_EQ(dataLayer->get("n")->int64(), 2);
    EXPECT_EQ(world.log->count("Multiple macros active for macroName m"), 1);
    EXPECT_EQ(world.log->count("pushAfterEvaluate: value not a Map or List"), 2);
}

TEST_F(TagRuntime, AFailureFailsWhatNeedsItUnlessItIsEscaped) {
    container.addMacro("A", "_c", {{"value", macro("B")}});
    container.addMacro("B", "_c", {{"value", macro("A")}});
    container.addMacro("list", "_c", {{"value", Array{1, macro("nobody")}}});
    container.addMacro("blank", "_c", {{"value", "a b"}});
    const auto uri = TAGPValue_Escaping::EscapeUri;
    container.addMacro("escaped", "_c", {{"value", Array{macro("nobody", {uri}), macro("blank", {uri, uri})}}});
    start();
    // From A the references lead to B, to A and to B again, where the cycle is noticed; hence B as
    // the current one and (B, A) as the previous. The exact match below also shows that the second
    // and third questions log nothing more.
    EXPECT_TRUE(fails("A") && fails("B") && fails("A"));
    EXPECT_EQ(world.log->take(), "error: Macro cycle detected.  Current macro reference: B.  Previous macro reference: (B, A).");
    EXPECT_TRUE(fails("list"));
    EXPECT_EQ(world.log->take(), "error: Invalid macro: nobody");
    // An escaped reference that fails becomes empty text instead of failing the list around it.
    // Escapings apply in turn: "a b" becomes "a%20b", then "a%2520b".
    EXPECT_EQ(text("escaped"), "[, a%2520b]");
}

TEST_F(TagRuntime, GivesUpWhatWouldNeverEndAndCachesNothingOfIt) {
    // Builds name0 to name<length>, where 0 is the constant "x" and each later macro wraps a
    // reference to the one before it.
    auto chain = [&](const std::string& name, int length, const char* function, const std::function<Dictionary(const Value&)>& properties) {
        container.addMacro(name + "0", "_c", {{"value", "x"}});
        for (int i = 1; i <= length; ++i)
            container.addMacro(name + std::to_string(i), function, properties(macro(name + std::to_string(i - 1))));
    };
    chain("deep", 1000, "_c", [](const Value& next) { return Dictionary{{"value", next}}; });
    // Each level doubles the value: wide3 would hold 8 times "x", and wide60 would hold 2^60 of
    // them, from just 61 macros.
    chain("wide", 60, "_c", [](const Value& next) { return Dictionary{{"value", Array{next, next}}}; });
    chain("long", 60, "_enc", [](const Value& next) { return Dictionary{{"arg0", next}}; });
    start();
    EXPECT_TRUE(fails("deep1000") && fails("wide60") && fails("long60"));
    EXPECT_EQ(world.log->count("Giving up"), 3);
    // deep1000 failed when asked from nothing, yet succeeds here. Each step finds the level 100
    // below already cached and goes only 100 levels deeper. A failure cached by the first attempt
    // would surface in this loop.
    for (int i = 100; i <= 1000; i += 100) EXPECT_EQ(text("deep" + std::to_string(i)), "x");
}

TEST(TagWork, IsBoundedForAllThatOneQuestionSetsGoing) {
    const Dictionary event{{"event", "e"}};
    const std::string large(1'000'000, 'x');
    // The tag pushes the map to the data layer, so a map with an "event" key sets the rules going
    // again.
    auto write = [](ContainerWriter& w, const Value& map) { return w.addTag("_dlw", {{"value", Array{map}}}); };
    // These rules have no tags at all; testing their 200 predicates is the whole load.
    auto search = [](ContainerWriter& w, const std::string& text, const std::string& pattern) {
        for (int i = 0; i < 200; ++i) w.addRule({.when = {w.addPredicate("_re", {{"arg0", text}, {"arg1", pattern}})}});
    };
    auto manyLeaves = [](Dictionary leaves) {
        for (int i = 0; i < 100; ++i) leaves[std::to_string(i)] = i;
        return leaves;
    };
    // Each is small enough to end without a bound, too; its larger kin would take minutes, or all memory.
    const std::pair<const char*, std::function<void(ContainerWriter&)>> cases[] = {
        {"a loop of heavy events",
         [&](auto& w) {
             // The first tag pushes the very event that fires this rule, which makes the loop; the
             // second adds a million characters to each round.
             w.addRule({.addTags = {write(w, event), write(w, large)}});
         }},
        {"a macro that pushes many events",
         [&](ContainerWriter& w) {
             w.addMacro("asked", "_c", {{"value", 1}, {"push_after_evaluate", Array(100, event)}});
             w.addRule({.addTags = {write(w, large)}});
         }},
        {"patterns that backtrack", [&](auto& w) { search(w, std::string(60, 'a'), "(a+)+b"); }},
        {"patterns whose steps are long", [&](auto& w) { search(w, std::string(2000, 'a'), std::string(200, 'a') + "b"); }},
        {"patterns that are slow to compile", [&](auto& w) { search(w, "a", R"((?i)[\S][\S]\p{L}\P{L})"); }},
        {"a long path over many leaves",
         [&](auto& w) {
             // Written out as full paths, the 100 leaves would repeat the key of 100,000
             // characters, 10 million in all, though the map holds that key once.
             const Dictionary saved{{"bvk", Dictionary{{"lifetime", "1d"}}}, {std::string(100'000, 'k'), manyLeaves({})}};
             w.addRule({.addTags = {write(w, saved)}});
         }},
        {"a large entry that is read in vain",
         [&](ContainerWriter& w) {
             TAGManager::instance()->dataLayer()->push({{"entry", Array{large, Value()}}});
             w.addMacro("entry", "_v", {{"name", "entry"}});
             // A data layer macro can change and so isn't cached: 100 references mean 100 readings
             // of a million characters.
             w.addRule({.addTags = {write(w, Array(100, macro("entry")))}});
         }},
        {"large fields for each of many products",
         [&](ContainerWriter& w) {
             const Array products(100, Dictionary{{"name", "n"}});
             TAGManager::instance()->dataLayer()->push({{"transactionId", 1}, {"transactionProducts", products}});
             // 100,000 characters for each of 100 products make 10 million.
             const Dictionary fields{{"&el", std::string(100'000, 'x')}};
             w.addRule({.addTags = {w.addTag("_ta", {{"track_transaction", true}, {"analytics_fields", fields}})}});
         }},
    };
    for (const auto& [name, makeHostile] : cases) {
        TagWorld world;
        ContainerWriter writer("1");
        writer.addMacro("calm", "_c", {{"value", "fine"}});
        writer.addMacro("asked", "_c", {{"value", 1}, {"push_after_evaluate", event}});
        makeHostile(writer);
        world.publish(writer);
        const auto container = world.open();
        // This macro's push names an event, so the rules and tags it fires are still part of
        // answering this one question.
        container->int64ForKey("asked");
        // Exactly one line: nested events share one allowance and don't each start or exhaust
        // their own. The next question must then get a fresh one, or "calm" would fail too.
        EXPECT_EQ(world.log->count("Giving up"), 1) << name;
        EXPECT_EQ(container->stringForKey("calm"), "fine") << name;
    }
}

TEST_F(TagRuntime, RefusesAMalformedResource) {
    // Gives the part of a value that refers to other values by index, so that a case can bend
    // those references.
    auto links = [](ContainerWriter& writer, int32_t at) {
        return writer.resource->valueArray()[at]->getExtension(TAGPServingValue::ext());
    };
    // Each list holds `width` references to the value just below it. `++below` relies on
    // addValue() handing out consecutive indexes. With a width of 2 and a height of 60, 61 stored
    // values would expand to 2^60 leaves.
    auto tower = [&](ContainerWriter& writer, int height, int width) {
        for (int i = 0, below = writer.addValue(1); i < height; ++i, ++below)
            links(writer, writer.addValue(Array()))->setListItemArray(std::vector<int32_t>(width, below));
    };
    // Pairs the expected log text with the damage that causes it. The index -1 shows up as
    // 18446744073709551615, which is 2^64 - 1, because it is converted to an unsigned 64-bit
    // number.
    const std::pair<const char*, std::function<void(ContainerWriter&)>> cases[] = {
        {"Value cycle detected.  Current value reference: 0.", [&](auto& w) { links(w, w.addValue(Array()))->setListItemArray({0}); }},
        {"18446744073709551615 in value", [&](auto& w) { links(w, w.addValue(Array()))->setListItemArray({-1}); }},
        {"Uneven map keys (1) and map values (0)", [&](auto& w) { links(w, w.addValue(Dictionary()))->setMapKeyArray({0}); }},
        {"Missing macro name reference", [&](auto& w) { links(w, w.addValue(macro("m")))->setHasMacroNameReference(false); }},
        {"Expected a ServingValue", [&](ContainerWriter& w) { w.resource->valueArray()[w.addValue(1)]->setType(TAGPValue_Type::List); }},
        {"Invalid value", [&](ContainerWriter& w) { w.resource->valueArray()[w.addValue(1)]->setType(TAGPValue_Type::TagReference); }},
        {"3 in tags", [&](ContainerWriter& w) { w.addRule({.removeTags = {3}}); }},
        {"9 in properties", [&](ContainerWriter& w) { w.resource->tagArray()[w.addTag("_img", {})]->propertyArray().add(9); }},
        {"nested too deeply", [&](auto& w) { tower(w, 100, 1); }},
        {"too large", [&](auto& w) { tower(w, 60, 2); }},
    };
    for (const auto& one : cases) {
        // A new writer for each case, since the cases count on indexes that start at 0.
        ContainerWriter writer("1");
        one.second(writer);
        EXPECT_THROW(TAGResourceUtil::expandResource(*writer.resource), NSException) << one.first;
        // take() also empties the log, so a case can't pass on the line of an earlier one.
        EXPECT_THAT(world.log->take(), testing::HasSubstr(one.first));
    }
}

TEST_F(TagRuntime, AHandWrittenContainerHoldsConstants) {
    const auto resource = TAGSerialization::expandResourceFromData(Data(R"({"on": true, "ratio": 0.5, "inner": {"n": 3}})"));
    // Constants call no handler, so both may be null here.
    runtime = TAGRuntime::runtimeWithResource(resource, dataLayer, nullptr, nullptr);
    EXPECT_EQ(text("on") + " " + text("ratio") + " " + text("inner"), "true 0.5 {n=3}");
    EXPECT_THROW(TAGSerialization::expandResourceFromData(Data(R"({"list": []})")), NSException);
    // Text that isn't JSON gives an empty container, while a list inside readable JSON raises.
    EXPECT_TRUE(TAGSerialization::expandResourceFromData(Data("{"))->macros.empty());
}

TEST_F(TagRuntime, ExperimentsClearPushAndDraw) {
    const auto supplemental = make<TAGPSupplemental>();
    const auto experiment = supplemental->experimentSupplemental();
    // With the original value retained, a number already within the bounds stays and anything else
    // is drawn anew.
    auto draw = [&](const char* key, int64_t least, int64_t most) {
        const auto random = make<TAGPDzExperimentRandom>();
        random->setKey(key);
        random->setMinRandom(least);
        random->setMaxRandom(most);
        random->setRetainOriginalValue(true);
        experiment->experimentRandomArray().add(random);
    };
    experiment->valueToClearArray().add(TAGTypes::objectToValue("old"));
    experiment->valueToPushArray().add(TAGTypes::objectToValue(Dictionary{{"pushed", 1}}));
    // An entry without a key must not keep the ones after it from being drawn.
    experiment->experimentRandomArray().add(make<TAGPDzExperimentRandom>());
    // 7 equals the upper bound and is kept, so the bounds are inclusive. Below, "8" is redrawn
    // because it is a string, and 6 because it lies outside 5 to 5. Bounds in the wrong order
    // leave "same" untouched.
    draw("e.kept", 5, 7);
    draw("e.text", 7, 8);
    draw("e.outside", 5, 5);
    draw("e.wrong", 10, 3);
    // The width of this range is 2^64 - 1, more than an int64 can hold.
    draw("widest", INT64_MIN, INT64_MAX);
    dataLayer->push({{"old", 1}, {"e", Dictionary{{"kept", 7}, {"text", "8"}, {"outside", 6}, {"wrong", "same"}}}});
    start();

    // The prefix is case-sensitive: under this name the supplemental has no effect, and nothing is
    // pushed.
    supplemental->setName("dzexperiment:1");
    runtime->setSupplementals({supplemental});
    EXPECT_FALSE(dataLayer->get("pushed"));
    supplemental->setName("dzExperiment:1");
    runtime->setSupplementals({supplemental});
    // Clearing leaves the key in place with a null value, unlike "pushed" above, which wasn't
    // there at all.
    EXPECT_TRUE(dataLayer->get("old")->isNull());
    EXPECT_EQ(dataLayer->get("pushed")->int64(), 1);
    EXPECT_EQ(dataLayer->get("e")->description(), "{kept = 7, outside = 5, text = 7, wrong = same}");
    EXPECT_LT(dataLayer->get("widest")->int64(), INT64_MIN + (int64_t(1) << 32));
}

// Entries 1 and 2 cost 8 together. Entry 3 costs 11, more than the whole limit, so it isn't kept
// and doesn't drive out the others. Entry 4 would bring the sum to 14; dropping entry 1 makes it
// 10, which is still allowed.
TEST(TagCostCache, DropsTheOldestToStayWithinItsCost) {
    TAGCostCache<int, int> cache(10);
    cache.add(1, 1, 4);
    cache.add(2, 2, 4);
    cache.add(3, 3, 11);
    cache.add(4, 4, 6);
    EXPECT_TRUE(!cache.find(1) && cache.find(2) && !cache.find(3) && cache.find(4));
}

}  // namespace

}  // namespace dulm

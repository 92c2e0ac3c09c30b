/*
 * Checks that values and exceptions cross between C++ and scripts, and that each limit ends a run
 * without spoiling the context. Most tests use a simulated world, where the steps of a script
 * count as time, so their outcome doesn't depend on the machine's speed. The last one uses the
 * real clock.
 */
#include "platform/script/script_context.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(ScriptContext, CallsGoBothWays) {
    SimulatedWorld world;
    ScriptContext script(1s);
    script.define("twice", [](const Array& arguments) { return Value(arguments.at(0).string() + arguments.at(0).string()); });
    ASSERT_TRUE(script.evaluate("function f(text, number) { return twice(text) + (number + 1); }"));
    // `twice` gives "abab", and 2 + 1 is added to it as text.
    EXPECT_EQ(*script.call("f", {"ab", 2}), Value("abab3"));
    // `at(0)` throws because there is no argument. The script catches the error that it sees, yet
    // the C++ exception still leaves `evaluate`.
    EXPECT_THROW((void)script.evaluate("try { twice(); } catch (e) {}"), std::out_of_range);
}

TEST(ScriptContext, SurvivesHostileScripts) {
    SimulatedWorld world;
    ScriptContext script(200ms);
    // `Stopped` means that time ran out, `Threw` that the engine raised an error: for syntax,
    // depth, memory (100 million bytes against 64 MiB) or a name that the constructor removed.
    const std::pair<const char*, ScriptContext::Error> cases[] = {
        {"for (;;) { try { for (;;); } catch (e) {} }", ScriptContext::Stopped},
        {"throw {toString: function() { for (;;); }}", ScriptContext::Stopped},
        {"(", ScriptContext::Threw},
        {"function f() { [1].map(f); } f()", ScriptContext::Threw},
        {"eval(new Array(1e5).join('('))", ScriptContext::Threw},
        {"/(a|b)*$/.test(new Array(1e5).join('a'))", ScriptContext::Threw},
        {"new RegExp('('.repeat(1e5))", ScriptContext::Threw},
        {"var a = []; a[0] = a; JSON.parse('[1, 2]', function() { this[1] = a; })", ScriptContext::Threw},
        {"new ArrayBuffer(100e6)", ScriptContext::Threw},
        {"Duktape.fin", ScriptContext::Threw},
    };
    for (const auto& [source, error] : cases) {
        const auto result = script.evaluate(source);
        ASSERT_FALSE(result) << source;
        EXPECT_EQ(result.error().code(), error) << source;
        // The same context must still work after each failure.
        EXPECT_EQ(*script.evaluate("1 + 1"), Value(2));
    }
}

// Each would take minutes or hours, with not one instruction of the script in between.
TEST(ScriptContext, StopsInsideABuiltInFunction) {
    SimulatedWorld world;
    ScriptContext script(20ms);
    // `half` ends in a "b" that `long` lacks, so a plain search compares millions of letters at
    // each position before it fails.
    ASSERT_TRUE(script.evaluate("var long = 'a'.repeat(8e6), half = 'a'.repeat(4e6) + 'b'"));
    for (const char* source : {"/(a+)+b/.test('a'.repeat(40))", "('a'.repeat(18) + 'c').repeat(1e4).replace(/(a+)+b|a/g, '')",
                               "[].indexOf.call({length: 2e9}, 1)", "new Array(2e9).reverse()", "long.indexOf(half)", "long.split(half)",
                               "long.replace(half, '')", "new RegExp('a|'.repeat(2e6))", "new RegExp('[ -\\uffff]'.repeat(1e5), 'i')"}) {
        EXPECT_EQ(script.evaluate(source).error().code(), ScriptContext::Stopped) << source;
        script.define("afterwards", [](const Array&) { return Value(2); });
        EXPECT_EQ(*script.evaluate("afterwards()"), Value(2));
    }
}

TEST(ScriptContext, NestingsThatMultiplyDoNotOverflowTheStack) {
    SimulatedWorld world;
    // The innermost `toJSON` starts on the whole chain again, so 990 levels are added with each
    // round, until the stack's limit ends it.
    const auto result = ScriptContext(5s).evaluate(
        "var deep = {toJSON: function() { return JSON.stringify(deep); }};"
        "for (var i = 0; i < 990; i++) deep = {a: deep};"
        "JSON.stringify(deep)");
    EXPECT_EQ(result.error().code(), ScriptContext::Threw);
}

TEST(ScriptContext, OneTextGivenManyTimesDoesNotGetRoundTheMemoryLimit) {
    SimulatedWorld world;
    ScriptContext script(1s);
    script.define("f", [](const Array&) { return Value(); });
    // Three copies make 60 million bytes, still below 67,108,864; the fourth makes 80 million and
    // is refused.
    EXPECT_EQ(script.evaluate("var a = 'a'.repeat(2e7); f(a, a, a, a, a)").error().code(), ScriptContext::Threw);
}

TEST(ScriptContext, StopsByTheRealClockAndWhenCancelled) {
    RealWorld world;
    EXPECT_EQ(ScriptContext(20ms).evaluate("for (;;);").error().code(), ScriptContext::Stopped);
    int asked = 0;
    // An hour can't pass here, so the end comes from the third question.
    EXPECT_EQ(ScriptContext(1h, [&] { return ++asked > 2; }).evaluate("for (;;);").error().code(), ScriptContext::Stopped);
}

}  // namespace
}  // namespace dulm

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
    EXPECT_EQ(*script.call("f", {"ab", 2}), Value("abab3"));
    EXPECT_THROW((void)script.evaluate("try { twice(); } catch (e) {}"), std::out_of_range);
}

TEST(ScriptContext, SurvivesHostileScripts) {
    SimulatedWorld world;
    ScriptContext script(50ms);
    const std::pair<const char*, ScriptContext::Error> cases[] = {
        {"for (;;) { try { for (;;); } catch (e) {} }", ScriptContext::Stopped},
        {"throw {toString: function() { for (;;); }}", ScriptContext::Stopped},
        {"(", ScriptContext::Threw},
        {"function f() { [1].map(f); } f()", ScriptContext::Threw},
        {"eval(new Array(1e5).join('('))", ScriptContext::Threw},
        {"/(a|b)*$/.test(new Array(1e5).join('a'))", ScriptContext::Threw},
        {"/(a+)+b/.test(new Array(40).join('a'))", ScriptContext::Threw},
        {"new ArrayBuffer(100e6)", ScriptContext::Threw},
        {"Duktape.fin", ScriptContext::Threw},
    };
    for (const auto& [source, error] : cases) {
        const auto result = script.evaluate(source);
        ASSERT_FALSE(result) << source;
        EXPECT_EQ(result.error().code(), error) << source;
        EXPECT_EQ(*script.evaluate("1 + 1"), Value(2));
    }
}

TEST(ScriptContext, StopsByTheRealClockAndWhenCancelled) {
    RealWorld world;
    EXPECT_EQ(ScriptContext(20ms).evaluate("for (;;);").error().code(), ScriptContext::Stopped);
    int asked = 0;
    EXPECT_EQ(ScriptContext(1h, [&] { return ++asked > 2; }).evaluate("for (;;);").error().code(), ScriptContext::Stopped);
}

}  // namespace
}  // namespace dulm

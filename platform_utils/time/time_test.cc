/*
 * Checks delayed calls and background threads in simulated time. Each delayed call appends its
 * mark to a string, which shows what a cancel left over. A job that notes its thread shows that
 * the loop still turns after a stop.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform_utils/time/background_thread.h"
#include "platform_utils/time/clock.h"

namespace dulm {
namespace {

struct Target : NSObject {};

TEST(DelayedInvoker, TakesBackOnlyWhatMatchesInTargetSelectorAndArgument) {
    SimulatedWorld world;
    const auto invoker = make<VRNDelayedInvoker>();
    const auto first = make<Target>(), second = make<Target>();
    std::string called;
    const auto ask = [&](auto target, const char* selector, Value object, char mark) {
        invoker->performSelectorOnTarget(target, selector, object, 1, [&called, mark] { called += mark; });
    };
    ask(first, "ring", {}, 'a');
    ask(first, "ring", {}, 'b');
    ask(first, "ring", "loudly", 'c');
    ask(first, "stop", {}, 'd');
    ask(second, "ring", {}, 'e');
    // A second invoker can cancel because the list belongs to the thread, not to the object. It
    // takes a and b; c differs in argument, d in selector and e in target.
    make<VRNDelayedInvoker>()->cancelSelectorOnTarget(first.get(), "ring");
    world.run(2s);
    std::sort(called.begin(), called.end());
    EXPECT_EQ(called, "cde");
}

TEST(BackgroundThread, GoesOnTurningItsLoop) {
    SimulatedWorld world;
    const auto thread = VRNBackgroundThread::newBackgroundThreadWithDoubleStackSize();
    Thread* ranOn = nullptr;
    thread->loop().stop();
    world.run(1s);
    thread->loop().perform([&] { ranOn = &Thread::current(); });
    world.run(1s);
    EXPECT_EQ(ranOn, thread.get());
    EXPECT_THROW(VRNBackgroundThread::newBackgroundThreadWithStackSizeMulitiplier(1e6), NSException);
}

}  // namespace
}  // namespace dulm

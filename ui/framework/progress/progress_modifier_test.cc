/*
 * Feeds single progress values through each kind of modifier and reads what arrives at the
 * component. The cases cover values before, inside and after a stage, progress beyond 1, and one
 * modifier inside another.
 */
#include "ui/framework/progress/progress_modifier.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(ProgressModifier, MapsTheProgress) {
    using Modifier = JEUAnimationProgressModifier;
    SimulatedWorld world;
    // NaN equals nothing, so the first case fails if the component is never called.
    double got = NAN;
    const auto component = make<VRNBasicAnimationComponent>([&](double progress) { got = progress; });
    const auto staged = Modifier::stagedComponentWithComponent(component, 0.25, 0.5);
    const auto eased = Modifier::easedComponentWithComponent(component, UIViewAnimationCurveEaseInOut);
    // In the last case the outer ease-out turns 0.25 into 0.578125, and the stage then makes
    // (0.578125 - 0.25) / 0.5 = 0.65625 of it.
    const std::tuple<Modifier::Ref, double, double> cases[] = {
        {staged, 0.2, 0},
        {staged, 0.5, 0.5},
        {staged, 0.8, 1},
        {eased, 0.25, 0.0625},
        {eased, 0.75, 0.9375},
        {eased, 1.2, 1},
        {Modifier::stagedComponentWithComponent(component, 0.5, 0), 0.5, 1},
        {Modifier::slicedComponentWithComponent(component, 0.5, 1), 1.5, 1.25},
        {Modifier::easedComponentWithComponent(staged, UIViewAnimationCurveEaseOut), 0.25, 0.65625}};
    for (auto& [modifier, given, expected] : cases) {
        modifier->updateProgress(given);
        EXPECT_DOUBLE_EQ(got, expected) << given;
    }
}

}  // namespace
}  // namespace dulm

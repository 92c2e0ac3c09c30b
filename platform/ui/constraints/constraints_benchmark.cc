/*
 * Measures the constraint solver on a column of fifty views: once from nothing, and once after
 * changing a single constant in a form that is already there.
 */
#include <benchmark/benchmark.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/constraints/layout_constraint.h"

namespace dulm {
namespace {

/// Fifty views one below the other, with six constraints each: a change at the top moves them all.
std::shared_ptr<UIView> formOf300Constraints() {
    const auto form = make<UIView>(CGRect(0, 0, 375, 667));
    std::shared_ptr<UIView> above;
    for (int i = 0; i < 50; ++i) {
        const auto view = make<UIView>();
        view->setTranslatesAutoresizingMaskIntoConstraints(false);
        form->addSubview(view);
        // At 4 + 20 points each the views would need 1200 of 667 points, so the wish for 20 at
        // priority 500 must give way. The required 4 + 8 add up to 600 and fit.
        for (const char* format :
             {above ? "V:[above]-4-[view(>=8,20@500)]" : "V:|-4-[view(>=8,20@500)]", "H:|-[view]-|", "V:[view]-(>=0)-|"})
            form->addConstraints(NSLayoutConstraint::constraintsWithVisualFormat(format, 0, {}, {{"view", view}, {"above", above}}));
        above = view;
    }
    return form;
}

void Solve300Constraints(benchmark::State& state) {
    SimulatedWorld world;
    // Includes making the views and reading the formats.
    for (auto _ : state) formOf300Constraints()->layoutIfNeeded();
}
BENCHMARK(Solve300Constraints)->Unit(benchmark::kMillisecond);

void ChangeOneOf300Constants(benchmark::State& state) {
    SimulatedWorld world;
    const auto form = formOf300Constraints();
    const auto constraints = form->constraints();
    const auto top =
        *std::find_if(constraints.begin(), constraints.end(), [](auto& one) { return one->firstAttribute == NSLayoutAttributeTop; });
    for (auto _ : state) {
        // Switches between 4 and 36, so each round has a real change to solve.
        top->setConstant(40 - top->constant());
        form->layoutIfNeeded();
    }
}
BENCHMARK(ChangeOneOf300Constants)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace dulm

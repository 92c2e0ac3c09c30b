/*
 * Runs the blocks that go along with a transition, and lets a finger lead one by setting its
 * runner's clock. The coordinator collects blocks until `run`, starts later ones at once, and
 * refuses them after `end`. The percent-driven part remembers its percentage and an early finish
 * or cancel until it is given a runner. Letting go then either sets the clock going or steps it
 * back with a display link.
 */
#include "platform/ui/transition.h"

#include "platform/ui/presentation/transition_runner.h"

namespace dulm {

bool UIViewControllerTransitionCoordinator::animateAlongsideTransition(Along animation, Along completion) {
    if (ended_) return false;
    if (completion) completions_.push_back(std::move(completion));
    if (animation) animations_.push_back(std::move(animation));
    if (running_) run();
    return true;
}

void UIViewControllerTransitionCoordinator::run() {
    running_ = true;
    // Taken out first: a block that adds another one comes back into `run`, which then finds only
    // the new block and doesn't touch the list being walked.
    const auto animations = std::exchange(animations_, {});
    const auto alive = strong(this);
    if (!animations.empty())
        UIView::animateWithDuration(duration_, [&] {
            for (auto& animation : animations) animation(*this);
        });
}

void UIViewControllerTransitionCoordinator::endInteraction() {
    const auto alive = strong(this);
    interactive_ = false;
    for (auto& block : std::exchange(whenInteractionEnds_, {})) block(*this);
}

void UIViewControllerTransitionCoordinator::end() {
    const auto alive = strong(this);
    // Set before the completions are called, so that one that tries to add more gets false instead
    // of leaving a block that nobody would call.
    ended_ = true;
    for (auto& completion : std::exchange(completions_, {})) completion(*this);
}

std::shared_ptr<UIView> UIViewControllerContextTransitioning::viewForKey(UITransitionContextKey key) const {
    const auto controller = viewControllerForKey(key);
    return controller ? controller->view() : nullptr;
}

// Led by a finger

void UIPercentDrivenInteractiveTransition::startInteractiveTransition(const UITransitionContext& context) {
    const auto runner = std::dynamic_pointer_cast<TransitionRunner>(context);
    if (!runner) return complain("only the system's own transitions can be driven by percent");
    const auto alive = strong(this);
    runner_ = runner;
    duration_ = runner->coordinator()->transitionDuration();
    runner->animateWithClockStopped();
    runner->setClock(percent_, 0);
    // Last, because `letGo` needs the runner and goes on from the percentage set above.
    if (const auto finishes = std::exchange(finishesAtStart_, std::nullopt)) letGo(*finishes);
}

void UIPercentDrivenInteractiveTransition::updateInteractiveTransition(double percentComplete) {
    const auto runner = runner_.lock();
    // Once the finger has let go, late updates must not change `percent_`, from which the rest
    // runs.
    if (runner && !runner->isInteractive()) return;
    percent_ = std::clamp(percentComplete, 0.0, 1.0);
    if (runner) runner->setClock(percent_, 0);
}

void UIPercentDrivenInteractiveTransition::letGo(bool finishes) {
    const auto runner = runner_.lock();
    if (!runner) {
        finishesAtStart_ = finishes;
        return;
    }
    if (!runner->isInteractive()) return;
    runner->coordinator()->animateAlongsideTransition({}, weakly(this, [this](auto&) { percent_ = 0; }));
    const double speed = completionSpeed() > 0 ? completionSpeed() : 1;
    if (!finishes) return runBack(runner, speed);
    runner->finishInteractiveTransition();
    runner->setClock(percent_, speed);
}

void UIPercentDrivenInteractiveTransition::runBack(const std::shared_ptr<TransitionRunner>& runner, double speed) {
    runner->cancelInteractiveTransition();
    // With `percent_` 0.6, a duration of 0.5 and speed 1, the rate is 2 per second, so the way
    // back takes 0.3 seconds.
    const double from = percent_, perSecond = duration_ > 0 ? speed / duration_ : INFINITY, began = CACurrentMediaTime();
    make<CADisplayLink>([=, weakRunner = std::weak_ptr(runner)](CADisplayLink& link) {
        const auto running = weakRunner.lock();
        const double percent = from - (link.timestamp() - began) * perSecond;
        if (running && percent > 0) return running->setClock(percent, 0);
        // Also reached when the runner has gone; without this the link would go on ticking for
        // nothing.
        link.invalidate();
        if (running) running->endAtBeginning();
    })->start();
}

}  // namespace dulm

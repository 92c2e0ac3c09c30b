#include "platform/ui/transition.h"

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
    const auto animations = std::exchange(animations_, {});
    const auto alive = strong(this);
    if (!animations.empty())
        UIView::animateWithDuration(transitionDuration, [&] {
            for (auto& animation : animations) animation(*this);
        });
}

void UIViewControllerTransitionCoordinator::end(bool cancelled) {
    const auto alive = strong(this);
    ended_ = true;
    cancelled_ = cancelled;
    for (auto& completion : std::exchange(completions_, {})) completion(*this);
}

void UIViewControllerContextTransitioning::completeTransition(bool didComplete) {
    if (auto complete = std::exchange(whenComplete, nullptr)) complete(didComplete);
}

}  // namespace dulm

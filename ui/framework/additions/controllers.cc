/*
 * Helps view controllers to present, contain and leave each other, and runs blocks along with a
 * transition. The transition functions ask the controller for its coordinator and call the block
 * themselves, with null, when there is none or it does not take the block. The one for the end of
 * an interaction goes through the alongside one first.
 */
#include "ui/framework/additions/controllers.h"

#include "foundation/categories/device_metrics.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "ui/framework/layout/constraints.h"

namespace dulm {

bool descendsFromViewController(const UIViewController& controller, const UIViewController& ancestor) {
    const auto parent = controller.parentViewController();
    // The search starts at the parent, so a controller does not descend from itself.
    return parent && (parent->isEqual(ancestor) || descendsFromViewController(*parent, ancestor));
}

std::shared_ptr<UIViewController> topPresentedController(UIViewController& controller) {
    const auto presented = controller.presentedViewController();
    return presented ? topPresentedController(*presented) : strong(&controller);
}

void jeu_presentViewController(UIViewController& presenter, const std::shared_ptr<UIViewController>& controller, bool animated,
                               Job completion) {
    if (!SystemVersionAbove7()) {
        controller->setModalPresentationStyle(UIModalPresentationOverCurrentContext);
        if (const auto around = presenter.navigationController()) around->setModalPresentationStyle(UIModalPresentationCurrentContext);
    }
    presenter.presentViewController(controller, animated, std::move(completion));
}

void addFillingChild(UIViewController& parent, const std::shared_ptr<UIViewController>& child) {
    // UIKit wants this order: the child is added, then its view, and only then is it told that it
    // has moved.
    parent.addChildViewController(child);
    addFillingSubview(*parent.view(), child->view());
    child->didMoveToParentViewController(&parent);
}

void leaveScreen(UIViewController& screen, bool animated) {
    const auto navigation = screen.navigationController();
    if (!navigation) return;
    const auto stack = navigation->viewControllers();
    const auto place = std::ranges::find(stack, strong(&screen));
    // In a stack of A, B, C, D, leaving C goes back to B and drops D too. The first screen has
    // none before it.
    if (place != stack.begin() && place != stack.end()) navigation->popToViewController(*(place - 1), animated);
}

void adoptSubviewsOfContainer(UIViewController& controller, UIView& container) {
    size_t index = 0;
    // Loops over a copy of the list, because insertSubview takes views out of the container. The
    // rising index keeps their order: X and Y moved into a view that holds Z give X, Y, Z.
    for (auto& subview : std::vector(container.subviews()))
        if (subview != controller.view()) controller.view()->insertSubview(subview, index++);
}

static UIViewControllerTransitionCoordinator::Along alongFor(const JEUTransitionBlock& block) {
    return [block](UIViewControllerTransitionCoordinator& coordinator) { block(&coordinator); };
}

void executeTransitionCompletionBlock(UIViewController& controller, const JEUTransitionBlock& block) {
    if (!block) return;
    const auto coordinator = controller.transitionCoordinator();
    if (!coordinator || !coordinator->animateAlongsideTransition({}, alongFor(block))) block(nullptr);
}

void executeAlongsideAnimationBlock(UIViewController& controller, const JEUTransitionBlock& block) {
    if (!block) return;
    const auto coordinator = controller.transitionCoordinator();
    if (!coordinator || !coordinator->animateAlongsideTransition(alongFor(block))) block(nullptr);
}

void executeInteractionEndedAnimationBlock(UIViewController& controller, const JEUTransitionBlock& block) {
    // The wrapper below is never empty, so an empty block has to be caught here. The wrapper holds
    // the block by value, as it may run after this function returns.
    if (!block) return;
    executeAlongsideAnimationBlock(controller, [block](UIViewControllerTransitionCoordinator* coordinator) {
        if (!coordinator || !coordinator->isInteractive()) return block(nullptr);
        coordinator->notifyWhenInteractionEndsUsingBlock(alongFor(block));
    });
}

}  // namespace dulm

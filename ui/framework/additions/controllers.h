#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

// Small things for any view controller. Main thread.

bool descendsFromViewController(const UIViewController& controller, const UIViewController& ancestor);
/// The last of those that lie over each other from this one on; itself when it presents none.
std::shared_ptr<UIViewController> topPresentedController(UIViewController& controller);
/// On older systems the controller is shown over the current context.
void jeu_presentViewController(UIViewController& presenter, const std::shared_ptr<UIViewController>& controller, bool animated,
                               Job completion = {});
/// A child whose view fills its parent's.
void addFillingChild(UIViewController& parent, const std::shared_ptr<UIViewController>& child);
/// Back to the screen before this one, whatever lies above it. Nothing happens where there is none.
void leaveScreen(UIViewController& screen, bool animated);
/// Moves the container's other subviews into the controller's view, behind what is there.
void adoptSubviewsOfContainer(UIViewController& controller, UIView& container);

// With the transition that the controller is in. Without one the block is called at once, with null.
using JEUTransitionBlock = std::function<void(UIViewControllerTransitionCoordinator*)>;
void executeTransitionCompletionBlock(UIViewController& controller, const JEUTransitionBlock& block);
void executeAlongsideAnimationBlock(UIViewController& controller, const JEUTransitionBlock& block);
void executeInteractionEndedAnimationBlock(UIViewController& controller, const JEUTransitionBlock& block);  // null, too, without a finger

}  // namespace dulm

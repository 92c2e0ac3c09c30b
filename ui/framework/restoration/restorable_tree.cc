/*
 * Walks a controller tree depth first, and the views inside one controller breadth first, handing
 * identified objects to a callback with their paths. Callers run the view walk from within the
 * controller walk.
 */
#include "ui/framework/restoration/restorable_tree.h"

#include <deque>

#include "platform/base/text.h"

namespace dulm {

void traverseRestorableViewControllersWithPath(UIViewController& controller, const UIRestorationPath& path,
                                               const JEURestorableControllerBlock& block) {
    if (controller.restorationIdentifier.empty()) return;
    block(controller, join(path, "/"));
    // Read after the block has run, so children that it adds are walked too; the copy keeps the
    // loop valid if a deeper block changes the list.
    for (auto& child : std::vector(controller.childViewControllers())) {
        UIRestorationPath childPath = path;
        childPath.push_back(child->restorationIdentifier);
        traverseRestorableViewControllersWithPath(*child, childPath, block);
    }
}

void traverseRestorableSubviewsWithControllerPath(UIViewController& controller, const std::string& path,
                                                  const std::function<void(UIView&, const std::string&)>& block) {
    std::deque waiting{controller.view()};
    std::set<const UIView*> ofChildren;
    // A view that isn't loaded yet is not loaded just to be left out.
    for (auto& child : controller.childViewControllers())
        if (child->isViewLoaded()) ofChildren.insert(child->view().get());

    for (; !waiting.empty(); waiting.pop_front()) {
        UIView& view = *waiting.front();
        if (ofChildren.contains(&view)) continue;
        if (!view.restorationIdentifier.empty()) block(view, path + "/" + view.restorationIdentifier);
        for (auto& subview : view.subviews()) waiting.push_back(subview);
    }
}

}  // namespace dulm

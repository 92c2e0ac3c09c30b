#pragma once
#include "platform/ui/restoration.h"

namespace dulm {

// The controllers and views that take part in a state archive, each with its path: the restoration identifiers from the root down,
// joined by "/". Main thread.

/// A parent before its children. One without an identifier is left out with everything in it.
using JEURestorableControllerBlock = std::function<void(UIViewController&, const std::string& path)>;
void traverseRestorableViewControllersWithPath(UIViewController& controller, const UIRestorationPath& path,
                                               const JEURestorableControllerBlock& block);
inline void traverseRestorableControllersWithBlock(UIViewController& root, const JEURestorableControllerBlock& block) {
    traverseRestorableViewControllersWithPath(root, {root.restorationIdentifier}, block);
}

/// Level by level, without the views of its children. However deep a view lies, only its own identifier follows its controller's.
void traverseRestorableSubviewsWithControllerPath(UIViewController& controller, const std::string& path,
                                                  const std::function<void(UIView&, const std::string& path)>& block);

}  // namespace dulm

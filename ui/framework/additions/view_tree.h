#pragma once
#include "platform/ui/scroll_view.h"

namespace dulm {

// Walking and changing the tree of views. Main thread.

/// The one around it that lies directly in the window; outside a window, the outermost.
std::shared_ptr<UIView> rootView(UIView& view);
std::shared_ptr<UIScrollView> enclosingScrollView(const UIView& view);  // never the view itself
std::shared_ptr<UIView> jeu_findFirstResponder(const UIView& view);

void moveToSuperview(UIView& view, UIView& superview);  // it keeps its place on the screen
/// The view and all inside it: controls are switched on or off, everything else turns pale.
void setSubviewsEnabled(UIView& view, bool enabled);

/// The first block is called before a view's subviews, the second after them. Where the first says stop, the walk goes on behind that
/// view. Either may be empty.
using JEUViewVisitor = std::function<void(UIView& view, bool& stop)>;
void jeu_enumerateSubviewsWithBreadthFirstBlock(UIView& view, const JEUViewVisitor& block, const JEUViewVisitor& depthFirstBlock);

// For debugging

void traverseViewHierarchyWithDepth(UIView& view, size_t depth, const std::function<void(UIView&, size_t depth)>& block);
inline void traverseViewHierarchyWithBlock(UIView& view, const std::function<void(UIView&, size_t depth)>& block) {
    traverseViewHierarchyWithDepth(view, 0, block);
}
void traverseLayerHierarchyWithDepth(CALayer& layer, size_t depth, bool isMask,
                                     const std::function<void(CALayer&, size_t depth, bool isMask)>& block);
std::optional<std::string> debuggingName(const UIView& view);
void setDebuggingName(UIView& view, const std::optional<std::string>& name);
/// A line for each view and, below it, for each of its layers. Nothing that lies in a text field or a text view describes itself.
std::string recursiveDescriptionWithRedactions(UIView& view);

}  // namespace dulm

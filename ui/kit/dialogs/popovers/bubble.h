#pragma once
#include <array>

#include "platform/graphics/context.h"
#include "platform/ui/numbers.h"
#include "ui/kit/dialogs/dialog_resources.h"

namespace dulm {

/// The pictures of a popover's outline, and how they are put together. There is room for an arrow on every side. Main thread.
class PopoverBubble : public NSObject {
public:
    static const PopoverBubble& sharedBubble() { return shared<PopoverBubble>(); }

    /// With the arrow, a corner's picture is the same as without. While its file can't be read, it is a single clear pixel.
    const UIImage& imageForEdge(FUEPopoverEdge edge, bool withArrow) const;
    UIEdgeInsets contentInsets(bool withArrows) const;
    UIEdgeInsets insetsForEdgesFromArrows() const;    // how far the arrows reach out
    UIEdgeInsets insetsForValidArrowOffsets() const;  // how near to the ends of a side an arrow's middle may come

    /// The arrow's middle is counted from the left or the top of the bounds.
    void draw(CGContext& context, const CGRect& bounds, FUEPopoverEdge arrowEdge, double arrowMiddle) const;

    static FUEPopoverEdge edgeForArrowDirection(unsigned direction);  // none, unless it is exactly one
    static bool isHorizontal(FUEPopoverEdge edge) { return edge == FUEPopoverEdgeTop || edge == FUEPopoverEdgeBottom; }

private:
    UIEdgeInsets thickness(bool withArrows) const;
    void drawSide(CGContext& context, FUEPopoverEdge edge, const CGRect& place, std::optional<double> arrowMiddle) const;
    mutable std::array<std::shared_ptr<UIImage>, FUEPopoverEdgeNone> edgeImages_, arrowImages_;
    const std::shared_ptr<UIImage> unreadable_ = make<UIImage>(std::make_shared<Bitmap>(1, 1));
};

}  // namespace dulm

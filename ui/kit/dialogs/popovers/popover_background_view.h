/*
 * Draws the kit's shared bubble behind a popover that the system places, taking the arrow's
 * direction and offset from the base class and handing back insets that include the arrow's room.
 */
#pragma once
#include "platform/ui/presentation/popover_background_view.h"
#include "ui/kit/dialogs/popovers/bubble.h"

namespace dulm {

/// Gives the system's popovers the kit's bubble. Main thread.
///
///     controller->popoverPresentationController()->backgroundView = make<FUEUIPopoverBackgroundView>();
class FUEUIPopoverBackgroundView : public UIPopoverBackgroundView {
public:
    UIEdgeInsets contentViewInsets() const override { return PopoverBubble::sharedBubble().contentInsets(true); }
    double arrowBase() const override { return PopoverBubble::sharedBubble().imageForEdge(FUEPopoverEdgeTop, true).size().width; }
    double arrowHeight() const override { return 0; }  // the insets leave room for it

    bool drawsItself() const override { return true; }
    void drawRect(CGContext& context, const CGRect&) override {
        const FUEPopoverEdge edge = PopoverBubble::edgeForArrowDirection(arrowDirection());
        // The offset counts from the middle of the side that has the arrow, while the bubble wants
        // the distance from the left or the top.
        const double middle = PopoverBubble::isHorizontal(edge) ? bounds().center().x : bounds().center().y;
        PopoverBubble::sharedBubble().draw(context, bounds(), edge, middle + arrowOffset());
    }
};

}  // namespace dulm

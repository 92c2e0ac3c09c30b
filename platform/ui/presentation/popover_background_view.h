#pragma once
#include "platform/ui/view.h"

namespace dulm {

/// What an application puts behind a popover to give it an outline and an arrow. The popover places it and says where the arrow belongs.
/// Main thread.
class UIPopoverBackgroundView : public UIView {
public:
    virtual UIEdgeInsets contentViewInsets() const = 0;  // how far it reaches beyond the panel
    virtual double arrowHeight() const = 0;              // and how much further on the arrow's side
    virtual double arrowBase() const = 0;

    unsigned arrowDirection() const { return arrowDirection_; }  // 0: none
    double arrowOffset() const { return arrowOffset_; }          // from the middle of its side, to the right or downwards
    void setArrow(unsigned direction, double offset) {
        arrowDirection_ = direction;
        arrowOffset_ = offset;
        setNeedsDisplay();
    }

private:
    unsigned arrowDirection_ = 0;
    double arrowOffset_ = 0;
};

}  // namespace dulm

#pragma once
#include "platform_utils/views/layout_constraint_parser.h"

namespace dulm {

// Short ways to lay views out by constraints. Main thread; a view's constructor may take them.

/// From back to front; from now on only constraints place them.
void addConstrainedSubviews(UIView& view, const std::vector<std::shared_ptr<UIView>>& subviews);
/// Answers the constraints, for whoever will replace them.
NSLayoutConstraints addEquations(UIView& view, const std::vector<std::string>& equations, const VRNLayoutConstraintParser::Views& views,
                                 const Dictionary& metrics = {});
/// In front of what is there, as large as the view.
void addFillingSubview(UIView& view, const std::shared_ptr<UIView>& subview);
/// A width or a height; nobody holds it yet.
std::shared_ptr<NSLayoutConstraint> constraintFixingLength(UIView& view, NSLayoutAttribute side, double length);

using BXRViewBindings = std::map<std::string, std::shared_ptr<UIView>>;
void bxr_addConstraintsWithVisualFormatString(UIView& view, const std::string& format, const BXRViewBindings& bindings);
void bxr_addConstraintsWithVisualFormatStrings(UIView& view, const std::vector<std::string>& formats, const BXRViewBindings& bindings);
void bxr_addHorizontallyCenteredConstraint(UIView& view);  // in its superview, which it must have

/// The four constraints that keep one view inside another, at a distance that may change. Their maker gives them to a view.
class JEUViewInsetConstraints : public NSObject {
public:
    JEUViewInsetConstraints(UIView& outerView, UIView& innerView);

    NSLayoutConstraints constraints() const { return {top_, left_, bottom_, right_}; }
    UIEdgeInsets insets() const { return {top_->constant(), left_->constant(), -bottom_->constant(), -right_->constant()}; }
    void setInsets(const UIEdgeInsets& insets);
    void updateConstraintConstant(double constant, NSLayoutAttribute forAttribute);

private:
    const std::shared_ptr<NSLayoutConstraint> top_, left_, bottom_, right_;
};

/// A metric with one value for each way of holding the phone. It is 0 until it is told which.
class JEUOrientationLayoutConstant : public VRNLayoutConstant {
public:
    JEUOrientationLayoutConstant(double portrait, double landscape) : portraitValue(portrait), landscapeValue(landscape) {}
    static auto constantWithPortraitValue(double portrait, double landscapeValue) {
        return make<JEUOrientationLayoutConstant>(portrait, landscapeValue);
    }
    const double portraitValue, landscapeValue;
    void updateValueForOrientation(UIInterfaceOrientation orientation);
};

}  // namespace dulm

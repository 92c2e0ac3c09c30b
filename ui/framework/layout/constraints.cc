/*
 * Builds constraints from equations, visual formats or single attributes and attaches them to the
 * view that holds the subviews. Subviews have to be in that view before constraints that name both
 * are added, which is why addFillingSubview adds the view first. JEUViewInsetConstraints only
 * creates its constraints; they take effect once their maker adds them.
 */
#include "ui/framework/layout/constraints.h"

#include "foundation/async/error_handler.h"
#include "platform/ui/window.h"

namespace dulm {

void addConstrainedSubviews(UIView& view, const std::vector<std::shared_ptr<UIView>>& subviews) {
    for (auto& subview : subviews) {
        // Otherwise the platform would turn the old frame into constraints of its own, which could
        // conflict with those added later.
        subview->setTranslatesAutoresizingMaskIntoConstraints(false);
        view.addSubview(subview);
    }
}

NSLayoutConstraints addEquations(UIView& view, const std::vector<std::string>& equations, const VRNLayoutConstraintParser::Views& views,
                                 const Dictionary& metrics) {
    const auto constraints = VRNLayoutConstraintParser::constraintsWithEquations(equations, views, metrics);
    view.addConstraints(constraints);
    return constraints;
}

void addFillingSubview(UIView& view, const std::shared_ptr<UIView>& subview) {
    addConstrainedSubviews(view, {subview});
    addEquations(view, {"inner.frame = super.frame"}, {{"inner", subview}});
}

std::shared_ptr<NSLayoutConstraint> constraintFixingLength(UIView& view, NSLayoutAttribute side, double length) {
    // With no second view the constant alone decides: the side equals the length.
    return make<NSLayoutConstraint>(&view, side, NSLayoutRelationEqual, nullptr, NSLayoutAttributeNotAnAttribute, 1, length);
}

static std::shared_ptr<NSLayoutConstraint> constraintSharing(NSLayoutAttribute attribute, UIView& inner, UIView& outer) {
    return make<NSLayoutConstraint>(&inner, attribute, NSLayoutRelationEqual, &outer, attribute);
}

void bxr_addConstraintsWithVisualFormatString(UIView& view, const std::string& format, const BXRViewBindings& bindings) {
    view.addConstraints(NSLayoutConstraint::constraintsWithVisualFormat(format, 0, {}, bindings));
}

void bxr_addConstraintsWithVisualFormatStrings(UIView& view, const std::vector<std::string>& formats, const BXRViewBindings& bindings) {
    for (auto& format : formats) bxr_addConstraintsWithVisualFormatString(view, format, bindings);
}

void bxr_addHorizontallyCenteredConstraint(UIView& view) {
    UIView* superview = view.superviewOrNull();
    if (!superview) return ZNEReportError("View needs a superview before it can be horizontally centered");
    // The superview holds the constraint, because a constraint must belong to a common ancestor of
    // both its views or to one of the two that contains the other.
    superview->addConstraint(constraintSharing(NSLayoutAttributeCenterX, view, *superview));
}

JEUViewInsetConstraints::JEUViewInsetConstraints(UIView& outerView, UIView& innerView)
    : top_(constraintSharing(NSLayoutAttributeTop, innerView, outerView)),
      left_(constraintSharing(NSLayoutAttributeLeft, innerView, outerView)),
      bottom_(constraintSharing(NSLayoutAttributeBottom, innerView, outerView)),
      right_(constraintSharing(NSLayoutAttributeRight, innerView, outerView)) {}

void JEUViewInsetConstraints::setInsets(const UIEdgeInsets& insets) {
    // Spares four changes of constants, and the layout they would bring, when nothing differs.
    if (insets == this->insets()) return;
    top_->setConstant(insets.top);
    left_->setConstant(insets.left);
    // The constraint says that the inner bottom equals the outer bottom plus the constant, so an
    // inset of 10 needs a constant of -10. insets() turns the sign back.
    bottom_->setConstant(-insets.bottom);
    right_->setConstant(-insets.right);
}

// The constant goes in as it is, without the change of sign that setInsets makes: for an inset of
// 10 at the right or the bottom, pass -10.
void JEUViewInsetConstraints::updateConstraintConstant(double constant, NSLayoutAttribute forAttribute) {
    for (auto& constraint : constraints())
        if (constraint->firstAttribute == forAttribute) constraint->setConstant(constant);
}

void JEUOrientationLayoutConstant::updateValueForOrientation(UIInterfaceOrientation orientation) {
    // Any other orientation, an unknown one included, takes the landscape value.
    const bool upright = orientation == UIInterfaceOrientationPortrait || orientation == UIInterfaceOrientationPortraitUpsideDown;
    value = upright ? portraitValue : landscapeValue;
}

}  // namespace dulm

#pragma once
#include "platform/ui/image_view.h"
#include "ui/framework/layout/constraints.h"

namespace dulm {

constexpr UIEdgeInsets JEUCardShadowInsets{0, 4, 6, 4};  // the room that the shadow takes around a card

class JEUCardShadowView : public UIImageView {
public:
    using UIImageView::UIImageView;
    UIEdgeInsets alignmentRectInsets() const override { return JEUCardShadowInsets; }
};

/// The frame of one of the assistant's cards: a white panel with a border and a shadow. The content goes into the panel, and is placed
/// against its guides. Main thread.
class JEUCardBorderView : public UIView {
public:
    explicit JEUCardBorderView(const CGRect& frame = {});

    const std::shared_ptr<UIView> maskedContainerView = make<UIView>();
    const std::shared_ptr<UIImageView> topShadow = make<UIImageView>();  // of the cards behind it, in a stack; invisible at first
    const std::shared_ptr<UIView> flexibleSpace = make<UIView>();
    VRNLayoutConstraintParser::Views cardBorderLayoutGuides() const;  // "border", "padding" and "verticalSpacer"

    UIEdgeInsets paddingInsets() const { return paddingInsetConstraints_->insets(); }
    void setPaddingInsets(const UIEdgeInsets& insets) { paddingInsetConstraints_->setInsets(insets); }
    void setMaskedBackgroundColor(const UIColor& color) { maskedContainerView->setBackgroundColor(color); }
    void setTopShadowAlpha(double alpha) { topShadow->setAlpha(alpha); }
    /// With which the spacer wants to have no height.
    double stretchResistancePriority() const { return flexibleSpaceHeightConstraint_->priority(); }
    void setStretchResistancePriority(double priority) { flexibleSpaceHeightConstraint_->setPriority(priority); }

    UIEdgeInsets alignmentRectInsets() const override { return JEUCardShadowInsets; }

private:
    const std::shared_ptr<UIView> padding_ = make<UIView>();
    const std::shared_ptr<JEUViewInsetConstraints> paddingInsetConstraints_ = make<JEUViewInsetConstraints>(*this, *padding_);
    const std::shared_ptr<NSLayoutConstraint> flexibleSpaceHeightConstraint_ =
        constraintFixingLength(*flexibleSpace, NSLayoutAttributeHeight, 0);
};

}  // namespace dulm

/*
 * Builds the frame of a card out of stacked subviews and ties them together with equations. The
 * panel, the shadows and the spacer are placed here, while the padding guide follows insets that
 * can change later. Content is laid out from outside, against the guides handed out by name.
 */
#include "ui/framework/cards/card_border_view.h"

#include "ui/framework/base/colors.h"
#include "ui/framework/base/geometry.h"
#include "ui/framework/base/pictures.h"

namespace dulm {

static std::shared_ptr<UIImage> cardShadowImage() {
    const auto image = searchImage("zeq-vey-shadow.png");
    // The 7 points along each edge keep their size, so only the middle of the picture stretches
    // with the card.
    return image ? image->resizableImageWithCapInsets({7, 7, 7, 7}, UIImageResizingModeStretch) : nullptr;
}

JEUCardBorderView::JEUCardBorderView(const CGRect& frame) : UIView(frame) {
    const auto shadow = make<JEUCardShadowView>(cardShadowImage());
    topShadow->setImage(searchImage("zeq-vey-card-top-stack-shadow.png"));
    topShadow->setAlpha(0);
    maskedContainerView->setBackgroundColor(UIColor::whiteColor());
    maskedContainerView->setClipsToBounds(true);
    maskedContainerView->layer()->setCornerRadius(2);
    maskedContainerView->layer()->setBorderColor(jeu_cardBorderColor());
    maskedContainerView->layer()->setBorderWidth(JEUOnePixel());
    // A hidden view still takes part in layout, so this one serves purely as a guide.
    padding_->setHidden(true);
    addConstrainedSubviews(*this, {shadow, topShadow, maskedContainerView, padding_, flexibleSpace});

    // The frames here are alignment rectangles. In a card of 208 by 106 the insets leave the panel
    // 200 by 100 at (4, 0), while the shadow, having the same insets itself, fills the whole card.
    addEquations(*this,
                 {"topShadow.leading = super.leading", "topShadow.trailing = super.trailing", "topShadow.top = super.top + topOffset",
                  "topShadow.height = shadowHeight", "flexibleSpace.leading = super.leading", "flexibleSpace.trailing = super.trailing",
                  "backgroundImageView.frame = super.frame", "_maskedContainerView.frame = super.frame"},
                 {{"topShadow", topShadow},
                  {"flexibleSpace", flexibleSpace},
                  {"backgroundImageView", shadow},
                  {"_maskedContainerView", maskedContainerView}},
                 {{"topOffset", -8}, {"shadowHeight", topShadow->sizeThatFits({}).height}});
    // The spacer gets no vertical position here; whoever pins its top and bottom must also lower
    // this priority to let it grow.
    addConstraint(flexibleSpaceHeightConstraint_);
    addConstraints(paddingInsetConstraints_->constraints());
}

VRNLayoutConstraintParser::Views JEUCardBorderView::cardBorderLayoutGuides() const {
    return {{"border", maskedContainerView}, {"padding", padding_}, {"verticalSpacer", flexibleSpace}};
}

}  // namespace dulm

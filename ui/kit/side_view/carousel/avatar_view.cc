/*
 * Provides two controls to tap, a round picture and a chevron that turns. The picture is kept in
 * the layer's contents alone, and layout makes it round; the chevron turns the layer of its image
 * view and stays disabled until the turn is over.
 */
#include "ui/kit/side_view/carousel/avatar_view.h"

#include "ui/kit/core/animation_curve.h"
#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

FUESideViewAvatarView::FUESideViewAvatarView(const CGRect& frame, FUESideViewProfileRef profile)
    : UIControl(frame), profile(std::move(profile)) {
    setBackgroundColor(UIColor::blackColor());
    setClipsToBounds(true);
    layer()->setBorderWidth(0.5);
    layer()->setBorderColor(UIColor::colorWithWhite(0, 0.3));
    // The parameter of the same name has been moved from by now, so this has to read the field.
    if (this->profile) setAvatarImage(this->profile->sideViewProfileImage, false);
}

void FUESideViewAvatarView::setAvatarImage(const std::shared_ptr<UIImage>& image, bool animated) {
    if (image == avatarImage()) return;
    const auto change = [&] { layer()->setContents(image); };
    // Without a window nobody would see the fade, so the picture is set at once.
    if (animated && window())
        transitionWithView(strong(this), CATransaction::standardDuration, UIViewAnimationOptionTransitionCrossDissolve, change);
    else
        change();
}

void FUESideViewAvatarView::layoutSubviews() {
    UIControl::layoutSubviews();
    // Half the shorter side makes a circle of a square: 32 for 64 by 64. An animation around the
    // layout doesn't carry the radius along.
    performWithoutAnimation([&] { layer()->setCornerRadius(std::min(bounds().width, bounds().height) / 2); });
}

FUESideViewChevronButton::FUESideViewChevronButton() : BWLButton({}, nullptr, BWLButtonShapeCircle) {
    // Each turn disables the button for a moment, which must not show as a dimmed picture.
    adjustsImageWhenDisabled = false;
    setDisabledAlpha(1);
    setImage(panelCarouselChevron(), UIControlStateNormal);
}

void FUESideViewChevronButton::setSelected(bool selected) {
    BWLButton::setSelected(selected);
    setEnabled(false);
    CAKeyframeAnimation turn("transform.rotation.z");
    turn.calculationMode = kCAAnimationCubic;
    turn.duration = 0.2;
    turn.keyTimes = {0, 0.7, 1};
    // Selecting reaches -198 degrees after 0.7 * 0.2 = 0.14 s and settles at -180; deselecting
    // passes 0 by 18 degrees and comes back.
    if (selected)
        turn.values = {0.0, -1.1 * M_PI, -M_PI};  // a little too far, and back
    else
        turn.values = {-M_PI, 0.1 * M_PI, 0.0};
    CATransaction::begin();
    // Has to be set before the animation is added, or the block wouldn't wait for its end.
    CATransaction::setCompletionBlock(weakly(this, [this] { setEnabled(true); }));
    fue_addAndCommitAnimation(*imageView()->layer(), turn, "FUEChevronRotationAnimationKey");
    CATransaction::commit();
}

}  // namespace dulm

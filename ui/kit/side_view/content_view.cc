/*
 * Stacks an optional sign-in button, an optional carousel and a list that gets the height left
 * over. The display options decide which of the first two are visible, and a change of them leads
 * to a new layout. The flow layout gives appearing rows a shifted, transparent start while a
 * direction is set. The view also tells the touch controller which row's ink view belongs to a
 * touch, so that the ripple is drawn inside the row itself.
 */
#include "ui/kit/side_view/content_view.h"

#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/side_panel/panel_resources.h"
#include "ui/kit/side_view/cells.h"

namespace dulm {

constexpr double carouselHeight = 152, carouselBackgroundOutset = 20, signInTitleX = 72;

// ---- The list

FUESideViewFlowLayout::FUESideViewFlowLayout() {
    minimumInteritemSpacing = minimumLineSpacing = 0;
    sectionInset = {.bottom = 8};
}

std::optional<UICollectionViewLayoutAttributes> FUESideViewFlowLayout::initialLayoutAttributesForAppearingElement(const Attributes& final) {
    if (appearDirection == FUESideViewAppearDirectionNone) return std::nullopt;
    // The distance grows with the row's position: a row centred at 28 starts 28 * 0.18 + 5 = 10.04
    // away, one centred at 528 starts 100.04 away. The 5 lets even a row at the very top move a
    // little.
    const double away = final.frame.center().y * 0.18 + 5;
    Attributes initial = final;
    // From above means a start further up, so the distance is subtracted.
    initial.frame = final.frame.movedBy(0, appearDirection == FUESideViewAppearDirectionFromAbove ? -away : away);
    initial.alpha = 0;
    return initial;
}

// ---- The button

FUESideViewSignInButton::FUESideViewSignInButton(BWLColorGroupRef group)
    : BWLButton({}, group ? std::move(group) : BWLColorGroup::quembaBlueColors()) {
    shouldRaiseOnTouch = false;
    setFlatButtonHasOpaqueBackground(true);
    setContentHorizontalAlignment(UIControlContentHorizontalAlignmentLeft);
    setImage(accountCircle(), UIControlStateNormal);
    setTitle(panelSignInString(), UIControlStateNormal);
    setAccessibilityIdentifier("FUESignInButtonAccessiblityIdentifier");
}

CGRect FUESideViewSignInButton::titleRectForContentRect(const CGRect& contentRect) const {
    // The image's width comes off the inset: with an image 24 wide it is 48, without an image the
    // full 72.
    return contentRect.insetBy({.left = signInTitleX - (currentImage() ? currentImage()->size().width : 0)});
}

void FUESideViewSignInButton::layoutSubviews() {
    BWLButton::layoutSubviews();
    if (typeid(*this) == typeid(FUESideViewSignInButton)) fue_relayoutSubviewsForRTL(*this);
}

// ---- All of it

FUESideViewContentView::FUESideViewContentView(const CGRect& frame, BWLColorGroupRef colorGroup)
    : UIView(frame), headerButton(make<FUESideViewSignInButton>(std::move(colorGroup))) {
    collectionView->alwaysBounceVertical = true;
    collectionView->scrollsToTop = collectionView->showsHorizontalScrollIndicator = false;
    collectionView->setAccessibilityIdentifier("FUESidePanelAccessibilityIdentifier");
    addSubview(collectionView);
    addSubview(carouselView);
    addSubview(headerButton);
    // Both start hidden to match options of 0. setDisplayOptions(0) returns early on a new view
    // and wouldn't hide them.
    headerButton->setHidden(true);
    carouselView->setHidden(true);
}

void FUESideViewContentView::didMake() {
    UIView::didMake();
    // Done here and not in the constructor, because weak(this) needs an object that is already
    // owned. The reference is weak since this view owns the touch controller, and a strong one
    // back would keep both alive.
    touchController_ = make<BWLInkTouchController>(collectionView, BWLColorGroup::whiteColors()->buttonInkColor(), weak(this));
    touchController_->delayResponseToTouch = true;
}

void FUESideViewContentView::setDisplayOptions(unsigned options) {
    // The new options are stored in any case; equal ones cause no layout.
    if (std::exchange(displayOptions_, options) == options) return;
    headerButton->setHidden(!(options & FUESideViewDisplayOptionSignInHeader));
    carouselView->setHidden(!(options & FUESideViewDisplayOptionCarousel));
    setNeedsLayout();
}

void FUESideViewContentView::layoutSubviews() {
    UIView::layoutSubviews();
    CGRect rest = bounds();
    // Gives a view the top strip of what is left and shrinks the rest: in bounds of 320 by 568,
    // the carousel takes 152 and the list gets 416 below it.
    const auto takeFromTop = [&](UIView& view, double height) {
        view.setFrame({rest.x, rest.y, rest.width, height});
        rest = rest.insetBy({.top = height});
    };
    // Both options may be set; the button then lies above the carousel. The order of these two
    // blocks is the order on the screen.
    if (displayOptions_ & FUESideViewDisplayOptionSignInHeader) takeFromTop(*headerButton, FUEDefaultHeaderHeight());
    if (displayOptions_ & FUESideViewDisplayOptionCarousel) {
        carouselView->setBackgroundViewport(carouselHeight, carouselBackgroundOutset);
        takeFromTop(*carouselView, carouselHeight);
    }
    collectionView->setFrame(rest);
}

// ---- Ink for the row under the finger

std::shared_ptr<BWLInkView> FUESideViewContentView::inkTouchControllerInkViewAtTouchLocation(BWLInkTouchController&, CGPoint location) {
    const auto path = collectionView->indexPathForItemAtPoint(location);
    // Null if the point is on no row, as on a header, or if the cell there isn't one of the side
    // view's rows.
    const auto cell = path ? std::dynamic_pointer_cast<FUESideViewCell>(collectionView->cellForItemAtIndexPath(*path)) : nullptr;
    return cell ? cell->inkView() : nullptr;
}

bool FUESideViewContentView::shouldInkTouchControllerProcessInkTouches(BWLInkTouchController& controller) {
    // A touch beside the rows, such as on a header or below the last one, is left out from the
    // start.
    return collectionView->indexPathForItemAtPoint(controller.gestureRecognizer()->locationInView(collectionView.get())).has_value();
}

}  // namespace dulm

/*
 * Places a bubble in its superview, draws it and animates it in and out. Pointing at a view
 * becomes pointing at a rectangle and then at a spot on its edge, where the permitted directions
 * are tried; the one that fits leaves the arrow's side and position for drawing. A menu with an
 * anchor corner has no arrow and lays that corner on the target's. The superview and the content's
 * size must be there before pointing, as both are read at that moment.
 */
#include "ui/kit/dialogs/popovers/popover_view.h"

#include "platform/ui/window.h"
#include "ui/kit/core/animation_curve.h"
#include "ui/kit/core/geometry.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/shadow_layer.h"
#include "ui/kit/dialogs/popovers/bubble.h"

namespace dulm {

constexpr double popoverCornerRadius = 3, arrowOverTarget = 10, popoverMenuElevation = 8;
constexpr double popoverStartScale = 0.7, popoverStartWay = 0.6, popoverSpringSeconds = 0.6, popoverSpringDamping = 0.6;
constexpr double popoverMenuStartScale = 0.5;

/// In the order in which they are tried, each with the spot of a rectangle that it points at.
constexpr struct {
    unsigned direction;
    CGPoint spot;
} popoverArrows[] = {{UIPopoverArrowDirectionDown, {0.5, 0}},
                     {UIPopoverArrowDirectionRight, {0, 0.5}},
                     {UIPopoverArrowDirectionUp, {0.5, 1}},
                     {UIPopoverArrowDirectionLeft, {1, 0.5}}};

static CGPoint spotInRect(const CGRect& rect, CGPoint unit) { return {rect.x + unit.x * rect.width, rect.y + unit.y * rect.height}; }

FUEPopoverView::FUEPopoverView(const CGRect& frame, std::shared_ptr<UIView> contentView, std::shared_ptr<CALayer> layer)
    : UIView(frame, std::move(layer)), contentView_(std::move(contentView)) {
    contentView_->autoresizingMask = UIViewAutoresizingNone;
    contentView_->setClipsToBounds(true);
    contentView_->layer()->setCornerRadius(popoverCornerRadius);
    addSubview(contentView_);
}

// The size

UIEdgeInsets FUEPopoverView::contentInsets() const { return PopoverBubble::sharedBubble().contentInsets(shouldDisplayArrow()); }

// The insets stay when no direction fits, so losing the arrow doesn't resize the bubble: content
// of 174 by 74 gives 200 by 100 either way.
CGSize FUEPopoverView::sizeAround(CGSize content) const {
    const UIEdgeInsets insets = contentInsets();
    return {content.width + insets.left + insets.right, content.height + insets.top + insets.bottom};
}

CGSize FUEPopoverView::sizeThatFits(CGSize size) const { return sizeAround(contentView_->sizeThatFits(size)); }

void FUEPopoverView::setFrame(const CGRect& frame) {
    const double height = superviewOrNull() ? std::min(frame.height, superviewOrNull()->bounds().height) : frame.height;
    UIView::setFrame({frame.x, frame.y, frame.width, height});
}

void FUEPopoverView::layoutSubviews() { contentView_->setFrame(bounds().insetBy(contentInsets())); }

void FUEPopoverView::drawRect(CGContext& context, const CGRect&) {
    PopoverBubble::sharedBubble().draw(context, bounds(), PopoverBubble::edgeForArrowDirection(arrowDirection_), arrowMiddle_);
}

// The place

double FUEPopoverView::minimumDistanceFromDeviceEdges() { return FUEIsPad() ? 7 : 5; }

void FUEPopoverView::pointAtView(const UIView& view, CGSize offset, unsigned directions) {
    pointAtRect(view.convertRectToView(view.bounds(), superviewOrNull()).movedBy(offset.width, offset.height), directions);
}

// showAtPoint places the view even when the direction fails, so arrowDirection_ tells whether a
// try worked. Each try aims at the middle of one side: down at {380, 500, 40, 20} means the point
// {400, 500}.
void FUEPopoverView::pointAtRect(const CGRect& rect, unsigned directions) {
    for (const auto& arrow : popoverArrows) {
        if (!(directions & arrow.direction)) continue;
        showAtPoint(spotInRect(rect, arrow.spot), arrow.direction);
        if (arrowDirection_) return;
    }
    // From the middle an arrow may still fit; if not, the top left corner goes there. With no
    // direction permitted, the loop leads straight here.
    showAtPoint({std::round(rect.center().x), std::round(rect.center().y)}, directions);
}

void FUEPopoverView::showAtPoint(CGPoint point, unsigned directions) {
    point_ = point;
    setNeedsDisplay();
    setNeedsLayout();
    const double margin = minimumDistanceFromDeviceEdges();
    const CGRect room = (superviewOrNull() ? superviewOrNull()->bounds() : CGRect()).insetBy({margin, margin, margin, margin});
    const CGPoint at{BWLGeometry::boundf(std::floor(point.x), room.x, room.maxX()),
                     BWLGeometry::boundf(std::floor(point.y), room.y, room.maxY())};
    for (const auto& arrow : popoverArrows)
        if (directions & arrow.direction && placeWithArrow(arrow.direction, at, room)) return;

    // Held back so that the bubble ends inside the margin: on a 768 by 1024 pad, {760, 1010}
    // becomes {561, 917} for a bubble of 200 by 100.
    arrowDirection_ = 0;
    const CGSize size = sizeAround(contentView_->frame().size());
    setFrame(
        {{BWLGeometry::boundf(point.x, room.x, room.maxX() - size.width), BWLGeometry::boundf(point.y, room.y, room.maxY() - size.height)},
         size});
}

/// Worked out for an arrow that points up or down; the other two are its mirror image.
bool FUEPopoverView::placeWithArrow(unsigned direction, CGPoint point, const CGRect& wholeRoom) {
    // From here on, x runs along the side with the arrow and y across it. For left and right,
    // upright swaps the axes; being its own inverse, it also turns the result back at the end.
    const bool isUpright = direction & (UIPopoverArrowDirectionUp | UIPopoverArrowDirectionDown);
    const auto upright = [&](const CGRect& rect) { return isUpright ? rect : CGRect(rect.y, rect.x, rect.height, rect.width); };
    const CGRect room = upright(wholeRoom);
    const bool liesBefore = direction & (UIPopoverArrowDirectionDown | UIPopoverArrowDirectionRight);
    CGRect frame = upright({point, sizeAround(contentView_->frame().size())});
    // Down at {400, 500} with a bubble of 200 by 100: x is 400 + 1 - 100 = 301 and y is 500 + 10 -
    // 100 = 410, so the frame reaches 10 points past the spot.
    frame.x += (isUpright ? 1 : 0) - std::floor(frame.width / 2);
    frame.y += liesBefore ? arrowOverTarget - frame.height : -arrowOverTarget;
    if (liesBefore ? frame.y < room.y : frame.maxY() > room.maxY()) return false;

    const double shift = frame.x < room.x ? room.x - frame.x : std::min(room.maxX() - frame.maxX(), 0.0);
    frame.x += shift;
    // The arrow stays on its spot while the bubble shifts, so it moves the other way within it and
    // must keep off the reserved ends. At a width of 200, a shift of 68 passes and leaves the
    // arrow at 100 - 68 = 32; 69 is refused.
    const UIEdgeInsets ends = PopoverBubble::sharedBubble().insetsForValidArrowOffsets();
    const double farthestShift = (frame.width - (isUpright ? ends.left + ends.right : ends.top + ends.bottom)) / 2;
    const bool isInside = frame.width <= room.width && frame.y >= room.y && frame.maxY() <= room.maxY();
    if (shift != 0 && (std::abs(shift) > farthestShift || !isInside)) return false;

    arrowDirection_ = direction;
    arrowMiddle_ = std::ceil(frame.width / 2) - shift;
    setFrame(upright(frame));
    return true;
}

// Coming and going

void FUEPopoverView::animateInWithDuration(double duration) {
    // Starts 0.6 of the way from its centre to the point, at 0.7 of its size, and springs back to
    // the transform it had. The delegate is told when the spring ends, not the fade.
    const CGAffineTransform atRest = transform();
    const auto towardsPoint =
        CGAffineTransform::translation(popoverStartWay * (point_.x - center().x), popoverStartWay * (point_.y - center().y));
    performWithoutAnimation([&] {
        setAlpha(0);
        setTransform(towardsPoint.then(CGAffineTransform::scaling(popoverStartScale, popoverStartScale)).then(atRest));
    });
    animateWithDuration(duration, [&] { setAlpha(1); });
    animateWithDuration(
        popoverSpringSeconds, 0, popoverSpringDamping, 0, 0, [&] { setTransform(atRest); }, weakly(this, [this](bool) { didAnimateIn(); }));
}

void FUEPopoverView::didAnimateIn() {
    if (const auto told = delegate.lock()) told->popoverViewDidAppear(*this);
}

void FUEPopoverView::animateOut() {
    addKeyframe(0, 1, [&] { setAlpha(0); });
}

void FUEPopoverView::didAnimateOut() {
    setTransform({});  // as new, in case it is shown again
    layer()->setAnchorPoint({0.5, 0.5});
    if (const auto told = delegate.lock()) told->popoverViewDidDisappear(*this);
}

// The menu

FUEPopoverMenuView::FUEPopoverMenuView(const CGRect& frame, std::shared_ptr<UIView> contentView)
    : FUEPopoverView(frame, std::move(contentView), make<NRVShadowLayer>()) {
    static_cast<NRVShadowLayer&>(*layer()).setElevation(popoverMenuElevation);
    layer()->setCornerRadius(popoverCornerRadius);
    setBackgroundColor(UIColor::whiteColor());
}

// Indexed by the enum's values, so both must keep the same order: top right is 2 and gives {1, 0}.
// Automatic counts as the middle until it is resolved.
CGPoint FUEPopoverMenuView::anchorPointOfCorner() const {
    constexpr CGPoint points[] = {{0.5, 0.5}, {0, 0}, {1, 0}, {0, 1}, {1, 1}, {0.5, 0.5}};
    return anchorCorner < std::size(points) ? points[anchorCorner] : CGPoint();
}

// Overwrites automatic, so the choice holds until anchorCorner is set again. A target centred at
// {620, 60} on a 768 by 1024 screen is right of and above {384, 512}, which gives the top right.
void FUEPopoverMenuView::updateAnchorCornerForRect(const CGRect& rect) {
    if (anchorCorner != FUEPopoverAnchorCornerAutomatic || !superviewOrNull()) return;
    const CGPoint middle = superviewOrNull()->layer()->convertPointFromLayer(UIScreen::mainScreen().bounds().center(), nullptr);
    const bool isLeft = rect.center().x < middle.x;
    if (rect.center().y < middle.y)
        anchorCorner = isLeft ? FUEPopoverAnchorCornerTopLeft : FUEPopoverAnchorCornerTopRight;
    else
        anchorCorner = isLeft ? FUEPopoverAnchorCornerBottomLeft : FUEPopoverAnchorCornerBottomRight;
}

void FUEPopoverMenuView::pointAtRect(const CGRect& rect, unsigned directions) {
    if (anchorCorner == FUEPopoverAnchorCornerNone) return FUEPopoverView::pointAtRect(rect, directions);
    updateAnchorCornerForRect(rect);
    // With top right on {600, 40, 40, 40}, a menu 200 wide starts at 640 - 200 = 440. bounds()
    // must already match the content's size, which showAtPoint uses. Direction 0 skips the arrows
    // but keeps the margins.
    const CGPoint anchor = anchorPointOfCorner(), corner = spotInRect(rect, anchor);
    showAtPoint({corner.x - anchor.x * bounds().width, corner.y - anchor.y * bounds().height}, 0);
}

// The centre is where the anchor point lies, so a new anchor alone would move the view. From the
// middle to {1, 0} at 200 by 100, the centre moves by {100, -50}. The size is the unscaled one, so
// the frame at rest stays put even under a scale.
void FUEPopoverMenuView::setAnchorPointInPlace(CGPoint anchor) {
    const CGPoint old = layer()->anchorPoint();
    layer()->setAnchorPoint(anchor);
    setCenter({center().x + (anchor.x - old.x) * bounds().width, center().y + (anchor.y - old.y) * bounds().height});
}

void FUEPopoverMenuView::animateInWithDuration(double duration) {
    if (!FUEAlternativeDialogAnimationsEnabled()) return FUEPopoverView::animateInWithDuration(duration);
    performWithoutAnimation([&] {
        setAlpha(0);
        setTransform(CGAffineTransform::scaling(popoverMenuStartScale, popoverMenuStartScale));
        setAnchorPointInPlace(anchorPointOfCorner());
    });
    const auto grow = [&] {
        setAlpha(1);
        setTransform({});
    };
    bwl_animateWithDuration(duration, BWLAnimationCurveTypeBirreloEaseOut, grow, weakly(this, [this](bool finished) {
                                didAnimateIn();
                                if (finished) setAnchorPointInPlace({0.5, 0.5});  // else it is shrinking into its corner already
                            }));
}

// Needs prepareToAnimateOut first, which puts the anchor into the corner that the card shrinks to.
// It shrinks over the whole time and fades in the second half.
void FUEPopoverMenuView::animateOut() {
    if (!FUEAlternativeDialogAnimationsEnabled()) return FUEPopoverView::animateOut();
    bwl_addKeyframeWithRelativeStartTime(0, 1, BWLAnimationCurveTypeBirreloEaseIn,
                                         [&] { setTransform(CGAffineTransform::scaling(popoverMenuStartScale, popoverMenuStartScale)); });
    bwl_addKeyframeWithRelativeStartTime(0.5, 0.5, BWLAnimationCurveTypeLinear, [&] { setAlpha(0); });
}

}  // namespace dulm

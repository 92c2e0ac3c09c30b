/*
 * Puts a popover's outline together from pictures: corners at their own size, sides drawn to fit
 * between them, an arrow set into one side, and white in the middle. The pictures are loaded when
 * first asked for and then kept. Insets, arrow limits and drawing take their measures from the
 * same pictures, so they agree with each other. An arrow's depth is left free on all four sides,
 * whichever side has the arrow.
 */
#include "ui/kit/dialogs/popovers/bubble.h"

namespace dulm {

constexpr double contentOverBubbleEdge = 7;  // the inner part of every picture is plain body

// When there is no arrow picture for an edge, the plain one fills its slot. A failed load leaves
// the slot empty, so the next call tries again. FUEPopoverEdgeNone is the size of the arrays, and
// at() throws for it.
const UIImage& PopoverBubble::imageForEdge(FUEPopoverEdge edge, bool withArrow) const {
    auto& image = (withArrow ? arrowImages_ : edgeImages_).at(edge);
    if (!image && withArrow) image = dialogPopoverArrowImageForEdge(edge);
    if (!image) image = dialogPopoverImageForEdge(edge);
    return image ? *image : *unreadable_;
}

FUEPopoverEdge PopoverBubble::edgeForArrowDirection(unsigned direction) {
    switch (direction) {
        case UIPopoverArrowDirectionUp:
            return FUEPopoverEdgeTop;
        case UIPopoverArrowDirectionDown:
            return FUEPopoverEdgeBottom;
        case UIPopoverArrowDirectionLeft:
            return FUEPopoverEdgeLeft;
        case UIPopoverArrowDirectionRight:
            return FUEPopoverEdgeRight;
        default:
            return FUEPopoverEdgeNone;
    }
}

// Measures

UIEdgeInsets PopoverBubble::thickness(bool withArrows) const {
    const auto sizeOf = [&](FUEPopoverEdge edge) { return imageForEdge(edge, withArrows).size(); };
    return {sizeOf(FUEPopoverEdgeTop).height, sizeOf(FUEPopoverEdgeLeft).width, sizeOf(FUEPopoverEdgeBottom).height,
            sizeOf(FUEPopoverEdgeRight).width};
}

// Lets the content reach 7 points into the rim: a top picture 20 high gives a top inset of 13.
UIEdgeInsets PopoverBubble::contentInsets(bool withArrows) const {
    const UIEdgeInsets all = thickness(withArrows);
    const double over = contentOverBubbleEdge;
    return {all.top - over, all.left - over, all.bottom - over, all.right - over};
}

// An arrow's picture covers the rim as well, so the difference is what sticks out: 33 high over a
// rim of 20 gives 13.
UIEdgeInsets PopoverBubble::insetsForEdgesFromArrows() const {
    const UIEdgeInsets arrow = thickness(true), plain = thickness(false);
    return {arrow.top - plain.top, arrow.left - plain.left, arrow.bottom - plain.bottom, arrow.right - plain.right};
}

UIEdgeInsets PopoverBubble::insetsForValidArrowOffsets() const {
    const auto sizeOf = [&](FUEPopoverEdge edge) { return imageForEdge(edge, true).size(); };
    const UIEdgeInsets depth = insetsForEdgesFromArrows();
    const CGSize first = sizeOf(FUEPopoverEdgeTopLeft), last = sizeOf(FUEPopoverEdgeBottomRight);
    // Depth, corner and half an arrow add up: 13 + 20 + 30 / 2 keeps the middle 48 points from
    // that end of the bounds. The top and bottom values limit arrows on the left and right sides,
    // the left and right values those on the top and bottom.
    return {depth.top + first.height + sizeOf(FUEPopoverEdgeLeft).height / 2,
            depth.left + first.width + sizeOf(FUEPopoverEdgeTop).width / 2,
            depth.bottom + last.height + sizeOf(FUEPopoverEdgeRight).height / 2,
            depth.right + last.width + sizeOf(FUEPopoverEdgeBottom).width / 2};
}

// Drawing

void PopoverBubble::draw(CGContext& context, const CGRect& bounds, FUEPopoverEdge arrowEdge, double arrowMiddle) const {
    // With bounds of 200 × 100, arrows 13 deep and a rim of 20, the outline is 174 × 74 at (13,
    // 13) and the body 134 × 34 at (33, 33). Corners are placed from the body's ends, so they meet
    // the sides only if they are as large as the rim.
    const CGRect outline = bounds.insetBy(insetsForEdgesFromArrows());
    const UIEdgeInsets rim = thickness(false);
    const CGRect body = outline.insetBy(rim);
    context.fill(body, UIColor::whiteColor());
    context.drawImage(imageForEdge(FUEPopoverEdgeTopLeft, false), outline.origin());
    context.drawImage(imageForEdge(FUEPopoverEdgeTopRight, false), CGPoint{body.maxX(), outline.y});
    context.drawImage(imageForEdge(FUEPopoverEdgeBottomRight, false), CGPoint{body.maxX(), body.maxY()});
    context.drawImage(imageForEdge(FUEPopoverEdgeBottomLeft, false), CGPoint{outline.x, body.maxY()});
    const std::pair<FUEPopoverEdge, CGRect> sides[] = {{FUEPopoverEdgeTop, {body.x, outline.y, body.width, rim.top}},
                                                       {FUEPopoverEdgeBottom, {body.x, body.maxY(), body.width, rim.bottom}},
                                                       {FUEPopoverEdgeLeft, {outline.x, body.y, rim.left, body.height}},
                                                       {FUEPopoverEdgeRight, {body.maxX(), body.y, rim.right, body.height}}};
    // FUEPopoverEdgeNone matches no side, which leaves all four plain.
    for (auto& [edge, place] : sides) drawSide(context, edge, place, edge == arrowEdge ? std::optional(arrowMiddle) : std::nullopt);
}

/// Worked out for a side that lies across; the other two are its mirror image.
void PopoverBubble::drawSide(CGContext& context, FUEPopoverEdge edge, const CGRect& place, std::optional<double> arrowMiddle) const {
    // Swaps the axes for an upright side. Done twice it gives the same rectangle again, so it
    // serves both to measure and to draw.
    const auto across = [&](const CGRect& rect) { return isHorizontal(edge) ? rect : CGRect(rect.y, rect.x, rect.height, rect.width); };
    const CGRect side = across(place);
    const auto drawPlain = [&](double from, double to) {
        if (to > from) context.drawImage(imageForEdge(edge, false), across({from, side.y, to - from, side.height}));
    };
    if (!arrowMiddle) return drawPlain(side.x, side.maxX());

    CGRect arrow = across({{}, imageForEdge(edge, true).size()});
    // Keeps the arrow between the corners: on a side from 33 to 167, an arrow 30 wide with its
    // middle at 40 would start at 25 and is moved to 33. On a side shorter than the arrow, the
    // start of the side wins.
    arrow.x = std::max(side.x, std::min(std::floor(*arrowMiddle - arrow.width / 2), side.maxX() - arrow.width));
    // The arrow's inner edge lies on the body: at the top or left it starts before the side, at
    // the bottom or right it runs on beyond it.
    arrow.y = edge == FUEPopoverEdgeTop || edge == FUEPopoverEdgeLeft ? side.maxY() - arrow.height : side.y;
    drawPlain(side.x, arrow.x);
    context.drawImage(imageForEdge(edge, true), across(arrow));
    drawPlain(arrow.maxX(), side.maxX());
}

}  // namespace dulm

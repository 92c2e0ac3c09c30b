/*
 * Draws a label's text directly when it fits, and otherwise through a grey mask that darkens
 * towards the faded ends. The mask is made anew for each such drawing, from the rectangle and the
 * bits of the mode.
 */
#include "ui/kit/core/fade_truncating_label.h"

#include "platform/graphics/context.h"

namespace dulm {

BVKFadeTruncatingLabel::BVKFadeTruncatingLabel(const CGRect& frame) : UILabel(frame) {
    // Clipping keeps the label from putting in its own "…", so the letters run on to the edge
    // under the fade.
    setLineBreakMode(NSLineBreakByClipping);
    setBackgroundColor(UIColor::clearColor());
}

void BVKFadeTruncatingLabel::drawTextInRect(CGContext& context, const CGRect& rect) {
    auto draw = [&] { UILabel::drawTextInRect(context, rect); };
    // The text's width is rounded up first: 99.2 counts as 100 and fades in a width of 99.5.
    if (std::ceil(TextLayout(attributedText()).size().width) <= rect.width) return draw();
    const auto mask = getLinearGradient(rect, truncateMode & FadeHead, truncateMode & FadeTail);
    if (mask) context.drawThroughMask(*mask, rect, draw);
}

std::shared_ptr<UIImage> BVKFadeTruncatingLabel::getLinearGradient(const CGRect& rect, bool fadeHead, bool fadeTail) {
    CGContext mask(rect.size(), 1, CGContext::Grey);
    mask.fill(CGRect({}, rect.size()), UIColor::whiteColor());
    // At most a quarter of the width, so two fades can't meet. A 200 by 20 label fades over
    // min(50, 40) = 40 points, a 100 by 20 one over 25.
    const double fadeWidth = std::min(std::trunc(rect.width / 4), 2 * rect.height), middle = rect.height / 2;
    const CGGradient fade{{{0, UIColor::whiteColor()}, {1, UIColor::blackColor()}}};
    if (fadeTail) mask.drawLinearGradient(fade, {rect.width - fadeWidth, middle}, {rect.width, middle});
    if (fadeHead) mask.drawLinearGradient(fade, {fadeWidth, middle}, {0, middle});
    return mask.image();
}

}  // namespace dulm

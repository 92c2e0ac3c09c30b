/*
 * Adds vertical placement, fading between texts and inner margins to the platform's label.
 * Placement and margins work by changing the rectangle that is handed to the base class for
 * drawing, so a change to either needs a redraw and not a new text.
 */
#include "ui/framework/labels/label.h"

#include "ui/framework/additions/screenshot.h"

namespace dulm {

void JEULabel::setVerticalAlignment(int64_t alignment) {
    if (alignment < JEULabelVerticalAlignmentTop || alignment > JEULabelVerticalAlignmentBottom) return;
    verticalAlignment_ = alignment;
    setNeedsDisplay();
}

void JEULabel::setText(const std::string& text) {
    // Without this return, setting the same text again would start a fade.
    if (text == this->text()) return;
    // The picture must be taken while the label still holds the old text.
    if (crossfadeTextChanges) fadeFromPresentLook();
    UILabel::setText(text);
}

void JEULabel::fadeFromPresentLook() {
    const auto old = screenshotView(*this);
    old->setFrame(bounds());
    addSubview(old);
    setAlpha(0);
    const auto fade = [&] {
        old->setAlpha(0);
        setAlpha(1);
    };
    animateWithDuration(crossfadeDuration, fade, weakly(old.get(), [old = old.get()](bool) { old->removeFromSuperview(); }));
}

void JEULabel::drawTextInRect(CGContext& context, const CGRect& rect) {
    if (verticalAlignment_ == JEULabelVerticalAlignmentCenter) return UILabel::drawTextInRect(context, rect);
    // In the whole width, so that the text keeps its alignment and its line breaks.
    const double height = textRectForBounds(rect, numberOfLines()).height;
    // Text 20 high in a rectangle from 0 to 120 starts at 0 for the top and at 100 for the bottom.
    const double top = verticalAlignment_ == JEULabelVerticalAlignmentTop ? rect.y : rect.maxY() - height;
    UILabel::drawTextInRect(context, {rect.x, top, rect.width, height});
}

void BXRLabel::setTextInsets(const UIEdgeInsets& insets) {
    // Stores the new insets and compares the former ones with them, so equal insets cause no
    // redraw.
    if (std::exchange(textInsets_, insets) != insets) setNeedsDisplay();
}

}  // namespace dulm

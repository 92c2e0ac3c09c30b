/*
 * Text is laid out once, in setText, and merely painted in drawRect, so size, font and colour must
 * be in place before the text is set.
 */
#include "ui/framework/text/core_text_view.h"

namespace dulm {

void JEUCoreTextView::setText(const std::string& text) {
    textFrame->setText(text);
    // The range spans the whole text, so the colour follows the new text.
    if (fontColor) textFrame->setFontColor(*fontColor, {0, textFrame->text().size()});
    textFrame->layoutTextInBounds(bounds());
    setNeedsDisplay();
}

void JEUCoreTextView::setNumberOfLines(size_t lines) {
    textFrame->numberOfLines = lines;
    setNeedsDisplay();
}

void JEUCoreTextView::drawRect(CGContext& context, const CGRect& rect) {
    context.fill(rect, UIColor::whiteColor());
    textFrame->drawRectInCurrentBounds(context);
}

}  // namespace dulm

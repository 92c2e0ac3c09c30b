/*
 * Measures text through sizeOfText and builds underlined text that is cut off at its tail. The
 * line count uses the measurement within a width, with no limit on lines, and divides its height
 * by that of one line. Only the measurement without a width is rounded up to whole points.
 */
#include "foundation/drawing/text_size.h"

#include "platform/graphics/text_layout.h"

namespace dulm {

NSAttributedString underlinedAttributedStringWithFont(std::string_view text, const UIFont& font, const UIColor& color) {
    return NSAttributedString(std::string(text), {.font = font,
                                                  .foregroundColor = color,
                                                  .underline = true,
                                                  .paragraphStyle = NSParagraphStyle{.lineBreakMode = NSLineBreakByTruncatingTail}});
}

CGSize jeu_sizeWithFont(std::string_view text, const UIFont& font) {
    const CGSize size = sizeOfText(std::string(text), font);
    return {std::ceil(size.width), std::ceil(size.height)};
}

CGSize jeu_sizeWithFont(std::string_view text, const UIFont& font, double constrainedToWidth, size_t maximumNumberOfLines) {
    return sizeOfText(std::string(text), font, constrainedToWidth, maximumNumberOfLines);
}

size_t jeu_numberOfLinesWithFont(std::string_view text, const UIFont& font, double constrainedToWidth) {
    const double lines = jeu_sizeWithFont(text, font, constrainedToWidth, 0).height / font.lineHeight();
    // A height of 0 gives -0.000001, which rounds up to 0, so the cast never sees a negative
    // number for it.
    return size_t(std::ceil(lines - 1e-6));  // heights are sums, and a hair too large isn't another line
}

}  // namespace dulm

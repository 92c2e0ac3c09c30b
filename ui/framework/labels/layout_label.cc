/*
 * Gives labels margins that constraints respect, and a multiline label that shrinks its font
 * before it wraps. Setting a font or a text asks for a layout pass, and layoutSubviews then picks
 * the size for the current width. maximumFontSize remembers the size that the caller set, so that
 * shrinking can be undone on a later pass.
 */
#include "ui/framework/labels/layout_label.h"

#include "foundation/drawing/text_size.h"
#include "ui/framework/additions/labels.h"

namespace dulm {

UIEdgeInsets JEULayoutLabel::alignmentRectInsets() const {
    if (text().empty()) return {};
    // Negated insets make the alignment rectangle larger than the frame: with a left margin of 8
    // and a constraint at 0, the frame starts at 8.
    UIEdgeInsets insets = JEUEdgeInsetsNegated(margins_);
    if (alignToTop_) insets.top -= JEURoundToPixel(topYAdjustment(*this));
    return insets;
}

JEUResizeableMultilineLabel::JEUResizeableMultilineLabel(const CGRect& frame) : JEULayoutLabel(frame) {
    UILabel::setNumberOfLines(0);
    // Calls the base class directly, since the override here only stores the factor in
    // hiddenMinimumFontScale. The platform's own shrinking thus stays off.
    UILabel::setMinimumScaleFactor(1);
}

JEUResizeableMultilineLabel::Ref JEUResizeableMultilineLabel::multilineLabelAtOrigin(CGPoint origin, double width,
                                                                                     size_t maximumNumberOfLines) {
    const auto label = make<JEUResizeableMultilineLabel>(CGRect(origin, {width, 0}));
    label->setNumberOfLines(maximumNumberOfLines);
    return label;
}

void JEUResizeableMultilineLabel::setFont(const UIFont& font) {
    // The shrunken font is set through UILabel::setFont instead, which leaves this maximum alone.
    maximumFontSize = font.pointSize();
    JEULayoutLabel::setFont(font);
    setNeedsLayout();
}

void JEUResizeableMultilineLabel::setText(const std::string& text) {
    JEULayoutLabel::setText(text);
    setNeedsLayout();
}

void JEUResizeableMultilineLabel::setAttributedText(const NSAttributedString& text) {
    JEULayoutLabel::setAttributedText(text);
    setNeedsLayout();
}

UIFont JEUResizeableMultilineLabel::fontForWidth(double width) const {
    const auto fits = [&](double size) { return jeu_sizeWithFont(text(), font().fontWithSize(size)).width <= width; };
    // Starts from the maximum and not from the current font, so a wider frame or a shorter text
    // gets the larger size back.
    double size = maximumFontSize;
    if (!adjustsFontSizeToFitWidth() || fits(size)) return font().fontWithSize(size);
    const double smallest = hiddenMinimumFontScale * maximumFontSize;
    // If one line is out of reach even at the smallest size, the text wraps at that size.
    if (!fits(smallest)) return font().fontWithSize(smallest);
    while (!fits(size) && size > std::max(smallest, 1.0)) --size;
    return font().fontWithSize(size);
}

CGSize JEUResizeableMultilineLabel::sizeThatFits(CGSize size) const {
    if (size == CGSize()) return {};
    const UIFont font = fontForWidth(size.width);
    CGSize needed = jeu_sizeWithFont(text(), font);
    // Measures again with wrapping only if the single line is too wide.
    if (size.width < needed.width) needed = jeu_sizeWithFont(text(), font, size.width, numberOfLines());
    return {JEUCeilToPixel(needed.width), JEUCeilToPixel(needed.height)};
}

CGSize JEUResizeableMultilineLabel::intrinsicContentSize() const {
    const double width = preferredMaxLayoutWidth() > 0 ? preferredMaxLayoutWidth() : bounds().width;
    // Reports a height but no width, so the width has to come from elsewhere in the layout.
    return {UIViewNoIntrinsicMetric, UILabel::sizeThatFits({width, 0}).height};
}

}  // namespace dulm

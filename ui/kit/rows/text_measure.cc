/*
 * Measures label texts, plain or attributed, and moves them in and out of labels. The same
 * LabelRules serve for measuring and for setting up a label, so a height computed ahead matches
 * the label that is shown later.
 */
#include "ui/kit/rows/text_measure.h"

#include "ui/kit/core/kit_functions.h"

namespace dulm {

// The result refers into the text that was passed in, so it must not outlive it.
const std::string& plainTextOf(const LabelText& text) {
    const auto* attributed = std::get_if<NSAttributedString>(&text);
    return attributed ? attributed->string() : std::get<std::string>(text);
}

void setLabelText(UILabel& label, const LabelText& text, bool keepsLooks) {
    // When the looks aren't kept, an attributed text is reduced to its characters and takes the
    // label's own font.
    if (keepsLooks && std::holds_alternative<NSAttributedString>(text))
        label.setAttributedText(std::get<NSAttributedString>(text));
    else
        label.setText(plainTextOf(text));
}

LabelText textInLabel(const UILabel& label, bool withLooks) {
    if (withLooks && label.hasAttributedText()) return label.attributedText();
    return label.text();
}

NSAttributedString withDefaultFont(NSAttributedString text, const UIFont& font) {
    // Only stretches without a font get the default one; fonts that the text brings along stay.
    text.changeAttributes({0, text.string().size()}, [&](TextAttributes& look) { look.font = look.font.value_or(font); });
    return text;
}

void applyLabelRules(UILabel& label, const LabelRules& rules) {
    label.setFont(rules.font);
    label.setNumberOfLines(rules.lineLimit());
    label.setLineBreakMode(rules.lineBreakMode);
}

static MeasuredText measureShrinkingLine(const std::string& text, const LabelRules& rules, double width) {
    const UIFont font = fontShrunkToFit(text, rules.font, rules.minimumFontSize, width);
    const CGSize size = sizeOfText(text, font);
    // The width is capped because even the minimum font may be too wide, and then the label cuts
    // the text.
    return {size.height, {std::min(size.width, width), size.height}, font};
}

MeasuredText measureText(const LabelText& text, const LabelRules& rules, double width) {
    // An empty text has no height at all, not that of an empty line, so callers can leave out its
    // gap too.
    if (plainTextOf(text).empty()) return {};
    const auto* attributed = std::get_if<NSAttributedString>(&text);
    // Shrinking needs a single line, a minimum size, and a font above that minimum. An attributed
    // text is never shrunk, since its fonts are its own.
    const bool shrinks = rules.numberOfLines == 1 && rules.minimumFontSize > 0 && rules.font.pointSize() > rules.minimumFontSize;
    if (shrinks && !attributed) return measureShrinkingLine(plainTextOf(text), rules, width);

    const CGSize size = attributed
                            ? TextLayout(withDefaultFont(*attributed, rules.font), width).size()
                            : FUETextSizeWithFont(plainTextOf(text), rules.font, rules.lineBreakMode, {width, TextLayout::unlimited});
    const double line = rules.font.lineHeight();
    const double most = rules.numberOfLines > 0 ? double(rules.numberOfLines) * line : TextLayout::unlimited;
    // The height is at least one line and at most the allowed number: three lines of 16.8 are
    // 50.4, and a limit of 2 cuts that to 33.6. A limit of 0 or less cuts nothing. The size beside
    // it stays as measured, without the cut.
    return {std::clamp(size.height, line, most), size};
}

}  // namespace dulm

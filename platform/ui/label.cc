/*
 * Keeps one attributed string for plain and attributed text alike, and measures and draws from it.
 * Setters write new looks into that string, and a real change asks for both a redraw and a new
 * layout. What depends on state or width, such as the highlighted colour or a smaller font, goes
 * into a copy made while drawing or measuring, so the stored text never loses its own looks.
 */
#include "platform/ui/label.h"

#include "platform/graphics/context.h"

namespace dulm {

UILabel::UILabel(const CGRect& frame, std::shared_ptr<CALayer> layer) : UIView(frame, std::move(layer)) {
    setUserInteractionEnabled(false);
    // The lines are broken and centred for the current size, so a stretched old drawing wouldn't
    // do after a resize.
    setContentMode(UIViewContentModeRedraw);
    setIsAccessibilityElement(true);
    UIAccessibility::setAccessibilityTraits(UIAccessibilityTraitStaticText);
}

TextAttributes UILabel::ownAttributes() const {
    return {.font = font_,
            .foregroundColor = textColor_,
            .paragraphStyle = NSParagraphStyle{.alignment = alignment_, .lineBreakMode = lineBreakMode_}};
}

void UILabel::contentDidChange() {
    setNeedsDisplay();
    invalidateIntrinsicContentSize();
}

void UILabel::setText(const std::string& text) {
    // The same characters still count as a change after an attributed text, because its looks have
    // to give way to those of the label.
    if (!attributed_ && text_.string() == text) return;
    attributed_ = false;
    text_ = NSAttributedString(text, ownAttributes());
    contentDidChange();
}

void UILabel::setAttributedText(const NSAttributedString& text) {
    if (attributed_ && text_ == text) return;
    attributed_ = true;
    text_ = text;
    const TextAttributes own = ownAttributes();
    text_.changeAttributes({0, SIZE_MAX}, [&](TextAttributes& look) {  // what the text leaves open
        if (!look.font) look.font = own.font;
        if (!look.foregroundColor) look.foregroundColor = own.foregroundColor;
        if (!look.paragraphStyle) look.paragraphStyle = own.paragraphStyle;
    });
    contentDidChange();
}

// Changes a copy, so that `set` can compare it with the old text and do nothing when the looks are
// the same.
void UILabel::restyle(const std::function<void(TextAttributes&)>& change) {
    NSAttributedString restyled = text_;
    restyled.changeAttributes({0, SIZE_MAX}, change);
    set(text_, std::move(restyled));
}

void UILabel::setFont(const UIFont& font) {
    // Kept besides the change to the text, because the next text set takes its looks from here.
    font_ = font;
    restyle([&](TextAttributes& look) { look.font = font; });
}

void UILabel::setTextColor(const UIColor& color) {
    textColor_ = color;
    restyle([&](TextAttributes& look) { look.foregroundColor = color; });
}

void UILabel::setTextAlignment(NSTextAlignment alignment) {
    alignment_ = alignment;
    // Touches only the alignment, so each run keeps the rest of its paragraph style.
    restyle([&](TextAttributes& look) {
        if (!look.paragraphStyle) look.paragraphStyle = NSParagraphStyle();
        look.paragraphStyle->alignment = alignment;
    });
}

void UILabel::setLineBreakMode(NSLineBreakMode mode) {
    lineBreakMode_ = mode;
    restyle([&](TextAttributes& look) {
        if (!look.paragraphStyle) look.paragraphStyle = NSParagraphStyle();
        look.paragraphStyle->lineBreakMode = mode;
    });
}

/// The text as it is drawn: in the colour of the state, and smaller when one line has to fit.
NSAttributedString UILabel::textForWidth(double width) const {
    NSAttributedString text = text_;
    const bool special = highlighted_ && highlightedTextColor_;
    if (special || !enabled_)
        text.changeAttributes({0, SIZE_MAX}, [&](TextAttributes& look) {
            // The highlighted colour wins over that of the run. A disabled label then halves the
            // alpha of either: 1 becomes 0.5.
            const UIColor color = special ? *highlightedTextColor_ : look.foregroundColor.value_or(textColor_);
            look.foregroundColor = enabled_ ? color : color.colorWithAlphaComponent(color.alpha() / 2);
        });
    if (!adjustsFontSizeToFitWidth_ || numberOfLines_ != 1 || text.empty()) return text;
    const double natural = TextLayout(text).size().width;
    if (natural <= width) return text;
    // A line of 200 points in a width of 100 gets the factor 0.5, so a 17 point font becomes 8.5.
    // With a minimum of 0.8 it stays at 0.8 and is still too wide.
    const double factor = std::max(width / natural, minimumScaleFactor_);
    text.changeAttributes({0, SIZE_MAX}, [&](TextAttributes& look) {
        const UIFont font = look.fontOrDefault();
        look.font = font.fontWithSize(font.pointSize() * factor);
    });
    return text;
}

/// To whole points; what is over by a rounding error doesn't need another.
static CGSize roundedUp(CGSize size) { return {std::ceil(size.width - 1e-6), std::ceil(size.height - 1e-6)}; }

CGRect UILabel::textRectForBounds(const CGRect& bounds, size_t numberOfLines) const {
    if (text_.empty()) return {bounds.origin(), {}};
    const CGSize size = roundedUp(TextLayout(textForWidth(bounds.width), bounds.width, numberOfLines).size());
    // Rounding up may go past the bounds: 99.2 in a width of 99.5 becomes 100 and is cut back to
    // 99.5.
    return {bounds.x, bounds.y, std::min(size.width, bounds.width), std::min(size.height, bounds.height)};
}

CGSize UILabel::sizeThatFits(CGSize size) const {
    if (text_.empty()) return {};
    // A single line is measured at its full length whatever width is offered, and before any
    // shrinking. Several lines break at the given width, unless that is 0 or less.
    const bool anyWidth = size.width <= 0 || numberOfLines_ == 1;
    return roundedUp(TextLayout(text_, anyWidth ? TextLayout::unlimited : size.width, numberOfLines_).size());
}

CGSize UILabel::intrinsicContentSize() const { return sizeThatFits({preferredMaxLayoutWidth_, 0}); }

double UILabel::baselineOffsetFromBottom() const {
    // The descender counts downwards as a negative number, hence the sign. The last run stands for
    // the bottom line; an empty label goes by its own font.
    return -(text_.empty() ? font_ : text_.runs().back().attributes.fontOrDefault()).descender();
}

void UILabel::drawTextInRect(CGContext& context, const CGRect& rect) {
    if (text_.empty()) return;
    const NSAttributedString text = textForWidth(rect.width);
    const bool isPlainLine = numberOfLines_ == 1 && text.runs().size() == 1;  // as high as its font
    const double height =
        isPlainLine ? text.attributesAtIndex(0).fontOrDefault().lineHeight() : TextLayout(text, rect.width, numberOfLines_).size().height;
    // Centres the text vertically: 20 points in a height of 40 start 10 down. Text higher than the
    // rectangle starts at its top instead of above it.
    const CGRect place(rect.x, rect.y + std::max((rect.height - height) / 2, 0.0), rect.width, height);
    if (shadowColor_) context.setShadow(shadowOffset_, 0, *shadowColor_);
    context.drawText(text, place, numberOfLines_);
    // The context outlives this call, so the shadow must not fall on what is drawn next.
    if (shadowColor_) context.setShadow({}, 0, UIColor::clearColor());
}

std::optional<std::string> UILabel::accessibilityLabel() const {
    // A label given by hand goes before the text; an empty text gives none at all.
    if (auto own = UIView::accessibilityLabel()) return own;
    return text_.empty() ? std::nullopt : std::optional(text());
}

}  // namespace dulm

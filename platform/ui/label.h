/*
 * Declares a view that holds a text, the looks it gives to that text, and the settings for fitting
 * it into a width. Setters change a field or the text and end in one private function that asks
 * for drawing and layout, which is skipped when the value is the same. Drawing runs from the
 * view's `drawRect` to a virtual function for the text, and measuring has its own virtual
 * functions. A subclass can therefore change where the text goes without touching how it is kept.
 */
#pragma once
#include "platform/graphics/text_layout.h"
#include "platform/ui/view.h"

namespace dulm {

/// Shows a text, plain or with looks of its own.
class UILabel : public UIView {
public:
    explicit UILabel(const CGRect& frame = {}, std::shared_ptr<CALayer> layer = make<CALayer>());

    std::string text() const { return text_.string(); }
    virtual void setText(const std::string& text);
    /// Without looks of its own, the text has those of the label.
    const NSAttributedString& attributedText() const { return text_; }
    virtual void setAttributedText(const NSAttributedString& text);
    bool hasAttributedText() const { return attributed_; }

    // Setting one of these gives it to the whole text.
    const UIFont& font() const { return font_; }
    virtual void setFont(const UIFont& font);
    const UIColor& textColor() const { return textColor_; }
    virtual void setTextColor(const UIColor& color);
    NSTextAlignment textAlignment() const { return alignment_; }
    virtual void setTextAlignment(NSTextAlignment alignment);
    NSLineBreakMode lineBreakMode() const { return lineBreakMode_; }
    virtual void setLineBreakMode(NSLineBreakMode mode);

    size_t numberOfLines() const { return numberOfLines_; }  // 0: as many as it takes
    // Besides limiting the lines, this decides about shrinking: only with exactly 1 may the font
    // get smaller.
    virtual void setNumberOfLines(size_t lines) { set(numberOfLines_, lines); }
    const std::optional<UIColor>& highlightedTextColor() const { return highlightedTextColor_; }
    void setHighlightedTextColor(std::optional<UIColor> color) { set(highlightedTextColor_, std::move(color)); }
    bool isHighlighted() const { return highlighted_; }
    // Shows only if there is a highlighted colour; otherwise the text keeps its own.
    void setHighlighted(bool highlighted) { set(highlighted_, highlighted); }
    bool isEnabled() const { return enabled_; }
    void setEnabled(bool enabled) { set(enabled_, enabled); }
    const std::optional<UIColor>& shadowColor() const { return shadowColor_; }
    void setShadowColor(std::optional<UIColor> color) { set(shadowColor_, std::move(color)); }
    CGSize shadowOffset() const { return shadowOffset_; }
    void setShadowOffset(CGSize offset) { set(shadowOffset_, offset); }
    /// One line that is too long gets smaller, down to this part of its size.
    bool adjustsFontSizeToFitWidth() const { return adjustsFontSizeToFitWidth_; }
    void setAdjustsFontSizeToFitWidth(bool adjusts) { set(adjustsFontSizeToFitWidth_, adjusts); }
    double minimumScaleFactor() const { return minimumScaleFactor_; }
    // A floor for the factor, not the factor itself: a line that needs 0.9 gets 0.9 even when 0.5
    // is allowed.
    virtual void setMinimumScaleFactor(double factor) { set(minimumScaleFactor_, factor); }
    /// For `intrinsicContentSize`. With 0, lines are as wide as the constraints let the label be.
    double preferredMaxLayoutWidth() const { return preferredMaxLayoutWidth_; }
    void setPreferredMaxLayoutWidth(double width) { set(preferredMaxLayoutWidth_, width); }

    CGSize sizeThatFits(CGSize size) const override;
    CGSize intrinsicContentSize() const override;
    double baselineOffsetFromBottom() const override;
    // Breaks lines by the number passed in, but shrinks the font by the label's own number of
    // lines.
    virtual CGRect textRectForBounds(const CGRect& bounds, size_t numberOfLines) const;
    bool drawsItself() const override { return true; }
    void drawRect(CGContext& context, const CGRect& rect) override { drawTextInRect(context, rect); }
    // The text is fitted to the width of this rectangle, so an override may pass on a narrower one
    // to leave a margin.
    virtual void drawTextInRect(CGContext& context, const CGRect& rect);
    std::optional<std::string> accessibilityLabel() const override;

private:
    // Both parameters must have the same type, so an optional field needs an optional value. The
    // comparison comes first because a needless change would cost a drawing and a layout.
    template <class T>
    void set(T& place, T value) {
        if (place == value) return;
        place = std::move(value);
        contentDidChange();
    }
    void contentDidChange();
    void restyle(const std::function<void(TextAttributes&)>& change);
    TextAttributes ownAttributes() const;
    // Used for drawing and for `textRectForBounds`, so that both see the same font size;
    // `sizeThatFits` takes the stored text instead, to find the size that needs no shrinking.
    NSAttributedString textForWidth(double width) const;

    // Holds the looks as well as the characters, in plain mode too. Code that changes it has to
    // call `contentDidChange`, or the old drawing stays.
    NSAttributedString text_;
    // `attributed_` tells which setter filled the text last; changing the font or colour leaves it
    // as it is.
    bool attributed_ = false, highlighted_ = false, enabled_ = true, adjustsFontSizeToFitWidth_ = false;
    // The looks from here on dress the next plain text and fill the gaps of an attributed one.
    // Runs of the current text may differ from them.
    UIFont font_ = UIFont::systemFontOfSize(17);
    UIColor textColor_ = UIColor::blackColor();
    std::optional<UIColor> highlightedTextColor_, shadowColor_;
    // Has no effect on the drawing until there is a shadow colour.
    CGSize shadowOffset_{0, -1};
    NSTextAlignment alignment_ = NSTextAlignmentLeft;
    NSLineBreakMode lineBreakMode_ = NSLineBreakByTruncatingTail;
    size_t numberOfLines_ = 1;
    // A scale factor of 0 sets no lower limit, so a long line shrinks until it fits.
    double minimumScaleFactor_ = 0, preferredMaxLayoutWidth_ = 0;
};

}  // namespace dulm

#pragma once
#include "platform/graphics/context.h"
#include "platform/graphics/text_layout.h"

namespace dulm {

/// A place in a laid-out text.
struct PNTTextPosition {
    int64_t lineNumber = 0;
    double horizontalOffset = 0;  // from the beginning of that line
    friend bool operator==(const PNTTextPosition&, const PNTTextPosition&) = default;
};

struct PNTLineLayout {
    double ascent, descent, leading, lineWidth;
    double lineHeight() const { return ascent + descent + leading; }
};

/// A text in a rectangle, for views that animate its lines and words and so have to know where they are. Changes show only after the next
/// layout, which all questions are about; lines that don't fit the rectangle aren't there. Ranges count bytes, and y grows downwards from
/// the top of the rectangle, as in every view. Main thread.
class PNTTextFrame : public NSObject {
public:
    // These three count when the text is next set.
    std::optional<UIFont> font;  // without one, texts get no colours either
    bool hasExtraParagraphLineSpacing = true;
    double lineHeight = 0;     // 0: the font's
    size_t numberOfLines = 0;  // that are drawn, the last with "…"; 0: all

    const std::string& text() const { return currentAttributedString_.string(); }
    void setText(const std::string& text);  // in black
    void setFontColor(const UIColor& color, NSRange forRange);
    const NSAttributedString& currentAttributedString() const { return currentAttributedString_; }
    static NSAttributedString decorateAttributedString(NSAttributedString text, const UIFont& font, const UIColor& fontColor,
                                                       NSRange forRange);

    void layoutTextInBounds(const CGRect& bounds);
    void setFrameForText(const std::string& text, const CGRect& bounds);
    const CGRect& bounds() const { return bounds_; }

    size_t lineCount() const { return lines_.size(); }
    std::vector<PNTLineLayout> linesLayouts() const;
    std::vector<CGPoint> getLineOrigins() const;            // where their baselines begin
    double heightWithMaximumLineCount(size_t count) const;  // 0: all
    std::optional<std::string> stringForLineIndex(size_t index) const;
    PNTTextPosition textPositionOfFrameWithGlyphAtIndex(size_t index) const;  // a line break belongs to the line before it
    std::vector<CGPoint> wordOrigins() const;                                 // their top left corners

    void drawRectInCurrentBounds(CGContext& context) const;

private:
    double leftOf(const TextLayout::Line& line) const;
    NSAttributedString restOfTextCutToOneLine(const TextLayout::Line& from) const;

    NSAttributedString currentAttributedString_, laidOut_;
    std::vector<TextLayout::Line> lines_;
    CGRect bounds_;
};

}  // namespace dulm

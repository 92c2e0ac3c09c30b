#pragma once
#include <variant>

#include "platform/ui/label.h"

namespace dulm {

/// What a label of a row shows: a plain text, or one with looks of its own.
using LabelText = std::variant<std::string, NSAttributedString>;
const std::string& plainTextOf(const LabelText& text);
void setLabelText(UILabel& label, const LabelText& text, bool keepsLooks);
LabelText textInLabel(const UILabel& label, bool withLooks);
NSAttributedString withDefaultFont(NSAttributedString text, const UIFont& font);  // as a label in that font shows it

/// How a label sets its text.
struct LabelRules {
    UIFont font;
    int64_t numberOfLines = 1;  // 0: as many as it takes
    NSLineBreakMode lineBreakMode = NSLineBreakByTruncatingTail;
    double minimumFontSize = 0;  // one plain line shrinks down to it to fit; 0: it doesn't shrink

    size_t lineLimit() const { return size_t(std::max<int64_t>(numberOfLines, 0)); }
};
void applyLabelRules(UILabel& label, const LabelRules& rules);

/// What a class of rows or cells says of its two labels, the title and the detail.
class LabelHooks {
public:
    virtual ~LabelHooks() = default;
    virtual int64_t numberOfTextLines() const { return 1; }
    virtual int64_t numberOfDetailTextLines() const { return 1; }
    virtual NSLineBreakMode textLineBreakMode() const { return NSLineBreakByTruncatingTail; }
    virtual NSLineBreakMode detailTextLineBreakMode() const { return NSLineBreakByTruncatingTail; }
    virtual double minimumTextFontSize() const { return 0; }
    virtual double minimumDetailTextFontSize() const { return 0; }
    virtual bool textLabelIsAttributed() const { return false; }
    virtual bool detailTextLabelIsAttributed() const { return false; }
};

struct MeasuredText {
    double height = 0;                 // of the lines that show, not rounded
    CGSize finalSize;                  // of all lines
    std::optional<UIFont> actualFont;  // where the rules let it shrink, whether or not it had to

    double wholeHeight() const { return std::ceil(height); }
};

/// An empty text takes no room; any other at least a line.
MeasuredText measureText(const LabelText& text, const LabelRules& rules, double width);

}  // namespace dulm

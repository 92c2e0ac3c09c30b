#pragma once
#include "platform/ui/view.h"
#include "ui/kit/core/text_frame.h"

namespace dulm {

/// A text on white that knows where its words are. It is laid out, and takes font and colour, only when the text is set. Main thread.
class JEUCoreTextView : public UIView {
public:
    JEUCoreTextView() { textFrame->hasExtraParagraphLineSpacing = false; }

    std::shared_ptr<PNTTextFrame> textFrame = make<PNTTextFrame>();
    std::optional<UIColor> fontColor;
    const std::optional<UIFont>& font() const { return textFrame->font; }
    void setFont(const UIFont& font) { textFrame->font = font; }
    const std::string& text() const { return textFrame->text(); }
    void setText(const std::string& text);
    size_t numberOfLines() const { return textFrame->numberOfLines; }
    void setNumberOfLines(size_t lines);

    double heightWithMaximumLineCount(size_t count) const { return textFrame->heightWithMaximumLineCount(count); }
    std::vector<CGPoint> wordOrigins() const { return textFrame->wordOrigins(); }

    bool drawsItself() const override { return true; }
    void drawRect(CGContext& context, const CGRect& rect) override;
};

}  // namespace dulm

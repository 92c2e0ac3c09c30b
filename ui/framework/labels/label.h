#pragma once
#include "platform/ui/label.h"

namespace dulm {

enum JEULabelVerticalAlignment : int64_t { JEULabelVerticalAlignmentTop, JEULabelVerticalAlignmentCenter, JEULabelVerticalAlignmentBottom };

/// A label whose text may stand at its top or its bottom, and may fade into the next. Main thread.
class JEULabel : public UILabel {
public:
    using UILabel::UILabel;

    bool crossfadeTextChanges = false;
    double crossfadeDuration = 0.3;
    int64_t verticalAlignment() const { return verticalAlignment_; }
    void setVerticalAlignment(int64_t alignment);  // another number changes nothing

    void setText(const std::string& text) override;
    void drawTextInRect(CGContext& context, const CGRect& rect) override;

private:
    void fadeFromPresentLook();
    int64_t verticalAlignment_ = JEULabelVerticalAlignmentCenter;
};

/// A label that keeps its text away from its edges. The size that it asks for leaves that room out.
class BXRLabel : public UILabel {
public:
    using UILabel::UILabel;

    const UIEdgeInsets& textInsets() const { return textInsets_; }
    void setTextInsets(const UIEdgeInsets& insets);
    void drawTextInRect(CGContext& context, const CGRect& rect) override { UILabel::drawTextInRect(context, rect.insetBy(textInsets_)); }

private:
    UIEdgeInsets textInsets_;
};

}  // namespace dulm

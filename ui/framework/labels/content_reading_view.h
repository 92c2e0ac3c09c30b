#pragma once
#include "platform/ui/label.h"

namespace dulm {

/// A view that a screen reader takes for one page, whose lines are the labels in it. Main thread.
class JEUContentReadingView : public UIView, public UIAccessibilityReadingContent {
public:
    explicit JEUContentReadingView(const CGRect& frame = {}) : UIView(frame) { setIsAccessibilityElement(true); }

    const std::vector<std::shared_ptr<UILabel>>& labelViews() const { return labelViews_; }
    void setLabelViews(const std::vector<std::shared_ptr<UIView>>& views);  // in the order of reading; only labels count

    std::optional<size_t> accessibilityLineNumberForPoint(CGPoint point) const override;
    std::string accessibilityContentForLineNumber(size_t line) const override;
    CGRect accessibilityFrameForLineNumber(size_t line) const override;
    std::string accessibilityPageContent() const override;
    CGRect accessibilityFrame() const override;

private:
    std::vector<std::shared_ptr<UILabel>> labelViews_;
};

}  // namespace dulm

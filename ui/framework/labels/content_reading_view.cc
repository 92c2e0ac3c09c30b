/*
 * Presents a list of labels to a screen reader as the numbered lines of one page. A line number is
 * an index into the list that setLabelViews stores, so the answers about points, texts and frames
 * agree until that list is replaced. A number past its end gives an empty text or rectangle.
 */
#include "ui/framework/labels/content_reading_view.h"

#include "platform/base/text.h"

namespace dulm {

constexpr double readingFrameMargin = 10;

void JEUContentReadingView::setLabelViews(const std::vector<std::shared_ptr<UIView>>& views) {
    labelViews_.clear();
    // The cast gives null for a null pointer as well as for another kind of view, so neither takes
    // up a line number.
    for (auto& view : views)
        if (auto label = std::dynamic_pointer_cast<UILabel>(view)) labelViews_.push_back(std::move(label));
}

std::optional<size_t> JEUContentReadingView::accessibilityLineNumberForPoint(CGPoint point) const {
    // The point comes in this view's coordinates; where labels overlap, the earlier line wins.
    for (size_t line = 0; line < labelViews_.size(); ++line)
        if (labelViews_[line]->pointInside(labelViews_[line]->convertPointFromView(point, this), nullptr)) return line;
    return std::nullopt;
}

std::string JEUContentReadingView::accessibilityContentForLineNumber(size_t line) const {
    return line < labelViews_.size() ? labelViews_[line]->text() : "";
}

CGRect JEUContentReadingView::accessibilityFrameForLineNumber(size_t line) const {
    return line < labelViews_.size() ? labelViews_[line]->accessibilityFrame() : CGRect();
}

std::string JEUContentReadingView::accessibilityPageContent() const {
    std::vector<std::string> lines;
    for (auto& label : labelViews_) lines.push_back(label->text());
    return join(lines, "\n");
}

CGRect JEUContentReadingView::accessibilityFrame() const {
    if (labelViews_.empty()) return UIView::accessibilityFrame();
    CGRect around = labelViews_.front()->accessibilityFrame();
    for (auto& label : labelViews_) around = around.unionWith(label->accessibilityFrame());
    // Negative insets move the edges outward: labels that span 100 by 50 give a frame of 120 by
    // 70.
    return around.insetBy({-readingFrameMargin, -readingFrameMargin, -readingFrameMargin, -readingFrameMargin});
}

}  // namespace dulm

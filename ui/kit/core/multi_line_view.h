#pragma once
#include <variant>

#include "platform/ui/label.h"

namespace dulm {

class UITableView;

/// Room in a line of a multi-line view, or between two lines.
struct FUEMultiLineViewMetric {
    enum Type : int32_t { MinimumDimension = 1, Space, FlexibleSpace, FlexibleEdges, VerticalAlignment };
    enum Alignment : int32_t { Top, Baseline };
    Type type;
    double value = 0;

    // In a line these two are reserved before any view is measured.
    static FUEMultiLineViewMetric metricWithMinimumDimension(double points) { return {MinimumDimension, points}; }  // of what follows
    static FUEMultiLineViewMetric metricWithSpace(double points) { return {Space, points}; }

    // Only in a line. Flexible spaces and edges get equal shares of what is left; an edge gives its share to the views beside it.
    static FUEMultiLineViewMetric metricWithFlexibleSpace() { return {FlexibleSpace}; }
    static FUEMultiLineViewMetric metricWithFlexibleMinimumSpace(double points) { return {FlexibleSpace, points}; }  // a wish
    static FUEMultiLineViewMetric metricWithFlexibleEdges() { return {FlexibleEdges}; }
    static FUEMultiLineViewMetric metricWithVerticalAlignment(int32_t alignment) { return {VerticalAlignment, double(alignment)}; }

    std::string description() const;
};

/// Marks a button whose `sizeThatFits` is right also for a title of several lines.
class FUEMultiLineButtonImplementsSizeThatFits {
public:
    virtual ~FUEMultiLineButtonImplementsSizeThatFits() = default;
};

/// Places views in lines, from the top down, and is as large as they need. It only places them: its owner adds them as subviews. A view
/// that is left no width is hidden, unless it is a button; all others are shown. Main thread.
///
///     view->setLines({title, Metric::metricWithSpace(8), Line{icon, Metric::metricWithFlexibleSpace(), button}});
class FUEMultiLineView : public UIView {
public:
    using Metric = FUEMultiLineViewMetric;
    using Element = std::variant<std::shared_ptr<UIView>, Metric>;
    using Line = std::vector<Element>;
    using Lines = std::vector<std::variant<Line, std::shared_ptr<UIView>, Metric>>;  // a view by itself is a line
    using UIView::UIView;

    virtual Lines lines() const { return lines_; }
    void setLines(Lines lines);
    virtual UIEdgeInsets edgeInsets() const { return edgeInsets_; }
    void setEdgeInsets(const UIEdgeInsets& insets) { edgeInsets_ = insets; }
    bool ignoreFlexibilityInSizeThatFits = false;
    bool shouldLayoutForRTL = false;
    bool debugColorizeSubviews = false;

    void setHighlighted(bool highlighted);  // of the labels in lines that are given as lists
    /// A screen reader then reads all views in one go.
    bool flattenAccessibilityLabels() const { return flattenAccessibilityLabels_; }
    void setFlattenAccessibilityLabels(bool flatten);
    std::optional<std::string> accessibilityLabel() const override;

    CGSize sizeThatFits(CGSize size) const override { return sizeOfContentsWithSize(size, false); }
    void layoutSubviews() override;
    static CGSize sizeOfLabel(const UILabel& label, double withMaxWidth);
    static CGSize sizeOfWholeTable(UITableView& table, double width);  // reloads it

protected:
    std::vector<std::shared_ptr<UIView>> viewsOfLines() const;

private:
    CGSize sizeOfContentsWithSize(CGSize size, bool shouldLayout) const;

    Lines lines_;
    UIEdgeInsets edgeInsets_{20, 20, 20, 20};
    bool flattenAccessibilityLabels_ = false;
};

}  // namespace dulm

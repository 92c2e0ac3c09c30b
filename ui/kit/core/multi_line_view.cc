#include "ui/kit/core/multi_line_view.h"

#include "platform/base/format.h"
#include "platform/ui/button.h"
#include "platform/ui/table/table_view.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

std::string FUEMultiLineViewMetric::description() const {
    return format("{FUEMultiLineViewMetric {metric:%d}, {value:%f}}", int(type), value);
}

// Measuring one view

/// In the largest font that the label allows and that takes the fewest lines.
static CGSize sizeOfShrinkingLabel(const UILabel& label, double width) {
    const UIFont& font = label.font();
    const auto linesOf = [](CGSize size, const UIFont& in) { return std::lround(size.height / in.lineHeight()); };
    CGSize best = sizeOfText(label.text(), font, width);
    long lines = linesOf(best, font);
    for (double points = font.pointSize() - 1; lines > 1 && points >= font.pointSize() * label.minimumScaleFactor(); --points) {
        const UIFont smaller = font.fontWithSize(points);
        const CGSize size = sizeOfText(label.text(), smaller, width);
        if (linesOf(size, smaller) >= lines) continue;
        best = size;
        lines = linesOf(size, smaller);
    }
    return best;
}

CGSize FUEMultiLineView::sizeOfLabel(const UILabel& label, double maxWidth) {
    const bool shrinks = label.numberOfLines() == 0 && label.adjustsFontSizeToFitWidth() && label.minimumScaleFactor() > 0;
    if (shrinks && !label.hasAttributedText() && !label.text().empty()) return sizeOfShrinkingLabel(label, maxWidth);
    return label.sizeThatFits({maxWidth, TextLayout::unlimited});
}

static bool hasWrappingTitleOnly(const UIButton& button) {
    const UILabel& title = *button.titleLabel();
    return !title.text().empty() && title.numberOfLines() != 1 && !button.currentImage();
}

static CGSize sizeOfWrappingButton(const UIButton& button, double width) {
    const UIEdgeInsets &content = button.contentEdgeInsets(), &title = button.titleEdgeInsets();
    const double beside = content.left + content.right + title.left + title.right;
    const CGSize text = FUEMultiLineView::sizeOfLabel(*button.titleLabel(), width - beside);
    return {text.width + beside, text.height + content.top + content.bottom + title.top + title.bottom};
}

CGSize FUEMultiLineView::sizeOfWholeTable(UITableView& table, double width) {
    const CGRect frame = table.frame();
    table.setFrame({0, 0, width, 0});
    table.reloadData();
    const double height = table.contentSize().height;
    table.setFrame(frame);
    return {width, height};
}

static CGSize sizeOfViewInLine(UIView& view, double width) {
    if (const auto* label = dynamic_cast<UILabel*>(&view)) return FUEMultiLineView::sizeOfLabel(*label, width);
    if (auto* table = dynamic_cast<UITableView*>(&view)) return FUEMultiLineView::sizeOfWholeTable(*table, width);
    const auto* button = dynamic_cast<UIButton*>(&view);
    if (button && hasWrappingTitleOnly(*button) && !dynamic_cast<FUEMultiLineButtonImplementsSizeThatFits*>(&view))
        return sizeOfWrappingButton(*button, width);
    return view.sizeThatFits({width, TextLayout::unlimited});
}

// One line

namespace {

/// Measures its views when it is made, one after the other against the width that is still free. Then it can share out the rest.
class FUEMultiLineViewLine {
public:
    using Metric = FUEMultiLineViewMetric;
    FUEMultiLineViewLine(FUEMultiLineView::Line elements, double maxWidth) : maxWidth_(maxWidth) {
        for (auto& element : elements) items_.push_back({std::move(element)});
        measure();
    }

    double height() const { return height_; }
    double width(bool withFlexibleSpace) const { return width_ + (withFlexibleSpace ? flexibleWidth() : 0); }

    void layOut(CGPoint origin) {
        placeViews(origin);
        alignOnBaseline();
    }

private:
    struct Item {
        FUEMultiLineView::Element element;
        CGSize size = {};
        bool standsOnBaseline = false;

        bool is(Metric::Type type) const { return metric() && metric()->type == type; }
        const Metric* metric() const { return std::get_if<Metric>(&element); }
        UIView* view() const { return metric() ? nullptr : std::get<std::shared_ptr<UIView>>(element).get(); }
    };

    void measure() {
        double free = maxWidth_;
        for (auto& item : items_)
            if (item.is(Metric::Space) || item.is(Metric::MinimumDimension)) free -= item.metric()->value;
        double minimumWidth = 0;
        bool onBaseline = false;
        for (auto& item : items_) {
            if (item.is(Metric::Space)) width_ += item.metric()->value;
            if (item.is(Metric::MinimumDimension)) minimumWidth = std::max(minimumWidth, item.metric()->value);
            if (item.is(Metric::VerticalAlignment)) onBaseline = item.metric()->value == double(Metric::Baseline);
            if (item.is(Metric::FlexibleSpace) || item.is(Metric::FlexibleEdges)) ++numberOfFlexibleSpacings_;
            if (!item.view()) continue;
            free += minimumWidth;  // was kept for this view
            const double available = std::max(free, 0.0);
            const CGSize wanted = sizeOfViewInLine(*item.view(), available);
            item.size = {std::min(available, std::max(std::exchange(minimumWidth, 0), std::ceil(wanted.width))), std::ceil(wanted.height)};
            item.standsOnBaseline = std::exchange(onBaseline, false) || dynamic_cast<UIImageView*>(item.view());
            free -= item.size.width;
            width_ += item.size.width;
            height_ = std::max(height_, item.size.height);
        }
    }

    double share() const { return numberOfFlexibleSpacings_ ? std::floor((maxWidth_ - width_) / numberOfFlexibleSpacings_) : 0; }
    double roundingError() const {
        return maxWidth_ - width_ - share() * numberOfFlexibleSpacings_;
    }  // goes to the first who takes a share

    double flexibleWidth() const {
        const auto spaces = std::count_if(items_.begin(), items_.end(), [](auto& item) { return item.is(Metric::FlexibleSpace); });
        return spaces ? double(spaces) * share() + roundingError() : 0;
    }

    void placeViews(CGPoint origin) {
        double x = 0, rest = roundingError();
        const auto takeShare = [&] { return share() + std::exchange(rest, 0); };
        for (size_t i = 0; i < items_.size(); ++i) {
            const Item& item = items_[i];
            if (item.is(Metric::Space)) x += item.metric()->value;
            if (item.is(Metric::FlexibleSpace)) x += takeShare();
            if (!item.view()) continue;
            CGRect frame(origin.x + std::ceil(x), origin.y, std::ceil(item.size.width), item.size.height);
            if (i > 0 && items_[i - 1].is(Metric::FlexibleEdges)) frame.width += takeShare();
            if (i + 1 < items_.size() && items_[i + 1].is(Metric::FlexibleEdges)) frame.width += takeShare();
            item.view()->setFrame(frame);
            item.view()->setHidden(item.size.width == 0 && !dynamic_cast<UIButton*>(item.view()));
            x += item.size.width;
        }
    }

    void alignOnBaseline() {
        std::optional<double> baseline;
        for (auto& item : items_)
            if (const auto* label = dynamic_cast<UILabel*>(item.view()); label && !label->isHidden())
                baseline = std::max(baseline.value_or(0), label->frame().maxY() + label->font().descender());
        if (!baseline) return;
        for (auto& item : items_) {
            if (!item.standsOnBaseline) continue;
            const auto* label = dynamic_cast<UILabel*>(item.view());
            const double bottom = std::floor(*baseline - (label ? label->font().descender() : 0));
            const CGRect frame = item.view()->frame();
            item.view()->setFrame(frame.movedBy(0, bottom - frame.maxY()));
        }
    }

    const double maxWidth_;
    std::vector<Item> items_;
    double width_ = 0, height_ = 0;
    int numberOfFlexibleSpacings_ = 0;
};

FUEMultiLineView::Line elementsOfLine(const FUEMultiLineView::Lines::value_type& entry) {
    if (const auto* view = std::get_if<std::shared_ptr<UIView>>(&entry)) return {*view};
    const auto* line = std::get_if<FUEMultiLineView::Line>(&entry);
    return line ? *line : FUEMultiLineView::Line();
}

}  // namespace

// All lines

void FUEMultiLineView::setLines(Lines lines) {
    lines_ = std::move(lines);
    setNeedsLayout();
}

CGSize FUEMultiLineView::sizeOfContentsWithSize(CGSize size, bool shouldLayout) const {
    const UIEdgeInsets insets = edgeInsets();
    CGSize contents;
    double minimumHeight = 0;
    for (auto& entry : lines()) {
        if (const auto* metric = std::get_if<Metric>(&entry)) {
            if (metric->type == Metric::MinimumDimension) minimumHeight = metric->value;
            if (metric->type == Metric::Space) contents.height += metric->value;
            continue;
        }
        FUEMultiLineViewLine line(elementsOfLine(entry), size.width - insets.left - insets.right);
        if (shouldLayout) line.layOut({insets.left, insets.top + contents.height});
        contents.width = std::ceil(std::max(contents.width, line.width(!ignoreFlexibilityInSizeThatFits)));
        contents.height = std::ceil(contents.height + std::max(line.height(), std::exchange(minimumHeight, 0)));
    }
    return {contents.width + insets.left + insets.right, contents.height + insets.top + insets.bottom};
}

void FUEMultiLineView::layoutSubviews() {
    UIView::layoutSubviews();
    sizeOfContentsWithSize(bounds().size(), true);
    if (debugColorizeSubviews) {
        const auto level = [] { return (64 + randomBelow(128)) / 255.0; };
        for (auto& view : viewsOfLines()) view->setBackgroundColor(UIColor::colorWithRed(level(), level(), level()));
    }
    if (shouldLayoutForRTL && typeid(*this) == typeid(FUEMultiLineView)) fue_relayoutSubviewsForRTL(*this);
}

std::vector<std::shared_ptr<UIView>> FUEMultiLineView::viewsOfLines() const {
    std::vector<std::shared_ptr<UIView>> views;
    for (auto& entry : lines())
        for (auto& element : elementsOfLine(entry))
            if (const auto* view = std::get_if<std::shared_ptr<UIView>>(&element); view && *view) views.push_back(*view);
    return views;
}

void FUEMultiLineView::setHighlighted(bool highlighted) {
    for (auto& entry : lines()) {
        if (!std::holds_alternative<Line>(entry)) continue;
        for (auto& element : std::get<Line>(entry)) {
            const auto* view = std::get_if<std::shared_ptr<UIView>>(&element);
            if (auto* label = view ? dynamic_cast<UILabel*>(view->get()) : nullptr) label->setHighlighted(highlighted);
        }
    }
}

void FUEMultiLineView::setFlattenAccessibilityLabels(bool flatten) {
    flattenAccessibilityLabels_ = flatten;
    setAccessibilityTraits(flatten ? UIAccessibilityTraitStaticText : UIAccessibilityTraitNone);
    setIsAccessibilityElement(flatten);
}

std::optional<std::string> FUEMultiLineView::accessibilityLabel() const {
    if (!flattenAccessibilityLabels_) return UIView::accessibilityLabel();
    std::string all;
    for (auto& view : viewsOfLines())
        if (const auto label = view->accessibilityLabel(); label && !label->empty()) all += (all.empty() ? "" : ", ") + *label;
    return all;
}

}  // namespace dulm

/*
 * Keeps a row of equally wide labels and the index of the chosen one, which is corrected whenever
 * a label is put in or taken out. Changing the choice merely asks for a layout, and layoutSubviews
 * does the colouring, so the look follows from the index and the tint alone. Setting the index
 * from code sends no UIControlEventValueChanged here; a lifted finger that changes it does.
 */
#include "platform/ui/segmented_control.h"

namespace dulm {

constexpr double padding = 12, height = 29;

UISegmentedControl::UISegmentedControl(const std::vector<std::string>& titles) {
    layer()->setCornerRadius(4);
    layer()->setBorderWidth(1);
    setClipsToBounds(true);
    for (auto& title : titles) insertSegmentWithTitle(title, labels_.size());
    // The width depends on the labels, so they have to be in place before this.
    setFrame(CGRect({}, UISegmentedControl::sizeThatFits({})));
}

void UISegmentedControl::insertSegmentWithTitle(const std::string& title, size_t index) {
    auto label = make<UILabel>();
    label->setText(title);
    label->setFont(UIFont::systemFontOfSize(13));
    label->setTextAlignment(NSTextAlignmentCenter);
    index = std::min(index, labels_.size());
    labels_.insert(labels_.begin() + ptrdiff_t(index), label);
    addSubview(label);
    // A title put in at or before the chosen one moves it along: with 1 chosen, inserting at 1
    // makes it 2.
    if (selected_ != none && index <= selected_) ++selected_;
}

void UISegmentedControl::removeSegmentAtIndex(size_t index) {
    labels_.at(index)->removeFromSuperview();
    labels_.erase(labels_.begin() + ptrdiff_t(index));
    // With 2 chosen, removing 0 leaves 1 chosen and removing 2 leaves none. As none is the largest
    // number, it needs its own check, or it would be counted down as well.
    if (selected_ == index)
        selected_ = none;
    else if (selected_ != none && index < selected_)
        --selected_;
    setNeedsLayout();
}

void UISegmentedControl::setSelectedSegmentIndex(size_t index) {
    selected_ = index < labels_.size() ? index : none;
    setNeedsLayout();
}

void UISegmentedControl::touchesEnded(const UITouches& touches, const UIEvent& event) {
    // Targets told below may let go of the control, which has to last until the end.
    const auto alive = strong(this);
    const CGPoint at = touches.front()->locationInView(this);
    const size_t before = selected_;
    if (isTracking() && pointInside(at, &event))
        for (size_t i = 0; i < labels_.size(); ++i)
            if (labels_[i]->frame().contains(at)) setSelectedSegmentIndex(i);
    UIControl::touchesEnded(touches, event);
    if (selected_ != before) sendActionsForControlEvents(UIControlEventValueChanged, &event);
}

void UISegmentedControl::layoutSubviews() {
    const UIColor tint = tintColor();
    layer()->setBorderColor(tint);
    for (size_t i = 0; i < labels_.size(); ++i) {
        const double width = bounds().width / double(labels_.size());
        labels_[i]->setFrame({double(i) * width, 0, width, bounds().height});
        labels_[i]->setTextColor(i == selected_ ? UIColor::whiteColor() : tint);
        labels_[i]->setBackgroundColor(i == selected_ ? std::optional(tint) : std::nullopt);
    }
}

CGSize UISegmentedControl::sizeThatFits(CGSize) const {
    double widest = 0;
    for (auto& label : labels_) widest = std::max(widest, label->sizeThatFits({}).width);
    return {(widest + 2 * padding) * double(labels_.size()), height};
}

}  // namespace dulm

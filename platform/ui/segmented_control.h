/*
 * A control whose labels are its one store of titles, with an index into them for the choice. A
 * bad index is clamped on insertion and clears the choice on selection, while the methods that use
 * at() throw std::out_of_range.
 */
#pragma once
#include "platform/ui/control.h"
#include "platform/ui/label.h"

namespace dulm {

/// A row of titles of which one is chosen.
class UISegmentedControl : public UIControl {
public:
    static constexpr size_t none = SIZE_MAX;  // UISegmentedControlNoSegment
    explicit UISegmentedControl(const std::vector<std::string>& titles = {});

    size_t numberOfSegments() const { return labels_.size(); }
    void insertSegmentWithTitle(const std::string& title, size_t index);
    void removeSegmentAtIndex(size_t index);
    std::string titleForSegmentAtIndex(size_t index) const { return labels_.at(index)->text(); }
    void setTitle(const std::string& title, size_t index) { labels_.at(index)->setText(title); }
    size_t selectedSegmentIndex() const { return selected_; }
    void setSelectedSegmentIndex(size_t index);

    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override;
    void tintColorDidChange() override { setNeedsLayout(); }

private:
    std::vector<std::shared_ptr<UILabel>> labels_;
    // Either none or less than labels_.size(); whatever changes labels_ has to keep it so.
    size_t selected_ = none;
};

}  // namespace dulm

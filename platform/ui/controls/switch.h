#pragma once
#include "platform/ui/control.h"

namespace dulm {

/// On or off. Tells "value changed" when a finger switches it, and nothing when code does.
class UISwitch : public UIControl {
public:
    explicit UISwitch(const CGRect& frame = {});  // it has only one size

    bool isOn() const { return on_; }
    void setOn(bool on, bool animated = false);

    void endTrackingWithTouch(const UITouch& touch, const UIEvent& event) override;
    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override;
    CGSize intrinsicContentSize() const override { return sizeThatFits({}); }
    std::optional<std::string> accessibilityValue() const override { return on_ ? "1" : "0"; }

private:
    bool on_ = false;
    const std::shared_ptr<UIView> track_ = make<UIView>(), thumb_;
};

}  // namespace dulm

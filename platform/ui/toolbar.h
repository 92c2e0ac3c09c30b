#pragma once
#include "platform/ui/bar_button_item.h"
#include "platform/ui/button.h"

namespace dulm {

/// The button that shows a bar's item, and follows it.
class UIBarButton : public UIButton {
public:
    explicit UIBarButton(std::shared_ptr<UIBarButtonItem> item) : item_(std::move(item)) {}
    const std::shared_ptr<UIBarButtonItem>& item() const { return item_; }
    std::optional<std::string> accessibilityLabel() const override;
    std::optional<std::string> accessibilityIdentifier() const override { return item_->accessibilityIdentifier(); }

protected:
    void didMake() override;
    void tintColorDidChange() override;

private:
    void follow();
    void press();
    const std::shared_ptr<UIBarButtonItem> item_;
};

/// A row of items, as a rule at the bottom of the screen.
class UIToolbar : public UIView {
public:
    using UIView::UIView;
    const std::vector<std::shared_ptr<UIBarButtonItem>>& items() const { return items_; }
    void setItems(std::vector<std::shared_ptr<UIBarButtonItem>> items);
    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override { return {size.width, 44}; }

private:
    std::vector<std::shared_ptr<UIBarButtonItem>> items_;
    std::vector<std::shared_ptr<UIView>> shown_;  // one for each
};

}  // namespace dulm

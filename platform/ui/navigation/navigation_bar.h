#pragma once
#include "platform/ui/navigation_item.h"

namespace dulm {

enum UIBarStyle { UIBarStyleDefault, UIBarStyleBlack };

/// The bar above a stack of screens. Shows the last of its items and follows it: title, buttons, and the way back to the item
/// before. Its background reaches up to the top of its superview, under the status bar. Main thread.
class UINavigationBar : public UIView {
public:
    static constexpr double standardHeight = 44;
    using Items = std::vector<std::shared_ptr<UINavigationItem>>;
    explicit UINavigationBar(const CGRect& frame = {});

    const Items& items() const { return items_; }
    void setItems(Items items);
    std::shared_ptr<UINavigationItem> topItem() const { return items_.empty() ? nullptr : items_.back(); }
    std::shared_ptr<UINavigationItem> backItem() const { return items_.size() < 2 ? nullptr : items_[items_.size() - 2]; }
    std::optional<UIAction> backAction;

    // The buttons have the tint colour.
    Property<UIBarStyle> barStyle = UIBarStyleDefault;
    Property<std::optional<UIColor>> barTintColor;  // of the background
    Property<bool> translucent = true;
    Property<TextAttributes> titleTextAttributes;

    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override { return {size.width, standardHeight}; }

protected:
    void didMake() override;

private:
    using Views = std::vector<std::shared_ptr<UIView>>;
    void follow();
    void showItem();
    Views viewsOf(const UINavigationItem::Items& items);
    std::shared_ptr<UIBarButtonItem> backButtonItem();
    std::shared_ptr<UIView> titleLabel() const;
    double placeButtons(const Views& views, bool fromRight);

    Items items_;
    std::shared_ptr<NSObject> watcher_;  // of what shows now
    const std::shared_ptr<UIView> background_ = make<UIView>(), line_ = make<UIView>();
    Views left_, right_;
    std::shared_ptr<UIView> title_;
};

}  // namespace dulm

#pragma once
#include "platform/ui/button.h"
#include "ui/kit/state_navigation/header/header_protocols.h"

// The views that show bar button items in a `FUEUINavigationHeaderView`. Main thread.

namespace dulm {

/// For an item with a title or a picture. A title stands on a plate.
class FUEUINavigationHeaderButton : public UIButton {
public:
    explicit FUEUINavigationHeaderButton(std::shared_ptr<UIBarButtonItem> item);

    UIEdgeInsets backgroundEdgeInsets;
    bool hasTitle() const { return !titleForState(UIControlStateNormal).value_or("").empty(); }
    void follow(const UIBarButtonItem& item, FUEUIBarButtonItemKey changedKey);
    CGRect backgroundRectForBounds(const CGRect& bounds) const override { return bounds.insetBy(backgroundEdgeInsets); }

protected:
    void didMake() override;

private:
    void didTap(UIControl& sender, const UIEvent& event);

    const std::shared_ptr<UIBarButtonItem> item_;
};

/// Around an item's own view.
class FUEUINavigationHeaderCustomView : public UIView {
public:
    explicit FUEUINavigationHeaderCustomView(std::shared_ptr<UIView> customView) { setCustomView(std::move(customView)); }

    const std::shared_ptr<UIView>& customView() const { return customView_; }
    void setCustomView(std::shared_ptr<UIView> view);
    UIEdgeInsets contentEdgeInsets;

    CGSize sizeThatFits(CGSize size) const override;
    void layoutSubviews() override;

private:
    std::shared_ptr<UIView> customView_;
};

/// One of the two.
std::shared_ptr<UIView> viewFromBarButtonItem(const std::shared_ptr<UIBarButtonItem>& item);

}  // namespace dulm

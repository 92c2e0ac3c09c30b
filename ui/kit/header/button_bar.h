#pragma once
#include "platform/ui/navigation_item.h"
#include "ui/kit/core/bar_button.h"
#include "ui/kit/header/kvo_forwarder.h"

namespace dulm {

class FUEButtonBar;

enum FUEButtonBarLayoutHints : unsigned { FUEButtonBarLayoutHintFirst = 1, FUEButtonBarLayoutHintLast = 2 };

class FUEButtonBarDelegate {
public:
    virtual ~FUEButtonBarDelegate() = default;
    virtual std::shared_ptr<UIView> buttonBarViewForItem(FUEButtonBar&, UIBarButtonItem&, unsigned layoutHints) = 0;  // null: none
};

/// Off: an action's sender is the item. On: the button, but in bars that ask for the system's way.
bool& FUEButtonBarPassesButtonAsSender();

/// A row of views for bar items, from its left or its right edge. It follows each item's title, picture and `enabled`, which may
/// change on any thread. Main thread.
class FUEButtonBar : public UIView {
public:
    using Items = UINavigationItem::Items;
    enum LayoutDirection { FromLeft, FromRight };
    using UIView::UIView;

    const Items& buttonItems() const { return items_; }
    void setButtonItems(Items items);
    std::shared_ptr<FUEButtonBarDelegate> delegate() const { return delegate_.lock(); }
    void setDelegate(const std::shared_ptr<FUEButtonBarDelegate>& delegate);  // held weakly; without one the builder makes the views
    const std::shared_ptr<FUEButtonBarDelegate>& builder() const { return builder_; }
    void setBuilder(std::shared_ptr<FUEButtonBarDelegate> builder);  // becomes the delegate, too
    LayoutDirection layoutDirection() const { return direction_; }
    void setLayoutDirection(LayoutDirection direction);
    double buttonTitleBaseline() const { return baseline_; }
    void setButtonTitleBaseline(double y);  // 0: titles stay in the middle
    bool hotfix_enableUIKitTargetActionBehavior = false;

    void reloadButtonViews();
    void didTapButton(UIControl& button, const UIEvent& event);  // the action for whatever a delegate makes

    CGSize sizeThatFits(CGSize size) const override;
    void layoutSubviews() override;

private:
    struct Shown {
        UINavigationItem::Item item;
        std::shared_ptr<UIView> view;
    };
    void follow(const Shown& shown);
    void fit(const Shown& shown);
    void alignButtonBaseline(UIButton& button) const;

    Items items_;
    std::vector<Shown> shown_;
    std::shared_ptr<FUEKVOForwarder> forwarder_;
    std::weak_ptr<FUEButtonBarDelegate> delegate_;
    std::shared_ptr<FUEButtonBarDelegate> builder_;
    LayoutDirection direction_ = FromLeft;
    double baseline_ = 0;
};

class FUEButtonBarButton : public FUEBarButton {
public:
    CGSize sizeThatFits(CGSize size) const override;
};

/// Makes the usual views: the item's own, or a button of the kit.
class FUEBarButtonItemBuilder : public NSObject, public FUEButtonBarDelegate {
public:
    std::optional<UIColor> buttonTitleColor, buttonUnderlyingColor;
    std::shared_ptr<UIView> buttonBarViewForItem(FUEButtonBar& bar, UIBarButtonItem& item, unsigned layoutHints) override;
};

}  // namespace dulm

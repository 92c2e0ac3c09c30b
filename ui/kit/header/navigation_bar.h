#pragma once
#include "ui/kit/header/button_bar.h"

namespace dulm {

// How much larger the title may get in a tall bar; at least 1.
double fue_maximumTitleScaleFactor(UINavigationItem& item);
void fue_setMaximumTitleScaleFactor(UINavigationItem& item, double factor);

/// The bar in a flexible header: a title between two rows of buttons. It is set like a navigation item, or mirrors one, which may
/// change on any thread. Title and pictures have its tint. Main thread.
class FUENavigationBar : public UIView {
public:
    using Item = UINavigationItem::Item;
    using Items = UINavigationItem::Items;
    using UIView::UIView;

    /// Takes all its values now and whenever they change; they stay when it is let go of.
    void observeNavigationItem(std::shared_ptr<UINavigationItem> item);
    void unobserveNavigationItem() { observeNavigationItem(nullptr); }

    std::string title() const { return titleLabel_->text(); }
    void setTitle(const std::string& title);
    const std::shared_ptr<UIView>& titleView() const { return titleView_; }
    void setTitleView(std::shared_ptr<UIView> view);
    UIFont titleFont = UIFont::boldSystemFontOfSize(20);  // from the next layout on
    double maximumTitleScaleFactor() const { return maximumTitleScaleFactor_; }
    void setMaximumTitleScaleFactor(double factor);  // above 1, the title also stands at the bottom

    const Items& leftBarButtonItems() const { return leftItems_; }
    void setLeftBarButtonItems(Items items) { changeLeftBar(leftItems_, std::move(items)); }
    const Items& rightBarButtonItems() const { return rightButtonBar_->buttonItems(); }
    void setRightBarButtonItems(Items items);
    Item leftBarButtonItem() const { return leftItems_.empty() ? nullptr : leftItems_.front(); }
    void setLeftBarButtonItem(const Item& item) { setLeftBarButtonItems(item ? Items{item} : Items()); }
    Item rightBarButtonItem() const { return rightBarButtonItems().empty() ? nullptr : rightBarButtonItems().front(); }
    void setRightBarButtonItem(const Item& item) { setRightBarButtonItems(item ? Items{item} : Items()); }
    const Item& backBarButtonItem() const { return backItem_; }
    void setBackBarButtonItem(Item item) { changeLeftBar(backItem_, std::move(item)); }
    bool hidesBackButton() const { return hidesBackButton_; }
    void setHidesBackButton(bool hides) { changeLeftBar(hidesBackButton_, hides); }
    bool leftItemsSupplementBackButton() const { return supplementsBackButton_; }  // else they take its place
    void setLeftItemsSupplementBackButton(bool supplement) { changeLeftBar(supplementsBackButton_, supplement); }

    const std::optional<UIColor>& barButtonTitleColor() const { return builder_->buttonTitleColor; }
    void setBarButtonTitleColor(std::optional<UIColor> color) { changeBuilder(builder_->buttonTitleColor, std::move(color)); }
    const std::optional<UIColor>& barButtonUnderlyingColor() const { return builder_->buttonUnderlyingColor; }
    void setBarButtonUnderlyingColor(std::optional<UIColor> color) { changeBuilder(builder_->buttonUnderlyingColor, std::move(color)); }
    using ButtonBarDelegate = std::shared_ptr<FUEButtonBarDelegate>;  // makes the views of one side; held weakly
    ButtonBarDelegate leftButtonBarDelegate() const { return leftButtonBar_->delegate(); }
    void setLeftButtonBarDelegate(const ButtonBarDelegate& delegate) { leftButtonBar_->setDelegate(delegate); }
    ButtonBarDelegate rightButtonBarDelegate() const { return rightButtonBar_->delegate(); }
    void setRightButtonBarDelegate(const ButtonBarDelegate& delegate) { rightButtonBar_->setDelegate(delegate); }
    bool hotfix_enableUIKitTargetActionBehavior() const { return leftButtonBar_->hotfix_enableUIKitTargetActionBehavior; }
    void setHotfix_enableUIKitTargetActionBehavior(bool enable);
    FUEButtonBar& leftButtonBar() const { return *leftButtonBar_; }
    FUEButtonBar& rightButtonBar() const { return *rightButtonBar_; }

    CGSize sizeThatFits(CGSize size) const override { return {size.width, FUEBarHeight()}; }
    void layoutSubviews() override;
    void tintColorDidChange() override { titleLabel_->setTextColor(tintColor()); }
    std::optional<Elements> accessibilityElements() const override;

protected:
    void didMake() override;

private:
    template <class T>
    void changeLeftBar(T& place, T value) {
        place = std::move(value);
        leftButtonBar_->setButtonItems(buttonItemsForLeftBar());
        setNeedsLayout();
    }
    void changeBuilder(std::optional<UIColor>& place, std::optional<UIColor> color);
    Items buttonItemsForLeftBar() const;
    void showTitleView(std::shared_ptr<UIView> view);
    void layOutButtonBars();
    void layOutTitle();
    bool titleStandsAtBottom() const { return maximumTitleScaleFactor_ > 1; }
    double baselineOfButtonTitles() const;

    const std::shared_ptr<UILabel> titleLabel_ = make<UILabel>();
    std::shared_ptr<UIView> titleView_;
    const std::shared_ptr<FUEBarButtonItemBuilder> builder_ = make<FUEBarButtonItemBuilder>();
    const std::shared_ptr<FUEButtonBar> leftButtonBar_ = make<FUEButtonBar>(), rightButtonBar_ = make<FUEButtonBar>();
    Items leftItems_;
    Item backItem_;
    bool hidesBackButton_ = false, supplementsBackButton_ = false;
    double maximumTitleScaleFactor_ = 1;
    std::shared_ptr<UINavigationItem> observedItem_;
    std::shared_ptr<FUEKVOForwarder> forwarder_;
};

/// One bar over another. The upper one gets the room that is left, and leaves at the top when there is too little.
class NRVHeaderStackView : public UIView {
public:
    using UIView::UIView;
    const std::shared_ptr<UIView>& topBar() const { return topBar_; }
    void setTopBar(std::shared_ptr<UIView> bar) { replace(topBar_, std::move(bar)); }
    const std::shared_ptr<UIView>& bottomBar() const { return bottomBar_; }
    void setBottomBar(std::shared_ptr<UIView> bar) { replace(bottomBar_, std::move(bar)); }
    CGSize sizeThatFits(CGSize size) const override;
    void layoutSubviews() override;

private:
    void replace(std::shared_ptr<UIView>& place, std::shared_ptr<UIView> bar);
    std::shared_ptr<UIView> topBar_, bottomBar_;
};
using FUEBarStackView = NRVHeaderStackView;

}  // namespace dulm

#pragma once
#include "platform/ui/image_view.h"
#include "platform/ui/navigation_item.h"
#include "ui/kit/navigation/header/header_layout.h"
#include "ui/kit/navigation/transitions/transitioning.h"

namespace dulm {

class FUENavigationHeaderView;

inline constexpr const char* kFUETransitionNavHeaderBackgroundKey = "kFUETransitionNavHeaderBackgroundKey";
inline constexpr const char* kFUETransitionNavHeaderTitleKey = "kFUETransitionNavHeaderTitleKey";

/// A screen's own background of its header that wants to follow it. It may also be a `FUETransitioning`.
class FUENavigationCustomHeaderBackground {
public:
    virtual ~FUENavigationCustomHeaderBackground() = default;
    virtual void navigationHeaderViewDidChangeState(unsigned /*state*/) {}
    virtual void navigationHeaderViewDidLayoutSubviewsWithLayout(FUENavigationHeaderView&, const FUENavigationHeaderLayout&) {}
};

/// Such a background: a picture that fades as the header shrinks.
class FUENavigationHeaderBackgroundImageView : public UIImageView, public FUENavigationCustomHeaderBackground {
public:
    using UIImageView::UIImageView;
    void navigationHeaderViewDidLayoutSubviewsWithLayout(FUENavigationHeaderView&, const FUENavigationHeaderLayout& layout) override {
        setAlpha(std::clamp(layout.fractionHeightGrowth, 0.0, 1.0));
    }
};

/// A plain colour that can be lent to a transition.
class FUETransitionableView : public UIView, public FUETransitioningViewCopying {
public:
    using UIView::UIView;
    std::shared_ptr<UIView> transitioningCopy() override;
    FUETransitioningViewLayout incomingLayout() const { return {superview(), bounds(), center()}; }
};

/// The hairline under a header.
class FUENavigationHeaderBevelView : public UIView {
public:
    const std::optional<UIColor>& strokeColor() const { return strokeColor_; }
    void setStrokeColor(std::optional<UIColor> color);
    bool drawsItself() const override { return true; }
    void drawRect(CGContext& context, const CGRect& rect) override;

private:
    std::optional<UIColor> strokeColor_;
};

/// The header above one screen of a `FUENavigationController`: background, banner, title and the views of the bar items. It shows
/// what it is told; watching the item and the scroll view is its owners' business. Main thread.
class FUENavigationHeaderView : public UIView, public FUETransitioning {
public:
    using Views = std::vector<std::shared_ptr<UIView>>;
    enum State : unsigned { ContentIsScrolledUnder = 2 };
    enum class ItemKey { CustomView, Enabled, Image, Title, AccessibilityLabel, AccessibilityValue };
    explicit FUENavigationHeaderView(const CGRect& frame = {}, FUENavigationStyle style = {});

    /// Takes the title view and the items' own views out of the item (`fue_takeView`).
    void updateViewWithNavigationItem(UINavigationItem& item);
    void updateTitle(UINavigationItem& item);  // the buttons stay, for a finger may be on one
    void updateBarButtonItem(UIBarButtonItem& item, const UINavigationItem& navigationItem, ItemKey changed);
    void updateNavigationStyle(FUENavigationStyle style);
    void setBannerView(std::shared_ptr<UIView> view);
    void setCustomBackgroundView(std::shared_ptr<UIView> view);
    unsigned headerViewState() const { return state_; }
    void setHeaderViewState(unsigned state);
    void setShadowEnabled(bool enabled);  // where the style leaves it open

    const FUENavigationStyle& style() const { return style_; }
    const std::shared_ptr<UILabel>& titleLabel() const { return titleLabel_; }  // null without a title, and under a title view
    const std::shared_ptr<UIView>& titleView() const { return titleView_; }
    const Views& leftBarViews() const { return leftBarViews_; }  // from the edge inwards
    const Views& rightBarViews() const { return rightBarViews_; }
    const std::shared_ptr<UIView>& statusBarBackgroundView() const { return statusBarBackgroundView_; }
    const std::shared_ptr<FUETransitionableView>& defaultBackgroundView() const { return defaultBackgroundView_; }
    const std::shared_ptr<UIView>& customBackgroundView() const { return customBackgroundView_; }

    void layoutSubviews() override;
    std::shared_ptr<UIView> hitTest(CGPoint point, const UIEvent* event) override;
    std::optional<Elements> accessibilityElements() const override;

    // It lends its own parts in a pop and takes them in a push; all else is up to the custom background.
    static Keys transitioningViewKeys() { return {kFUETransitionNavHeaderBackgroundKey, kFUETransitionNavHeaderTitleKey}; }
    void willBeginTransition(FUETransition& transition, UIViewController* to) override;
    void didEndTransition(FUETransition& transition, UIViewController* to) override;
    Keys outgoingTransitioningViewKeysForTransition(FUETransition& transition) override;
    std::shared_ptr<UIView> outgoingTransitioningViewForKey(const std::string& key, FUETransition& transition) override;
    void transitionWillRemoveTransitioningView(FUETransition& transition, UIView& copy, const std::string& key) override;
    void transitionDidRemoveTransitioningView(FUETransition& transition, UIView& copy, const std::string& key) override;
    Keys incomingTransitioningViewKeysForTransition(FUETransition& transition) override;
    std::optional<FUETransitioningViewLayout> incomingTransitioningViewLayoutForKey(const std::string& key, FUETransition& transition,
                                                                                    UIView& copy, const CGRect& containerBounds) override;
    void transitionWillAddTransitioningView(FUETransition& transition, UIView& copy, const std::string& key) override;
    void transitionDidAddTransitioningView(FUETransition& transition, UIView& copy, const std::string& key) override;
    bool transitionShouldReparentTransitioningView(FUETransition& transition, UIView& copy, const std::string& key) override;

private:
    void removeItemViews();
    void showTitle(const std::string& title);
    Views viewsFromBarButtonItems(const UINavigationItem::Items& items);
    std::shared_ptr<UIView> viewFromBarButtonItem(const UINavigationItem::Item& item) const;
    void replaceSubview(std::shared_ptr<UIView>& place, std::shared_ptr<UIView> view, const UIView& above);
    void updateViewWithStyle();
    void updateTitleLabelWithStyle();
    void updateBevel();
    void showShadow(bool shown);
    void applyLayout(const FUENavigationHeaderItemLayout& layout, UIView& barView) const;
    bool shouldAlignTextButtonsWithTitle() const;
    std::shared_ptr<FUETransitioning> background() const { return orStandardAnswers<FUETransitioning>(customBackgroundView_); }

    FUENavigationStyle style_;
    unsigned state_ = 0;
    const std::shared_ptr<FUETransitionableView> defaultBackgroundView_ = make<FUETransitionableView>(bounds());
    const std::shared_ptr<UIView> statusBarBackgroundView_ = make<UIView>();
    std::shared_ptr<UIView> customBackgroundView_, bannerView_, titleView_;
    std::shared_ptr<FUENavigationHeaderBevelView> bevelView_;
    std::shared_ptr<UILabel> titleLabel_;
    Views leftBarViews_, rightBarViews_;
};

}  // namespace dulm

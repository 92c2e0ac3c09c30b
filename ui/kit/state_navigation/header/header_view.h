#pragma once
#include "platform/ui/image_view.h"
#include "platform/ui/label.h"
#include "ui/kit/state_navigation/header/header_protocols.h"

namespace dulm {

class FUEUINavigationHeaderButton;

/// The header that a `FUEUINavigationController` makes for a screen: a white bar with a title between two rows of buttons. With
/// horizontal margins it floats as a card. Main thread.
class FUEUINavigationHeaderView : public UIView,
                                  public FUEUIView,
                                  public FUEUINavigationUpdatableHeaderView,
                                  public FUEUINavigationHeaderViewTransition,
                                  public FUEUINavigationShadowedHeaderView {
public:
    using Views = std::vector<std::shared_ptr<UIView>>;
    explicit FUEUINavigationHeaderView(const CGRect& frame = {});

    // From back to front; the container holds title and buttons.
    const std::shared_ptr<UIImageView>& floatingHeaderView() const { return floatingHeaderView_; }
    const std::shared_ptr<UIView>& backgroundView() const { return backgroundView_; }
    const std::shared_ptr<UIImageView>& bottomShadowView() const { return bottomShadowView_; }
    const std::shared_ptr<UIView>& containerView() const { return containerView_; }
    void setContainerView(std::shared_ptr<UIView> view);  // the title label doesn't move into it
    const std::shared_ptr<UILabel>& titleLabel() const { return titleLabel_; }
    const std::shared_ptr<UIView>& titleView() const { return titleView_; }
    void setTitleView(std::shared_ptr<UIView> view);                 // in place of the label
    const Views& leftBarButtons() const { return leftBarButtons_; }  // the first one stands at the edge
    const Views& rightBarButtons() const { return rightBarButtons_; }

    double statusBarOffset() const { return statusBarOffset_; }  // how far it reaches under the status bar
    void setStatusBarOffset(double offset);
    UIInterfaceOrientation interfaceOrientation() const override { return interfaceOrientation_; }
    void setInterfaceOrientation(UIInterfaceOrientation orientation) override;
    NSTextAlignment titleTextAlignment() const { return titleLabel_->textAlignment(); }
    void setTitleTextAlignment(NSTextAlignment alignment);  // left or centre

    bool showsHorizontalMargins() const { return showsHorizontalMargins_; }
    /// When nothing changes, neither callback is called.
    void setShowsHorizontalMargins(bool shows, bool animated, const Changes& animations = {}, Completion completion = {});
    void setBottomShadowHidden(bool hidden, bool animated) override;  // it is at first
    double bottomShadowOffset() const { return bottomShadowOffset_; }
    void setBottomShadowOffset(double offset) override;

    CGSize sizeThatFits(CGSize size) const override;
    void layoutSubviews() override;

    void viewControllerDidUpdateTitle(const std::string& title, const std::string& navigationItemTitle) override;  // two empty ones: stays
    void viewControllerDidUpdateTitleView(const std::shared_ptr<UIView>& view) override;
    void leftBarButtonItemAtIndex(size_t index, const UIBarButtonItem& item, FUEUIBarButtonItemKey changedKey) override;
    void rightBarButtonItemAtIndex(size_t index, const UIBarButtonItem& item, FUEUIBarButtonItemKey changedKey) override;
    void setLeftBarButtonItems(const UINavigationItem::Items& items, bool animated) override;
    void setRightBarButtonItems(const UINavigationItem::Items& items, bool animated) override;
    void updateWithTitle(const std::string& title, const UINavigationItem& navigationItem) override;

    // Only to another of its kind: the bar stands still, the buttons fade, and a title that changes moves aside.
    std::shared_ptr<UIView> containerViewForTransitionToHeaderView(UIView* next) override;
    void willTransitionToHeaderView(UIView* next, bool isPush, double duration) override;
    void animateTransitionToHeaderView(UIView* next, bool isPush) override;
    void didTransitionToHeaderView(UIView* next, bool isPush) override;

protected:
    /// A subclass with looks of its own makes one of its class.
    virtual std::shared_ptr<FUEUINavigationHeaderView> makeEmptyHeader(const CGRect& frame) const {
        return make<FUEUINavigationHeaderView>(frame);
    }

private:
    // header_view.cc
    bool isLow() const;
    double anchoredHeaderHeight() const;
    double heightForContainer() const;
    UIEdgeInsets insetsForContainerView() const;
    CGRect frameForContainer() const;
    UIColor headerBackgroundColor() const;
    UIFont titleFont() const;
    /// The next header of a screen that is pushed anew takes it away.
    bool holdsTitleView() const { return titleView_ && titleView_->superview() == containerView_; }
    bool showsShadow() const { return !bottomShadowHidden_ && !showsHorizontalMargins_; }
    void layoutContainer();
    void layoutBottomShadowView();
    double layoutLeftContent();  // each gives the edge that it leaves to the title
    double layoutRightContent();
    CGSize prepareBarButtonView(UIView& view, bool isEdgeMost, bool isLeft) const;
    void updateContentInsetsForHeaderButton(FUEUINavigationHeaderButton& button, bool isEdgeMost, bool isLeft) const;
    void adjustTitleToFitWidth(double width, double leftEdge);
    void adjustTitleViewToFitWidth(double width, double maxHeight, double leftEdge);
    static void animate(bool animated, double duration, const Changes& changes, Completion completion);

    // header_view_updates.cc
    Views viewsFromBarButtonItems(const UINavigationItem::Items& items);
    Views replaceBarButtons(const Views& old, const UINavigationItem::Items& withBarButtonItems, bool animated);
    void updateBarButton(UIView& view, const UIBarButtonItem& withObject, FUEUIBarButtonItemKey forKey);
    Views titleViews() const;  // the label, and the title view if there is one
    bool showsSameTitleAs(const FUEUINavigationHeaderView& other) const;
    void setAlphaOfButtonsAndShadow(double alpha);
    void endHandOver();

    const std::shared_ptr<UIImageView> floatingHeaderView_, bottomShadowView_;
    const std::shared_ptr<UIView> backgroundView_;
    const std::shared_ptr<UILabel> titleLabel_ = make<UILabel>();
    std::shared_ptr<UIView> containerView_, titleView_;
    Views leftBarButtons_, rightBarButtons_;
    UIInterfaceOrientation interfaceOrientation_;
    double statusBarOffset_ = 0, bottomShadowOffset_ = 0;
    bool showsHorizontalMargins_ = false, bottomShadowHidden_ = true, performingTitleTransition_ = false;
};

}  // namespace dulm

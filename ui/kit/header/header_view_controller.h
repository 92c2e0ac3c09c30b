/*
 * Declares a container that holds one content screen and a flexible header, with one interface for
 * hearing about back taps and one for hearing that the header moved. Wishes travel from the
 * content's navigation item and configuration into the container's setters. Scrolling goes the
 * other way round: the scroll view's callbacks pass through the container into
 * `headerViewController`, and the header's new frame comes back through
 * `flexibleHeaderViewControllerFrameDidChange`. The bars are not kept here but reached through the
 * header navigation view, so bar state has one home.
 */
#pragma once
#include "ui/kit/header/header_configuration.h"
#include "ui/kit/header/header_navigation_view.h"

namespace dulm {

class FUEHeaderViewController;

// The container holds its delegate weakly, so whoever sets one must keep it alive. While it lives,
// a tap does nothing but call it, and popping is its own business; once it has gone, a tap on back
// pops again.
class FUEHeaderViewControllerDelegate {
public:
    virtual ~FUEHeaderViewControllerDelegate() = default;
    virtual void headerViewControllerDidTapBackButton(FUEHeaderViewController&, UIBarButtonItem&) = 0;  // instead of going back
};

/// Content that wants to hear whenever the header above it has moved.
class FUEFlexibleHeaderLayoutObserver {
public:
    virtual ~FUEFlexibleHeaderLayoutObserver() = default;
    // Called with the header already moved, so its frame can be read here for the new height.
    virtual void flexibleHeaderDidChangeLayout(NRVFlexibleHeaderView&) = 0;
};

/// Shows any screen under a flexible header with a navigation bar, a back button and perhaps a floating button. The screen says
/// what it wants by its navigation item and its `fue_headerConfig`. This container can be the delegate of its scroll view.
/// Main thread.
///
///     navigation->pushViewController(FUEHeaderViewControllerForContent(screen), true);
class FUEHeaderViewController : public UIViewController,
                                public FUEFlexibleHeaderParentViewController,
                                public FUEFlexibleHeaderViewLayoutDelegate,
                                public virtual UIScrollViewDelegate {
public:
    using Views = FUEHeaderConfiguration::Views;
    // Null is allowed: state restoration, for one, makes an empty container and gives it its
    // content afterwards.
    explicit FUEHeaderViewController(std::shared_ptr<UIViewController> content = nullptr) : content_(std::move(content)) {}

    const std::shared_ptr<UIViewController>& contentViewController() const { return content_; }
    // Null takes the content out and leaves the header empty. The old content gets its scroll
    // insets back, and later changes to its title or configuration no longer reach this header.
    void setContentViewController(std::shared_ptr<UIViewController> content);
    std::weak_ptr<FUEHeaderViewControllerDelegate> delegate;
    bool showsBackButton() const { return showsBackButton_; }
    /// False only gives the content's item back the back item that it came with; what hides the arrow is `hidesBackButton`.
    void setShowsBackButton(bool shows);
    void didTapBackButton(UIBarButtonItem& item);

    // These getters follow `headerViewController` and `headerNavigationView_` without a null
    // check. The constructor sets neither, so call them only on a container that `make` has
    // finished.
    const std::shared_ptr<NRVFlexibleHeaderView>& headerView() const { return headerViewController->headerView(); }
    const std::shared_ptr<FUEHeaderNavigationView>& headerNavigationView() const { return headerNavigationView_; }
    const std::shared_ptr<NRVHeaderStackView>& barStackView() const { return headerNavigationView_->barStackView(); }
    const std::shared_ptr<FUENavigationBar>& navigationBar() const { return headerNavigationView_->navigationBar(); }

    // What the content's configuration sets; who sets them here holds until that changes.
    bool headerViewInFrontOfContent() const { return headerViewInFrontOfContent_; }
    // Stores the flag and asks for no layout itself. With false the content begins where the
    // header ends, at 76 under a header 76 high, and can't move it by scrolling.
    void setHeaderViewInFrontOfContent(bool inFront) { headerViewInFrontOfContent_ = inFront; }
    const std::optional<UIColor>& tintColor() const { return tintColor_; }
    void setTintColor(std::optional<UIColor> color);
    // Empty means that nobody has chosen a style; then a black header background gives light
    // content. A set value wins over the background.
    std::optional<UIStatusBarStyle> statusBarStyle() const { return statusBarStyle_; }
    void setStatusBarStyle(std::optional<UIStatusBarStyle> style);
    const std::shared_ptr<UIView>& bottomBar() const { return barStackView()->bottomBar(); }
    void setBottomBar(std::shared_ptr<UIView> bar) { barStackView()->setBottomBar(std::move(bar)); }
    const std::shared_ptr<UIView>& floatingActionButton() const { return floatingActionButton_; }
    // The button's centre rides on the header's bottom edge: at y 200 under a header 200 high, at
    // 120 once that has shrunk to 120.
    void setFloatingActionButton(std::shared_ptr<UIView> button);
    double floatingActionButtonMargin() const { return floatingActionButtonMargin_; }
    void setFloatingActionButtonMargin(double margin);
    const Views& contentViews() const { return contentViews_; }
    // They stand in front of the header's own content view and behind its navigation view, so
    // titles and buttons stay on top.
    void setContentViews(Views views);
    bool showsOnlyContentViews() const { return headerNavigationView_->isHidden(); }
    // Hides the whole navigation view, and the bar stack in it with the bottom bar. That view's
    // hidden flag is the state, so there is no second copy to keep in step.
    void setShowsOnlyContentViews(bool only) { headerNavigationView_->setHidden(only); }
    const Views& touchForwardingViews() const { return touchForwardingViews_; }
    void setTouchForwardingViews(Views views);

    void viewDidLoad() override;
    void viewDidLayoutSubviews() override;
    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    void flexibleHeaderViewControllerFrameDidChange(NRVFlexibleHeaderViewController&, NRVFlexibleHeaderView& header) override;

    UIStatusBarStyle preferredStatusBarStyle() const override;
    bool prefersStatusBarHidden() const override;
    bool shouldAutorotate() const override;
    unsigned supportedInterfaceOrientations() const override;
    UIInterfaceOrientation preferredInterfaceOrientationForPresentation() const override;
    std::optional<Elements> accessibilityElements() const override;
    void encodeRestorableStateWithCoder(NSKeyedArchiver& coder) override;
    // Brings back the content and `showsBackButton`, which the container made for restoration
    // doesn't have yet.
    void decodeRestorableStateWithCoder(NSKeyedUnarchiver& coder) override;

    void scrollViewDidScroll(UIScrollView& view) override { headerViewController->scrollViewDidScroll(view); }
    void scrollViewDidEndDecelerating(UIScrollView& view) override { headerViewController->scrollViewDidEndDecelerating(view); }
    void scrollViewDidEndDragging(UIScrollView& view, bool willDecelerate) override {
        headerViewController->scrollViewDidEndDragging(view, willDecelerate);
    }
    // `target` goes on by reference, so a resting place that the header writes there reaches the
    // scroll view.
    void scrollViewWillEndDragging(UIScrollView& view, CGPoint velocity, CGPoint& target) override {
        headerViewController->scrollViewWillEndDragging(view, velocity, target);
    }

protected:
    void didMake() override;

private:
    void letGoOfContent();
    void forwardToContainer(FUEHeaderConfiguration& configuration);
    void forwardToHeader(FUEHeaderConfiguration& configuration);
    bool mayFollowContent(const char* key) const;
    void layoutContent();
    void showFloatingActionButton();
    void layoutFloatingActionButton();
    void updateAccessibility();

    std::shared_ptr<UIViewController> content_;
    UINavigationItem::Item originalBackItem_;
    // Belongs to the present content. Letting go of it ends what the old content's properties
    // could still deliver, even changes already queued for the main thread.
    std::shared_ptr<FUEKVOForwarder> forwarder_;
    std::shared_ptr<FUEHeaderNavigationView> headerNavigationView_;
    bool headerViewInFrontOfContent_ = true, showsBackButton_ = true;
    std::optional<UIColor> tintColor_;
    std::optional<UIStatusBarStyle> statusBarStyle_;
    std::shared_ptr<UIView> floatingActionButton_;
    double floatingActionButtonMargin_ = 0;
    Views contentViews_, touchForwardingViews_;
};

inline std::shared_ptr<FUEHeaderViewController> FUEHeaderViewControllerForContent(std::shared_ptr<UIViewController> content) {
    return make<FUEHeaderViewController>(std::move(content));
}

// For the content; null while it is in no such container.
std::shared_ptr<FUEHeaderViewController> fue_headerViewController(const UIViewController& content);
std::shared_ptr<NRVFlexibleHeaderView> fue_flexibleHeader(const UIViewController& content);

}  // namespace dulm

/*
 * Wraps one screen and owns the header controller for it, which answers for the header's view,
 * style and visibility. The screen's hooks and the scroll views feed that controller, so the state
 * of the header is not kept twice. The scroll view being tracked is held strongly and the
 * secondary ones weakly, and the insets of the primary one are refreshed whenever the screen is
 * about to show.
 */
#pragma once
#include "ui/kit/navigation/child_controller.h"
#include "ui/kit/navigation/header/header_controller.h"

namespace dulm {

/// Gives a screen a header: keeps it in step with the navigation item, tells it how the screen scrolls, and makes room for it in
/// the screen's scroll views. Main thread.
class FUEThickNavigationChildController : public NSObject, public FUENavigationChildController {
public:
    /// The style counts unless the screen has its own. The root has depth 1; all others get a back button.
    FUEThickNavigationChildController(std::shared_ptr<UIViewController> viewController, const FUENavigationStyle& style,
                                      size_t navigationDepth);

    std::shared_ptr<UIViewController> viewController() const override { return viewController_; }
    std::shared_ptr<UIView> headerView() const override { return headerController_->headerView(); }
    void reparentHeaderIfNeeded() override;
    void close() override;

    UIStatusBarStyle preferredStatusBarStyle() const override;
    UIStatusBarAnimation preferredStatusBarUpdateAnimation() const override;
    bool prefersStatusBarHidden() const override;

    void updateNavigationStyle() override;
    void updatePrimaryScrollView() override;
    void updateSecondaryScrollViews() override;
    void willShowViewController() override { updatePrimaryScrollViewInsets(); }
    bool isHeaderViewHidden() const override { return headerController_->isHeaderViewHidden(); }
    void setHeaderViewHidden(bool hidden, bool animated) override;
    void setShouldAdjustHeaderForScrollViewChanges(bool should) override;

protected:
    void didMake() override;

private:
    // Read from the header controller at each call, so there is no second copy here that could
    // fall out of step.
    const FUENavigationStyle& style() const { return headerController_->style(); }
    // Dereferenced without a check: the screen and its navigation item must exist.
    UINavigationItem& item() const { return *viewController_->navigationItem(); }
    // Follows the style in force at the moment of the call, so a change of style changes the
    // answer.
    bool screenDecidesStatusBar() const { return style().statusBarBehavior == FUENavigationStyle::StatusBarLeftToScreen; }
    UINavigationItem::Item backButtonItem(const UIColor& color) const;
    void showItem();
    void startObservingBarButtonItems();
    void stopObservingBarButtonItems();

    std::shared_ptr<UIScrollView> primaryScrollView() const;
    void startTrackingScrollView(std::shared_ptr<UIScrollView> scrollView);
    void stopTrackingScrollView();
    void observedScrollViewContentOffsetDidChange();
    void adjustSecondaryScrollViewsWithPrimaryContentOffset(CGPoint primary);
    void syncSecondaryScrollViewContentOffsets();
    void updatePrimaryScrollViewInsets();
    void updateSecondaryScrollViewInsets();
    void adjustScrollViewInsets(UIScrollView& scrollView, const std::optional<UIEdgeInsets>& indicatorInsets);

    // Declared before headerController_, so it is initialized before it and destroyed after it.
    const std::shared_ptr<UIViewController> viewController_;
    // Fixed at construction; a later change of the stack doesn't alter it.
    const bool isRoot_;
    const std::shared_ptr<FUENavigationHeaderController> headerController_;
    UINavigationItem::Items observedItems_;
    // A strong reference: the scroll view can't die while it is set here, and has to be reset to
    // be let go.
    std::shared_ptr<UIScrollView> observedScrollView_;
    // Weak, so the screen may drop these views freely; lock each and check for null before use.
    std::vector<std::weak_ptr<UIScrollView>> secondaryScrollViews_;
};

}  // namespace dulm

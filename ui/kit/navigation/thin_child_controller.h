#pragma once
#include "ui/kit/header/header_navigation_view.h"
#include "ui/kit/navigation/child_controller.h"

namespace dulm {

/// For a screen that brings a flexible header: it gets no other, and transitions move that one. Main thread.
class FUEThinNavigationChildController : public NSObject, public FUENavigationChildController {
public:
    /// The screen itself, or the first among its children and theirs; null when there is none.
    static std::shared_ptr<FUEFlexibleHeaderViewController> flexibleHeaderViewControllerForViewController(UIViewController& screen);
    static bool viewControllerCanBeThinlyWrapped(UIViewController* screen) {
        return screen && flexibleHeaderViewControllerForViewController(*screen);
    }
    explicit FUEThinNavigationChildController(std::shared_ptr<UIViewController> viewController);  // which can; loads its view

    std::shared_ptr<UIViewController> viewController() const override { return viewController_; }
    std::shared_ptr<UIView> headerView() const override { return header_->headerView(); }
    void reparentHeaderIfNeeded() override;
    void close() override { reparentHeaderIfNeeded(); }  // the screen may be shown elsewhere

    UIStatusBarStyle preferredStatusBarStyle() const override { return header_->preferredStatusBarStyle(); }
    UIStatusBarAnimation preferredStatusBarUpdateAnimation() const override { return header_->preferredStatusBarUpdateAnimation(); }
    bool prefersStatusBarHidden() const override { return header_->prefersStatusBarHidden(); }

private:
    const std::shared_ptr<UIViewController> viewController_;
    const std::shared_ptr<FUEFlexibleHeaderViewController> header_;
    std::shared_ptr<UIView> headerSuperView_;
    std::weak_ptr<UIView> viewAboveHeader_;
};

/// Of what a navigation header can be told, this is all that means something to a flexible one.
inline void setShadowEnabled(NRVFlexibleHeaderView& header, bool enabled) {
    header.setVisibleShadowOpacity(enabled ? NRVFlexibleHeaderView::defaultShadowOpacity : 0);
}

}  // namespace dulm

#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

/// Looks after the header of one screen for a `FUENavigationController`, from the push until the screen has left. Main thread.
class FUENavigationChildController {
public:
    virtual ~FUENavigationChildController() = default;
    virtual std::shared_ptr<UIViewController> viewController() const = 0;
    virtual std::shared_ptr<UIView> headerView() const = 0;
    virtual void reparentHeaderIfNeeded() = 0;  // back into its place, after a transition has had it
    virtual void close() = 0;

    virtual UIStatusBarStyle preferredStatusBarStyle() const = 0;
    virtual UIStatusBarAnimation preferredStatusBarUpdateAnimation() const = 0;
    virtual bool prefersStatusBarHidden() const = 0;

    // The rest concerns only a header that the navigation controller has made.
    virtual void updateNavigationStyle() {}
    virtual void updatePrimaryScrollView() {}
    virtual void updateSecondaryScrollViews() {}
    virtual void willShowViewController() {}
    virtual bool isHeaderViewHidden() const { return false; }
    virtual void setHeaderViewHidden(bool /*hidden*/, bool /*animated*/) {}
    virtual void setShouldAdjustHeaderForScrollViewChanges(bool /*should*/) {}
};

}  // namespace dulm

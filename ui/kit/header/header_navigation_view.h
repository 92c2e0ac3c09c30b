#pragma once
#include "ui/kit/header/flexible_header_view_controller.h"
#include "ui/kit/header/navigation_bar.h"

// The pieces for a screen that puts its flexible header together itself; all others are wrapped in a `FUEHeaderViewController`.
// Such a screen calls one of the two `addToParent` in `didMake`, and `addFlexibleHeaderViewToParentViewControllerView` when its view
// has loaded. Main thread.

namespace dulm {

class FUEFlexibleHeaderViewController;
class FUEHeaderNavigationView;

class FUEFlexibleHeaderParentViewController {
public:
    virtual ~FUEFlexibleHeaderParentViewController() = default;
    std::shared_ptr<FUEFlexibleHeaderViewController> headerViewController;
};

class FUEHeaderNavigationParentViewController : public FUEFlexibleHeaderParentViewController {
public:
    std::shared_ptr<FUEHeaderNavigationView> headerNavigationView;
};

using FUEFlexibleHeaderViewLayoutDelegate = NRVFlexibleHeaderViewLayoutDelegate;

class FUEFlexibleHeaderViewController : public NRVFlexibleHeaderViewController {
public:
    static void addToParent(FUEFlexibleHeaderParentViewController& parent);  // unless it has one
    void addFlexibleHeaderViewToParentViewControllerView();
    void viewWillAppear(bool animated) override;  // gives the parent's navigation bar its back button
    void didTapBackButton();
};

/// Fills a header below the status bar: the navigation bar, and under it a bottom bar, if there is one.
class FUEHeaderNavigationView : public UIView {
public:
    explicit FUEHeaderNavigationView(const CGRect& frame = {});
    static std::shared_ptr<FUEHeaderNavigationView> navigationViewWithFlexibleHeaderView(NRVFlexibleHeaderView& header);  // inside it
    static void addToParent(FUEHeaderNavigationParentViewController& parent);  // with a header; the bar mirrors the parent's item

    const std::shared_ptr<NRVHeaderStackView>& barStackView() const { return barStackView_; }
    const std::shared_ptr<FUENavigationBar>& navigationBar() const { return navigationBar_; }
    /// As `FUEBackBarButtonItemForViewController` says. A back item that was given to the bar in another way stays with a root.
    void updateBackButton(const UIViewController& screen, const UIAction& action);
    void layoutSubviews() override;

private:
    const std::shared_ptr<NRVHeaderStackView> barStackView_ = make<NRVHeaderStackView>();
    const std::shared_ptr<FUENavigationBar> navigationBar_ = make<FUENavigationBar>();
    UINavigationItem::Item automaticBackItem_;
};

/// The back item of the screen below in the stack, else the arrow; null for a root, and outside a navigation controller.
UINavigationItem::Item FUEBackBarButtonItemForViewController(const UIViewController& screen, const UIAction& action);
UINavigationItem::Item FUEDefaultBackBarButtonItem(const UIAction& action);
void fue_popOrDismiss(UIViewController& screen);

}  // namespace dulm

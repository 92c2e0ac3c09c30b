#pragma once
#include "ui/kit/state_navigation/header/header_protocols.h"
#include "ui/kit/state_navigation/screen.h"

namespace dulm {

/// Stands for one push of a screen: gets the screen's header and footer, and keeps the header in step with the navigation item until the
/// screen is popped. Main thread.
class FUEUIViewControllerWrapper : public NSObject {
public:
    using WillPopBlock = std::function<void(UIViewController& popped)>;
    explicit FUEUIViewControllerWrapper(std::shared_ptr<UIViewController> screen)
        : viewController_(std::move(screen)), answers_(fue_answersOf(viewController_)) {}

    const std::shared_ptr<UIViewController>& viewController() const { return viewController_; }
    FUEUIViewController& answers() const { return *answers_; }  // the screen's own, or the standard ones
    WillPopBlock willPopBlock;
    std::weak_ptr<FUEUINavigationState> stateDelegate;  // the latest that a transition was to show it in

    bool hasView() const { return answers_->hasView(); }
    bool isTransientController() const { return answers_->isTransientController(); }
    bool hidesHeaderView() const;
    bool controllerWantsCustomHeaderView() const;
    bool shouldCreateDefaultHeaderView() const;
    bool controllerWantsCustomFooterView() const { return answers_->loadsFooterView(); }

    std::shared_ptr<UIView> headerView() const { return headerView_ ? headerView_ : answers_->headerView(); }
    void setHeaderView(const std::shared_ptr<UIView>& view);
    // The screen loads its own when it is first asked for.
    std::shared_ptr<UIView> headerViewWithBounds(const CGRect& bounds);  // null: a default one may be made
    std::shared_ptr<UIView> footerViewWithBounds(const CGRect& bounds);

    void viewControllerDidReceiveHeaderView(const std::shared_ptr<UIView>& header);
    void viewControllerWillBePopped();

    // For subclasses that bring a footer of some kind
    virtual double minimumViewHeight() const { return 0; }
    virtual double initialFooterHeight() const { return 0; }
    virtual bool footerCoversView() const { return false; }
    virtual void footerDidAppear() {}
    virtual void footerDidDisappear() {}
    virtual bool hasStatusBarStyle() const { return false; }
    virtual UIStatusBarStyle statusBarStyle() const { return UIStatusBarStyleDefault; }
    virtual void setStatusBarStyle(UIStatusBarStyle) {}

    std::string description() const override;

private:
    void extendHeaderViewToTopEdgeIfNecessary();
    bool shouldAutomaticallyUpdateHeaderView() const;
    std::shared_ptr<FUEUINavigationUpdatableHeaderView> updatableHeaderView() const;
    void startObserving();
    void stopObserving();
    void startObservingBarButtonItems();  // those that the navigation item has now, and no others
    void stopObservingBarButtonItems();
    void barButtonItemDidChange(const UIBarButtonItem& item, FUEUIBarButtonItemKey key);

    const std::shared_ptr<UIViewController> viewController_;
    const std::shared_ptr<FUEUIViewController> answers_;
    std::shared_ptr<UIView> headerView_;  // one that was made for the screen
    UINavigationItem::Items observedBarButtonItems_;
    bool isObservingViewController_ = false, isPopped_ = false;
};

}  // namespace dulm

#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

class UIPopoverBackgroundView;

/// Looks after a controller that is shown over another one, from its coming to its going: where it stands, and what becomes of
/// what lies beneath. By itself it gives it the whole window and leaves the rest in sight. Main thread.
class UIPresentationController : public NSObject {
public:
    ~UIPresentationController() override;
    static std::shared_ptr<UIPresentationController> forStyle(UIModalPresentationStyle style);

    std::shared_ptr<UIViewController> presentedViewController() const { return presented_.lock(); }
    std::shared_ptr<UIViewController> presentingViewController() const { return presenting_.lock(); }
    const std::shared_ptr<UIView>& containerView() const { return container_; }  // as large as the window

    virtual CGRect frameOfPresentedViewInContainerView() const { return container_->bounds(); }
    virtual bool shouldRemovePresentersView() const { return false; }
    virtual void containerViewWillLayoutSubviews() {}
    virtual void presentationTransitionWillBegin() {}
    virtual void presentationTransitionDidEnd(bool /*completed*/) {}
    virtual void dismissalTransitionWillBegin() {}
    virtual void dismissalTransitionDidEnd(bool /*completed*/) {}

protected:
    virtual UITransitionAnimator standardAnimator(bool comes) const;  // from below, and back there

private:
    friend class UIViewController;
    class Container;
    void begin(UIViewController& presented, UIViewController& presenting, UIWindow& window);
    void run(bool comes, bool animated, UIViewController& source, Job completion);
    void prepare(bool comes);
    void arrange(bool isThere);
    void conclude(bool comes, bool completed);
    void putPresenterBack();
    bool isInTransition() const { return isComing_ || isGoing_; }
    void tearDown();

    std::weak_ptr<UIViewController> presented_, presenting_;
    std::shared_ptr<UIView> container_;
    std::weak_ptr<UIView> homeOfPresenter_;  // where its view lay
    std::shared_ptr<TransitionRunner> transition_;
    std::vector<Job> waiting_;  // for the end of the transition
    bool isComing_ = false, isGoing_ = false;
};

/// A panel in the middle of the window, over a veil.
class UIPanelPresentationController : public UIPresentationController {
public:
    CGRect frameOfPresentedViewInContainerView() const override;
    void containerViewWillLayoutSubviews() override;
    void presentationTransitionWillBegin() override;
    void dismissalTransitionWillBegin() override { fadeVeil(0); }
    void dismissalTransitionDidEnd(bool completed) override { veil_->setAlpha(completed ? 0 : 1); }

protected:
    static constexpr double margin = 10;
    CGSize sizeOfPanel(CGSize standard) const;  // what the controller prefers, as far as there is room
    UITransitionAnimator fadingAnimator(bool comes) const;
    virtual void veilWasTapped() {}

private:
    void fadeVeil(double alpha);
    const std::shared_ptr<UIView> veil_ = make<UIView>();
};

/// A panel beside what it belongs to: a bar's item, or a rectangle in a view. A tap outside closes it.
class UIPopoverPresentationController : public UIPanelPresentationController {
public:
    std::weak_ptr<UIView> sourceView;
    CGRect sourceRect;
    std::shared_ptr<UIBarButtonItem> barButtonItem;
    unsigned permittedArrowDirections = UIPopoverArrowDirectionAny;
    std::shared_ptr<UIPopoverBackgroundView> backgroundView;  // shows while the panel stands still

    CGRect frameOfPresentedViewInContainerView() const override;
    void containerViewWillLayoutSubviews() override;
    void dismissalTransitionWillBegin() override;

protected:
    UITransitionAnimator standardAnimator(bool comes) const override { return fadingAnimator(comes); }
    void veilWasTapped() override;

private:
    std::optional<CGRect> anchor() const;
};

}  // namespace dulm

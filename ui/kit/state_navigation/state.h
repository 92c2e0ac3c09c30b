#pragma once
#include "ui/kit/state_navigation/overlay.h"
#include "ui/kit/state_navigation/wrapper.h"

namespace dulm {

/// What a `FUEUINavigationController` shows after one push: whose content, whose header and whose footer, which of them are hidden, and
/// where everything belongs in the container. A screen that brings no content or no header keeps those of the state below. Main thread.
class FUEUINavigationState : public NSObject {
public:
    using Wrapper = std::shared_ptr<FUEUIViewControllerWrapper>;
    using View = std::shared_ptr<UIView>;
    explicit FUEUINavigationState(std::weak_ptr<UIView> containerView) : containerView_(std::move(containerView)) {}
    void inheritFrom(const FUEUINavigationState& below);  // content, header and footer; not what is hidden, nor overlays

    Wrapper initiatingControllerWrapper;                                              // of the push
    Wrapper viewControllerWrapper, headerControllerWrapper, footerControllerWrapper;  // each may be null
    std::shared_ptr<UIViewController> initiatingController() const { return controllerOf(initiatingControllerWrapper); }
    std::shared_ptr<UIViewController> contentController() const { return controllerOf(viewControllerWrapper); }
    bool contentExtendsToTopEdge() const { return viewControllerWrapper && fue_extendsToTopEdge(*contentController()); }

    /// From the beginning of the transition to it until the end of the one from it. Otherwise it puts nothing into the container: a
    /// composite transition may pass it over, and then nobody would take that out again.
    bool isShowing = false;

    // Made when first asked for; null where there is none.
    View view() const { return viewControllerWrapper ? contentController()->view() : nullptr; }
    View headerView() const;
    View footerView() const;
    void loadViews() const;

    FUEUINavigationTransitionType transitionTypeForView() const;
    FUEUINavigationTransitionType transitionTypeForHeader() const;
    FUEUINavigationTransitionType transitionTypeForFooter() const;
    FUEUITransitionClass transitionClass() const;

    // Places in the container. What is hidden belongs off the screen. The status bar takes no room: a header reaches under it.
    CGRect containerBounds() const;
    CGRect frameForView() const;
    CGRect frameForHeaderView() const;
    CGRect frameForFooterView() const;
    CGRect frameForOffscreenView() const;
    CGRect frameForOffscreenHeaderView() const;
    CGRect frameForOffscreenFooterView() const;
    void placeViews() const;  // all three
    // What header and footer leave free of the content view, in that view; the second with the footer at its first height.
    CGRect viewport() const { return viewportAbove(frameForFooterView().height); }
    CGRect maxViewport() const { return viewportAbove(footerControllerWrapper ? footerControllerWrapper->initialFooterHeight() : 0); }

    bool isHeaderViewHidden() const { return headerViewHidden_; }
    bool isFooterViewHidden() const { return footerViewHidden_; }
    void hintHeaderViewHidden(bool hidden) { headerViewHidden_ = hidden; }  // while another state shows
    void hintFooterViewHidden(bool hidden) { footerViewHidden_ = hidden; }
    // When nothing changes, the completion isn't called.
    void setHeaderViewHidden(bool hidden, bool animated, UIView::Completion completion = {});
    void setHeaderViewHidden(bool hidden, bool animated, double duration, UIView::Completion completion);
    void setFooterViewHidden(bool hidden, bool animated);

    UIStatusBarStyle statusBarStyle() const;
    void statusBarStyleDidChange() const { UIScreen::mainScreen().setStatusBarStyle(statusBarStyle()); }
    void statusBarFrameWillChange() const;

    void addOverlayView(const View& view, FUEUIOverlay::LayoutBlock layoutBlock);  // again: only the block is new
    void removeOverlayView(const View& view);
    std::vector<View> overlayViews() const;
    void updateOverlayViewFrames() const;
    void preserveOverlayViewsFromPreviousState(const FUEUINavigationState& previous);

    std::optional<UIInterfaceOrientation> interfaceOrientation() const { return interfaceOrientation_; }  // none until it is shown
    void setInterfaceOrientation(UIInterfaceOrientation orientation);                                     // also of header and footer
    virtual void adjustFooterFrameForOrientation() {}
    void willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) const;
    void willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation to, double duration);
    void didRotateFromInterfaceOrientation(UIInterfaceOrientation from) const;
    View rotatingHeaderView() const;  // null for one that isn't to cross-fade
    View rotatingFooterView() const;

    /// The standard ones for null.
    static std::shared_ptr<FUEUIViewController> answersOf(const Wrapper& wrapper) { return fue_answersOf(controllerOf(wrapper)); }
    std::string description() const override;

private:
    static std::shared_ptr<UIViewController> controllerOf(const Wrapper& wrapper) { return wrapper ? wrapper->viewController() : nullptr; }
    double offscreenY() const;
    CGRect viewportAbove(double footerHeight) const;
    bool hasNoPlaceFor(const UIView& bar) const;
    void slideBar(bool& isHidden, const View& bar, const CGRect& offscreen, bool animated, double duration, UIView::Completion completion);
    std::vector<std::shared_ptr<UIViewController>> suppliersWithoutView() const;

    const std::weak_ptr<UIView> containerView_;
    std::vector<FUEUIOverlay> overlays_;
    std::optional<UIInterfaceOrientation> interfaceOrientation_;
    bool headerViewHidden_ = false, footerViewHidden_ = false;
};

}  // namespace dulm

#pragma once
#include "platform/graphics/attributed_string.h"
#include "platform/ui/view_controller.h"

// What a screen in a `FUEUINavigationController` may say and do. Main thread.

namespace dulm {

class FUEUINavigationController;
class FUEUINavigationState;
class FUEUINavigationStateTransition;

enum FUEUINavigationTransitionType {
    FUEUINavigationTransitionTypeCrossFade,
    FUEUINavigationTransitionTypeStretch,  // content only: it fades, and grows from its middle
    FUEUINavigationTransitionTypeSlideFromBottom,
    FUEUINavigationTransitionTypeSlideFromTop,  // header only
    FUEUINavigationTransitionTypePush,
    FUEUINavigationTransitionTypeCustom  // header only: it is a `FUEUINavigationHeaderViewTransition`
};

enum FUEUINavigationHeaderViewType {
    FUEUINavigationHeaderViewTypeDefault,
    FUEUINavigationHeaderViewTypeCustom,
    FUEUINavigationHeaderViewTypeNone
};

/// Makes a transition from the current state, which may be null, to the next: `FUEUITransitionClassOf<Flip>()`.
using FUEUITransitionClass = std::function<std::shared_ptr<FUEUINavigationStateTransition>(
    std::shared_ptr<FUEUINavigationState> current, std::shared_ptr<FUEUINavigationState> next, bool isPush, FUEUINavigationController&)>;

/// A screen that shapes its header, its footer and its way of coming and going. Where it gives no answer, the navigation controller
/// chooses by the screens on both sides of the transition.
class FUEUIViewController {
public:
    using View = std::shared_ptr<UIView>;
    using TransitionType = std::optional<FUEUINavigationTransitionType>;
    virtual ~FUEUIViewController() = default;

    virtual bool hasView() const { return true; }                 // without one, the content and the header below stay
    virtual bool isTransientController() const { return false; }  // the header below stays
    virtual bool extendsToTopEdge() const { return false; }       // header and footer lie over its view
    virtual std::optional<UIStatusBarStyle> statusBarStyle() const { return std::nullopt; }  // else its preferred one

    // The header
    virtual std::optional<FUEUINavigationHeaderViewType> headerViewType() const { return std::nullopt; }  // overrules the next two
    virtual bool hidesHeaderView() const { return false; }
    virtual bool loadsHeaderView() const { return false; }  // its own, with the next two
    virtual void loadHeaderViewWithBounds(const CGRect& /*bounds*/) {}
    virtual View headerView() const { return nullptr; }
    virtual void setHeaderView(const View& /*made for it*/) {}
    virtual UIEdgeInsets headerViewInsets() const { return {}; }
    virtual bool headerViewShowsHorizontalMargins() const { return false; }  // the default header floats
    virtual std::optional<NSTextAlignment> headerTitleTextAlignment() const { return std::nullopt; }
    virtual bool shouldAutomaticallyUpdateHeaderView() const { return true; }  // from its navigation item
    virtual bool shouldCrossFadeHeaderDuringOrientationChange() const { return true; }
    virtual double headerAnimationDuration() const { return standardDuration; }  // of hiding and showing

    // The footer
    virtual bool loadsFooterView() const { return false; }  // with the next two
    virtual void loadFooterViewWithBounds(const CGRect& /*bounds*/) {}
    virtual View footerView() const { return nullptr; }
    virtual bool shouldCrossFadeFooterDuringOrientationChange() const { return true; }

    // How it comes over the screen below, and goes again
    virtual TransitionType transitionTypeForView() const { return std::nullopt; }
    virtual TransitionType transitionTypeForHeader() const { return std::nullopt; }
    virtual TransitionType transitionTypeFromHeader(UIView* /*from*/, UIView* /*toHeader*/) const { return std::nullopt; }  // for "custom"
    virtual TransitionType transitionTypeForFooter() const { return std::nullopt; }
    virtual double transitionDuration() const { return standardDuration; }
    virtual FUEUITransitionClass transitionClass() const { return nullptr; }  // of every transition that ends at this screen

    virtual void controllerWillPush(bool /*animated*/) {}
    virtual void controllerDidPush(bool /*animated*/) {}
    virtual void controllerWillPop(bool /*animated*/) {}
    virtual void controllerDidPop(bool /*animated*/) {}
    virtual void headerViewWillAppear(bool /*animated*/) {}
    virtual void headerViewDidAppear(bool /*animated*/) {}
    virtual void headerViewWillDisappear(bool /*animated*/) {}
    virtual void headerViewDidDisappear(bool /*animated*/) {}
    virtual void footerViewWillAppear(bool /*animated*/) {}
    virtual void footerViewDidAppear(bool /*animated*/) {}
    virtual void footerViewWillDisappear(bool /*animated*/) {}
    virtual void footerViewDidDisappear(bool /*animated*/) {}

    // The viewport is the part of its view that header and footer leave free.
    virtual void viewportWillChangeAnimated(bool /*animated*/, const CGRect& /*from*/, const CGRect& /*to*/) {}
    virtual void animateViewportFrom(const CGRect& /*from*/, const CGRect& /*to*/) {}  // inside the animation block
    virtual void viewportDidChangeAnimated(bool /*animated*/, const CGRect& /*from*/, const CGRect& /*to*/) {}

    static constexpr double standardDuration = 0.4;
};

/// The screen's own answers, or the standard ones for null and for a screen that has none.
inline std::shared_ptr<FUEUIViewController> fue_answersOf(const std::shared_ptr<UIViewController>& screen) {
    return orStandardAnswers<FUEUIViewController>(screen);
}

/// A `FUEUIViewController` says so itself; any other screen goes by its extended edges, which at first include the top.
bool fue_extendsToTopEdge(const UIViewController& screen);

std::shared_ptr<FUEUINavigationController> fue_navigationController(const UIViewController& screen);  // the nearest around it, or null

/// Lets a screen reach the header of the navigation controller around it. Nothing happens without one, or under a header that casts no
/// shadow.
class FUEUINavigationDependency {
public:
    virtual ~FUEUINavigationDependency() = default;
    void setBottomShadowHidden(bool hidden, bool animated);
    void setBottomShadowOffset(double offset);
};

}  // namespace dulm

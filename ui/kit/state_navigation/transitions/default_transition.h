#pragma once
#include "ui/kit/state_navigation/transitions/state_transition.h"

namespace dulm {

/// Moves content, header and footer in one animation, each in the way that the upper of the two states asks for. Meanwhile the
/// navigation controller's view takes no touches. Main thread.
///
///     prepare: everything at its start → animate: everything at its end → complete: what has left is taken out, and everybody is told
class FUEUINavigationDefaultStateTransition : public FUEUINavigationStateTransition {
public:
    using Type = FUEUINavigationTransitionType;
    FUEUINavigationDefaultStateTransition(State current, State next, bool isPush, FUEUINavigationController& navigationController);

    void performTransitionAnimated(bool animated) override;

    // The ways that are in effect
    Type viewTransition() const;
    Type headerTransition() const;
    Type footerTransition() const;

protected:
    /// Puts everything where it is after that part of the way: first with 0, then, inside the animation, with 1.
    virtual void tween(double part, bool animating);

private:
    using View = std::shared_ptr<UIView>;
    FUEUINavigationState& topState() const { return isPush() ? *to_ : *from_; }
    FUEUINavigationState& bottomState() const { return isPush() ? *from_ : *to_; }
    bool isViewChanging() const { return from_->contentController() != to_->contentController(); }
    bool headersDiffer() const { return from_->headerControllerWrapper != to_->headerControllerWrapper; }
    bool footersDiffer() const { return from_->footerControllerWrapper != to_->footerControllerWrapper; }
    bool isHeaderChanging() const { return headersDiffer() || from_->isHeaderViewHidden() != to_->isHeaderViewHidden(); }
    bool isFooterChanging() const { return footersDiffer() || from_->isFooterViewHidden() != to_->isFooterViewHidden(); }
    bool onlyViewportChanges() const { return !isViewChanging() && (isHeaderChanging() || isFooterChanging()); }

    // default_transition.cc
    void prepareTransitionAnimated(bool animated);
    void applyOrientation();
    bool headerAnimatesItself() const;
    void prepareContent();
    void bringContentIn(bool animated);
    void bringInWhatComes();
    void animateChanges();
    void didCompleteTransitionAnimated(bool animated);
    void takeContentOut();
    void takeOutWhatHasLeft();
    void willTransitionAnimated(bool animated);
    void didTransitionAnimated(bool animated);

    // default_transition_tweens.cc
    bool shouldPreserveOverlayView(const UIView& overlay) const;
    void reorderViews();
    void tweenView(double part, bool animating);
    void tweenHeaderView(double part, bool animating);
    void tweenFooterView(double part, bool animating);
    void pushWithTween(const View& leaving, const CGRect& itsFrame, const View& coming, const CGRect& toFrame, double part) const;
    void slideViewWithTween(double part);
    void slideHeaderViewWithTween(double part);
    void slideFooterViewWithTween(double part);
    void crossFadeViewWithTween(double part);
    void stretchViewFromCenterWithTween(double part);
    void addTopBorderView();

    const std::weak_ptr<UIView> container_;
    const State from_, to_;  // a state that is missing is an empty one here
    const double transitionDuration_;
    bool allowsCustomHeaderTransition_ = false;
    std::shared_ptr<FUEUINavigationHeaderViewTransition> handingOver_ = std::make_shared<FUEUINavigationHeaderViewTransition>();
    View headerContainerView_, viewTopBorderView_;
    std::optional<bool> wasViewRasterized_;
    bool platformSwapsContent_ = false, wasUserInteractionEnabled_ = true;
};

}  // namespace dulm

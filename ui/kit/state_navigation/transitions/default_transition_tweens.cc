// Where everything is after some part of the way, for each way of moving. A view that isn't there is passed over.

#include "ui/kit/state_navigation/transitions/default_transition.h"

namespace dulm {

// The two add up to 1, so that content is back at full size when nothing covers it. Change them
// together.
constexpr double coveredScale = 0.8F, coveredShrinkage = 0.2F;  // of content that another slides over
// These add up to 1 too, for the same reason.
constexpr double unstretchedScale = 0.9F, stretchGrowth = 0.1F;

/// Only the place moves.
static CGRect rectTweenedFrom(const CGRect& from, const CGRect& to, double part) {
    // The size stays that of from, even at part 1. With from at x 320, to at x 0 and part 0.5, the
    // result is at x 160.
    return from.movedBy((to.x - from.x) * part, (to.y - from.y) * part);
}

static void tweenFrame(const std::shared_ptr<UIView>& view, const CGRect& from, const CGRect& to, double part) {
    if (view) view->setFrame(rectTweenedFrom(from, to, part));
}

static void tweenAlpha(const std::shared_ptr<UIView>& view, double alpha) {
    if (view) view->setAlpha(alpha);
}

static void tweenScale(const std::shared_ptr<UIView>& view, double scale) {
    if (view) view->setTransform(CGAffineTransform::scaling(scale, scale));
}

// The scale goes first: a frame set on a scaled view is converted through its transform and would
// change the bounds.
static void placeContentOf(const FUEUINavigationState& state) {
    tweenScale(state.view(), 1);
    if (const auto content = state.view()) content->setFrame(state.frameForView());
}

static bool isCoveredByFooter(const FUEUINavigationState& state) {
    return state.footerControllerWrapper && state.footerControllerWrapper->footerCoversView();
}

// ---- The ways in effect

auto FUEUINavigationDefaultStateTransition::viewTransition() const -> Type {
    // The state's own transitionTypeForView() gives a type in any case, so the screen has to be
    // asked separately whether it really chose one. A choice beats the forced push; the forced
    // push beats the state's type.
    const bool isAskedFor = fue_answersOf(topState().initiatingController())->transitionTypeForView().has_value();
    const bool mustPush = isCoveredByFooter(bottomState()) && !topState().contentExtendsToTopEdge();
    return mustPush && !isAskedFor ? FUEUINavigationTransitionTypePush : topState().transitionTypeForView();
}

auto FUEUINavigationDefaultStateTransition::headerTransition() const -> Type {
    // A custom type may be replaced by one that the screen names for this pair of headers. If it
    // names none, the state's type applies, since the screen did ask for something.
    const auto answers = fue_answersOf(topState().initiatingController());
    const auto askedFor = answers->transitionTypeForHeader();
    if (askedFor == FUEUINavigationTransitionTypeCustom)
        if (const auto type = answers->transitionTypeFromHeader(from_->headerView().get(), to_->headerView().get())) return *type;
    // A push is also forced if only one of the two contents reaches the top edge. Below, !askedFor
    // tests whether there was an answer, not which one it was.
    const bool mustPush = from_->contentExtendsToTopEdge() != to_->contentExtendsToTopEdge() || isCoveredByFooter(bottomState());
    return mustPush && !askedFor ? FUEUINavigationTransitionTypePush : topState().transitionTypeForHeader();
}

auto FUEUINavigationDefaultStateTransition::footerTransition() const -> Type {
    const bool isAskedFor = fue_answersOf(topState().initiatingController())->transitionTypeForFooter().has_value();
    // Beyond the reasons that hold for the content, the footer is pushed whenever the content is,
    // so that the two travel together.
    const bool mustPush = (isCoveredByFooter(bottomState()) && !topState().contentExtendsToTopEdge()) ||
                          from_->contentExtendsToTopEdge() != to_->contentExtendsToTopEdge() ||
                          viewTransition() == FUEUINavigationTransitionTypePush;
    return mustPush && !isAskedFor ? FUEUINavigationTransitionTypePush : topState().transitionTypeForFooter();
}

// ---- Everything

bool FUEUINavigationDefaultStateTransition::shouldPreserveOverlayView(const UIView& overlay) const {
    // Both states must be real before their initiating controllers are dereferenced, so the order
    // of these conditions matters. The next controller is passed first, the current one second.
    const auto* asked = dynamic_cast<const FUEUINavigationOverlayView*>(&overlay);
    return asked && currentState() && nextState() &&
           asked->shouldBePreservedBetweenViewController(*to_->initiatingController(), *from_->initiatingController());
}

// Each view is brought to the front in turn, so the last in the list ends up on top: the upper
// header, above both footers and both contents.
void FUEUINavigationDefaultStateTransition::reorderViews() {
    const FUEUINavigationState &lower = bottomState(), &upper = topState();
    std::vector<View> views{lower.view()};
    for (const auto& overlay : lower.overlayViews()) views.push_back(overlay);
    // Content that both states share is listed once; a second entry would lift it above the lower
    // state's overlays.
    if (upper.view() != lower.view()) views.push_back(upper.view());
    for (const auto& overlay : upper.overlayViews()) views.push_back(overlay);
    views.insert(views.end(), {headerContainerView_, lower.footerView(), lower.headerView(), upper.footerView(), upper.headerView()});
    for (const auto& view : views)
        if (view) container_.lock()->bringSubviewToFront(view);
}

// Called with 0 while preparing and with 1 inside the animation. Overlays that are preserved keep
// their alpha, while the others fade out or in.
void FUEUINavigationDefaultStateTransition::tween(double part, bool animating) {
    for (const auto& overlay : from_->overlayViews())
        if (!shouldPreserveOverlayView(*overlay)) overlay->setAlpha(1 - part);
    for (const auto& overlay : to_->overlayViews())
        if (!shouldPreserveOverlayView(*overlay)) overlay->setAlpha(part);
    if (isViewChanging()) tweenView(part, animating);
    // Not at the start: the content keeps its old frame then, so the animation has something to
    // run from.
    if (onlyViewportChanges() && animating) placeContentOf(*to_);
    if (isHeaderChanging()) tweenHeaderView(part, animating);
    if (isFooterChanging()) tweenFooterView(part, animating);
}

void FUEUINavigationDefaultStateTransition::pushWithTween(const View& leaving, const CGRect& itsFrame, const View& coming,
                                                          const CGRect& toFrame, double part) const {
    // On a push both views move left, on a pop right. With a width of 320 and part 0.5, a push has
    // the leaving view at -160 and the coming one at 160; a pop has them the other way round.
    const double direction = isPush() ? -1 : 1;
    // A view that is on both sides can follow only one path, and that is the coming one.
    if (leaving != coming) tweenFrame(leaving, itsFrame, itsFrame.movedBy(direction * itsFrame.width, 0), part);
    tweenFrame(coming, toFrame.movedBy(-direction * toFrame.width, 0), toFrame, part);
}

// ---- The content

void FUEUINavigationDefaultStateTransition::tweenView(double part, bool animating) {
    switch (viewTransition()) {
        case FUEUINavigationTransitionTypeCrossFade:
            return crossFadeViewWithTween(part);
        case FUEUINavigationTransitionTypeStretch:
            // The fade goes first, as it may place the next content at full size; the stretch then
            // sets the scale of the upper one.
            crossFadeViewWithTween(part);
            return stretchViewFromCenterWithTween(part);
        case FUEUINavigationTransitionTypeSlideFromBottom:
            slideViewWithTween(part);
            // Only at the start, since tween() runs twice and one line is enough.
            if (!animating) addTopBorderView();
            return;
        case FUEUINavigationTransitionTypePush:
            return pushWithTween(from_->view(), from_->frameForView(), to_->view(), to_->frameForView(), part);
        case FUEUINavigationTransitionTypeSlideFromTop:
        case FUEUINavigationTransitionTypeCustom:
            return;
    }
}

void FUEUINavigationDefaultStateTransition::crossFadeViewWithTween(double part) {
    if (const View fading = topState().view()) {
        // The upper content fades in both directions, while the lower one stays opaque beneath it.
        fading->setAlpha(isPush() ? part : 1 - part);
        // Noted only the first time. At part 1 the layer is already rasterized by the call for
        // part 0, and reading it again would lose the earlier setting.
        if (!wasViewRasterized_) wasViewRasterized_ = fading->layer()->shouldRasterize();
        // A layer is rasterized at scale 1 by default, which would look blurred on a denser
        // screen.
        fading->layer()->rasterizationScale = UIScreen::mainScreen().scale();
        fading->layer()->setShouldRasterize(true);
    }
    // On a push with a stretch, the next content is the one being scaled. Placing it at full size
    // here would overwrite the 0.9 from which it has to grow.
    const bool isScaledNext = isPush() && viewTransition() == FUEUINavigationTransitionTypeStretch && !to_->contentExtendsToTopEdge();
    if (!isScaledNext) placeContentOf(*to_);  // an animation starts from the value that was set last
}

void FUEUINavigationDefaultStateTransition::stretchViewFromCenterWithTween(double part) {
    const View stretched = topState().view();
    // Content that reaches the top edge only fades and isn't scaled.
    if (!stretched || topState().contentExtendsToTopEdge()) return;
    const double scale = isPush() ? unstretchedScale + stretchGrowth * part : 1 - stretchGrowth * part;
    const CGRect frame = topState().frameForView();
    // Half of what the scale takes away goes on each side, which keeps the centre in place. At
    // scale 0.95, a frame of 320 by 488 loses 8 left and right and 12.2 above and below.
    const double across = (1 - scale) * frame.width / 2, down = (1 - scale) * frame.height / 2;
    tweenScale(stretched, scale);
    // The smaller frame matches the scale set just before, so the bounds keep their full size: 304
    // / 0.95 is 320 again, and the content isn't laid out anew.
    stretched->setFrame(frame.insetBy({down, across, down, across}));
}

void FUEUINavigationDefaultStateTransition::slideViewWithTween(double part) {
    const FUEUINavigationState &lower = bottomState(), &upper = topState();
    if (isPush())
        tweenFrame(upper.view(), upper.frameForOffscreenView(), upper.frameForView(), part);
    else
        tweenFrame(upper.view(), upper.frameForView(), upper.frameForOffscreenView(), part);
    if (!isPush() && part == 0) placeContentOf(lower);  // only then: an animation starts from the value that was set last
    // Runs from 1 to 0 on a push and from 0 to 1 on a pop. The lower content therefore shrinks
    // from 1 to 0.8 or grows back, and halfway it is at 0.9 either way.
    const double uncovered = isPush() ? 1 - part : part;
    if (!lower.contentExtendsToTopEdge()) tweenScale(lower.view(), coveredScale + coveredShrinkage * uncovered);
}

void FUEUINavigationDefaultStateTransition::addTopBorderView() {
    const View sliding = topState().view();
    if (!sliding) return;
    // Lies one point above the sliding content's own top edge. As its subview it moves along
    // without a tween, until takeOutWhatHasLeft() removes it.
    viewTopBorderView_ = make<UIView>(CGRect(0, -1, sliding->bounds().width, 1));
    viewTopBorderView_->setBackgroundColor(UIColor::colorWithRed(0.8, 0.8, 0.8));
    viewTopBorderView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleBottomMargin;
    sliding->addSubview(viewTopBorderView_);
}

// ---- The header

void FUEUINavigationDefaultStateTransition::tweenHeaderView(double part, bool animating) {
    const View leaving = from_->headerView(), coming = to_->headerView();
    // An earlier transition may have left this header faded or elsewhere. It first gets its final
    // place at full alpha, and the way chosen below then sets its own start.
    if (coming && !animating) {
        coming->setAlpha(1);
        coming->setFrame(to_->frameForHeaderView());
    }
    switch (headerTransition()) {
        case FUEUINavigationTransitionTypeCrossFade:
            // The headers hand over to each other through handingOver_, so both keep their alpha
            // here.
            if (allowsCustomHeaderTransition_) break;
            if (leaving != coming) tweenAlpha(leaving, 1 - part);
            tweenAlpha(coming, part);
            break;
        case FUEUINavigationTransitionTypeSlideFromBottom:
        case FUEUINavigationTransitionTypeSlideFromTop:
            slideHeaderViewWithTween(part);
            break;
        case FUEUINavigationTransitionTypePush:
            pushWithTween(leaving, from_->frameForHeaderView(), coming, to_->frameForHeaderView(), part);
            break;
        case FUEUINavigationTransitionTypeStretch:
        case FUEUINavigationTransitionTypeCustom:
            break;
    }
}

void FUEUINavigationDefaultStateTransition::slideHeaderViewWithTween(double part) {
    // With a shared header, the two slides below would set the same view and the second would win.
    // It goes straight from its old frame to its new one instead.
    if (!headersDiffer()) return tweenFrame(to_->headerView(), from_->frameForHeaderView(), to_->frameForHeaderView(), part);
    tweenFrame(from_->headerView(), from_->frameForHeaderView(), from_->frameForOffscreenHeaderView(), part);
    tweenFrame(to_->headerView(), to_->frameForOffscreenHeaderView(), to_->frameForHeaderView(), part);
}

// ---- The footer

void FUEUINavigationDefaultStateTransition::tweenFooterView(double part, bool animating) {
    const View leaving = from_->footerView(), coming = to_->footerView();
    if (coming && !animating) {
        coming->setAlpha(1);
        coming->setFrame(to_->frameForFooterView());
    }
    // Asked once and kept, as working it out asks the screen again. A type that none of the three
    // branches handles leaves the coming footer in the frame set above.
    const Type type = footerTransition();
    if (type == FUEUINavigationTransitionTypeCrossFade) {
        if (leaving != coming) tweenAlpha(leaving, 1 - part);
        tweenAlpha(coming, part);
    }
    if (type == FUEUINavigationTransitionTypeSlideFromBottom) slideFooterViewWithTween(part);
    if (type == FUEUINavigationTransitionTypePush)
        pushWithTween(leaving, from_->frameForFooterView(), coming, to_->frameForFooterView(), part);
}

void FUEUINavigationDefaultStateTransition::slideFooterViewWithTween(double part) {
    const bool travelsWithContent = isViewChanging() && viewTransition() == FUEUINavigationTransitionTypeSlideFromBottom;
    // If the content slides from the bottom too, the footer starts or ends one content height
    // further down and so moves as if attached to it. With content 488 high, that is 488 below its
    // usual place off screen.
    const double further = travelsWithContent ? to_->frameForView().height : 0;
    // A shared footer makes only the second move, to its place in the next state.
    if (footersDiffer())
        tweenFrame(from_->footerView(), from_->frameForFooterView(), from_->frameForOffscreenFooterView().movedBy(0, further), part);
    tweenFrame(to_->footerView(), to_->frameForOffscreenFooterView().movedBy(0, further), to_->frameForFooterView(), part);
}

}  // namespace dulm

/*
 * Works out what one state shows and where it belongs. Three shared wrappers supply content,
 * header and footer, and the views are fetched through them on demand, so asking for a frame may
 * create a bar. The places start from the container's bounds and from the heights that the bars
 * have at that moment, which is why `placeViews` must set the bars before the content. The two
 * hidden flags choose between a bar's place on the screen and its place outside. How things move
 * is asked of the screen concerned, with a default where it gives no answer.
 */
#include "ui/kit/state_navigation/state.h"

#include "platform/base/format.h"
#include "ui/kit/state_navigation/navigation_controller.h"
#include "ui/kit/state_navigation/transitions/default_transition.h"

namespace dulm {

static double heightOfBar(const std::shared_ptr<UIView>& bar) { return bar ? bar->frame().height : 0; }

void FUEUINavigationState::inheritFrom(const FUEUINavigationState& below) {
    // The wrappers are shared, not copied, so both states then speak of the same header and
    // footer. `initiatingControllerWrapper` is left alone, as it belongs to this state's own push.
    viewControllerWrapper = below.viewControllerWrapper;
    headerControllerWrapper = below.headerControllerWrapper;
    footerControllerWrapper = below.footerControllerWrapper;
}

std::string FUEUINavigationState::description() const {
    return format(
        "<%@: %p> {\n  initiatingControllerWrapper: %@,\n  viewControllerWrapper: %@,\n  headerControllerWrapper: %@,\n"
        "  footerControllerWrapper: %@\n}",
        isa(), this, initiatingControllerWrapper, viewControllerWrapper, headerControllerWrapper, footerControllerWrapper);
}

// ---- Views

std::shared_ptr<UIView> FUEUINavigationState::headerView() const {
    const Wrapper wrapper = headerControllerWrapper;
    if (!wrapper) return nullptr;
    // The supplier's own header goes first. Failing that, the navigation controller makes one, and
    // the wrapper is given it before it is told that it has received it.
    if (auto header = wrapper->headerViewWithBounds(containerBounds())) return header;
    // The header's own screen is asked, not the content's: one that keeps the header below may come before that has ever shown.
    const auto navigation = fue_navigationController(*wrapper->viewController());
    if (!navigation || wrapper->hidesHeaderView()) return nullptr;
    const auto header = navigation->headerViewForController(wrapper->viewController());
    wrapper->setHeaderView(header);
    wrapper->viewControllerDidReceiveHeaderView(header);
    return header;
}

std::shared_ptr<UIView> FUEUINavigationState::footerView() const {
    return footerControllerWrapper ? footerControllerWrapper->footerViewWithBounds(containerBounds()) : nullptr;
}

void FUEUINavigationState::loadViews() const {
    headerView();
    footerView();
}

// ---- How it comes and goes

FUEUINavigationTransitionType FUEUINavigationState::transitionTypeForView() const {
    return answersOf(viewControllerWrapper)->transitionTypeForView().value_or(FUEUINavigationTransitionTypePush);
}

FUEUINavigationTransitionType FUEUINavigationState::transitionTypeForHeader() const {
    if (const auto type = answersOf(headerControllerWrapper)->transitionTypeForHeader()) return *type;
    // Whether the header floats is asked of the screen that brings the content, while the type
    // itself is asked of the one that brings the header. The two differ when a screen keeps the
    // header below.
    const bool floats = answersOf(viewControllerWrapper)->headerViewShowsHorizontalMargins();
    return floats ? FUEUINavigationTransitionTypeSlideFromTop : FUEUINavigationTransitionTypeCrossFade;
}

FUEUINavigationTransitionType FUEUINavigationState::transitionTypeForFooter() const {
    return answersOf(footerControllerWrapper)->transitionTypeForFooter().value_or(FUEUINavigationTransitionTypeSlideFromBottom);
}

FUEUITransitionClass FUEUINavigationState::transitionClass() const {
    const auto own = answersOf(initiatingControllerWrapper)->transitionClass();
    return own ? own : FUEUITransitionClassOf<FUEUINavigationDefaultStateTransition>();
}

// ---- Places

CGRect FUEUINavigationState::containerBounds() const {
    // Once the container is gone the bounds are empty, and the frames shrink to match instead of
    // reaching for a dead view.
    const auto container = containerView_.lock();
    return container ? container->bounds() : CGRect();
}

CGRect FUEUINavigationState::frameForView() const {
    CGRect frame = containerBounds();
    if (contentExtendsToTopEdge()) return frame;
    // In a container 568 high, a header of 64 leaves y 64 and height 504, and a footer of 44 then
    // leaves 460. If the footer's wrapper asks for a minimum of 480, the content keeps 480 and
    // reaches 20 points under the footer.
    if (!headerViewHidden_) frame = frame.insetBy({.top = heightOfBar(headerView())});
    if (const auto footer = footerView(); footer && !footerViewHidden_)
        frame.height = std::max(frame.height - heightOfBar(footer), footerControllerWrapper->minimumViewHeight());
    return frame;
}

CGRect FUEUINavigationState::frameForHeaderView() const {
    if (headerViewHidden_) return frameForOffscreenHeaderView();
    const auto header = headerView();
    const CGSize room = containerBounds().size();
    // The header is measured afresh here, whereas its place off the screen uses the height it
    // already has.
    const CGRect frame(0, 0, room.width, header ? header->sizeThatFits(room).height : 0);
    return frame.insetBy(answersOf(headerControllerWrapper)->headerViewInsets());
}

CGRect FUEUINavigationState::frameForFooterView() const {
    CGRect frame = frameForOffscreenFooterView();
    // Just y differs from the place off the screen: 568 - 44 puts the footer at 524.
    if (!footerViewHidden_) frame.y = containerBounds().height - frame.height;
    return frame;
}

/// Below the bottom edge, and below the header where that travels along.
double FUEUINavigationState::offscreenY() const {
    // If a header of 64 waits below the screen at y 568, content and footer start at 632, so that
    // the three come up without overlapping.
    const bool headerWaitsThere = transitionTypeForHeader() == FUEUINavigationTransitionTypeSlideFromBottom;
    return containerBounds().height + (headerWaitsThere ? heightOfBar(headerView()) : 0);
}

CGRect FUEUINavigationState::frameForOffscreenView() const {
    CGRect frame = frameForView();
    frame.y = offscreenY();
    return frame;
}

CGRect FUEUINavigationState::frameForOffscreenHeaderView() const {
    const double height = heightOfBar(headerView());
    // A header that comes from the bottom waits at the container's height. Any other waits at
    // minus its own height, so that its lower edge touches the top of the screen.
    const double y = transitionTypeForHeader() == FUEUINavigationTransitionTypeSlideFromBottom ? containerBounds().height : -height;
    return CGRect(0, y, containerBounds().width, height).insetBy(answersOf(headerControllerWrapper)->headerViewInsets());
}

CGRect FUEUINavigationState::frameForOffscreenFooterView() const {
    return {0, offscreenY(), containerBounds().width, heightOfBar(footerView())};
}

CGRect FUEUINavigationState::viewportAbove(double footerHeight) const {
    const CGRect bounds = view() ? view()->bounds() : CGRect();
    // Content that stays clear of the bars was already cut down by `frameForView`, so its whole
    // bounds are free. Taking the bars off again would count them twice.
    if (!contentExtendsToTopEdge()) return bounds;
    return bounds.insetBy({.top = headerViewHidden_ ? 0 : frameForHeaderView().height, .bottom = footerViewHidden_ ? 0 : footerHeight});
}

void FUEUINavigationState::placeViews() const {
    if (const auto header = headerView()) header->setFrame(frameForHeaderView());
    if (const auto footer = footerView()) footer->setFrame(frameForFooterView());
    if (const auto content = view()) content->setFrame(frameForView());  // last: it takes what the two leave
}

}  // namespace dulm

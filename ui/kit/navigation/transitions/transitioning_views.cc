// The part of FUETransition that carries single views from one screen to the next.

#include "foundation/logging/log.h"
#include "ui/kit/navigation/transitions/transition.h"

namespace dulm {

void FUEDefaultTransitioningView::performTransition(FUETransition&) { logInfo("%@", "performTransition:"); }

// The pointer leads into states_, so it is good only until loadTransitioningViewStates fills that
// list again.
const FUETransitioningViewState* FUETransition::transitioningViewStateForKey(const std::string& key) const {
    const auto found = std::find_if(states_.begin(), states_.end(), [&](auto& state) { return state.key == key; });
    return found == states_.end() ? nullptr : &*found;
}

void FUETransition::loadTransitioningViewStates() {
    states_.clear();
    std::map<std::string, std::shared_ptr<FUETransitioning>> lenders, takers;
    // If several participants of this side name a key, the last one lends the view, as each
    // assignment overwrites the one before.
    for (auto& participant : participantsOf(source_))
        for (auto& key : participant->outgoingTransitioningViewKeysForTransition(*this)) lenders[key] = participant;
    FUETransitioning::Keys order;
    // insert_or_assign reports true only for a new key, so a repeated key changes its taker but
    // enters the order once. If the first participant names x and y and the second y and z, the
    // order is x, y, z and the second takes y.
    for (auto& participant : participantsOf(destination_))
        for (auto& key : participant->incomingTransitioningViewKeysForTransition(*this))
            if (takers.insert_or_assign(key, participant).second) order.push_back(key);
    for (auto& key : order)
        if (lenders.contains(key) && !shouldFilterTransitioningViewKey(key)) addTransitioningViewState(key, *lenders[key], *takers[key]);
}

/// Nothing travels that can't copy itself, or has nowhere to go.
void FUETransition::addTransitioningViewState(const std::string& key, FUETransitioning& lender, FUETransitioning& taker) {
    const auto original = lender.outgoingTransitioningViewForKey(key, *this);
    // The cast also yields null for a missing view, so one check on the copy covers both cases.
    auto* copying = dynamic_cast<FUETransitioningViewCopying*>(original.get());
    const auto copy = copying ? copying->transitioningCopy() : nullptr;
    if (!copy) return;
    // A taker that is itself a view is treated as a header and offers its own bounds; otherwise
    // the bounds of the coming screen's view count.
    const auto* header = dynamic_cast<UIView*>(&taker);
    const CGRect room = header ? header->bounds() : destination_.controller->view()->bounds();
    if (auto layout = taker.incomingTransitioningViewLayoutForKey(key, *this, *copy, room))
        states_.push_back({key, original, copy, std::move(*layout)});
}

void FUETransition::reparentOutgoingTransitioningViews() {
    for (auto& state : states_) {
        // The copy has its original's frame, so its centre counts in the original's superview. If
        // that superview begins at (0, 100) in the container, a centre of (50, 50) becomes (50,
        // 150).
        const CGPoint center =
            containerView_->convertPointFromView(state.transitioningView->center(), state.originalView->superviewOrNull());
        containerView_->addSubview(state.transitioningView);
        state.transitioningView->setCenter(center);
    }
}

void FUETransition::performTransitioningViewsTransition() {
    for (auto& state : states_) {
        const FUETransitioningViewLayout& layout = state.destinationLayout;
        // Only the centre is converted between coordinate systems; the bounds are passed on as
        // they are, and the layout's transform is not applied here.
        const CGPoint center = containerView_->convertPointFromView(layout.center, layout.superview.get());
        transitioningViewPerformTransition(*state.transitioningView, state, center, layout.bounds);
    }
}

void FUETransition::transitioningViewPerformTransition(UIView& copy, const FUETransitioningViewState&, CGPoint containerCenter,
                                                       const CGRect& containerBounds) {
    copy.setCenter(containerCenter);
    copy.setBounds(containerBounds);
}

/// They stay only on a screen that has arrived.
void FUETransition::reparentOrRemoveIncomingTransitioningViews(bool completed) {
    for (auto& state : states_) {
        const auto &copy = state.transitioningView, &home = state.destinationLayout.superview;
        // Participants are asked only after a completed transition, and a layout without a
        // superview leaves the copy nowhere to stay.
        const bool stays = completed && shouldReparentTransitioningViewsWithState(state) && home;
        copy->removeFromSuperview();
        if (!stays) continue;
        // After the removal the centre still holds container coordinates; unconverted, the copy
        // would jump when it joins its new superview.
        copy->setCenter(containerView_->convertPointToView(copy->center(), home.get()));
        home->addSubview(copy);
    }
}

bool FUETransition::shouldReparentTransitioningViewsWithState(const FUETransitioningViewState& state) {
    // The transition's own flag settles it for every copy without asking; otherwise one yes is
    // enough.
    if (shouldReparentTransitioningViewsOnCompletion) return true;
    for (auto& participant : participantsOf(destination_))
        if (participant->transitionShouldReparentTransitioningView(*this, *state.transitioningView, state.key)) return true;
    return false;
}

// Who is told

void FUETransition::notifySide(const Side& side, ViewNotice notice) {
    // Goes copy by copy: the whole side hears about the first before anyone hears about the
    // second.
    for (auto& state : states_)
        for (auto& participant : participantsOf(side)) (participant.get()->*notice)(*this, *state.transitioningView, state.key);
}

static std::shared_ptr<FUETransitioningView> copyOf(const FUETransitioningViewState& state) {
    return orStandardAnswers<FUETransitioningView>(state.transitioningView);
}

static FUETransitioningViewCopying& originalOf(const FUETransitioningViewState& state) {
    // The reference cast would throw on another type; it holds because addTransitioningViewState
    // stores only originals that have passed the same cast.
    return dynamic_cast<FUETransitioningViewCopying&>(*state.originalView);
}

void FUETransition::notifyTransitioningViewsPrepareTransition() {
    for (auto& state : states_) {
        copyOf(state)->prepareTransition(*this);
        originalOf(state).transitionDidStartForCopiedTransitioningView(*this, *state.transitioningView);
    }
}

void FUETransition::notifyTransitioningViewsPerformTransition() {
    for (auto& state : states_) copyOf(state)->performTransition(*this);
}

void FUETransition::notifyTransitioningViewsTransitionDidComplete(bool completed) {
    for (auto& state : states_) {
        copyOf(state)->transitionDidComplete(*this, completed);
        originalOf(state).transitionDidCompleteForCopiedTransitioningView(*this, completed, *state.transitioningView);
    }
}

}  // namespace dulm

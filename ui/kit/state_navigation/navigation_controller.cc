/*
 * Keeps a stack of wrapped screens and turns changes to it into states, and those into
 * transitions. Pushes and pops edit wrappers_ at once; followStack then brings states_ into line,
 * making one transition for each step. Outside a composite transition a step is performed directly
 * or chained behind the active one; inside, steps are gathered and collapsed into one at the
 * outermost commit. transitionHasCompleted starts the next in the chain. Until the view is loaded
 * no states are made, and viewDidLoad catches up.
 */
#include "ui/kit/state_navigation/navigation_controller.h"

#include "platform/base/format.h"
#include "ui/kit/state_navigation/navigation_resources.h"
#include "ui/kit/state_navigation/transitions/default_transition.h"

namespace dulm {

// A push calls virtual methods such as createUIViewControllerWrapper, which would miss a
// subclass's override if called from the constructor. Hence the root waits in firstScreen_ until
// now.
void FUEUINavigationController::didMake() {
    UIViewController::didMake();
    if (const Screen root = std::exchange(firstScreen_, nullptr)) pushViewController(root, false);
    observeStatusBar();
}

void FUEUINavigationController::viewDidLoad() {
    UIViewController::viewDidLoad();
    view()->setBackgroundColor(uinavigationColorForViewBackground());
    // Screens pushed before loading have wrappers but no states. With three of them followStack
    // makes three steps, which the block collapses into one transition from nothing to the top
    // screen.
    transitionWithBlock([this] { followStack(false); });
    if (shouldHideHeaderViewOnLoad_) setHeaderViewHidden(true, false);
}

std::string FUEUINavigationController::description() const {
    return format("<%@: %p> {\n  viewControllers: %@,\n  queuedTransitions: %@,\n}", isa(), this, viewControllers(), queuedTransitions_);
}

// ---- The stack

auto FUEUINavigationController::viewControllers() const -> Screens {
    Screens screens;
    for (const auto& wrapper : wrappers_) screens.push_back(wrapper->viewController());
    return screens;
}

std::optional<size_t> FUEUINavigationController::indexOf(const UIViewController& screen) const {
    for (size_t index = wrappers_.size(); index-- > 0;)
        if (wrappers_[index]->viewController().get() == &screen) return index;
    return std::nullopt;
}

// Null for a screen that has no state yet, as for all screens before the view is loaded.
auto FUEUINavigationController::stateOf(const UIViewController& screen) const -> State {
    for (const auto& state : states_)
        if (state->initiatingController().get() == &screen) return state;
    return nullptr;
}

void FUEUINavigationController::pushViewController(const Screen& pushed, bool animated, FUEUIViewControllerWrapper::WillPopBlock block) {
    livesOn(mainQueue());
    const auto alive = strong(this);
    // A copy, because the reference may point into a container that one of the callbacks changes.
    // In the same way, alive keeps the controller itself through them.
    const Screen screen = pushed;
    if (!screen || isOnStack(*screen)) return complain("a screen is pushed that is null, or on the stack already");
    // The block is in place before followStack runs, since somebody told of the transition may pop
    // this screen right away.
    willPushController(screen, animated)->willPopBlock = std::move(block);
    followStack(animated);
}

// The three announcements come before the screen is on the stack, so isOnStack is still false for
// it while they run.
auto FUEUINavigationController::willPushController(const Screen& screen, bool animated) -> Wrapper {
    told()->navigationControllerPrepareViewController(*this, *screen, animated);
    fue_answersOf(screen)->controllerWillPush(animated);
    told()->navigationControllerWillPushViewController(*this, *screen, animated);
    const Wrapper wrapper = createUIViewControllerWrapper(screen);
    wrappers_.push_back(wrapper);
    // Striking it off the list also keeps removePoppedChildren from removing a screen that was
    // popped and pushed again in the meantime.
    if (std::erase(poppedChildren_, screen) > 0) screen->willMoveToParentViewController(this);  // it was told that it would leave
    addChildViewController(screen);
    return wrapper;
}

auto FUEUINavigationController::popViewControllerAnimated(bool animated) -> Screen {
    livesOn(mainQueue());
    if (wrappers_.empty()) return nullptr;
    const auto alive = strong(this);
    const Wrapper wrapper = wrappers_.back();
    const Screen screen = wrapper->viewController();
    // Asked now, because followStack drops the state further down.
    const bool hasState = stateOf(*screen) != nullptr;
    // The screen leaves the stack before anybody is told, so a callback that asks for
    // topController gets the one below. The local wrapper and screen keep both alive.
    wrappers_.pop_back();
    wrapper->answers().controllerWillPop(animated);
    told()->navigationControllerWillPopViewController(*this, *screen, animated);
    if (wrapper->willPopBlock) wrapper->willPopBlock(*screen);
    wrapper->viewControllerWillBePopped();
    screen->willMoveToParentViewController(nullptr);
    poppedChildren_.push_back(screen);
    followStack(animated);
    // Lets go at once of a screen that no waiting or running transition involves, for instance
    // when the view isn't loaded.
    removePoppedChildren(nullptr);
    // Without a state the pop has made no transition that could report its end, so it is reported
    // here.
    if (!hasState) didPopController(screen, false);
    return screen;
}

// The screen at index stays on top: with five screens and index 1, three are popped. An index at
// or past the top pops nothing. The check for an empty stack comes first, as size() - 1 would wrap
// around at 0.
auto FUEUINavigationController::popViewControllersToIndex(size_t index, bool animated) -> Screens {
    Screens popped;
    transitionWithBlock([&] {
        while (!wrappers_.empty() && wrappers_.size() - 1 > index) popped.push_back(popViewControllerAnimated(animated));
    });
    return popped;
}

auto FUEUINavigationController::popToViewController(const UIViewController& screen, bool animated) -> Screens {
    const auto index = indexOf(screen);
    return index ? popViewControllersToIndex(*index, animated) : Screens();
}

auto FUEUINavigationController::popToRootViewControllerAnimated(bool animated) -> Screens {
    const auto alive = strong(this);
    const Screens popped = popViewControllersToIndex(0, animated);
    if (!popped.empty()) told()->navigationControllerDidPopToRootViewControllerAnimated(*this, animated);
    return popped;
}

auto FUEUINavigationController::popViewControllersWithBlock(const std::function<bool(UIViewController&)>& isToBePopped, bool animated)
    -> Screens {
    if (!isToBePopped) return {};
    const Screens screens = viewControllers();
    // Searches from the top for the first screen that stays. With A, B, C, D and a block that
    // accepts C and D, it finds B. If D is refused, nothing is popped, whatever the block says of
    // those below. If all are accepted, index 0 keeps the root.
    const auto stays = std::find_if(screens.rbegin(), screens.rend(), [&](const Screen& screen) { return !isToBePopped(*screen); });
    return stays == screens.rend() ? popViewControllersToIndex(0, animated) : popToViewController(**stays, animated);
}

void FUEUINavigationController::setViewControllers(Screens screens, bool animated) {
    // Must be worked out before the stack is emptied, since isOnStack would then be false for all.
    // From A, B, C, the list A, B goes back because B lies below the top; A, B, D counts as a
    // push, and so does a list that ends in C.
    const bool goesBack = screens.empty() || (screens.back() && isOnStack(*screens.back()) && screens.back() != topController());
    transitionWithDirection(goesBack ? FUEUITransitionDirectionPop : FUEUITransitionDirectionPush, [&] {
        while (!wrappers_.empty()) popViewControllerAnimated(animated);
        for (const auto& screen : screens) pushViewController(screen, animated);
    });
}

// ---- From the stack to states

/// Step by step, looking anew each time: whoever is told of a step may change the stack.
void FUEUINavigationController::followStack(bool animated) {
    while (isViewLoaded()) {
        const State current = topState();
        const size_t depth = states_.size();
        // The top state must go if there are more states than wrappers or if it belongs to another
        // wrapper. With wrappers a, d and states a, b, the first round drops b and the second adds
        // d. Wrappers are compared, not screens, so a screen that was popped and pushed again gets
        // a new state. The test of depth comes first and keeps the index in range.
        const bool isPopped = current && (depth > wrappers_.size() || current->initiatingControllerWrapper != wrappers_[depth - 1]);
        if (!isPopped && depth == wrappers_.size()) return;
        if (isPopped)
            states_.pop_back();
        else
            states_.push_back(stateWithControllerWrapper(wrappers_[depth]));
        queueTransition(transitionWithCurrentState(current, topState(), !isPopped), animated);
    }
}

// Must run before the new state is added to states_, as topState() is then still the one below,
// from which it inherits. The header has three outcomes: the screen's own, none if it hides it, or
// otherwise the inherited one.
auto FUEUINavigationController::stateWithControllerWrapper(const Wrapper& wrapper) -> State {
    const State state = createNavigationState();
    if (topState()) state->inheritFrom(*topState());
    state->initiatingControllerWrapper = wrapper;
    state->footerControllerWrapper = wrapper;
    if (wrapper->hasView()) state->viewControllerWrapper = wrapper;
    if (wrapper->shouldCreateDefaultHeaderView() || wrapper->headerViewWithBounds(view()->bounds()))
        state->headerControllerWrapper = wrapper;
    else if (wrapper->hidesHeaderView())
        state->headerControllerWrapper = nullptr;
    return state;
}

// ---- From states to transitions

auto FUEUINavigationController::transitionWithCurrentState(const State& current, const State& next, bool isPush) -> Transition {
    // The state to be shown chooses the kind of transition. When the last screen is popped there
    // is none, and the default is used.
    const auto makeOne = next ? next->transitionClass() : FUEUITransitionClassOf<FUEUINavigationDefaultStateTransition>();
    return makeOne(current, next, isPush, *this);
}

void FUEUINavigationController::queueTransition(const Transition& transition, bool animated) {
    if (numberOfNestedTransitions_ == 0) return performTransition({transition}, transition, animated);
    queuedTransitions_.push_back(transition);
    // One animated step is enough to animate the whole composite transition.
    anyQueuedTransitionsAnimated_ |= animated;
}

void FUEUINavigationController::transitionWithDirection(FUEUITransitionDirection direction, const Job& block) {
    const auto alive = strong(this);
    beginCompositeTransition();
    block();
    commitCompositeTransition(direction);
}

void FUEUINavigationController::commitCompositeTransition(FUEUITransitionDirection direction) {
    if (numberOfNestedTransitions_ == 0) return complain("a composite transition is committed that has not begun");
    // An inner commit takes the count from 2 to 1 and its direction is dropped; the outermost
    // takes it from 1 to 0 and performs the steps.
    if (--numberOfNestedTransitions_ == 0) dequeueTransitions(direction);
}

void FUEUINavigationController::dequeueTransitions(FUEUITransitionDirection direction) {
    // Taken out before anything is performed, so that steps queued by callbacks start a new list.
    const auto steps = std::exchange(queuedTransitions_, {});
    const bool animated = std::exchange(anyQueuedTransitionsAnimated_, false);
    if (steps.empty()) return;
    const bool isPush =
        direction == FUEUITransitionDirectionOfFirstStep ? steps.front()->isPush() : direction == FUEUITransitionDirectionPush;
    // Only the two ends count: replacing A, B by C gives the steps B to A, A to nothing and
    // nothing to C, which become B to C.
    const Transition collapsed = transitionWithCurrentState(steps.front()->currentState(), steps.back()->nextState(), isPush);
    collapsed->standForLastStep(*steps.back());
    performTransition(steps, collapsed, animated);
}

/// It takes its place in the chain before anybody is told, so that what they ask for comes after it.
void FUEUINavigationController::performTransition(const std::vector<Transition>& steps, const Transition& transition, bool animated) {
    const auto alive = strong(this);
    const bool waits = activeTransition_ != nullptr;
    if (waits)
        activeTransition_->setNextTransition(transition, animated);
    else
        activeTransition_ = transition;

    const Screen top = transition->nextState() ? transition->nextState()->initiatingController() : nullptr;
    told()->navigationControllerWillShowViewController(*this, top.get(), animated);
    // There is at least one step here, since dequeueTransitions returns early on none and
    // queueTransition passes one. The last step is left out because the transition itself stands
    // for it; a single step leaves nothing skipped.
    const std::vector<Transition> skipped(steps.begin(), steps.end() - 1);
    // The hierarchy is brought up to date for all skipped steps before anyone is told of the
    // first.
    for (const auto& step : skipped) step->updateControllerHierarchy();
    for (const auto& step : skipped) step->notifyControllerDelegateOfPushPopAnimated(false);
    if (!waits) beginActiveTransition(animated);
}

void FUEUINavigationController::beginActiveTransition(bool animated) {
    // A copy keeps the transition alive if it completes within the call, when
    // transitionHasCompleted moves activeTransition_ on.
    const Transition transition = activeTransition_;
    if (transition->nextState()) transition->nextState()->isShowing = true;
    transition->performTransitionAnimated(animated);
}

// ---- After a transition

void FUEUINavigationController::viewControllerDidAppear(const Screen& screen, bool animated) {
    told()->navigationControllerDidShowViewController(*this, screen.get(), animated);
}

void FUEUINavigationController::didPushController(const Screen& screen, bool animated) {
    fue_answersOf(screen)->controllerDidPush(animated);
    told()->navigationControllerDidPushViewController(*this, *screen, animated);
}

void FUEUINavigationController::didPopController(const Screen& screen, bool animated) {
    fue_answersOf(screen)->controllerDidPop(animated);
    told()->navigationControllerDidPopViewController(*this, *screen, animated);
}

void FUEUINavigationController::removePoppedChildren(const FUEUINavigationStateTransition* done) {
    const auto isStillToShow = [&](const Screen& screen) {
        for (Transition transition = activeTransition_; transition; transition = transition->nextTransition())
            if (transition.get() != done && transition->involves(*screen)) return true;
        return std::any_of(queuedTransitions_.begin(), queuedTransitions_.end(), [&](const auto& step) { return step->involves(*screen); });
    };
    // Goes through a copy, as removing a child may lead to further pops that change the list. If
    // such a call has already dealt with a screen, erase finds 0 and it is skipped.
    for (const auto& screen : Screens(poppedChildren_)) {
        if (isStillToShow(screen) || std::erase(poppedChildren_, screen) == 0) continue;
        // A screen that is back on the stack, or has another parent by now, is left alone.
        if (!isOnStack(*screen) && screen->parentViewController().get() == this) screen->removeFromParentViewController();
    }
}

void FUEUINavigationController::transitionHasCompleted(FUEUINavigationStateTransition& transition) {
    const auto alive = strong(this);
    const Transition done = strong(&transition);
    // Remains true when the transition led from a state to itself, as the state is then still on
    // view.
    if (const State left = done->currentState()) left->isShowing = left == done->nextState();
    // Moves on before the next one begins, because beginActiveTransition reads this field. With
    // nothing waiting it becomes null, and the next transition can start at once.
    activeTransition_ = done->nextTransition();
    updatePreferredContentSize();
    if (done->nextTransition()) beginActiveTransition(done->nextTransitionIsAnimated());
}

}  // namespace dulm

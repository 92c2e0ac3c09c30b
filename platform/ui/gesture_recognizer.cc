/*
 * Decides which gesture recognizers win when several follow the same fingers, and holds the rules
 * for taps, long presses, pans and edge pans. receive() sorts the touches by phase and hands them
 * to a subclass, which answers through setState(). settle() then asks whether the new state is
 * allowed or has to wait, tells the targets and frees those that waited. A recognizer that is over
 * stays so until startAgain(), which comes once its fingers are gone or when it is cancelled.
 */
#include "platform/ui/gesture_recognizer.h"

#include "platform/ui/touch_screen.h"

namespace dulm {

constexpr double tapMayMove = 10, panBeginsAfter = 10, secondTapWithin = 0.35, edgePanBeginsWithin = 20;

static double distance(CGPoint a, CGPoint b) { return std::hypot(a.x - b.x, a.y - b.y); }

void UIGestureRecognizer::addTarget(UIAction action) {
    // An action that is already there isn't added again, so it is called once per change.
    if (!std::count(targets_.begin(), targets_.end(), action)) targets_.push_back(std::move(action));
}

void UIGestureRecognizer::requireGestureRecognizerToFail(const std::shared_ptr<UIGestureRecognizer>& other) {
    // Each side keeps only a weak reference: one list is asked in mustWait(), the other is served
    // in letOthersGo().
    waitsFor_.push_back(other);
    other->waiting_.push_back(weak(this));
}

void UIGestureRecognizer::setEnabled(bool enabled) {
    if (enabled_ == enabled) return;
    enabled_ = enabled;
    if (!enabled) return cancel();
    if (touches_.empty() && isOver()) startAgain();
}

/// Ends whatever is going on; the fingers that are still down don't count any more.
void UIGestureRecognizer::cancel() {
    // The targets, or the touches that let go of it below, might otherwise release the last
    // reference while this still runs.
    const auto alive = strong(this);
    if (isActive()) {
        toldState_ = state_ = UIGestureRecognizerStateCancelled;
        tellTargets();
    } else if (isUndecided()) {
        setState(UIGestureRecognizerStateFailed);
    }
    for (auto& touch : touches_) std::erase(touch->recognizers_, alive);
    touches_.clear();
    startAgain();
}

void UIGestureRecognizer::startAgain() {
    state_ = UIGestureRecognizerStatePossible;
    heldBack_.reset();
    reset();
    if (toldState_ != state_) toldState_ = state_;
}

CGPoint UIGestureRecognizer::locationInView(const UIView* view) const {
    // With no finger down the last known middle counts, so a target can still ask for the place
    // after the lift.
    CGPoint middle = lastLocation_;
    if (!touches_.empty()) {
        middle = {};
        for (auto& touch : touches_) {
            const CGPoint at = touch->locationInView(nullptr);
            // Each finger adds its share: fingers at 10 and 30 give 5 + 15 = 20.
            middle = {middle.x + at.x / double(touches_.size()), middle.y + at.y / double(touches_.size())};
        }
    }
    return view ? view->convertPointFromView(middle, nullptr) : middle;
}

/// All touches that it follows, the unmoved ones too.
void UIGestureRecognizer::receive(const UITouches& touches, const UIEvent& event) {
    const auto alive = strong(this);
    touches_ = touches;
    struct Phase {
        UITouchPhase phase;
        void (UIGestureRecognizer::*tell)(const UITouches&, const UIEvent&);
    };
    constexpr std::array<Phase, 4> phases{{{UITouchPhaseBegan, &UIGestureRecognizer::touchesBegan},
                                           {UITouchPhaseMoved, &UIGestureRecognizer::touchesMoved},
                                           {UITouchPhaseEnded, &UIGestureRecognizer::touchesEnded},
                                           {UITouchPhaseCancelled, &UIGestureRecognizer::touchesCancelled}}};
    for (const Phase& one : phases) {
        UITouches theirs;
        std::copy_if(touches.begin(), touches.end(), std::back_inserter(theirs), [&](auto& touch) { return touch->phase() == one.phase; });
        // Once a phase has ended or failed the gesture, the later phases of the same event are
        // passed over.
        if (theirs.empty() || isOver()) continue;
        const UIGestureRecognizerState before = state_;
        // While this is set, setState() only notes the change. The handler may thus go on after
        // it, as the edge pan does after calling its base, and the outcome is settled once,
        // against the state from before.
        receiving_ = true;
        changed_ = false;
        (this->*one.tell)(theirs, event);
        receiving_ = false;
        if (changed_) settle(before);
    }
    // Must come before the lifted fingers are removed, or there would be nothing left to take the
    // middle of.
    lastLocation_ = locationInView(nullptr);
    std::erase_if(touches_, [](auto& touch) { return touch->phase() >= UITouchPhaseEnded; });
    // The restart is put off, so the final state can still be read during this event. It is
    // checked again later, because new fingers may have come or a restart may have happened by
    // then.
    if (touches_.empty() && isOver())
        mainQueue()->async(weakly(this, [this] {
            if (touches_.empty() && isOver()) startAgain();
        }));
}

void UIGestureRecognizer::setState(UIGestureRecognizerState state) {
    // What is over stays as it is until startAgain(). Changed may follow itself, since every
    // movement has to be told.
    if (isOver() || (state_ == state && state != UIGestureRecognizerStateChanged)) return;
    const UIGestureRecognizerState before = state_;
    state_ = state;
    changed_ = true;
    // Outside receive(), as when a timer fires, nobody else would settle the change.
    if (!receiving_) settle(before);
}

/// After a change of state: may it be, and whom does it concern?
void UIGestureRecognizer::settle(UIGestureRecognizerState before) {
    const bool wasActive = before == UIGestureRecognizerStateBegan || before == UIGestureRecognizerStateChanged;
    // True once per gesture: on becoming active, or on going straight to Ended as a tap does.
    const bool recognises = !wasActive && (isActive() || state_ == UIGestureRecognizerStateEnded);
    if (recognises) {
        if (!mayBegin()) {
            // A refusal counts as a failure: no target hears of it, but those that waited for this
            // one are let go below.
            state_ = UIGestureRecognizerStateFailed;
        } else if (mustWait()) {
            // Goes back to Possible and keeps the wanted state. letOthersGo() of the recognizer it
            // waits for will hand that state in again or make this one fail.
            heldBack_ = std::exchange(state_, UIGestureRecognizerStatePossible);
            return;
        } else {
            stopOthers();
        }
    }
    const auto alive = strong(this);
    // A copy, since a target may cancel this recognizer, which empties touches_ before the views
    // are dealt with.
    const UITouches touches = touches_;
    toldState_ = state_;
    // A gesture that fails without ever having been recognised is not reported.
    if ((wasActive || recognises) && state_ != UIGestureRecognizerStateFailed) tellTargets();
    if (recognises && state_ != UIGestureRecognizerStateFailed && cancelsTouchesInView)
        for (auto& touch : touches) UITouchScreen::current().takeFromView(*touch);
    if (isOver()) letOthersGo();
}

bool UIGestureRecognizer::mayBegin() {
    const auto asked = delegate.lock();
    if (asked && !asked->gestureRecognizerShouldBegin(*this)) return false;
    // Asks every view from the touched one up to the recognizer's own; a single no is enough. This
    // is how a slider whose thumb is held stops the pan of a scroll view around it.
    for (auto& touch : UITouches(touches_))
        for (auto view = touch->view(); view; view = view.get() == view_ ? nullptr : view->superview())
            if (!view->gestureRecognizerShouldBegin(*this)) return false;
    const UITouches touches = touches_;
    // Another one already recognised on a shared finger blocks this one, unless a delegate lets
    // the two go together.
    return std::none_of(touches.begin(), touches.end(), [&](auto& touch) {
        const auto others = touch->recognizers_;  // whoever is asked may change them
        return std::any_of(others.begin(), others.end(), [&](auto& other) {
            return other.get() != this && (other->isActive() || other->state_ == UIGestureRecognizerStateEnded) && !goesWith(*other);
        });
    });
}

bool UIGestureRecognizer::mustWait() {
    // One that is gone, disabled or already decided holds nobody up.
    const auto mayStillCome = [](const auto& other) { return other && other->isEnabled() && other->isUndecided(); };
    bool waits = std::any_of(waitsFor_.begin(), waitsFor_.end(), [&](auto& other) { return mayStillCome(other.lock()); });
    for (auto& touch : UITouches(touches_))
        for (auto& other : std::vector(touch->recognizers_)) {
            if (other.get() == this || !mayStillCome(other)) continue;
            const auto theirs = other->delegate.lock();
            const bool comesFirst = theirs && theirs->gestureRecognizerShouldBeRequiredToFailBy(*other, *this);
            // Noted for this attempt only, as letOthersGo() empties the list. The loop doesn't
            // stop at the first match, because each one that comes first must know whom to let go.
            if (comesFirst) other->waitingThisTime_.push_back(weak(this));
            waits = waits || comesFirst;
        }
    return waits;
}

bool UIGestureRecognizer::goesWith(UIGestureRecognizer& other) {
    const auto mine = delegate.lock(), theirs = other.delegate.lock();
    // A yes from either delegate is enough.
    return (mine && mine->gestureRecognizerShouldRecognizeSimultaneouslyWith(*this, other)) ||
           (theirs && theirs->gestureRecognizerShouldRecognizeSimultaneouslyWith(other, *this));
}

/// The others that follow the same fingers fail.
void UIGestureRecognizer::stopOthers() {
    // Only those still Possible are stopped, which includes any that are held back; active ones
    // were dealt with in mayBegin(). The lists are copied because a failure can set off further
    // changes.
    const UITouches touches = touches_;
    for (auto& touch : touches) {
        const auto others = touch->recognizers_;
        for (auto& other : others)
            if (other.get() != this && other->state_ == UIGestureRecognizerStatePossible && !goesWith(*other))
                other->setState(UIGestureRecognizerStateFailed);
    }
}

/// Those who waited for this one to fail may be recognised now, or must fail.
void UIGestureRecognizer::letOthersGo() {
    auto waiting = std::exchange(waitingThisTime_, {});
    waiting.insert(waiting.end(), waiting_.begin(), waiting_.end());
    for (auto& weak : waiting) {
        const auto other = weak.lock();
        if (!other || !other->heldBack_) continue;
        // Emptied before the state is handed in, so it can't be handed in twice. If several are
        // waited for, settle() may hold it back again.
        const auto held = *std::exchange(other->heldBack_, std::nullopt);
        // A single tap that waits for a double tap is held as Ended. When the double tap fails for
        // want of a second tap, that Ended goes through; when it succeeds, the single tap fails.
        other->setState(state_ == UIGestureRecognizerStateFailed ? held : UIGestureRecognizerStateFailed);
    }
}

void UIGestureRecognizer::tellTargets() {
    const auto alive = strong(this);
    // A copy, so that a target may add others while the list is being walked.
    const auto targets = targets_;
    for (auto& target : targets) target(*this);
}

void UIGestureRecognizer::touchesCancelled(const UITouches&, const UIEvent&) {
    setState(isActive() ? UIGestureRecognizerStateCancelled : UIGestureRecognizerStateFailed);
}

static bool allAreLifted(const UITouches& touches) {
    // Lifted fingers are still in the list here, since receive() removes them only after the
    // handlers. Cancelled ones count as lifted too.
    return std::all_of(touches.begin(), touches.end(), [](auto& touch) { return touch->phase() >= UITouchPhaseEnded; });
}

// Taps

void UITapGestureRecognizer::touchesBegan(const UITouches&, const UIEvent&) {
    // The next tap has begun in time, so the wait for it ends.
    if (timer_) timer_->invalidate();
    start_ = locationInView(nullptr);
    // Remembers the most fingers down at once, as they are seldom lifted together.
    fingers_ = std::max(fingers_, touches().size());
    if (fingers_ > numberOfTouchesRequired) setState(UIGestureRecognizerStateFailed);
}

void UITapGestureRecognizer::touchesMoved(const UITouches&, const UIEvent&) {
    if (distance(locationInView(nullptr), start_) > tapMayMove) setState(UIGestureRecognizerStateFailed);
}

void UITapGestureRecognizer::touchesEnded(const UITouches&, const UIEvent&) {
    if (!allAreLifted(touches())) return;
    // Sets the count back to zero for the next tap while checking this one.
    if (std::exchange(fingers_, 0) < numberOfTouchesRequired) return setState(UIGestureRecognizerStateFailed);
    if (++taps_ >= numberOfTapsRequired) return setState(UIGestureRecognizerStateEnded);
    // For a double tap the first lift makes taps_ 1 and starts this wait; the second makes it 2
    // and ends above. The state stays Possible in between, so the count isn't reset.
    timer_ = mainQueue()->after(durationFromSeconds(secondTapWithin), weakly(this, [this] { setState(UIGestureRecognizerStateFailed); }));
}

void UITapGestureRecognizer::reset() {
    taps_ = fingers_ = 0;
    // A timer left over from one attempt would make the next one fail.
    if (auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
}

// Long presses

void UILongPressGestureRecognizer::touchesBegan(const UITouches&, const UIEvent&) {
    start_ = locationInView(nullptr);
    // Begins by time alone, without any event, so a finger that lies still is recognised too.
    timer_ =
        mainQueue()->after(durationFromSeconds(minimumPressDuration), weakly(this, [this] { setState(UIGestureRecognizerStateBegan); }));
}

void UILongPressGestureRecognizer::touchesMoved(const UITouches&, const UIEvent&) {
    // The limit on movement holds only until the press has begun; after that the finger may go
    // anywhere.
    if (state() != UIGestureRecognizerStatePossible)
        setState(UIGestureRecognizerStateChanged);
    else if (distance(locationInView(nullptr), start_) > allowableMovement)
        setState(UIGestureRecognizerStateFailed);
}

void UILongPressGestureRecognizer::touchesEnded(const UITouches&, const UIEvent&) {
    // Lifted before the timer fired, it was no long press.
    setState(state() == UIGestureRecognizerStatePossible ? UIGestureRecognizerStateFailed : UIGestureRecognizerStateEnded);
}

void UILongPressGestureRecognizer::reset() {
    if (auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
}

// Pans

void UIPanGestureRecognizer::touchesBegan(const UITouches& began, const UIEvent& event) {
    const CGPoint now = middle();
    if (touches().size() > maximumNumberOfTouches && state() == UIGestureRecognizerStatePossible)
        return setState(UIGestureRecognizerStateFailed);
    const bool isFirst = touches().size() == began.size();
    // The start moves along with the middle: from a start of 0 and a middle of 30, a second finger
    // that puts the middle at 50 moves the start to 20, and the translation stays 30.
    start_ = isFirst ? now : CGPoint{start_.x + now.x - last_.x, start_.y + now.y - last_.y};  // one more finger moves nothing
    if (isFirst) velocity_ = {};
    last_ = now;
    lastTime_ = event.timestamp;
}

void UIPanGestureRecognizer::touchesMoved(const UITouches&, const UIEvent& event) {
    const CGPoint now = middle();
    const double passed = event.timestamp - lastTime_;
    // Speed of the latest step only. Two events with the same time would divide by zero, so the
    // earlier speed is kept.
    if (passed > 0) velocity_ = {(now.x - last_.x) / passed, (now.y - last_.y) / passed};
    last_ = now;
    lastTime_ = event.timestamp;
    if (state() != UIGestureRecognizerStatePossible)
        setState(UIGestureRecognizerStateChanged);
    else if (touches().size() >= minimumNumberOfTouches && distance(now, start_) >= panBeginsAfter)
        setState(UIGestureRecognizerStateBegan);
}

void UIPanGestureRecognizer::touchesEnded(const UITouches&, const UIEvent& event) {
    constexpr double restsAfter = 0.1;
    // A finger at rest sends no movements, so the last speed would be out of date; after more than
    // 0.1 without one it counts as zero.
    if (event.timestamp - lastTime_ > restsAfter) velocity_ = {};
    // As long as one finger is still down the pan goes on.
    if (allAreLifted(touches()))
        setState(state() == UIGestureRecognizerStatePossible ? UIGestureRecognizerStateFailed : UIGestureRecognizerStateEnded);
}

CGPoint UIPanGestureRecognizer::translationInView(const UIView* view) const {
    const CGPoint now = middle();
    if (!view) return {now.x - start_.x, now.y - start_.y};
    // Both ends are converted and then subtracted, so the view's scale and rotation count but its
    // position doesn't.
    const CGPoint from = view->convertPointFromView(start_, nullptr), to = view->convertPointFromView(now, nullptr);
    return {to.x - from.x, to.y - from.y};
}

void UIPanGestureRecognizer::setTranslation(CGPoint translation, const UIView* view) {
    const CGPoint now = locationInView(view), start{now.x - translation.x, now.y - translation.y};
    // Works backwards to the start that would give this translation; zero puts it under the
    // finger, so the next translation is counted from there.
    start_ = view ? view->convertPointToView(start, nullptr) : start;
}

CGPoint UIPanGestureRecognizer::velocityInView(const UIView* view) const {
    if (!view) return velocity_;
    // A speed has no place, so the converted zero point is taken away again.
    const CGPoint from = view->convertPointFromView({0, 0}, nullptr), to = view->convertPointFromView(velocity_, nullptr);
    return {to.x - from.x, to.y - from.y};
}

void UIScreenEdgePanGestureRecognizer::touchesBegan(const UITouches& began, const UIEvent& event) {
    UIPanGestureRecognizer::touchesBegan(began, event);
    // The base may already have failed it for too many fingers.
    if (state() != UIGestureRecognizerStatePossible || !view()) return;
    const CGRect inner = view()->bounds().insetBy({edgePanBeginsWithin, edgePanBeginsWithin, edgePanBeginsWithin, edgePanBeginsWithin});
    const CGPoint at = locationInView(view().get());
    // Each comparison gives 0 or 1 and so keeps or drops its edge. At x = 5 the left edge is near;
    // in a corner two edges are.
    const unsigned near = (at.y < inner.y) * UIRectEdgeTop | (at.x < inner.x) * UIRectEdgeLeft | (at.y > inner.maxY()) * UIRectEdgeBottom |
                          (at.x > inner.maxX()) * UIRectEdgeRight;
    edgesTouched_ = edges & near;
    if (!edgesTouched_) setState(UIGestureRecognizerStateFailed);
}

static UIRectEdge edgeLeftBehind(CGPoint way) {
    // Moving right leaves the left edge behind. An exact diagonal counts as sideways.
    if (std::abs(way.x) >= std::abs(way.y)) return way.x > 0 ? UIRectEdgeLeft : UIRectEdgeRight;
    return way.y > 0 ? UIRectEdgeTop : UIRectEdgeBottom;
}

void UIScreenEdgePanGestureRecognizer::touchesMoved(const UITouches& moved, const UIEvent& event) {
    const CGPoint way = translationInView(view().get());
    const bool isDecided = state() == UIGestureRecognizerStatePossible && distance(way, {}) >= panBeginsAfter;
    // Must come before the base, which would begin the pan at this same distance. A finger that
    // starts at the left edge and goes 12 straight down leaves the top behind, not the left, so it
    // fails.
    if (isDecided && !(edgesTouched_ & edgeLeftBehind(way))) return setState(UIGestureRecognizerStateFailed);
    UIPanGestureRecognizer::touchesMoved(moved, event);
}

}  // namespace dulm

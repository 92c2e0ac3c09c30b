/*
 * Turns touches into control events and calls the actions registered for them. The touch handlers
 * first bring touchInside_, the highlight and tracking_ up to date, then send. tracking_ is the
 * gate: without it a touch still changes the highlight but sends nothing. State bits pass through
 * setStateBit(), which reports real changes to stateDidChange().
 */
#include "platform/ui/control.h"

#include "platform/ui/gesture_recognizer.h"

namespace dulm {

void UIControl::addTarget(UIAction action, unsigned events) {
    // Stores one target for each bit: events 5 gives two, for 1 and for 4. The loop ends when the
    // bit is shifted out and event becomes 0.
    for (unsigned event = 1; event; event <<= 1) {
        const bool isThere =
            std::any_of(targets_.begin(), targets_.end(), [&](auto& one) { return one.event == event && one.action == action; });
        if (events & event && !isThere) targets_.push_back({action, event});
    }
}

void UIControl::removeTarget(const UIAction& action, unsigned events) {
    // Events not named stay: an action added for 5 and removed for 4 still answers to 1.
    std::erase_if(targets_, [&](auto& one) { return one.event & events && one.action == action; });
}

unsigned UIControl::allControlEvents() const {
    unsigned events = 0;
    for (auto& target : targets_) events |= target.event;
    return events;
}

void UIControl::sendActionsForControlEvents(unsigned events, const UIEvent* event) {
    // An action may let go of the control or change its targets. The round goes on over the copy,
    // so a target removed meanwhile is still called.
    const auto alive = strong(this);
    const auto targets = targets_;
    for (auto& target : targets)
        if (target.event & events) target.action(*this, event);
}

void UIControl::setStateBit(unsigned bit, bool on) {
    const unsigned state = on ? state_ | bit : state_ & ~bit;
    // The new state is stored before stateDidChange() runs, which can therefore read it.
    if (state == std::exchange(state_, state)) return;
    stateDidChange();
}

void UIControl::setContentVerticalAlignment(UIControlContentVerticalAlignment alignment) {
    vertical_ = alignment;
    setNeedsLayout();
}

void UIControl::setContentHorizontalAlignment(UIControlContentHorizontalAlignment alignment) {
    horizontal_ = alignment;
    setNeedsLayout();
}

std::shared_ptr<UIView> UIControl::hitTest(CGPoint point, const UIEvent* event) {
    // A disabled control takes its subviews out of the search too.
    return isEnabled() ? UIView::hitTest(point, event) : nullptr;
}

/// A tap on a control is the control's, not that of a view around it.
bool UIControl::gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) {
    const auto* tap = dynamic_cast<UITapGestureRecognizer*>(&recognizer);
    // Held back is only a single tap of another view's recognizer, and only if this control has
    // targets.
    return !tap || tap->numberOfTapsRequired > 1 || recognizer.view().get() == this || !allControlEvents();
}

void UIControl::touchesBegan(const UITouches& touches, const UIEvent& event) {
    // While one touch is tracked, a further one is ignored.
    if (tracking_ || !isEnabled()) return;
    const auto alive = strong(this);
    touchInside_ = true;
    // Set before the highlight changes, so an override of setHighlighted() sees the right
    // isTracking().
    tracking_ = beginTrackingWithTouch(*touches.front(), event);
    setHighlighted(true);
    if (!tracking_) return;
    sendActionsForControlEvents(
        touches.front()->tapCount() > 1 ? UIControlEventTouchDown | UIControlEventTouchDownRepeat : UIControlEventTouchDown, &event);
}

void UIControl::touchesMoved(const UITouches& touches, const UIEvent& event) {
    const auto alive = strong(this);
    // The former value tells whether the finger has just crossed the edge.
    const bool wasInside = std::exchange(touchInside_, pointInside(touches.front()->locationInView(this), &event));
    setHighlighted(touchInside_);
    // A subclass can stop the tracking here; no event is sent for that.
    if (!tracking_ || !(tracking_ = continueTrackingWithTouch(*touches.front(), event))) return;
    unsigned events = touchInside_ ? UIControlEventTouchDragInside : UIControlEventTouchDragOutside;
    if (touchInside_ != wasInside) events |= touchInside_ ? UIControlEventTouchDragEnter : UIControlEventTouchDragExit;
    sendActionsForControlEvents(events, &event);
}

void UIControl::touchesEnded(const UITouches& touches, const UIEvent& event) {
    const auto alive = strong(this);
    touchInside_ = pointInside(touches.front()->locationInView(this), &event);
    setHighlighted(false);
    // Cleared first, so the calls below find the control no longer tracking, while
    // endTrackingWithTouch() can still ask isTouchInside().
    if (!std::exchange(tracking_, false)) return;
    endTrackingWithTouch(*touches.front(), event);
    sendActionsForControlEvents(std::exchange(touchInside_, false) ? UIControlEventTouchUpInside : UIControlEventTouchUpOutside, &event);
}

// endTrackingWithTouch() isn't called here, so a subclass must tidy up after a cancelled touch in
// another way.
void UIControl::touchesCancelled(const UITouches&, const UIEvent& event) {
    const auto alive = strong(this);
    setHighlighted(false);
    touchInside_ = false;
    if (!std::exchange(tracking_, false)) return;
    sendActionsForControlEvents(UIControlEventTouchCancel, &event);
}

uint64_t UIControl::accessibilityTraits() const {
    return UIView::accessibilityTraits() | (isSelected() ? UIAccessibilityTraitSelected : UIAccessibilityTraitNone) |
           (isEnabled() ? UIAccessibilityTraitNone : UIAccessibilityTraitNotEnabled);
}

}  // namespace dulm

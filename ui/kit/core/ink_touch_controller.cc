/*
 * Follows one finger on a view and makes ink spread from it, then fade when the touch ends, is
 * cancelled or leaves the target. The recogniser keeps the finger's place in window coordinates
 * and reports states; handleInkGesture() turns them into ink. Ink isn't spread at once but queued
 * by beginTouch(), and `shouldRespondToTouch_` says whether the queued ink is still wanted. The
 * ink view is the controller's own, placed once in didMake(), or one the delegate supplies for
 * each touch.
 */
#include "ui/kit/core/ink_touch_controller.h"

#include "platform/dispatch/process.h"

namespace dulm {

constexpr Duration responseDelay = 100ms;

// Without a view the point stays in window coordinates, as it was stored.
CGPoint BWLInkGestureRecognizer::touchStartLocationInView(const UIView* inView) const {
    return inView ? inView->convertPointFromView(start_, nullptr) : start_;
}

CGRect BWLInkGestureRecognizer::effectiveTargetBounds() const { return targetBounds.value_or(view() ? view()->bounds() : CGRect()); }

bool BWLInkGestureRecognizer::isTouchWithinTargetBounds() const {
    if (!view()) return false;
    // A negative inset widens the rectangle, by 20 points on each side unless changed. It is
    // applied after the conversion, so the margin is measured in the window.
    const double margin = -dragCancelDistance;
    return view()->convertRectToView(effectiveTargetBounds(), nullptr).insetBy({margin, margin, margin, margin}).contains(current_);
}

void BWLInkGestureRecognizer::touchesBegan(const UITouches& touches, const UIEvent& event) {
    // A second finger cancels the touch, also when both come down together.
    if (event.allTouches.size() != 1) return setState(UIGestureRecognizerStateCancelled);
    start_ = current_ = touches.front()->locationInView(nullptr);
    setState(UIGestureRecognizerStateBegan);
}

void BWLInkGestureRecognizer::touchesMoved(const UITouches& touches, const UIEvent&) {
    if (state() == UIGestureRecognizerStateFailed) return;
    current_ = touches.front()->locationInView(nullptr);
    const bool goesOn = !cancelOnDragOut || isTouchWithinTargetBounds();
    setState(goesOn ? UIGestureRecognizerStateChanged : UIGestureRecognizerStateCancelled);
}

BWLInkTouchController::BWLInkTouchController(std::shared_ptr<UIView> touchableView, const std::optional<UIColor>& inkColor,
                                             std::weak_ptr<BWLInkTouchControllerDelegate> delegate)
    : delegate(std::move(delegate)), baseView_(touchableView), defaultInkView_(make<BWLInkView>(touchableView->bounds(), inkColor)) {}

// Runs apart from the constructor because the recogniser's delegate needs a strong reference to
// this object, which doesn't exist until a shared pointer owns it.
void BWLInkTouchController::didMake() {
    const auto base = baseView_.lock();
    gestureRecognizer_->addTarget({this, &BWLInkTouchController::handleInkGesture});
    gestureRecognizer_->delegate = strong(this);
    base->addGestureRecognizer(gestureRecognizer_);

    const auto asked = delegate.lock();
    // With a delegate that supplies ink, `inkView_` stays null until the first touch.
    if (asked && asked->suppliesInkViews()) return;
    inkView_ = defaultInkView_;
    if (!asked || !asked->inkTouchControllerInsertInkView(*this, inkView_, *base)) base->addSubview(inkView_);
}

BWLInkTouchController::~BWLInkTouchController() {
    // Others may still hold the recogniser through gestureRecognizer(), so it is cut off from this
    // controller before it leaves the view.
    gestureRecognizer_->delegate.reset();
    gestureRecognizer_->removeAllTargets();
    gestureRecognizer_->setEnabled(false);
    if (const auto base = baseView_.lock()) base->removeGestureRecognizer(gestureRecognizer_);
}

bool BWLInkTouchController::gestureRecognizerShouldBegin(UIGestureRecognizer&) {
    const auto asked = delegate.lock();
    return !asked || asked->shouldInkTouchControllerProcessInkTouches(*this);
}

void BWLInkTouchController::handleInkGesture() {
    const auto base = baseView_.lock();
    if (!base) return;
    const CGPoint location = gestureRecognizer_->locationInView(base.get());
    switch (gestureRecognizer_->state()) {
        case UIGestureRecognizerStateBegan:
            // No ink at this place: the recogniser has been reset, and nothing here is left to
            // update.
            if (!beginTouch(location)) return;
            break;
        case UIGestureRecognizerStateChanged:
            if (location != previousLocation_) shouldRespondToTouch_ = false;  // moved before its ink came
            break;
        case UIGestureRecognizerStateCancelled:
            // The ink is pulled towards the finger as it fades, unlike at an ordinary end.
            if (inkView_) inkView_->evaporateToPoint(gestureRecognizer_->locationInView(inkView_.get()));
            shouldRespondToTouch_ = false;
            break;
        case UIGestureRecognizerStateEnded:
        case UIGestureRecognizerStateFailed:
            cancelInkTouchProcessing();
            // Ink still waiting is dropped too, so with the delay a tap shorter than 100 ms shows
            // none.
            shouldRespondToTouch_ = false;
            break;
        case UIGestureRecognizerStatePossible:
            break;
    }
    previousLocation_ = shouldRespondToTouch_ ? location : CGPoint();
}

/// False when there is no ink at that place.
bool BWLInkTouchController::beginTouch(CGPoint location) {
    const auto asked = delegate.lock();
    if (asked && asked->suppliesInkViews()) {
        inkView_ = asked->inkTouchControllerInkViewAtTouchLocation(*this, location);
        if (!inkView_) {
            // Disabling a recogniser cancels the gesture under way, and enabling it again readies
            // it for the next touch. `inkView_` is already null here, so a cancel that arrives
            // meanwhile has nothing to fade.
            gestureRecognizer_->setEnabled(false);
            gestureRecognizer_->setEnabled(true);
            return false;
        }
        // The finger is then held to the supplied ink's area, given in the base view's coordinates
        // because the recogniser sits there.
        gestureRecognizer_->targetBounds = inkView_->convertRectToView(inkView_->bounds(), baseView_.lock().get());
    }
    shouldRespondToTouch_ = true;
    // The number ties the queued ink to its touch. If touch 1 ends and touch 2 starts 60 ms after
    // it, the ink of touch 1 comes due while the flag is set again; 1 differs from 2, so it does
    // nothing and touch 2 keeps its full delay.
    auto spread = weakly(this, [this, location, touch = ++touches_] {
        if (touch == touches_) spreadInk(location);
    });
    if (delayResponseToTouch)
        mainQueue()->after(responseDelay, std::move(spread));
    else
        mainQueue()->async(std::move(spread));
    return true;
}

void BWLInkTouchController::spreadInk(CGPoint touchLocation) {
    // Clearing the flag here lets ink spread once per touch, and later movement can no longer call
    // it off.
    if (!std::exchange(shouldRespondToTouch_, false) || !inkView_) return;
    // A copy keeps the ink alive while the delegate is told, even if `inkView_` is replaced
    // meanwhile.
    const auto ink = inkView_;
    // The ink starts from the finger's place in its own coordinates, while the delegate gets the
    // place in the base view where the touch began.
    ink->spreadFromPoint(gestureRecognizer_->locationInView(ink.get()));
    if (const auto told = delegate.lock()) told->inkTouchControllerDidProcessInkView(*this, *ink, touchLocation);
}

void BWLInkTouchController::cancelInkTouchProcessing() {
    if (inkView_) inkView_->evaporateWithCompletion();
}

}  // namespace dulm

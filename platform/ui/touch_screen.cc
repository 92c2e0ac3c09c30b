/*
 * Turns finger positions into touches and carries them to recognizers and views. down(), move()
 * and end() change a touch and call send(), which gives every window concerned an event with its
 * own touches. deliver() takes such an event: it finds the view of a new touch, then tells the
 * recognizers, and the views last. The flags on each touch (viewIsTold_, heldBack_, viewKnows_)
 * decide what its view hears. A tap that comes too soon after a change on the screen is kept out
 * of touches_ until it moves far enough.
 */
#include "platform/ui/touch_screen.h"

#include "platform/ui/controls/slider.h"
#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/scroll_view.h"
#include "platform/ui/second_tap.h"
#include "platform/ui/system_views/keyboard_layer.h"

namespace dulm {

constexpr double longestTimeBetweenTaps = 0.35, farthestBetweenTaps = 30;  // that count as one double tap
constexpr double farthestInTap = 10;                                       // farther is a drag
constexpr Duration contentTouchDelay = 150ms, longestUntilSecondTap = 700ms;

// The last window is asked first. One whose hitTest finds no view is passed over, so the touch
// falls through to those before it.
static std::shared_ptr<UIWindow> windowAt(CGPoint point) {
    const auto& windows = UIScreen::mainScreen().windows();
    for (size_t i = windows.size(); i-- > 0;)
        if (windows[i]->hitTest(windows[i]->layer()->convertPointFromLayer(point, nullptr), nullptr)) return windows[i];
    return nullptr;
}

static double distance(CGPoint a, CGPoint b) { return std::hypot(a.x - b.x, a.y - b.y); }

UITouches UITouchScreen::down(const std::vector<CGPoint>& points) {
    livesOn(mainQueue());
    // Hit testing below needs the frames as they are now, not as they were before a pending
    // layout.
    UIScreen::mainScreen().layoutIfNeeded();
    UITouches all, began;
    for (CGPoint point : points) {
        const bool isTyped = !ignoresNewTouches() && UIScreen::mainScreen().keyboardLayer().press(point);
        // A key makes no touch, so begin() won't note its place; ignoresTap() needs it for a
        // second tap there after the keyboard has gone.
        if (isTyped) lastTap_ = point;
        const auto window = isTyped || ignoresNewTouches() ? nullptr : windowAt(point);
        // Nulls are kept, so that the result has one entry for each point, in the same order.
        all.push_back(window ? make<UITouch>(window, window->layer()->convertPointFromLayer(point, nullptr)) : nullptr);
        if (window && !ignoresTap(point)) began.push_back(all.back());  // else it may begin once it moves
    }
    if (!began.empty()) begin(began);
    return all;
}

void UITouchScreen::begin(const UITouches& touches) {
    const double now = CACurrentMediaTime();
    for (auto& touch : touches) {
        // Back to points of the screen, since lastTap_ is compared across windows.
        const CGPoint point = touch->window_->layer()->convertPointToLayer(touch->location_, nullptr);
        // The time runs from the last lift, noted in end(), to this touch. Coming down 0.3 s later
        // and 20 points away makes it tap 2 of the same series; after 0.4 s it is tap 1 of a new
        // one.
        const bool again = now - lastTapTime_ <= longestTimeBetweenTaps && distance(point, lastTap_) <= farthestBetweenTaps;
        taps_ = again ? taps_ + 1 : 1;
        tapSeries_ += !again;
        lastTap_ = point;
        touch->tapCount_ = taps_;
    }
    // Must come before send(), which builds its events from touches_.
    touches_.insert(touches_.end(), touches.begin(), touches.end());
    send(touches);
}

std::shared_ptr<NSObject> UITouchScreen::ignoreNewTouches() {
    // Callers that overlap share one object, so new touches count again when the last of them lets
    // go.
    const auto held = ignoring_.expired() ? make<NSObject>() : ignoring_.lock();
    ignoring_ = held;
    return held;
}

bool UITouchScreen::ignoresTap(CGPoint point) const { return !lastChange_.expired() && distance(point, lastTap_) <= farthestBetweenTaps; }

/// The main queue keeps the time: a tap that a busy phone hears of late still comes before the end.
void ignoreSecondTap() {
    // The queued block does nothing but own this object: once it has run and is gone, lastChange_
    // expires and taps count again. A further call puts a new object in lastChange_, so the older
    // block can't end the newer wait.
    const auto change = make<NSObject>();
    UITouchScreen::current().lastChange_ = change;
    mainQueue()->after(longestUntilSecondTap, [change] {});
}

void UITouchScreen::move(const std::shared_ptr<UITouch>& touch, CGPoint to) {
    if (!touch || touch->phase_ >= UITouchPhaseEnded) return;
    const CGPoint location = touch->window_->layer()->convertPointFromLayer(to, nullptr);
    // Not in touches_ means that down() held it for a second tap. Up to 10 points from where it
    // came down it stays unheard.
    if (!std::count(touches_.begin(), touches_.end(), touch)) {
        if (distance(location, touch->location_) <= farthestInTap) return;
        // location_ is still the place where the finger came down, so the recognizers get the
        // whole way from there.
        begin({touch});
        takeFromView(*touch);  // it scrolls, but presses nothing
    }
    touch->location_ = location;
    touch->phase_ = UITouchPhaseMoved;
    send({touch});
}

void UITouchScreen::end(const std::shared_ptr<UITouch>& touch, UITouchPhase phase) {
    if (!touch) return;
    // Set even for a touch that never began, so that a later move() leaves it alone.
    touch->phase_ = phase;
    if (!std::count(touches_.begin(), touches_.end(), touch)) return;
    lastTapTime_ = CACurrentMediaTime();
    send({touch});
    // Only after send(), because the event must still contain the touch that ends.
    std::erase(touches_, touch);
    touch->recognizers_.clear();
}

void UITouchScreen::send(const UITouches& changed) {
    for (auto& touch : touches_) {
        // Fingers that did nothing become stationary, which keeps tellRecognizers() and
        // tellViews() from reporting their last phase again.
        if (std::count(changed.begin(), changed.end(), touch))
            touch->timestamp_ = CACurrentMediaTime();
        else
            touch->phase_ = UITouchPhaseStationary;
    }
    const UIEvent event{touches_, CACurrentMediaTime()};
    std::vector<std::shared_ptr<UIWindow>> windows;
    for (auto& touch : changed)
        if (!std::count(windows.begin(), windows.end(), touch->window_)) windows.push_back(touch->window_);
    for (auto& window : windows) {
        UIEvent part{{}, event.timestamp};
        for (auto& touch : touches_)
            if (touch->window_ == window) part.allTouches.push_back(touch);
        window->sendEvent(part);
    }
}

void UITouchScreen::deliver(const UIEvent& event) {
    for (auto& touch : event.allTouches)
        if (touch->phase_ == UITouchPhaseBegan && !touch->view_) findView(*touch, event);
    // Recognizers go first: one that takes the touch does so before the view hears of this event,
    // so the view gets touchesCancelled instead of touchesEnded.
    tellRecognizers(event);
    tellViews(event);
}

void UITouchScreen::findView(UITouch& touch, const UIEvent& event) {
    const auto view = touch.window_->hitTest(touch.location_, &event);
    if (!view) return;
    for (auto above = view; above; above = above->superview())
        if (above->layer()->blocksTouches()) return;
    for (auto& other : event.allTouches) {  // a view may want to be touched alone
        const auto& touched = other->view_;
        if (touched && touched != view && (touched->exclusiveTouch || view->exclusiveTouch)) return;
    }
    touch.view_ = view;
    // The touch already has its view here and is counted itself, so 1 means that no other finger
    // is on it. Without multipleTouchEnabled a second finger still reaches the recognizers, but
    // not the view.
    touch.viewIsTold_ = view->multipleTouchEnabled || event.touchesForView(view.get()).size() == 1;
    const bool mayWait = !dynamic_cast<UISlider*>(view.get());  // by then the finger would have left the thumb
    for (auto above = view; above; above = above->superview()) {
        // A copy, so the delegate asked below may change the view's recognizers without upsetting
        // the loop.
        const auto recognizers = above->gestureRecognizers();
        for (auto& recognizer : recognizers) {
            // A recognizer that is over but still has fingers down isn't started again, and gets
            // no new touch either.
            if (recognizer->isOver() && recognizer->touches_.empty()) recognizer->startAgain();
            const auto delegate = recognizer->delegate.lock();
            if (recognizer->isEnabled() && !recognizer->isOver() &&
                (!delegate || delegate->gestureRecognizerShouldReceiveTouch(*recognizer, touch)))
                touch.recognizers_.push_back(recognizer);
        }
        const auto* scroll = dynamic_cast<UIScrollView*>(above.get());
        if (mayWait && scroll && above != view && scroll->delaysContentTouches && scroll->scrollEnabled) holdBack(touch);
    }
}

/// So that a row doesn't light up under a finger that has come to scroll.
void UITouchScreen::holdBack(UITouch& touch) {
    // Several scroll views may lie above the view; the first one starts the timer and the others
    // add none.
    if (std::exchange(touch.heldBack_, true)) return;
    mainQueue()->after(contentTouchDelay, weakly(this, [this, waiting = weak(&touch)] {
                           if (const auto resting = waiting.lock()) release(*resting);
                       }));
}

// Comes from the timer or, for a finger lifted sooner, from tellViews(). After a tap of 80 ms the
// view gets touchesBegan and touchesEnded in the same event.
void UITouchScreen::release(UITouch& touch) {
    if (!std::exchange(touch.heldBack_, false) || !touch.viewIsTold_) return;
    if (touch.phase_ == UITouchPhaseCancelled) return takeFromView(touch);
    // The view must see a touch that begins, though it may have moved or ended since. The real
    // phase is put back afterwards for tellViews() to report.
    const UITouchPhase phase = std::exchange(touch.phase_, UITouchPhaseBegan);
    touch.viewKnows_ = true;
    touch.view_->touchesBegan({strong(&touch)}, {touches_, CACurrentMediaTime()});
    touch.phase_ = phase;
}

static UITouches inPhase(const UITouches& touches, UITouchPhase phase) {
    UITouches result;
    std::copy_if(touches.begin(), touches.end(), std::back_inserter(result), [&](auto& touch) { return touch->phase() == phase; });
    return result;
}

void UITouchScreen::tellRecognizers(const UIEvent& event) {
    std::vector<std::shared_ptr<UIGestureRecognizer>> recognizers;
    // Collected before anyone is told, inner views' recognizers ahead of outer ones. At least one
    // finger must have changed, but receive() then gets all of the recognizer's fingers, resting
    // ones too.
    for (auto& touch : event.allTouches)
        for (auto& recognizer : touch->recognizers_)
            if (touch->phase_ != UITouchPhaseStationary && !std::count(recognizers.begin(), recognizers.end(), recognizer))
                recognizers.push_back(recognizer);
    for (auto& recognizer : recognizers) {
        UITouches theirs;
        for (auto& touch : event.allTouches)
            if (std::count(touch->recognizers_.begin(), touch->recognizers_.end(), recognizer)) theirs.push_back(touch);
        recognizer->receive(theirs, event);
    }
}

void UITouchScreen::tellViews(const UIEvent& event) {
    // A touch that ends while held back must begin for its view first.
    for (auto& touch : event.allTouches)
        if (touch->phase_ >= UITouchPhaseEnded) release(*touch);
    // These pointers keep each view alive while its own handler removes it from the window.
    std::vector<std::shared_ptr<UIView>> views;
    for (auto& touch : event.allTouches)
        if (touch->view_ && !std::count(views.begin(), views.end(), touch->view_)) views.push_back(touch->view_);
    using Tell = void (UIResponder::*)(const UITouches&, const UIEvent&);
    constexpr std::array<std::pair<UITouchPhase, Tell>, 4> phases{{{UITouchPhaseBegan, &UIResponder::touchesBegan},
                                                                   {UITouchPhaseMoved, &UIResponder::touchesMoved},
                                                                   {UITouchPhaseEnded, &UIResponder::touchesEnded},
                                                                   {UITouchPhaseCancelled, &UIResponder::touchesCancelled}}};
    for (auto& view : views)
        for (auto& [phase, tell] : phases) {
            UITouches theirs = inPhase(event.touchesForView(view.get()), phase);
            std::erase_if(theirs, [](auto& touch) { return !touch->viewIsTold_ || touch->heldBack_; });
            // Remembers whether the view has a touch open, which is what takeFromView() needs to
            // know before it cancels.
            for (auto& touch : theirs) touch->viewKnows_ = phase < UITouchPhaseEnded;
            if (!theirs.empty()) (view.get()->*tell)(theirs, event);
        }
}

/// A gesture has been made of it: the view is to forget it.
void UITouchScreen::takeFromView(UITouch& touch) {
    touch.viewIsTold_ = false;
    // A view that has heard nothing of the touch isn't told of its cancelling, and none is told
    // twice.
    if (std::exchange(touch.viewKnows_, false)) touch.view_->touchesCancelled({strong(&touch)}, {touches_, CACurrentMediaTime()});
}

}  // namespace dulm

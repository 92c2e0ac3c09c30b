/*
 * Hands events one at a time to a hearer, through `deliver_`. While `busy_` is set, a wake-up, a
 * running event or an awaited answer will move the line on, so `add` only queues; `hearNext` and
 * `goOn` clear it once nothing is left. Events run outside the lock and may add others.
 */
#include "platform/url/loading/event_line.h"

namespace dulm {

void EventLine::add(Event event) {
    {
        std::lock_guard guard(mutex_);
        if (hasEnd_) return;
        hasEnd_ = event.isLast;
        events_.push_back(std::move(event));
        if (std::exchange(busy_, true)) return;
    }
    if (!source_->isCurrent()) return deliverNext();
    source_->async([self = strong(this)] { self->deliverNext(); });  // when the job that runs is over
}

bool EventLine::endNow(Job event) {
    std::shared_ptr<std::atomic<bool>> abandoned;
    std::deque<Event> dropped;  // dies outside the lock
    {
        std::lock_guard guard(mutex_);
        if (endIsHeard_) return false;
        dropped.swap(events_);
        events_.push_back({std::move(event), nullptr, true});
        hasEnd_ = true;
        abandoned = std::exchange(answered_, nullptr);
        // The flag settles the race with a late answer: whoever sets it first moves the line on.
        // If that is this call, `busy_` was set but nobody else will deliver, so it is done below.
        const bool isWaiting = abandoned && !abandoned->exchange(true);
        if (std::exchange(busy_, true) && !isWaiting) return true;
    }
    deliverNext();
    return true;
}

void EventLine::close() {
    std::deque<Event> dropped;
    std::lock_guard guard(mutex_);
    dropped.swap(events_);
    hasEnd_ = endIsHeard_ = true;
}

void EventLine::hearNext() {
    Event event;
    std::shared_ptr<std::atomic<bool>> answered;
    {
        std::lock_guard guard(mutex_);
        // An event that was only told leaves this null, so `endNow` finds no answer to give up on
        // and lets `goOn` deliver the end.
        answered_ = nullptr;
        busy_ = !events_.empty();
        if (!busy_) return;
        event = std::move(events_.front());
        events_.pop_front();
        endIsHeard_ = endIsHeard_ || event.isLast;
        if (event.asked) answered_ = answered = std::make_shared<std::atomic<bool>>(false);
    }
    if (event.told) {
        event.told();
        goOn();
    } else {
        event.asked([self = strong(this), answered] {
            if (!answered->exchange(true)) self->goOn();
        });
    }
}

/// Wakes nobody for nothing.
void EventLine::goOn() {
    {
        std::lock_guard guard(mutex_);
        answered_ = nullptr;
        busy_ = !events_.empty();
        if (!busy_) return;
    }
    deliverNext();
}

}  // namespace dulm

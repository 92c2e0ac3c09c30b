/*
 * Runs queued events one after another through deliver_, and waits after an asked one until its
 * answer comes. busy_ stays true from add's delivery until run finds the queue empty, so only one
 * run is under way. After the last event closed_ turns further ones away.
 */
#include "platform/url/event_line.h"

namespace dulm {

void EventLine::add(Event event) {
    {
        std::lock_guard guard(mutex_);
        if (closed_) return;
        closed_ = event.isLast;
        events_.push_back(std::move(event));
        if (std::exchange(busy_, true)) return;
    }
    deliver_([self = strong(this)] { self->run(); });
}

// False once the last event has been taken. Otherwise what waits is dropped, the line opens again
// for this one, and an answer still awaited is given here, or run would not go on.
bool EventLine::endNow(Job event) {
    std::shared_ptr<Meeting> abandoned;
    std::deque<Event> dropped;  // dies outside the lock
    {
        std::lock_guard guard(mutex_);
        if (lastHeard_) return false;
        dropped.swap(events_);
        closed_ = false;
        abandoned = waitingFor_;
    }
    end(std::move(event));
    if (abandoned) answer(abandoned);
    return true;
}

void EventLine::close() {
    std::deque<Event> dropped;
    std::lock_guard guard(mutex_);
    dropped.swap(events_);
    closed_ = lastHeard_ = true;
}

void EventLine::answer(const std::shared_ptr<Meeting>& meeting) {
    if (meeting->answered.exchange(true)) return;
    // Run and the answer each count once; whoever comes second goes on, so an answer given within
    // the call starts no second run.
    if (meeting->parties.fetch_add(1) == 1) deliver_([self = strong(this)] { self->run(); });
}

void EventLine::run() {
    for (;;) {
        Event event;
        std::shared_ptr<Meeting> meeting;
        {
            std::lock_guard guard(mutex_);
            waitingFor_ = nullptr;
            if (events_.empty()) {
                busy_ = false;
                return;
            }
            event = std::move(events_.front());
            events_.pop_front();
            lastHeard_ = lastHeard_ || event.isLast;
            if (event.asked) waitingFor_ = meeting = std::make_shared<Meeting>();
        }
        if (!meeting) {
            event.told();
            continue;
        }
        event.asked([self = strong(this), meeting] { self->answer(meeting); });
        if (meeting->parties.fetch_add(1) == 0) return;  // goes on when the answer comes
    }
}

}  // namespace dulm

/*
 * Collects awaited events and publishes a closing event once none is missing. waitForEvent notes
 * the class under the publisher's address and subscribes; received strikes it off and stores the
 * event. A Janitor attached to the publisher strikes off the rest when the publisher dies.
 * Announcing happens after lock_ is released, because subscribers may call back into the monitor.
 */
#include "foundation/async/event_monitor.h"

namespace dulm {

/// Ends with its publisher, before the address can be reused.
struct MZREventMonitor::Janitor {
    std::weak_ptr<MZREventMonitor> monitor;
    const NSObject* publisher;
    QueueRef queue;
    ~Janitor() {
        if (auto alive = monitor.lock()) alive->stopWaitingForEventsFromPublisher(publisher, queue);
    }
};

void MZREventMonitor::waitForEvent(Class eventClass, NSObject* publisher) {
    {
        std::lock_guard guard(lock_);
        auto& classes = awaited_[publisher];
        if (std::count(classes.begin(), classes.end(), eventClass)) return;
        classes.push_back(eventClass);
        auto janitor = std::static_pointer_cast<Janitor>(publisher->attachment(this));
        if (!janitor || janitor->monitor.expired())  // an earlier monitor may have lived at this address
            publisher->attach(this, std::shared_ptr<Janitor>(new Janitor{weak(this), publisher, Queue::current()}));
    }
    addSubscriber(publisher, this, eventClass,
                  [this, publisher, eventClass](const EventRef& event) { received(publisher, event, eventClass); });
}

void MZREventMonitor::received(const NSObject* publisher, const EventRef& event, Class eventClass) {
    {
        std::lock_guard guard(lock_);
        auto place = awaited_.find(publisher);
        if (place != awaited_.end()) {
            std::erase(place->second, eventClass);
            if (place->second.empty()) awaited_.erase(place);
        }
        // The subscription outlasts the wait: a later event of the same class is stored too, and
        // announces again if nothing is awaited.
        responses_.push_back(event);
    }
    announce();
}

void MZREventMonitor::stopWaitingForEventsFromPublisher(const NSObject* publisher, const QueueRef& announcedOn) {
    {
        std::lock_guard guard(lock_);
        // Silent if this publisher owed nothing, or if others still do.
        if (!awaited_.erase(publisher) || !awaited_.empty()) return;
    }
    // Queued because this can run inside the publisher's destructor; the weak wrapper drops the
    // job if the monitor dies first.
    dispatch_async_protected(announcedOn, weakly(this, [this] { announce(); }));
}

void MZREventMonitor::announce() {
    if (isWaitingForEvents()) return;
    auto event = make<MZREventMonitorAllEventsReceived>();
    event->eventResponses = eventResponses();
    publishEvent(this, event);
}

bool MZREventMonitor::isWaitingForEvents() const {
    std::lock_guard guard(lock_);
    return !awaited_.empty();
}

std::vector<EventRef> MZREventMonitor::eventResponses() const {
    std::lock_guard guard(lock_);
    return responses_;
}

}  // namespace dulm

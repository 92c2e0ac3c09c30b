#include "foundation/async/event_monitor.h"

namespace dulm {

/// Ends with its publisher.
struct MZREventMonitor::Janitor {
    std::weak_ptr<MZREventMonitor> monitor;
    const NSObject* publisher;
    QueueRef queue;
    ~Janitor() {
        dispatch_async_protected(queue, [monitor = monitor, publisher = publisher] {
            if (auto alive = monitor.lock()) alive->stopWaitingForEventsFromPublisher(publisher);
        });
    }
};

void MZREventMonitor::waitForEvent(Class eventClass, NSObject* publisher) {
    {
        std::lock_guard guard(lock_);
        auto& classes = awaited_[publisher];
        if (std::count(classes.begin(), classes.end(), eventClass)) return;
        classes.push_back(eventClass);
    }
    addSubscriber(publisher, this, eventClass,
                  [this, publisher, eventClass](const EventRef& event) { received(publisher, event, eventClass); });
    publisher->attachment(this, [&] { return std::shared_ptr<Janitor>(new Janitor{weak(this), publisher, Queue::current()}); });
}

void MZREventMonitor::received(const NSObject* publisher, const EventRef& event, Class eventClass) {
    {
        std::lock_guard guard(lock_);
        auto place = awaited_.find(publisher);
        if (place != awaited_.end()) {
            std::erase(place->second, eventClass);
            if (place->second.empty()) awaited_.erase(place);
        }
        responses_.push_back(event);
    }
    announce();
}

void MZREventMonitor::stopWaitingForEventsFromPublisher(const NSObject* publisher) {
    {
        std::lock_guard guard(lock_);
        if (!awaited_.erase(publisher) || !awaited_.empty()) return;
    }
    dispatch_async_protected(Queue::current(), weakly(this, [this] { announce(); }));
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

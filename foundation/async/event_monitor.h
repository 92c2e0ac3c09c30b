#pragma once
#include "foundation/async/pub_sub.h"

namespace dulm {

/// Published by a monitor when nothing that it waits for is missing any more.
struct MZREventMonitorAllEventsReceived : KJEvent {
    std::vector<EventRef> eventResponses;
};

/// Waits for chosen events of chosen publishers. A publisher that goes away counts as done.
class MZREventMonitor : public NSObject {
public:
    void waitForEvent(Class eventClass, NSObject* publisher);
    void stopWaitingForEventsFromPublisher(const NSObject* publisher, const QueueRef& announcedOn = Queue::current());
    bool isWaitingForEvents() const;
    std::vector<EventRef> eventResponses() const;  // in the order of arrival

private:
    struct Janitor;
    void received(const NSObject* publisher, const EventRef& event, Class eventClass);
    void announce();
    mutable Lock lock_;
    std::map<const NSObject*, std::vector<Class>> awaited_;  // by address: only looked up
    std::vector<EventRef> responses_;
};

}  // namespace dulm

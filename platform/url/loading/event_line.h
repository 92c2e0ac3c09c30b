#pragma once
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "platform/dispatch/queue.h"

namespace dulm {

/// Events that somebody is to hear on his own queue, one after the other, each in a job of its own: what he does about one
/// is done before the next. One that asks for an answer holds up those behind it until `next` is called, on whatever
/// thread. May be used on any thread. What one job on the queue `source` tells wakes the hearer once.
class EventLine : public NSObject {
public:
    using Next = std::function<void()>;
    using Deliver = std::function<void(Job)>;  // runs a job later, where events are to be heard
    EventLine(QueueRef source, Deliver deliver) : source_(std::move(source)), deliver_(std::move(deliver)) {}

    void tell(Job event) { add({std::move(event), nullptr, false}); }
    void ask(std::function<void(Next next)> event) { add({nullptr, std::move(event), false}); }
    /// The last event: nothing comes after it, whoever adds it.
    void end(Job event) { add({std::move(event), nullptr, true}); }
    /// An end in place of all that nobody has heard yet; an answer still due is no longer waited for. False when the last
    /// event has been heard already.
    bool endNow(Job event);
    /// Drops everything; what was heard stays heard.
    void close();

private:
    struct Event {
        Job told;
        std::function<void(Next)> asked;
        bool isLast = false;
    };
    void add(Event event);
    void hearNext();
    void goOn();
    void deliverNext() {
        deliver_([self = strong(this)] { self->hearNext(); });
    }

    const QueueRef source_;
    const Deliver deliver_;
    std::mutex mutex_;  // a leaf, guards what follows
    std::deque<Event> events_;
    bool busy_ = false;  // somebody will call hearNext
    bool hasEnd_ = false, endIsHeard_ = false;
    std::shared_ptr<std::atomic<bool>> answered_;  // of the event that waits for its answer
};

}  // namespace dulm

#pragma once
#include <unordered_map>

#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// What objects publish. Derive a class for each kind of event.
class KJEvent : public NSObject {};
using EventRef = std::shared_ptr<KJEvent>;

/// Runs a job later and survives what it throws: the log tells, and the queue goes on.
void dispatch_async_protected(const QueueRef& queue, Job block);

/// A subscriber's block and the queue it runs on: at once when the message is sent there, else later. Holds the subscriber
/// weakly; cancelled, it does nothing any more, not even what it had queued.
class ZVCallback : public NSObject {
public:
    using Block = std::function<void(const EventRef& message)>;
    ZVCallback(NSObject* owner, Block block, QueueRef queue = Queue::current())
        : owner_(weak(owner)), block_(std::make_shared<Block>(std::move(block))), queue_(std::move(queue)) {}
    void invokeWithMessage(const EventRef& message);
    void cancel();
    std::shared_ptr<NSObject> owner() const;

private:
    std::shared_ptr<Block> block() const;
    mutable Lock lock_;
    std::weak_ptr<NSObject> owner_;
    std::shared_ptr<Block> block_;
    const QueueRef queue_;
};

/// Lets a thread wait for one event: subscribe it with `future->callback()`.
class ZVFuture : public NSObject {
public:
    explicit ZVFuture(Duration timeout = never) : timeout_(timeout) {}
    EventRef message();  // waits for it; null after the time-out
    void onInvoked(const EventRef& message);
    std::shared_ptr<ZVCallback> callback();
    Duration timeout() const { return timeout_; }
    void setTimeout(Duration timeout) { timeout_ = timeout; }

private:
    Duration timeout_;
    Lock lock_;
    Condition delivered_;
    EventRef message_;
};

/// Who listens to whom. Any object publishes, any other subscribes to one class of its events (and the classes derived
/// from it); nobody is kept alive, and a subscription ends when either side does. Callers use the functions below.
class MZRPubSubRegistry : public NSObject {
public:
    static MZRPubSubRegistry& sharedRegistry() { return shared<MZRPubSubRegistry>(); }

    struct Subscription {
        const NSObject* publisher;
        const NSObject* subscriber;
        Class eventClass;
        std::string identifier;
        std::shared_ptr<ZVCallback> callback;
    };
    struct Selection {  // what is null or absent matches anything
        const NSObject* publisher = nullptr;
        const NSObject* subscriber = nullptr;
        std::optional<Class> eventClass = {};
        std::optional<std::string> identifier = {};
    };
    void add(NSObject* publisher, NSObject* subscriber, Class eventClass, std::shared_ptr<ZVCallback> callback,
             std::string identifier = "");
    void remove(const Selection& selection);
    std::vector<Subscription> subscriptions(const Selection& selection) const;
    bool has(const Selection& selection) const;
    bool publish(NSObject* publisher, const EventRef& event);

private:
    using SubscriptionRef = std::shared_ptr<const Subscription>;
    using Index = std::unordered_map<const NSObject*, std::vector<SubscriptionRef>>;  // in the order of subscribing
    void ensureRegistered(NSObject* object);
    template <class F>
    void visit(const Selection& selection, F found) const;

    mutable Lock lock_;
    Index byPublisher_, bySubscriber_;
};

// The publisher's side.
void addSubscriber(NSObject* publisher, NSObject* subscriber, Class eventClass, ZVCallback::Block block, QueueRef queue = Queue::current(),
                   std::string identifier = "");
void removeSubscriber(const NSObject* publisher, const NSObject* subscriber, std::optional<Class> eventClass = {},
                      std::optional<std::string> identifier = {});
void removeAllSubscribers(NSObject* publisher);
void removeAllSubscribersForEventClass(NSObject* publisher, Class eventClass);
bool publishEvent(NSObject* publisher, const EventRef& event);  // false when nobody listens
bool hasSubscribersForEventClass(const NSObject* publisher, Class eventClass);
bool hasSubscriber(const NSObject* publisher, const NSObject* subscriber, Class eventClass);

// The subscriber's side.
void unsubscribeFromEventClass(const NSObject* subscriber, Class eventClass);
void unsubscribeFromAllPublishers(const NSObject* subscriber);
void unsubscribeFromPublisher(const NSObject* subscriber, const NSObject* publisher, std::optional<Class> eventClass = {});
bool isSubscribedToPublisher(const NSObject* subscriber, const NSObject* publisher, Class eventClass);
bool isSubscribingToPublishersForEventClass(const NSObject* subscriber, Class eventClass);

/// `subscribe<DoorOpened>(door, this, [this](const DoorOpened& event) { … });` runs on the present queue, and never once
/// `this` is gone.
template <class Event, class F>
void subscribe(NSObject* publisher, NSObject* subscriber, F block, QueueRef queue = Queue::current()) {
    addSubscriber(
        publisher, subscriber, typeid(Event), [block](const EventRef& event) { block(static_cast<const Event&>(*event)); }, queue);
}

}  // namespace dulm

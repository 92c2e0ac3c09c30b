/*
 * Delivers events from publishers to the subscribers of their class, and lets a thread wait for
 * one. The free functions at the end go through one shared registry, which keeps each subscription
 * under both its publisher and its subscriber, guarded by one lock. Publishing collects the
 * matching callbacks under that lock and calls them after its release; a callback then runs its
 * block at once or queues it. When either object dies, its janitor removes its entries.
 */
#include "foundation/async/pub_sub.h"

#include "foundation/logging/log.h"
#include "platform/system/process_info.h"

namespace dulm {

void dispatch_async_protected(const QueueRef& queue, Job block) {
    if (!block) return;
    queue->async([block = std::move(block)] {
        try {
            block();
        } catch (const std::exception& raised) {
            auto* exception = dynamic_cast<const NSException*>(&raised);
            logError("Exception thrown from dispatch block: %@ %@", exception ? exception->name() : Class(typeid(raised)).name(),
                     exception ? exception->reason() : raised.what());
            for (auto& symbol : callStackSymbols()) logError("%@", symbol);
        }
    });
}

// Callbacks

std::shared_ptr<NSObject> ZVCallback::owner() const {
    std::lock_guard guard(lock_);
    return owner_.lock();
}

std::shared_ptr<ZVCallback::Block> ZVCallback::block() const {
    std::lock_guard guard(lock_);
    return block_;
}

// Looks up owner and block first, so a dead owner or a cancelled callback queues nothing. On the
// callback's own queue the block runs inside the publisher's call, and what it throws reaches that
// caller; otherwise dispatch_async_protected catches it.
void ZVCallback::invokeWithMessage(const EventRef& message) {
    auto alive = owner();
    auto now = block();
    if (!alive || !now) return;
    if (queue_->isCurrent()) return (*now)(message);
    dispatch_async_protected(queue_, [self = strong(this), alive = std::move(alive), message] {  // so that it dies there, if it does
        // Asks again, because cancel may have run since this was queued. The local copy keeps the
        // function alive even if it cancels its own callback.
        if (auto later = self->block()) (*later)(message);
    });
}

void ZVCallback::cancel() {
    std::shared_ptr<Block> block;  // dies outside the lock
    // Must stay below the declaration of `block`: locals die in reverse order, and destroying the
    // function can run destructors of captured objects that call back in here.
    std::lock_guard guard(lock_);
    owner_.reset();
    block.swap(block_);
}

// Futures

EventRef ZVFuture::message() {
    std::lock_guard guard(lock_);
    // The wait gives up lock_ meanwhile, so onInvoked can get in. message_ is never cleared: after
    // the first event, later calls return at once with the newest one.
    delivered_.wait(lock_, timeout_, [&] { return message_ != nullptr; });
    return message_;
}

void ZVFuture::onInvoked(const EventRef& message) {
    std::lock_guard guard(lock_);
    message_ = message;
    delivered_.wakeAll();
}

/// Delivers on a background thread, so that nobody who waits in `message` holds the delivery up.
std::shared_ptr<ZVCallback> ZVFuture::callback() {
    // The future is the callback's owner, so the raw `this` in the block is used only while
    // invokeWithMessage holds the future alive.
    return make<ZVCallback>(
        this, [this](const EventRef& message) { onInvoked(message); }, Process::current().background);
}

// The registry

static const char janitorKey = 0;

/// Ends with its owner, and takes the owner's subscriptions along before the address can be reused.
struct PubSubRegistryJanitor {
    std::weak_ptr<MZRPubSubRegistry> registry;
    const NSObject* owner;
    ~PubSubRegistryJanitor() {
        if (auto alive = registry.lock()) {
            // Two passes, because one selection naming the owner on both sides would match only
            // its subscriptions to itself.
            alive->remove({.publisher = owner});
            alive->remove({.subscriber = owner});
        }
    }
};

void MZRPubSubRegistry::ensureRegistered(NSObject* object) {
    object->attachment(&janitorKey, [&] { return std::shared_ptr<PubSubRegistryJanitor>(new PubSubRegistryJanitor{weak(this), object}); });
}

void MZRPubSubRegistry::add(NSObject* publisher, NSObject* subscriber, Class eventClass, std::shared_ptr<ZVCallback> callback,
                            std::string identifier) {
    if (!publisher || !subscriber) return;
    ensureRegistered(publisher);
    ensureRegistered(subscriber);
    // Both indexes share this one record, and remove finds it by that identity. Duplicates are
    // kept: subscribing twice with equal arguments means two calls per event.
    auto subscription =
        std::make_shared<Subscription>(Subscription{publisher, subscriber, eventClass, std::move(identifier), std::move(callback)});
    std::lock_guard guard(lock_);
    byPublisher_[publisher].push_back(subscription);
    bySubscriber_[subscriber].push_back(subscription);
}

/// Calls `found` for each subscription of the selection until it answers false. Under the lock.
template <class F>
void MZRPubSubRegistry::visit(const Selection& selection, F found) const {
    // A given publisher decides the index, and the subscriber then only filters. With both null
    // the key is null, which add never stores, so an empty selection finds nothing rather than
    // everything.
    const Index& index = selection.publisher ? byPublisher_ : bySubscriber_;
    auto place = index.find(selection.publisher ? selection.publisher : selection.subscriber);
    if (place == index.end()) return;
    for (auto& one : place->second) {
        const bool matches = (!selection.subscriber || one->subscriber == selection.subscriber) &&
                             (!selection.eventClass || one->eventClass == *selection.eventClass) &&
                             (!selection.identifier || one->identifier == *selection.identifier);
        if (matches && !found(one)) return;
    }
}

void MZRPubSubRegistry::remove(const Selection& selection) {
    std::vector<SubscriptionRef> dropped;  // their blocks die outside the lock
    std::lock_guard guard(lock_);
    // Collects first and erases afterwards, since erasing here would invalidate the vector that
    // visit is walking.
    visit(selection, [&](auto& one) {
        dropped.push_back(one);
        return true;
    });
    auto take = [](Index& index, const NSObject* key, const SubscriptionRef& one) {
        auto place = index.find(key);
        std::erase(place->second, one);
        if (place->second.empty()) index.erase(place);
    };
    for (auto& one : dropped) {
        take(byPublisher_, one->publisher, one);
        take(bySubscriber_, one->subscriber, one);
    }
}

std::vector<MZRPubSubRegistry::Subscription> MZRPubSubRegistry::subscriptions(const Selection& selection) const {
    std::vector<Subscription> all;
    std::lock_guard guard(lock_);
    visit(selection, [&](auto& one) {
        all.push_back(*one);
        return true;
    });
    return all;
}

bool MZRPubSubRegistry::has(const Selection& selection) const {
    bool any = false;
    std::lock_guard guard(lock_);
    visit(selection, [&](auto&) {
        any = true;
        return false;
    });
    return any;
}

bool MZRPubSubRegistry::publish(NSObject* publisher, const EventRef& event) {
    if (!event) return false;
    std::vector<std::shared_ptr<ZVCallback>> told;
    {
        std::lock_guard guard(lock_);
        // Climbs from the event's own class to KJEvent and stops there. For a DoorOpened derived
        // directly from KJEvent, kind is DoorOpened, then KJEvent, then empty: subscribers to the
        // narrower class are told first, and within a class in the order of subscribing.
        for (std::optional<Class> kind = event->isa(); kind; kind = *kind == Class(typeid(KJEvent)) ? std::nullopt : kind->parent())
            visit({.publisher = publisher, .eventClass = kind}, [&](auto& one) {
                told.push_back(one->callback);
                return true;
            });
    }
    // Outside the lock, since a block that runs at once may subscribe or publish itself. The list
    // is fixed by now, so new subscriptions count from the next event.
    for (auto& callback : told) callback->invokeWithMessage(event);
    return !told.empty();
}

// What every object can do

static MZRPubSubRegistry& registry() { return MZRPubSubRegistry::sharedRegistry(); }

void addSubscriber(NSObject* publisher, NSObject* subscriber, Class eventClass, ZVCallback::Block block, QueueRef queue,
                   std::string identifier) {
    if (!publisher || !subscriber) return;
    registry().add(publisher, subscriber, eventClass, make<ZVCallback>(subscriber, std::move(block), std::move(queue)),
                   std::move(identifier));
}
void removeSubscriber(const NSObject* publisher, const NSObject* subscriber, std::optional<Class> eventClass,
                      std::optional<std::string> identifier) {
    // Both are required, because a null would act as a wildcard and remove the other side's
    // subscriptions to everyone.
    if (publisher && subscriber) registry().remove({publisher, subscriber, eventClass, std::move(identifier)});
}
void removeAllSubscribers(NSObject* publisher) { registry().remove({.publisher = publisher}); }
void removeAllSubscribersForEventClass(NSObject* publisher, Class eventClass) {
    registry().remove({.publisher = publisher, .eventClass = eventClass});
}
bool publishEvent(NSObject* publisher, const EventRef& event) { return registry().publish(publisher, event); }
bool hasSubscribersForEventClass(const NSObject* publisher, Class eventClass) {
    // Compares the exact class: a subscriber to KJEvent does not count here for a derived class,
    // although publish would reach it.
    return registry().has({.publisher = publisher, .eventClass = eventClass});
}
bool hasSubscriber(const NSObject* publisher, const NSObject* subscriber, Class eventClass) {
    return publisher && subscriber && registry().has({publisher, subscriber, eventClass});
}
void unsubscribeFromEventClass(const NSObject* subscriber, Class eventClass) {
    registry().remove({.subscriber = subscriber, .eventClass = eventClass});
}
void unsubscribeFromAllPublishers(const NSObject* subscriber) { registry().remove({.subscriber = subscriber}); }
void unsubscribeFromPublisher(const NSObject* subscriber, const NSObject* publisher, std::optional<Class> eventClass) {
    removeSubscriber(publisher, subscriber, eventClass);
}
bool isSubscribedToPublisher(const NSObject* subscriber, const NSObject* publisher, Class eventClass) {
    return hasSubscriber(publisher, subscriber, eventClass);
}
bool isSubscribingToPublishersForEventClass(const NSObject* subscriber, Class eventClass) {
    return registry().has({.subscriber = subscriber, .eventClass = eventClass});
}

}  // namespace dulm

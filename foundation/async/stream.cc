/*
 * Passes values from a stream to its subscribers, each tied to an owner. The block is wrapped and
 * stored by add; subscribe then offers the wrapped block to didAddSubscriberBlock, the hook by
 * which a stream can hand over its present state. Filters, promises for the next value and
 * notification streams build on this.
 */
#include "foundation/async/stream.h"

namespace dulm {

void BXRStream::subscribe(NSObject* owner, Subscriber block, const QueueRef& queue) {
    const Subscriber added = add(owner, std::move(block), queue);
    if (didAddSubscriberBlock) didAddSubscriberBlock(added);
}

BXRStream::Subscriber BXRStream::add(NSObject* owner, Subscriber block, const QueueRef& queue) {
    static const char streamKey = 0;
    block = [owner = weak(owner), block = std::move(block)](const Value& value) {
        if (auto alive = owner.lock()) block(value);  // a value may be on its way while the owner dies
    };
    // The queue hop goes around the owner check, so the owner is tested at delivery, not when the
    // value is published.
    if (queue) block = [queue, block](const Value& value) { queue->async([block, value] { block(value); }); };
    owner->attach(&streamKey, strong(this));
    owners_->setObject(make<Boxed<Subscriber>>(block), strong(owner));
    return block;
}

void BXRMutableStream::publish(const Value& value) {
    if (!value.isNull()) publishEvenNull(value);
}

void BXRMutableStream::publishEvenNull(const Value& value) {
    for (auto& subscriber : owners_->allValues())
        if (auto boxed = subscriber.object<Boxed<Subscriber>>()) boxed->value(value);
}

std::shared_ptr<BXRStream> BXRStream::filter(std::function<bool(const Value&)> admits) {
    auto filtered = make<BXRMutableStream>();
    if (didAddSubscriberBlock) {
        filtered->didAddSubscriberBlock = [source = weak(this), admits](const Subscriber& added) {
            auto alive = source.lock();
            if (!alive || !alive->didAddSubscriberBlock) return;
            // Holds `admits` and `added` by reference, so the source's hook must call it before
            // returning and not keep it.
            alive->didAddSubscriberBlock([&](const Value& value) {
                if (admits(value)) added(value);
            });
        };
    }
    // A queue of its own keeps the values in order, off the publishing thread. The present state comes by the hook alone.
    add(
        filtered.get(),
        [stream = filtered.get(), admits](const Value& value) {
            // Null is for `admits` to judge, and publish would drop it even if admitted. Of 1, 2
            // and 3, a test for even numbers passes on only 2.
            if (admits(value)) stream->publishEvenNull(value);
        },
        Queue::serial("com.quemba.BXRStream.filter"));
    return filtered;
}

MZRPromise::Ref BXRStream::nextObject() {
    auto next = make<MZRPromise>();
    // The promise is its own subscription's owner, so the raw pointer is used only while add's
    // wrapper holds it alive.
    subscribe(next.get(), [promise = next.get()](const Value& value) { promise->resolve(value); });
    return next;
}

BXRStream::Ref streamWithNotificationName(const std::string& name, const std::shared_ptr<NSObject>& object,
                                          std::function<Value(const NSNotification&)> map, NSNotificationCenter& center) {
    auto stream = make<BXRMutableStream>();
    center.addObserver(stream.get(), name, object, [stream = stream.get(), map](const NSNotification& notification) {
        // A null from `map` is dropped by publish, so `map` can also leave notifications out.
        stream->publish(map ? map(notification) : toValue(notification));
    });
    return stream;
}

}  // namespace dulm

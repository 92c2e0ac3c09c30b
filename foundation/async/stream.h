#pragma once
#include "foundation/async/map_table.h"
#include "foundation/async/typed_promise.h"
#include "platform/base/property.h"
#include "platform/system/notification_center.h"

namespace dulm {

/// A sequence of values that others watch. Callers who know the type use `Stream<T>` below.
///
/// A subscription belongs to its owner: it ends when the owner dies, and the owner keeps the stream alive. One owner has
/// one subscription; another one replaces it.
class BXRStream : public NSObject {
public:
    using Ref = std::shared_ptr<BXRStream>;
    using Subscriber = std::function<void(const Value&)>;

    /// Without a queue the block runs on the publishing thread, inside `publish`.
    void subscribe(NSObject* owner, Subscriber block, const QueueRef& queue = nullptr);
    std::shared_ptr<BXRStream> filter(std::function<bool(const Value&)> admits);
    MZRPromise::Ref nextObject();

    /// Hands each new subscriber the present state, where there is one. Set before anybody subscribes.
    std::function<void(const Subscriber&)> didAddSubscriberBlock;

protected:
    /// Answers the block as it was stored.
    Subscriber add(NSObject* owner, Subscriber block, const QueueRef& queue);
    const std::shared_ptr<MZRMapTable> owners_ = make<MZRMapTable>(MZRMapTableOption::Weak, MZRMapTableOption::Strong);  // to their blocks
};

class BXRMutableStream : public BXRStream {
public:
    void publish(const Value& value);          // null tells nobody
    void publishEvenNull(const Value& value);  // for a state that may be none
};

/// Publishes what `map` makes of every notification of that name (and sender); without it, the notification itself, boxed.
BXRStream::Ref streamWithNotificationName(const std::string& name, const std::shared_ptr<NSObject>& object = nullptr,
                                          std::function<Value(const NSNotification&)> map = nullptr,
                                          NSNotificationCenter& center = NSNotificationCenter::defaultCenter());

/// A stream of values of one type.
template <class T>
class Stream {
public:
    Stream() : core_(make<BXRMutableStream>()) {}
    explicit Stream(BXRStream::Ref core) : core_(std::move(core)) {}
    const BXRStream::Ref& core() const { return core_; }

    void publish(const T& value) const {
        auto publisher = std::dynamic_pointer_cast<BXRMutableStream>(core_);
        if (!publisher) fail("this stream is published by somebody else");
        publisher->publish(toValue(value));
    }
    template <class F>
    void subscribe(NSObject* owner, F block, const QueueRef& queue = nullptr) const {
        core_->subscribe(
            owner, [block](const Value& value) { block(fromValue<T>(value)); }, queue);
    }
    template <class F>
    Stream filter(F admits) const {
        return Stream(core_->filter([admits](const Value& value) { return admits(fromValue<T>(value)); }));
    }
    Promise<T> next() const { return Promise<T>(core_->nextObject()); }

    /// The values of a property of an object: the present one for every new subscriber, then every new one, null too.
    static Stream observing(const std::shared_ptr<NSObject>& object, Property<T>& property) {
        auto stream = make<BXRMutableStream>();
        stream->didAddSubscriberBlock = [object, &property](const BXRStream::Subscriber& added) { added(toValue(property.get())); };
        property.watch(stream.get(), [stream = stream.get()](const T&, const T& now) { stream->publishEvenNull(toValue(now)); });
        return Stream(stream);
    }

private:
    BXRStream::Ref core_;
};

}  // namespace dulm

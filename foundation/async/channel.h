#pragma once
#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Something to which any code can send a message: an object, a value. Where it is delivered is fixed when the channel is
/// made: on the sender's thread, later on a queue, or on the main thread (at once for senders there).
class RDWChannel : public NSObject {
public:
    struct OnMainThread {};
    explicit RDWChannel(QueueRef queue = nullptr) : queue_(std::move(queue)) {}
    explicit RDWChannel(OnMainThread) : useMainThread_(true) {}
    virtual void send(const Value& message);

protected:
    virtual void deliverMessage(const Value& message);

private:
    const QueueRef queue_;
    const bool useMainThread_ = false;
};

class RDWBlockChannel : public RDWChannel {
public:
    using Block = std::function<void(const Value&)>;
    template <class... Mode>
    explicit RDWBlockChannel(Block block, Mode... mode) : RDWChannel(std::move(mode)...), block_(std::move(block)) {}

protected:
    void deliverMessage(const Value& message) override;

private:
    const Block block_;
};

/// A channel to a member function of a target that it doesn't keep alive: `selectorChannel(this, &Screen::show)`.
template <class T, class... Mode>
std::shared_ptr<RDWChannel> selectorChannel(T* target, void (T::*selector)(const Value&), Mode... mode) {
    return make<RDWBlockChannel>(weakly(target, [target, selector](const Value& message) { (target->*selector)(message); }),
                                 std::move(mode)...);
}

/// Sends on to subchannels, each in its own mode. Keeps none of them alive: who adds one holds it.
class RDWBroadcast : public RDWChannel {
public:
    using RDWChannel::RDWChannel;
    void addSubchannel(const std::shared_ptr<RDWChannel>& channel);
    void removeSubchannel(const std::shared_ptr<RDWChannel>& channel);
    [[nodiscard]] std::shared_ptr<RDWChannel> subscribe(RDWBlockChannel::Block block);
    std::string description() const override;

protected:
    void deliverMessage(const Value& message) override;

private:
    std::vector<std::shared_ptr<RDWChannel>> members() const;
    mutable Lock lock_;
    std::vector<std::weak_ptr<RDWChannel>> channels_;
};

/// Keeps messages until somebody takes them, first in, first out.
class RDWBufferChannel : public RDWChannel {
public:
    void send(const Value& message) override;
    Value get();  // null when there is none

private:
    Lock lock_;
    std::deque<Value> messages_;
};

/// Tells its target, once, when it has been sent `count` messages.
class RDWCountdown : public RDWChannel {
public:
    RDWCountdown(int64_t count, std::shared_ptr<RDWChannel> target);
    void send(const Value& message) override;
    int64_t count() const { return count_; }
    void setCount(int64_t count) { count_ = count; }

private:
    std::atomic<int64_t> count_;
    const std::shared_ptr<RDWChannel> target_;
};

}  // namespace dulm

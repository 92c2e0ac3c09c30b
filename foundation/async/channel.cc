/*
 * Carries messages to a block, a buffer, a countdown's target or a set of subchannels. The base
 * send picks the thread and then calls deliverMessage, which block and broadcast channels
 * override; buffer and countdown replace send itself and bypass the queue. A broadcast copies its
 * living members under its lock and sends after releasing it.
 */
#include "foundation/async/channel.h"

#include "platform/system/assertion_handler.h"

namespace dulm {

void RDWChannel::send(const Value& message) {
    // Stays null without a mode, or when a main-thread channel's sender is already there; delivery
    // then happens before send returns.
    const QueueRef& queue = !queue_ && useMainThread_ && !isMainThread() ? mainQueue() : queue_;
    if (queue)
        queue->async([self = strong(this), message] { self->deliverMessage(message); });
    else
        deliverMessage(message);
}

void RDWChannel::deliverMessage(const Value&) { assertThat(false, "Abstract class. Please implement."); }

void RDWBlockChannel::deliverMessage(const Value& message) {
    assertThat(block_ != nullptr, "Block nil.");
    if (block_) block_(message);
}

std::vector<std::shared_ptr<RDWChannel>> RDWBroadcast::members() const {
    std::vector<std::shared_ptr<RDWChannel>> alive;
    std::lock_guard guard(lock_);
    for (auto& channel : channels_)
        if (auto one = channel.lock()) alive.push_back(std::move(one));
    return alive;
}

void RDWBroadcast::addSubchannel(const std::shared_ptr<RDWChannel>& channel) {
    // Prevents duplicates: a channel added twice gets each message once.
    removeSubchannel(channel);
    std::lock_guard guard(lock_);
    channels_.push_back(channel);
}

void RDWBroadcast::removeSubchannel(const std::shared_ptr<RDWChannel>& channel) {
    std::lock_guard guard(lock_);
    std::erase_if(channels_, [&](auto& one) { return one.expired() || one.lock() == channel; });
}

std::shared_ptr<RDWChannel> RDWBroadcast::subscribe(RDWBlockChannel::Block block) {
    auto channel = make<RDWBlockChannel>(std::move(block));
    addSubchannel(channel);
    return channel;
}

void RDWBroadcast::deliverMessage(const Value& message) {
    for (auto& channel : members()) channel->send(message);
}

std::string RDWBroadcast::description() const { return format("<RDWBroadcast> %zd subchannel(s).", members().size()); }

void RDWBufferChannel::send(const Value& message) {
    std::lock_guard guard(lock_);
    messages_.push_back(message);
}

Value RDWBufferChannel::get() {
    std::lock_guard guard(lock_);
    // A null message that was sent looks the same to the caller.
    if (messages_.empty()) return {};
    Value oldest = std::move(messages_.front());
    messages_.pop_front();
    return oldest;
}

RDWCountdown::RDWCountdown(int64_t count, std::shared_ptr<RDWChannel> target) : count_(count), target_(std::move(target)) {
    assertThat(count > 0, "Initial count for a countdown must be greater than 0.");
}

void RDWCountdown::send(const Value&) {
    int64_t before = count_;
    // A failed exchange reloads the count, so concurrent senders each take their own step, and
    // just one moves it from 1 to 0. It stops at -1.
    while (before >= 0 && !count_.compare_exchange_weak(before, before - 1)) {}
    if (before == 1 && target_) target_->send(strong(this));
}

}  // namespace dulm

/*
 * Decides which blocked stream writes next. WriteBlockedList keeps a queue for each priority and a
 * map from id to priority, and the two must agree: an id in the map stands once in the queue of
 * that priority. QuicWriteBlockedList puts two flags in front of such a list, and its PopFront
 * clears these before it turns to the queues.
 */
#pragma once
#include <array>
#include <deque>
#include <unordered_map>

#include "net/quic/protocol/quic_protocol.h"
#include "net/runtime/logging.h"

namespace net {

constexpr QuicStreamId kHeadersStreamId = 3;

/// Who waits to write, by priority: 0, the highest, to 7. Each waits once.
template <class Id>
class WriteBlockedList {
public:
    static constexpr uint32_t kLowestPriority = 7;

    // Keeps the result usable as an index into lists_: 9 is logged and becomes 7.
    static uint32_t ClampPriority(uint32_t priority) {
        if (priority <= kLowestPriority) return priority;
        LogError("Invalid priority: " + std::to_string(priority));
        return kLowestPriority;
    }
    // Goes from 0 upwards, so the first queue with someone in it is the most urgent. With nobody
    // waiting it gives 0 as well, so HasWriteBlockedStreams has to be asked first.
    uint32_t GetHighestPriorityWriteBlockedList() const {
        for (uint32_t priority = 0; priority <= kLowestPriority; ++priority)
            if (!lists_[priority].empty()) return priority;
        LogError("No blocked streams");
        return 0;
    }
    // The queue of this priority must not be empty, since front() is undefined on an empty deque.
    Id PopFront(uint32_t priority) {
        auto& list = lists_[ClampPriority(priority)];
        const Id id = list.front();
        list.pop_front();
        priorities_.erase(id);
        return id;
    }
    /// With another priority than before, it waits behind the others there.
    void PushBack(Id id, uint32_t priority) {
        priority = ClampPriority(priority);
        if (const auto known = priorities_.find(id); known != priorities_.end()) {
            // Pushed again at the same priority, it keeps its place in the queue.
            if (known->second == priority) return;
            RemoveStreamFromWriteBlockedList(id, known->second);
        }
        priorities_[id] = priority;
        lists_[priority].push_back(id);
    }
    // Changes nothing and gives false when the id waits at another priority or not at all.
    bool RemoveStreamFromWriteBlockedList(Id id, uint32_t priority) {
        const auto known = priorities_.find(id);
        if (known == priorities_.end() || known->second != priority) return false;
        std::erase(lists_[priority], id);
        priorities_.erase(known);
        return true;
    }
    size_t NumBlockedStreams() const { return priorities_.size(); }
    bool HasWriteBlockedStreams() const { return !priorities_.empty(); }

private:
    std::array<std::deque<Id>, kLowestPriority + 1> lists_;
    std::unordered_map<Id, uint32_t> priorities_;
};

/// The same for the streams of a session, of which the handshake's always comes first, and then that of the headers.
class QuicWriteBlockedList {
public:
    // The handshake and headers streams ignore the priority, and a second push just sets the same
    // flag again.
    void PushBack(QuicStreamId id, uint32_t priority) {
        if (id == kCryptoStreamId)
            crypto_stream_blocked_ = true;
        else if (id == kHeadersStreamId)
            headers_stream_blocked_ = true;
        else
            data_streams_.PushBack(id, priority);
    }
    /// Only when there is one.
    QuicStreamId PopFront() {
        if (std::exchange(crypto_stream_blocked_, false)) return kCryptoStreamId;
        if (std::exchange(headers_stream_blocked_, false)) return kHeadersStreamId;
        return data_streams_.PopFront(data_streams_.GetHighestPriorityWriteBlockedList());
    }
    bool HasDataStreams() const { return data_streams_.HasWriteBlockedStreams(); }
    size_t NumStaticStreams() const { return size_t(crypto_stream_blocked_) + headers_stream_blocked_; }
    size_t NumBlockedStreams() const { return data_streams_.NumBlockedStreams() + NumStaticStreams(); }
    bool HasWriteBlockedStreams() const { return NumBlockedStreams() > 0; }

private:
    WriteBlockedList<QuicStreamId> data_streams_;
    bool crypto_stream_blocked_ = false, headers_stream_blocked_ = false;
};

}  // namespace net

/*
 * Takes from the highest priority level down, and from the front within a level. All drops share
 * one helper, which moves matching writes into a local queue. Their producers die when that local
 * goes out of scope, so whatever they push then lands in queues nobody is walking.
 */
#include "net/spdy/session/spdy_write_queue.h"

#include <algorithm>
#include <numeric>

#include "net/spdy/session/spdy_stream.h"

namespace net {

void SpdyWriteQueue::Push(PriorityLevel priority, SpdyQueuedWrite write) { queues_.at(size_t(priority)).push_back(std::move(write)); }

bool SpdyWriteQueue::PopNext(SpdyQueuedWrite& write, bool may_open_stream) {
    const auto may_go = [=](const SpdyQueuedWrite& one) { return may_open_stream || one.frame_type != SpdyFrameType::SYN_STREAM; };
    for (auto queue = queues_.rbegin(); queue != queues_.rend(); ++queue) {
        // A SYN_STREAM that has to wait is stepped over and keeps its place, so a DATA write
        // behind it can still go.
        const auto next = std::find_if(queue->begin(), queue->end(), may_go);
        if (next == queue->end()) continue;
        write = std::move(*next);
        queue->erase(next);
        return true;
    }
    return false;
}

size_t SpdyWriteQueue::GetSize() const {
    return std::accumulate(queues_.begin(), queues_.end(), size_t(0), [](size_t size, const Queue& queue) { return size + queue.size(); });
}

/// Producers call back into the session when they die, so that has to wait until the queues are whole again.
template <class Matches>
void SpdyWriteQueue::MoveMatching(Queue& queue, Queue& dropped, Matches matches) {
    // Stable, so that the writes that stay keep their order.
    const auto first =
        std::stable_partition(queue.begin(), queue.end(), [&](const SpdyQueuedWrite& write) { return !matches(write.stream.get()); });
    std::move(first, queue.end(), std::back_inserter(dropped));
    queue.erase(first, queue.end());
}

void SpdyWriteQueue::DropStreamWrites(const SpdyStream& stream) {
    Queue dropped;
    // Only this one queue is searched, so a stream's writes must be pushed with the stream's own
    // priority.
    MoveMatching(queues_.at(size_t(stream.priority())), dropped, [&](const SpdyStream* of) { return of == &stream; });
}

// Id 0 is below any limit, so it needs its own test.
void SpdyWriteQueue::DropWritesAfterStreamId(SpdyStreamId last_good_stream_id) {
    Queue dropped;
    for (Queue& queue : queues_)
        MoveMatching(queue, dropped,
                     [&](const SpdyStream* of) { return of && (of->stream_id() > last_good_stream_id || of->stream_id() == 0); });
}

void SpdyWriteQueue::DropAll() {
    Queue dropped;
    for (Queue& queue : queues_) MoveMatching(queue, dropped, [](const SpdyStream*) { return true; });
}

}  // namespace net

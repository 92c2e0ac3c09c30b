#pragma once
#include <array>
#include <deque>

#include "net/base/request_priority.h"
#include "net/runtime/weak_ptr.h"
#include "net/spdy/spdy_buffer.h"

namespace net {

class SpdyStream;

/// Makes a frame when its turn has come: only then is it known which stream id it gets, and how much the peer takes.
class SpdyFrameProducer {
public:
    virtual ~SpdyFrameProducer() = default;
    virtual std::unique_ptr<SpdyBuffer> ProduceFrame() = 0;  // null when there is nothing to send any more
};

/// For a frame that is ready when it is queued.
class SpdyReadyFrameProducer : public SpdyFrameProducer {
public:
    explicit SpdyReadyFrameProducer(std::unique_ptr<SpdyBuffer> buffer) : buffer_(std::move(buffer)) {}
    std::unique_ptr<SpdyBuffer> ProduceFrame() override { return std::move(buffer_); }

private:
    std::unique_ptr<SpdyBuffer> buffer_;
};

struct SpdyQueuedWrite {
    SpdyFrameType frame_type = SpdyFrameType::DATA;
    std::unique_ptr<SpdyFrameProducer> producer;
    WeakPtr<SpdyStream> stream;  // null for frames of the session
};

/// All that one session wants to send: the most urgent first, and of those the oldest. Whoever drops a write may find that new ones were
/// pushed meanwhile, by callbacks of what was dropped.
class SpdyWriteQueue {
public:
    ~SpdyWriteQueue() { DropAll(); }

    void Push(PriorityLevel priority, SpdyQueuedWrite write);
    /// False, and nothing changes, when there is none. Those that would open a stream may have to wait, and hold nobody else up.
    bool PopNext(SpdyQueuedWrite& write, bool may_open_stream = true);
    size_t GetSize() const;
    bool IsEmpty() const { return GetSize() == 0; }

    void DropStreamWrites(const SpdyStream& stream);
    /// And those of streams that have no id yet.
    void DropWritesAfterStreamId(SpdyStreamId last_good_stream_id);
    void DropAll();

private:
    using Queue = std::deque<SpdyQueuedWrite>;
    template <class Matches>
    static void MoveMatching(Queue& queue, Queue& dropped, Matches matches);

    std::array<Queue, kPriorityLevelCount> queues_;
};

}  // namespace net

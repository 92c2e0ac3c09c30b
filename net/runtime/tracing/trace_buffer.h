#pragma once
#include <deque>
#include <vector>

#include "net/runtime/tracing/trace_event.h"

// Where trace events are kept. The log calls buffers under its lock; a chunk belongs to one writer between `GetChunk` and `ReturnChunk`.

namespace net {

/// Finds an event again, unless its chunk has been used anew.
struct TraceEventHandle {
    uint32_t chunk_sequence = 0;  // 0: no event
    uint32_t chunk_index = 0, event_index = 0;
    uint32_t generation = 0;  // of the buffer
};

/// 64 events, written in place.
class TraceBufferChunk {
public:
    static constexpr size_t kEvents = 64;

    explicit TraceBufferChunk(uint32_t sequence_number) : sequence_number_(sequence_number) {}
    void Reset(uint32_t sequence_number);

    /// While it isn't full. The handle finds the event again in that buffer.
    TraceEvent& NextEvent(TraceEventHandle& handle, size_t chunk_index, uint32_t generation) {
        handle = {sequence_number_, uint32_t(chunk_index), used_, generation};
        return events_[used_++];
    }
    TraceEvent* EventAt(size_t index) { return index < used_ ? &events_[index] : nullptr; }
    bool IsFull() const { return used_ == kEvents; }
    uint32_t sequence_number() const { return sequence_number_; }
    std::unique_ptr<TraceBufferChunk> Clone() const { return std::make_unique<TraceBufferChunk>(*this); }
    void EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const;

private:
    uint32_t used_ = 0;
    uint32_t sequence_number_;
    std::array<TraceEvent, kEvents> events_;
};

/// Copies of a buffer's chunks, to look at while it goes on recording.
class ClonedTraceBuffer {
public:
    explicit ClonedTraceBuffer(std::deque<std::unique_ptr<TraceBufferChunk>> chunks) : chunks_(std::move(chunks)) {}
    std::unique_ptr<TraceBufferChunk> NextChunk();  // null at the end

private:
    std::deque<std::unique_ptr<TraceBufferChunk>> chunks_;
};

class TraceBuffer {
public:
    explicit TraceBuffer(size_t most_chunks) : most_chunks_(most_chunks) {}
    virtual ~TraceBuffer() = default;

    virtual std::unique_ptr<TraceBufferChunk> GetChunk(size_t& index) = 0;
    virtual void ReturnChunk(size_t index, std::unique_ptr<TraceBufferChunk> chunk) { chunks_[index] = std::move(chunk); }
    virtual bool IsFull() const = 0;
    virtual void EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const = 0;

    size_t Size() const { return chunks_.size() * TraceBufferChunk::kEvents; }  // in events
    size_t Capacity() const { return most_chunks_ * TraceBufferChunk::kEvents; }
    TraceEvent* EventByHandle(const TraceEventHandle& handle);  // null while another thread writes the chunk

protected:
    void EstimateChunks(TraceEventMemoryOverhead& overhead) const;

    const size_t most_chunks_;
    std::vector<std::unique_ptr<TraceBufferChunk>> chunks_;  // null while one is out
};

/// Keeps the newest events, for ever. There are more chunks than threads that write.
class TraceBufferRingBuffer : public TraceBuffer {
public:
    explicit TraceBufferRingBuffer(size_t most_chunks);
    std::unique_ptr<TraceBufferChunk> GetChunk(size_t& index) override;
    void ReturnChunk(size_t index, std::unique_ptr<TraceBufferChunk> chunk) override;
    bool IsFull() const override { return false; }
    std::unique_ptr<ClonedTraceBuffer> CloneForIteration() const;  // of what has been returned, the oldest first
    void EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const override;

private:
    std::deque<size_t> recyclable_;  // in the order of their next use
    uint32_t next_sequence_number_ = 1;
};

/// Keeps the first events. Gives out chunks beyond the most, too, for what is under way when it gets full.
class TraceBufferVector : public TraceBuffer {
public:
    using TraceBuffer::TraceBuffer;
    std::unique_ptr<TraceBufferChunk> GetChunk(size_t& index) override;
    bool IsFull() const override { return chunks_.size() >= most_chunks_; }
    void EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const override;
};

}  // namespace net

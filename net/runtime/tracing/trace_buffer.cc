/*
 * Stores trace events in chunks that are lent to writers. `GetChunk` gives a chunk away together
 * with the index of its slot, which stays null until `ReturnChunk` puts the chunk back there. The
 * ring uses its slots again in the order of their return, while the vector adds a new slot each
 * time. Sequence numbers tell whether a handle still means the chunk it was made for.
 */
#include "net/runtime/tracing/trace_buffer.h"

#include <numeric>

namespace net {

void TraceBufferChunk::Reset(uint32_t sequence_number) {
    for (size_t i = 0; i < used_; ++i) events_[i] = TraceEvent();  // lets go of what they hold
    used_ = 0;
    sequence_number_ = sequence_number;
}

void TraceBufferChunk::EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const {
    overhead.Add("TraceBufferChunk", sizeof *this);
    for (size_t i = 0; i < used_; ++i) events_[i].EstimateTraceMemoryOverhead(overhead);
}

std::unique_ptr<TraceBufferChunk> ClonedTraceBuffer::NextChunk() {
    if (chunks_.empty()) return nullptr;
    auto next = std::move(chunks_.front());
    chunks_.pop_front();
    return next;
}

TraceEvent* TraceBuffer::EventByHandle(const TraceEventHandle& handle) {
    if (handle.chunk_index >= chunks_.size()) return nullptr;
    TraceBufferChunk* chunk = chunks_[handle.chunk_index].get();
    // The slot is null while its chunk is out. A different number means that the chunk has been
    // reset since, and the event is gone.
    return chunk && chunk->sequence_number() == handle.chunk_sequence ? chunk->EventAt(handle.event_index) : nullptr;
}

void TraceBuffer::EstimateChunks(TraceEventMemoryOverhead& overhead) const {
    for (const auto& chunk : chunks_)
        if (chunk) chunk->EstimateTraceMemoryOverhead(overhead);
}

// ---- The ring ----

TraceBufferRingBuffer::TraceBufferRingBuffer(size_t most_chunks) : TraceBuffer(most_chunks), recyclable_(most_chunks) {
    // All slots queue up at first, so each is used once before any is used again.
    std::iota(recyclable_.begin(), recyclable_.end(), size_t(0));
}

std::unique_ptr<TraceBufferChunk> TraceBufferRingBuffer::GetChunk(size_t& index) {
    // Happens only when every chunk is out with a writer.
    if (recyclable_.empty()) return nullptr;
    index = recyclable_.front();
    recyclable_.pop_front();
    if (index >= chunks_.size()) chunks_.resize(index + 1);
    auto chunk = std::move(chunks_[index]);
    // A new number for each use makes old handles fail. With three chunks, each returned before
    // the next is taken, slot 0 has number 1 at first and number 4 the next time.
    const uint32_t number = next_sequence_number_++;
    if (!chunk) return std::make_unique<TraceBufferChunk>(number);
    chunk->Reset(number);
    return chunk;
}

void TraceBufferRingBuffer::ReturnChunk(size_t index, std::unique_ptr<TraceBufferChunk> chunk) {
    TraceBuffer::ReturnChunk(index, std::move(chunk));
    recyclable_.push_back(index);
}

std::unique_ptr<ClonedTraceBuffer> TraceBufferRingBuffer::CloneForIteration() const {
    std::deque<std::unique_ptr<TraceBufferChunk>> clones;
    // This queue runs from the longest returned to the latest, which puts the clones in order of
    // age. Slots not used yet are passed over.
    for (const size_t index : recyclable_)
        if (index < chunks_.size() && chunks_[index]) clones.push_back(chunks_[index]->Clone());
    return std::make_unique<ClonedTraceBuffer>(std::move(clones));
}

void TraceBufferRingBuffer::EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const {
    overhead.Add("TraceBufferRingBuffer", sizeof *this);
    EstimateChunks(overhead);
}

// ---- The vector ----

std::unique_ptr<TraceBufferChunk> TraceBufferVector::GetChunk(size_t& index) {
    // Doesn't ask `IsFull`, so the vector may grow past its most. The number is the index plus
    // one, because 0 in a handle means no event.
    index = chunks_.size();
    chunks_.emplace_back();
    return std::make_unique<TraceBufferChunk>(uint32_t(index) + 1);
}

void TraceBufferVector::EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const {
    overhead.Add("TraceBufferVector", sizeof *this + most_chunks_ * sizeof(void*), sizeof *this + chunks_.size() * sizeof(void*));
    EstimateChunks(overhead);
}

}  // namespace net

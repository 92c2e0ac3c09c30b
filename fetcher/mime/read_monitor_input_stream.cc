/*
 * Passes reads on to another stream and reports the bytes where the monitor was made, which the
 * members queue_ and thread_ note at construction.
 */
#include "fetcher/mime/read_monitor_input_stream.h"

namespace dulm {

BVKReadMonitorInputStream::BVKReadMonitorInputStream(std::shared_ptr<NSInputStream> stream, ReadBlock didRead, LoopMode mode)
    : stream_(std::move(stream)), didRead_(std::move(didRead)), mode_(mode) {}

int64_t BVKReadMonitorInputStream::read(void* into, size_t atMost) {
    const int64_t count = stream_->read(into, atMost);
    if (count <= 0 || !didRead_) return count;
    const std::string_view bytes(static_cast<const char*>(into), size_t(count));
    const bool livesOnLoop = queue_->isConcurrent() || queue_ == mainQueue();  // a queue's threads turn no loop
    if (livesOnLoop ? thread_.get() == &Thread::current() : queue_->isCurrent()) {
        didRead_(strong(this), bytes);
        return count;
    }
    // The caller may use its buffer again before the report runs, so the bytes are copied; self
    // keeps the monitor alive until then.
    auto report = [self = strong(this), copy = std::string(bytes)] { self->didRead_(self, copy); };
    livesOnLoop ? thread_->loop().perform(std::move(report), mode_) : queue_->async(std::move(report));
    return count;
}

}  // namespace dulm

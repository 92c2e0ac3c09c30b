/*
 * Keeps the newest bytes of a recording in one block of fixed size, written round and round from
 * tail_. Readers count samples from the oldest, whose place follows from tail_ and the number of
 * samples held.
 */
#include "voice/microphone/audio_ring_buffer.h"

#include "platform/base/result.h"

namespace dulm {

void PNTAudioRingBuffer::appendData(const Data& data) {
    std::lock_guard guard(lock_);
    const size_t capacity = data_.size();
    if (capacity == 0) return;
    std::string_view bytes = data.view();
    if (bytes.size() > capacity) bytes.remove_prefix(bytes.size() - capacity);
    // With 10 bytes of room and tail_ at 8, a piece of 5 puts 2 at the end and 3 at the front, and
    // tail_ becomes 3.
    const std::string_view first = bytes.substr(0, capacity - tail_), second = bytes.substr(first.size());
    first.copy(data_.data() + tail_, first.size());
    second.copy(data_.data(), second.size());
    tail_ = (tail_ + bytes.size()) % capacity;
    numberOfSamples_ = std::min(capacity / sampleSize_, numberOfSamples_ + data.size() / sampleSize_);
}

size_t PNTAudioRingBuffer::numberOfSamples() {
    std::lock_guard guard(lock_);
    return numberOfSamples_;
}

void PNTAudioRingBuffer::reset() {
    std::lock_guard guard(lock_);
    tail_ = numberOfSamples_ = 0;
}

Data PNTAudioRingBuffer::mutableData() {
    std::lock_guard guard(lock_);
    // Takes the lock a second time, so Lock has to let its holder in again.
    return mutableSubdataWithRange(0, numberOfSamples_);
}

Data PNTAudioRingBuffer::mutableSubdataWithRange(size_t location, size_t length) {
    std::lock_guard guard(lock_);
    if (location > numberOfSamples_ || length > numberOfSamples_ - location)
        throw NSException(NSException::invalidArgument, "requested samples out of range");
    if (length == 0) return {};
    const size_t held = numberOfSamples_ * sampleSize_, count = length * sampleSize_;
    // Until the ring is full, tail_ equals held and the remainder is the plain location; in a full
    // one it counts from the oldest byte. An empty ring doesn't get here, so held isn't 0.
    const size_t start = (tail_ + location * sampleSize_) % held;
    std::string samples = data_.substr(start, std::min(count, held - start));
    samples.append(data_, 0, count - samples.size());
    return Data(std::move(samples));
}

}  // namespace dulm

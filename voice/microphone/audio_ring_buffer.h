#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// The latest samples of a recording, as many as there is room for. Any thread.
class PNTAudioRingBuffer : public NSObject {
public:
    PNTAudioRingBuffer(size_t size, size_t sampleSize) : sampleSize_(sampleSize), data_(size * sampleSize, 0) {}

    void appendData(const Data& data);
    size_t numberOfSamples();
    void reset();
    Data mutableData();  // all, the oldest first
    /// Counted from the oldest sample; throws where there are none.
    Data mutableSubdataWithRange(size_t location, size_t length);

private:
    Lock lock_;
    const size_t sampleSize_;
    std::string data_;
    size_t tail_ = 0;  // where the next byte goes, and in a full ring the oldest one lies
    size_t numberOfSamples_ = 0;
};

}  // namespace dulm

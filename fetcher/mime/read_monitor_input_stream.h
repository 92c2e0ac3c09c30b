#pragma once
#include "platform/dispatch/process.h"
#include "platform/storage/input_stream.h"

namespace dulm {

/// Another stream, with somebody who hears of every byte that is read from it. He hears it where the monitor was made: at
/// once when the reading happens there too, else soon after.
class BVKReadMonitorInputStream : public NSInputStream {
public:
    using ReadBlock = std::function<void(const std::shared_ptr<BVKReadMonitorInputStream>& stream, std::string_view bytes)>;
    BVKReadMonitorInputStream(std::shared_ptr<NSInputStream> stream, ReadBlock didRead, LoopMode mode = LoopMode::Default);

    void open() override { stream_->open(); }
    int64_t read(void* into, size_t atMost) override;
    bool hasBytesAvailable() override { return stream_->hasBytesAvailable(); }
    void close() override { stream_->close(); }
    NSError streamError() const override { return stream_->streamError(); }

private:
    const std::shared_ptr<NSInputStream> stream_;
    const ReadBlock didRead_;
    const LoopMode mode_;
    const QueueRef queue_ = Queue::current();
    const std::shared_ptr<Thread> thread_ = strong(&Thread::current());
};

}  // namespace dulm

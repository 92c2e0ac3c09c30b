#pragma once
#include "platform/dispatch/run_loop.h"
#include "platform/storage/input_stream.h"

namespace dulm {

enum NSStreamEvent {
    NSStreamEventOpenCompleted = 1,
    NSStreamEventHasBytesAvailable = 2,
    NSStreamEventHasSpaceAvailable = 4,
    NSStreamEventErrorOccurred = 8,
    NSStreamEventEndEncountered = 16
};

/// A stream for those who are told when to read it: once it is open, and after each read, the handler hears on a later turn of the loop
/// whether there are bytes, an end or an error. Nothing is heard after `close`. Lives on the thread that opens it.
class ScheduledInputStream : public NSInputStream {
public:
    using Handler = std::function<void(NSInputStream& stream, NSStreamEvent event)>;
    ScheduledInputStream(std::shared_ptr<NSInputStream> source, Handler handler)
        : source_(std::move(source)), handler_(std::move(handler)) {}

    void open() override;
    int64_t read(void* into, size_t atMost) override;
    bool hasBytesAvailable() override { return source_->hasBytesAvailable(); }
    void close() override;
    NSError streamError() const override { return source_->streamError(); }

private:
    void tellSoon(NSStreamEvent event);
    void tell(NSStreamEvent event);

    const std::shared_ptr<NSInputStream> source_;
    const Handler handler_;
    bool isOpen_ = false;
    std::optional<NSStreamEvent> coming_;
};

}  // namespace dulm

/*
 * Wraps a source that is read on demand and reports its state to a handler through jobs on the
 * current run loop. Opening and each read choose the next event, so a handler that reads on every
 * call keeps itself going until the end or an error.
 */
#include "platform/storage/scheduled_input_stream.h"

namespace dulm {

void ScheduledInputStream::open() {
    isOpen_ = true;
    source_->open();
    if (streamError()) return tellSoon(NSStreamEventErrorOccurred);
    RunLoop::current().perform(weakly(this, [this] { tell(NSStreamEventOpenCompleted); }), LoopMode::Default);
    tellSoon(hasBytesAvailable() ? NSStreamEventHasBytesAvailable : NSStreamEventEndEncountered);
}

int64_t ScheduledInputStream::read(void* into, size_t atMost) {
    const int64_t count = source_->read(into, atMost);
    if (count < 0)
        tellSoon(NSStreamEventErrorOccurred);
    else
        tellSoon((count > 0 || atMost == 0) && hasBytesAvailable() ? NSStreamEventHasBytesAvailable : NSStreamEventEndEncountered);
    return count;
}

void ScheduledInputStream::close() {
    isOpen_ = false;
    source_->close();
}

/// Of several reads in one turn the last decides.
void ScheduledInputStream::tellSoon(NSStreamEvent event) {
    // A job already waits, and it will pick up the event just put in.
    if (std::exchange(coming_, event)) return;
    // Emptied before the handler runs, so that a read inside it queues a new job.
    RunLoop::current().perform(weakly(this, [this] { tell(*std::exchange(coming_, std::nullopt)); }), LoopMode::Default);
}

void ScheduledInputStream::tell(NSStreamEvent event) {
    if (!isOpen_) return;
    if (event == NSStreamEventEndEncountered || event == NSStreamEventErrorOccurred) isOpen_ = false;  // said once
    handler_(*this, event);
}

}  // namespace dulm

/*
 * Keeps a byte total and the time of the last addition for each direction, in one shared instance.
 * Adding and reading both take the mutex, so a total and its time change together.
 */
#pragma once
#include <cstdint>
#include <mutex>

#include "net/runtime/time.h"
#include "platform/dispatch/process.h"

namespace net {

/// What all sockets of the stack have moved, and when they last did. For any thread.
class SocketTrafficCounter : public dulm::NSObject {
public:
    static SocketTrafficCounter& Instance() { return dulm::shared<SocketTrafficCounter>(); }

    void AddBytesReceived(uint64_t bytes) { Add(received_, bytes); }
    void AddBytesSent(uint64_t bytes) { Add(sent_, bytes); }

    uint64_t BytesReceived() const { return Read(received_).bytes; }
    uint64_t BytesSent() const { return Read(sent_).bytes; }
    // Until something has been received, this counts from a default TimeTicks, not from a read.
    Duration TimeSinceLastRead() const { return TimeSince(Read(received_).last); }
    Duration TimeSinceLastWrite() const { return TimeSince(Read(sent_).last); }

private:
    struct Direction {
        uint64_t bytes = 0;
        TimeTicks last;
    };
    static Duration TimeSince(TimeTicks time) { return TimeTicks::Now() - time; }
    void Add(Direction& direction, uint64_t bytes) {
        const TimeTicks now = TimeTicks::Now();
        std::lock_guard guard(mutex_);
        // Even 0 bytes move the time.
        direction = {direction.bytes + bytes, now};
    }
    // Gives a copy made under the lock; a reference would be read after its release.
    Direction Read(const Direction& direction) const {
        std::lock_guard guard(mutex_);
        return direction;
    }

    mutable std::mutex mutex_;  // a leaf
    Direction received_, sent_;
};

}  // namespace net

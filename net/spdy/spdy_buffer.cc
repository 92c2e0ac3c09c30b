/*
 * Counts off the bytes of a frame as they are used and tells the callbacks, and reads a queue of
 * such buffers across their borders. Bytes that nobody consumed are reported as dropped by the
 * destructor. The queue's total follows the buffers' remaining sizes, so a queued buffer must not
 * be consumed from outside.
 */
#include "net/spdy/spdy_buffer.h"

#include <algorithm>

#include "net/runtime/logging.h"

namespace net {

SpdyBuffer::SpdyBuffer(std::string_view bytes) : SpdyBuffer(SpdySerializedFrame(bytes)) {
    Check(bytes.size() > 0, "size > 0");
    Check(bytes.size() <= kMaxSpdyFrameSize, "size <= kMaxSpdyFrameSize");
}

SpdyBuffer::~SpdyBuffer() {
    if (GetRemainingSize() > 0) ConsumeHelper(GetRemainingSize(), DISCARD);
}

void SpdyBuffer::ConsumeHelper(size_t size, ConsumeSource source) {
    Check(size <= GetRemainingSize(), "consume_size <= GetRemainingSize()");
    // Moved first, so that a callback which looks at the buffer sees the new remainder.
    offset_ += size;
    for (const ConsumeCallback& callback : consume_callbacks_) callback(size, source);
}

void SpdyReadQueue::Enqueue(std::unique_ptr<SpdyBuffer> buffer) {
    total_size_ += buffer->GetRemainingSize();
    queue_.push_back(std::move(buffer));
}

size_t SpdyReadQueue::Dequeue(char* out, size_t length) {
    size_t copied = 0;
    while (copied < length && !queue_.empty()) {
        // With 4 bytes wanted from "ab" and "cde", the rounds take 2 and 2, and "e" stays queued.
        const std::string_view bytes = queue_.front()->GetRemaining().substr(0, length - copied);
        std::copy(bytes.begin(), bytes.end(), out + copied);
        copied += bytes.size();
        if (bytes.size() == queue_.front()->GetRemainingSize()) {
            TakeFront();
        } else {
            // Lowered before Consume, so that its callbacks find the right total.
            total_size_ -= bytes.size();
            queue_.front()->Consume(bytes.size());
        }
    }
    return copied;
}

void SpdyReadQueue::Clear() {
    while (!queue_.empty()) TakeFront();
}

/// The queue is whole again before the buffer's callbacks run.
std::unique_ptr<SpdyBuffer> SpdyReadQueue::TakeFront() {
    std::unique_ptr<SpdyBuffer> buffer = std::move(queue_.front());
    queue_.pop_front();
    total_size_ -= buffer->GetRemainingSize();
    return buffer;
}

}  // namespace net

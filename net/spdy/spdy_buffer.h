#pragma once
#include <deque>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "net/base/io_buffer.h"
#include "net/spdy/spdy_protocol.h"

namespace net {

/// Bytes of a frame on their way from or to the network, which tell how much of them has been used: flow control gives
/// that much back to the sender.
class SpdyBuffer {
public:
    enum ConsumeSource { CONSUME = 0, DISCARD = 1 };  // used, or dropped without being used
    using ConsumeCallback = std::function<void(size_t size, ConsumeSource source)>;

    static constexpr size_t kMaxSpdyFrameSize = 0xFFFFFF;

    explicit SpdyBuffer(SpdySerializedFrame frame) : frame_(std::make_shared<SpdySerializedFrame>(std::move(frame))) {}
    /// Copies the bytes: at least one and at most kMaxSpdyFrameSize.
    explicit SpdyBuffer(std::string_view bytes);
    SpdyBuffer(const SpdyBuffer&) = delete;
    ~SpdyBuffer();  // discards what remains

    std::string_view GetRemaining() const { return frame_->bytes().substr(offset_); }
    size_t GetRemainingSize() const { return frame_->size() - offset_; }
    void AddConsumeCallback(ConsumeCallback callback) { consume_callbacks_.push_back(std::move(callback)); }
    /// At most what remains.
    void Consume(size_t size) { ConsumeHelper(size, CONSUME); }
    /// For a write to a socket: the bytes live until it is done, even without this.
    std::shared_ptr<IOBuffer> GetIOBufferForRemainingData() const { return std::make_shared<SharedFrameIOBuffer>(frame_, offset_); }

private:
    struct SharedFrameIOBuffer : IOBuffer {
        SharedFrameIOBuffer(std::shared_ptr<const SpdySerializedFrame> f, size_t offset)
            : IOBuffer(const_cast<char*>(f->data()) + offset), frame(std::move(f)) {}
        const std::shared_ptr<const SpdySerializedFrame> frame;
    };

    void ConsumeHelper(size_t size, ConsumeSource source);

    std::shared_ptr<const SpdySerializedFrame> frame_;
    std::vector<ConsumeCallback> consume_callbacks_;
    size_t offset_ = 0;
};

/// Received buffers, read as one run of bytes.
class SpdyReadQueue {
public:
    ~SpdyReadQueue() { Clear(); }

    bool IsEmpty() const { return queue_.empty(); }
    size_t GetTotalSize() const { return total_size_; }
    void Enqueue(std::unique_ptr<SpdyBuffer> buffer);
    /// Copies up to `length` bytes and gives their number. Buffers that are read to their end report it as they go, as
    /// discarded.
    size_t Dequeue(char* out, size_t length);
    void Clear();

private:
    std::unique_ptr<SpdyBuffer> TakeFront();

    std::deque<std::unique_ptr<SpdyBuffer>> queue_;
    size_t total_size_ = 0;
};

}  // namespace net

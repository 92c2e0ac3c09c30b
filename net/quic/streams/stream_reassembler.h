#pragma once
#include <map>
#include <span>
#include <string>

#include "net/quic/protocol/quic_protocol.h"

namespace net {

class QuicStreamBase;

/// Puts a stream's frames, which come in any order, in their places, and hands the bytes to the stream one after the other.
class QuicStreamReassembler {
public:
    explicit QuicStreamReassembler(QuicStreamBase* stream) : stream_(stream) {}

    void OnStreamFrame(const StreamFrameRecord& frame);

    // The stream gets nothing in between, but can look and take by itself.
    void BlockUntilFlush() { blocked_ = true; }
    void FlushBuffered();
    size_t GetReadableRegions(std::span<std::string_view> regions) const;  // how many there are; nothing is taken
    size_t Readv(std::span<const std::span<char>> buffers);                // gives the number of bytes

    size_t bytes_buffered() const { return bytes_buffered_; }
    uint64_t bytes_consumed() const { return bytes_consumed_; }
    uint32_t frames_received() const { return frames_received_; }
    uint32_t duplicate_frames_received() const { return duplicate_frames_received_; }
    uint32_t early_frames_received() const { return early_frames_received_; }  // before those that belong in front of them

private:
    static constexpr uint64_t kNoCloseOffset = ~uint64_t(0);
    using Frames = std::map<uint64_t, std::string>;

    bool OverlapsBuffered(const StreamFrameRecord& frame) const;
    void CloseAtOffset(uint64_t offset);
    bool MaybeClose();
    /// Gives the number of bytes that the stream took, or none when it has ended with that.
    std::optional<size_t> Deliver(std::string_view data);
    void ConsumeFront(Frames::iterator front, size_t size);

    QuicStreamBase* const stream_;
    uint64_t bytes_consumed_ = 0;  // by the stream
    Frames buffered_frames_;       // by their offsets
    uint64_t close_offset_ = kNoCloseOffset;
    bool blocked_ = false;
    size_t bytes_buffered_ = 0;
    uint32_t frames_received_ = 0, duplicate_frames_received_ = 0, early_frames_received_ = 0;
};

}  // namespace net

/*
 * Turns stream frames that arrive in any order into one run of bytes. A frame that starts at
 * bytes_consumed_ goes to the stream through Deliver, unless delivery is blocked; later frames,
 * and what the stream leaves over, wait in buffered_frames_ until FlushBuffered or Readv reaches
 * their offset. Both ways of taking bytes move bytes_consumed_ forward and report the amount to
 * the stream, and MaybeClose compares it with the offset that a FIN has set.
 */
#include "net/quic/streams/stream_reassembler.h"

#include "net/quic/streams/quic_stream_base.h"

namespace net {

void QuicStreamReassembler::OnStreamFrame(const StreamFrameRecord& frame) {
    ++frames_received_;
    if (frame.offset < bytes_consumed_ || buffered_frames_.contains(frame.offset)) {
        ++duplicate_frames_received_;
        return;
    }
    if (OverlapsBuffered(frame))
        return stream_->CloseConnectionWithDetails(QUIC_INVALID_STREAM_FRAME, "Stream frame overlaps with buffered data.");
    if (frame.data.empty()) {
        if (frame.fin) return CloseAtOffset(frame.offset);
        return stream_->CloseConnectionWithDetails(QUIC_INVALID_STREAM_FRAME, "Empty stream frame without FIN set.");
    }
    // The end is noted before the data goes out, so that Deliver finds it reached right after the
    // last byte: 5 bytes at 100 with FIN end at 105.
    if (frame.fin) CloseAtOffset(frame.offset + frame.data.size());
    if (frame.offset > bytes_consumed_) ++early_frames_received_;

    size_t consumed = 0;
    if (!blocked_ && frame.offset == bytes_consumed_) {
        const auto taken = Deliver(frame.data);
        if (!taken) return;
        consumed = *taken;
        if (consumed == frame.data.size()) return FlushBuffered();
    }
    // What is left is copied under the offset of its first byte: if the stream takes 4 of 10 bytes
    // at 20, 6 bytes wait at 24.
    if (buffered_frames_.emplace(frame.offset + consumed, frame.data.substr(consumed)).second)
        bytes_buffered_ += frame.data.size() - consumed;
}

std::optional<size_t> QuicStreamReassembler::Deliver(std::string_view data) {
    const size_t consumed = stream_->ProcessRawData(data);
    if (stream_->read_side_closed()) return std::nullopt;  // meanwhile, and that has settled everything
    bytes_consumed_ += consumed;
    stream_->OnBytesTaken(consumed);
    if (MaybeClose()) return std::nullopt;
    if (consumed <= data.size()) return consumed;
    stream_->Reset(QUIC_ERROR_PROCESSING_STREAM);
    return std::nullopt;
}

// Buffered frames don't overlap each other, so a look at the two neighbours is enough. With bytes
// 10 to 19 buffered, 6 bytes at 5 reach byte 10 and overlap, while a frame at 20 doesn't.
bool QuicStreamReassembler::OverlapsBuffered(const StreamFrameRecord& frame) const {
    const auto next = buffered_frames_.lower_bound(frame.offset);
    if (next != buffered_frames_.end() && next->first < frame.offset + frame.data.size()) return true;
    if (next == buffered_frames_.begin()) return false;
    const auto previous = std::prev(next);
    return frame.offset < previous->first + previous->second.size();
}

void QuicStreamReassembler::CloseAtOffset(uint64_t offset) {
    if (close_offset_ != kNoCloseOffset && close_offset_ != offset) return stream_->Reset(QUIC_MULTIPLE_TERMINATION_OFFSETS);
    close_offset_ = offset;
    MaybeClose();
}

bool QuicStreamReassembler::MaybeClose() {
    // Before a FIN, close_offset_ is the largest 64-bit number, which keeps the stream open. While
    // blocked, the end waits for FlushBuffered, even if Readv has taken everything.
    if (blocked_ || bytes_consumed_ < close_offset_) return false;
    stream_->OnFinRead();
    buffered_frames_.clear();
    bytes_buffered_ = 0;
    return true;
}

void QuicStreamReassembler::FlushBuffered() {
    blocked_ = false;
    for (;;) {
        const auto front = buffered_frames_.find(bytes_consumed_);
        if (front == buffered_frames_.end()) break;
        const std::string data = std::move(front->second);  // the stream may do anything
        buffered_frames_.erase(front);
        bytes_buffered_ -= data.size();
        const auto consumed = Deliver(data);
        if (!consumed) return;
        if (*consumed == data.size()) continue;
        // The stream took only a part, so the rest goes back under its new offset and the loop
        // ends instead of offering it again.
        if (buffered_frames_.emplace(bytes_consumed_, data.substr(*consumed)).second) bytes_buffered_ += data.size() - *consumed;
        return;
    }
    MaybeClose();
}

// Stops at the first gap: with 10 bytes consumed, 5 bytes at 10, 2 at 15 and more at 20, it gives
// two regions. They point into the buffered strings and last only as long as those frames stay.
size_t QuicStreamReassembler::GetReadableRegions(std::span<std::string_view> regions) const {
    size_t count = 0;
    uint64_t offset = bytes_consumed_;
    for (auto frame = buffered_frames_.begin(); frame != buffered_frames_.end() && frame->first == offset && count < regions.size();
         ++frame) {
        regions[count++] = frame->second;
        offset += frame->second.size();
    }
    return count;
}

size_t QuicStreamReassembler::Readv(std::span<const std::span<char>> buffers) {
    size_t total = 0;
    for (std::span<char> buffer : buffers) {
        while (!buffer.empty()) {
            const auto front = buffered_frames_.find(bytes_consumed_);
            if (front == buffered_frames_.end()) return total;
            const size_t size = front->second.copy(buffer.data(), buffer.size());
            buffer = buffer.subspan(size);
            total += size;
            ConsumeFront(front, size);
        }
    }
    return total;
}

// A map's key can't be changed in place, so the rest of the frame is taken out and put in again
// under the new bytes_consumed_.
void QuicStreamReassembler::ConsumeFront(Frames::iterator front, size_t size) {
    std::string rest = front->second.substr(size);
    buffered_frames_.erase(front);
    bytes_consumed_ += size;
    bytes_buffered_ -= size;
    if (!rest.empty()) buffered_frames_.emplace(bytes_consumed_, std::move(rest));
    stream_->AddBytesConsumed(size);
}

}  // namespace net

/*
 * Lays out SPDY and HTTP/2 frame headers and appends the fields behind them in one fixed buffer.
 * BeginNewFrame ends the frame before it and Take ends the last one; the length is known only then
 * and replaces the zeros in the header. Reserve checks the room for each write, and a failure is
 * remembered until Take.
 */
#include "net/spdy/spdy_frame_builder.h"

#include <algorithm>

namespace net {

constexpr size_t kMaxPayload = 0xFFFFFF;  // what a length field holds

bool SpdyFrameBuilder::BeginNewFrame(SpdyFrameType type, uint8_t flags, SpdyStreamId stream_id) {
    EndFrame();
    constexpr uint32_t length = 0;  // not known yet
    if (version_ == HTTP2) {
        return WriteNumber(length, 3) && WriteUInt8(uint8_t(SpdyProtocol::SerializeFrameType(version_, type))) && WriteUInt8(flags) &&
               WriteUInt32(stream_id);
    }
    if (type == SpdyFrameType::DATA) return WriteUInt32(stream_id) && WriteUInt8(flags) && WriteNumber(length, 3);
    // The top bit marks a SPDY control frame: version 3 goes out as 0x8003.
    return WriteUInt16(uint16_t(0x8000 | SpdyProtocol::SerializeMajorVersion(version_))) &&
           WriteUInt16(uint16_t(SpdyProtocol::SerializeFrameType(version_, type))) && WriteUInt8(flags) && WriteNumber(length, 3);
}

bool SpdyFrameBuilder::WriteBytes(std::string_view bytes) {
    char* to = Reserve(bytes.size());
    if (to) std::copy(bytes.begin(), bytes.end(), to);
    return to;
}

bool SpdyFrameBuilder::WriteZeros(size_t count) {
    char* to = Reserve(count);
    if (to) std::fill_n(to, count, 0);
    return to;
}

bool SpdyFrameBuilder::WriteStringPiece16(std::string_view text) {
    if (text.size() > 0xFFFF) {
        failed_ = true;
        return false;
    }
    return WriteUInt16(uint16_t(text.size())) && WriteBytes(text);
}

SpdySerializedFrame SpdyFrameBuilder::Take() {
    EndFrame();
    // One failed write is enough, even if smaller ones after it did fit.
    if (failed_) return {};
    return {std::move(buffer_), offset_};
}

bool SpdyFrameBuilder::WriteNumber(uint64_t value, int size) {
    char* to = Reserve(size);
    for (int i = 0; to && i < size; ++i) to[i] = char(value >> (8 * (size - 1 - i)));
    return to;
}

char* SpdyFrameBuilder::Reserve(size_t count) {
    const size_t end = offset_ + length_;
    // Compared this way round because end + count could overflow, while end is never above
    // capacity_.
    if (count > capacity_ - end) {
        failed_ = true;
        return nullptr;
    }
    length_ += count;
    return buffer_.get() + end;
}

void SpdyFrameBuilder::EndFrame() {
    if (length_ == 0 || failed_) return;
    const size_t payload = length_ - SpdyProtocol::ControlFrameHeaderSize(version_);
    if (payload > kMaxPayload) failed_ = true;
    // HTTP/2 has the length in bytes 0 to 2 of the header, SPDY in bytes 5 to 7, behind four bytes
    // and the flags.
    char* field = buffer_.get() + offset_ + (version_ < HTTP2 ? 5 : 0);
    for (int shift = 16; shift >= 0; shift -= 8) *field++ = char(payload >> shift);
    offset_ += length_;
    length_ = 0;
}

}  // namespace net

#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "net/spdy/spdy_protocol.h"

namespace net {

/// Appends a number, high byte first.
inline void AppendNumber(uint64_t value, size_t size, std::string* bytes) {
    for (size_t i = size; i-- > 0;) *bytes += char(value >> (8 * i));
}

/// Writes a frame, or several HTTP/2 frames in a row, into one allocation of the given size. Each frame gets its length
/// when it ends. Numbers are written high byte first.
///
/// A write that doesn't fit changes nothing and gives false; the result is then no frame at all, since a frame with
/// missing bytes would have the peer read the next one in their place.
class SpdyFrameBuilder {
public:
    SpdyFrameBuilder(size_t capacity, SpdyMajorVersion version) : buffer_(new char[capacity]), capacity_(capacity), version_(version) {}

    /// Writes the header. SPDY names the stream only in the header of data frames.
    bool BeginNewFrame(SpdyFrameType type, uint8_t flags, SpdyStreamId stream_id);
    bool WriteBytes(std::string_view bytes);
    bool WriteZeros(size_t count);
    bool WriteUInt8(uint8_t value) { return WriteNumber(value, 1); }
    bool WriteUInt16(uint16_t value) { return WriteNumber(value, 2); }
    bool WriteUInt32(uint32_t value) { return WriteNumber(value, 4); }
    bool WriteUInt64(uint64_t value) { return WriteNumber(value, 8); }
    bool WriteStringPiece16(std::string_view text);

    size_t length() const { return length_; }  // of the current frame
    SpdySerializedFrame Take();

private:
    bool WriteNumber(uint64_t value, int size);
    char* Reserve(size_t count);
    void EndFrame();

    std::unique_ptr<char[]> buffer_;
    const size_t capacity_;
    const SpdyMajorVersion version_;
    size_t offset_ = 0;  // of the current frame
    size_t length_ = 0;
    bool failed_ = false;
};

}  // namespace net

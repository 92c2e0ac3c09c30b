#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace net {

/// Takes the framing out of a body that comes in chunks. It is given the bytes as they arrive, in pieces of any size.
class ChunkedBodyDecoder {
public:
    /// Leaves only the body's own bytes at the start of the buffer, followed by those that came after the body's end, and tells how many
    /// the first are. After ERR_INVALID_CHUNKED_ENCODING it is of no use.
    int FilterChunkedData(char* buffer, int length);

    bool reached_eof() const { return reached_eof_; }
    int bytes_after_eof() const { return bytes_after_eof_; }

private:
    int ScanChunkLine(std::string_view bytes);
    bool TakeLine(std::string_view line);

    int32_t chunk_remaining_ = 0;
    std::string line_buf_;  // the beginning of a framing line whose end is still to come
    bool chunk_terminator_remaining_ = false;
    bool reached_last_chunk_ = false;
    bool reached_eof_ = false;
    int bytes_after_eof_ = 0;
};

}  // namespace net

#pragma once
#include <zlib.h>

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "net/spdy/spdy_protocol.h"

namespace net {

/// Compresses the header blocks of one SPDY connection. Blocks must be sent in the order in which they were made.
///
/// Whoever can choose a part of a request and watch its size could guess cookies and paths, if these were compressed
/// together with the rest: a right guess makes the request shorter. So such values are written by a stream of their
/// own that codes letters and looks for no repetitions. The two streams take turns where a byte ends, and the peer
/// reads one.
class SpdyHeaderCompressor {
public:
    static std::unique_ptr<SpdyHeaderCompressor> Create(SpdyMajorVersion version);  // null when zlib has no memory
    SpdyHeaderCompressor(const SpdyHeaderCompressor&) = delete;
    ~SpdyHeaderCompressor();

    std::string Compress(const SpdyHeaderBlock& block);

private:
    enum class DataClass { STANDARD, HUFFMAN_ONLY };

    explicit SpdyHeaderCompressor(SpdyMajorVersion version) : version_(version) {}
    void WriteLengthToZ(size_t length);
    void WriteCookie(std::string_view value);
    void WriteZ(std::string_view piece, DataClass data_class);
    void BecomeStandard();

    const SpdyMajorVersion version_;
    z_stream standard_{};
    z_stream secret_{};
    size_t secret_length_ = 0;  // bytes of the run being written
    std::string output_;
};

/// Decompresses what the peer's compressor wrote, in any pieces.
class SpdyHeaderDecompressor {
public:
    static std::unique_ptr<SpdyHeaderDecompressor> Create(SpdyMajorVersion version);  // null when zlib has no memory
    SpdyHeaderDecompressor(const SpdyHeaderDecompressor&) = delete;
    ~SpdyHeaderDecompressor();

    /// Hands on at most 1,024 bytes at a time; `deliver` may refuse them, which ends the connection.
    SpdyFramerError Decompress(std::string_view bytes, const std::function<bool(std::string_view)>& deliver);

private:
    explicit SpdyHeaderDecompressor(SpdyMajorVersion version) : version_(version) {}

    const SpdyMajorVersion version_;
    z_stream stream_{};
};

}  // namespace net

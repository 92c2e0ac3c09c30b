/*
 * Compresses and inflates whole blocks in memory with zlib. Both directions set up a stream, let
 * drain run it to its end and then release it. The short forms at the end fix the format and throw
 * away the details of a failure.
 */
#include "foundation/data/compression.h"

#include <zlib.h>

namespace dulm {

// Checked before each turn, so the output can pass it by less than one buffer.
constexpr size_t mostInflated = 64 << 20;  // a few bytes can stand for gigabytes

// zlib counts its input in 32 bits. Data refused here gives nothing and leaves the trouble as it
// was.
static bool fits(const Data& data) { return !data.empty() && data.size() <= UINT32_MAX; }

/// Turns the stream, by `deflate` or `inflate`, until its end.
static std::optional<Data> drain(const Data& data, z_stream& stream, int (*turn)(z_stream*, int), int flush, size_t expectedSize,
                                 CompressionTrouble& trouble) {
    std::string result;
    result.reserve(expectedSize);
    stream.next_in = const_cast<Bytef*>(data.bytes());
    stream.avail_in = uInt(data.size());
    std::array<char, 16384> buffer;
    int status = Z_OK;
    // The limit holds for inflating only. A stream that is cut short ends the loop too, as inflate
    // answers Z_BUF_ERROR once it can get no further.
    while (status == Z_OK && (turn == deflate || result.size() <= mostInflated)) {
        stream.next_out = reinterpret_cast<Bytef*>(buffer.data());
        stream.avail_out = uInt(buffer.size());
        status = turn(&stream, flush);
        // Only the used part of the buffer is taken: its size less the room that zlib left.
        result.append(buffer.data(), buffer.size() - stream.avail_out);
    }
    // Both conditions are needed: the stream must be complete, and nothing may follow it.
    if (status == Z_STREAM_END && stream.avail_in == 0) return Data(std::move(result));
    const auto kind = status == Z_STREAM_END ? CompressionTrouble::InputLeftOver : CompressionTrouble::InStream;
    trouble = {kind, status, stream.msg ? stream.msg : "", stream.avail_in};
    return std::nullopt;
}

static bool hasStarted(int status, CompressionTrouble& trouble) {
    if (status != Z_OK) trouble = {CompressionTrouble::AtStart, status};
    return status == Z_OK;
}

std::optional<Data> bvk_dataByCompressing(const Data& data, int level, CompressionFormat format, CompressionTrouble& trouble) {
    if (!fits(data)) return std::nullopt;
    // The default level is -1 and has to bypass the clamp, which would make it 1. Otherwise 0
    // becomes 1 and 99 becomes 9.
    if (level != Z_DEFAULT_COMPRESSION) level = std::clamp(level, Z_BEST_SPEED, Z_BEST_COMPRESSION);
    z_stream stream{};
    if (!hasStarted(deflateInit2(&stream, level, Z_DEFLATED, int(format), 8, Z_DEFAULT_STRATEGY), trouble)) return std::nullopt;
    auto result = drain(data, stream, deflate, Z_FINISH, data.size() / 4, trouble);
    // Runs whether drain succeeded or not, since zlib's own memory hangs on the stream.
    deflateEnd(&stream);
    return result;
}

std::optional<Data> bvk_dataByInflating(const Data& data, CompressionFormat format, CompressionTrouble& trouble) {
    if (!fits(data)) return std::nullopt;
    z_stream stream{};
    if (!hasStarted(inflateInit2(&stream, int(format)), trouble)) return std::nullopt;
    auto result = drain(data, stream, inflate, Z_NO_FLUSH, data.size() * 4, trouble);
    inflateEnd(&stream);
    return result;
}

static std::optional<Data> compressedOrNothing(const Data& data, int level, CompressionFormat format) {
    CompressionTrouble untold;
    return bvk_dataByCompressing(data, level, format, untold);
}

static std::optional<Data> inflatedOrNothing(const Data& data, CompressionFormat format) {
    CompressionTrouble untold;
    return bvk_dataByInflating(data, format, untold);
}

std::optional<Data> bvk_dataByGzippingData(const Data& data, int level) {
    return compressedOrNothing(data, level, CompressionFormat::Gzip);
}
std::optional<Data> bvk_dataByDeflatingData(const Data& data, int level) {
    return compressedOrNothing(data, level, CompressionFormat::Zlib);
}
std::optional<Data> bvk_dataByRawDeflatingData(const Data& data, int level) {
    return compressedOrNothing(data, level, CompressionFormat::Raw);
}
std::optional<Data> bvk_dataByInflatingData(const Data& data) { return inflatedOrNothing(data, CompressionFormat::ZlibOrGzip); }
std::optional<Data> bvk_dataByRawInflatingData(const Data& data) { return inflatedOrNothing(data, CompressionFormat::Raw); }

}  // namespace dulm

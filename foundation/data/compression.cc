#include "foundation/data/compression.h"

#include <zlib.h>

namespace dulm {

// What the window bits mean to zlib besides the size of the window.
enum Mode : int { Zlib = 15, Gzip = 31, Raw = -15, ZlibOrGzip = 47 };

static bool fits(const Data& data) { return !data.empty() && data.size() <= UINT32_MAX; }

/// Turns the stream, by `deflate` or `inflate`, until its end.
static std::optional<Data> drain(const Data& data, z_stream& stream, int (*turn)(z_stream*, int), int flush, size_t expectedSize) {
    std::string result;
    result.reserve(expectedSize);
    stream.next_in = const_cast<Bytef*>(data.bytes());
    stream.avail_in = uInt(data.size());
    std::array<char, 16384> buffer;
    int status = Z_OK;
    while (status == Z_OK) {
        stream.next_out = reinterpret_cast<Bytef*>(buffer.data());
        stream.avail_out = uInt(buffer.size());
        status = turn(&stream, flush);
        result.append(buffer.data(), buffer.size() - stream.avail_out);
    }
    if (status != Z_STREAM_END || stream.avail_in > 0) return std::nullopt;
    return Data(std::move(result));
}

static std::optional<Data> bvk_dataByCompressing(const Data& data, int level, Mode mode) {
    if (!fits(data)) return std::nullopt;
    if (level != Z_DEFAULT_COMPRESSION) level = std::clamp(level, Z_BEST_SPEED, Z_BEST_COMPRESSION);
    z_stream stream{};
    if (deflateInit2(&stream, level, Z_DEFLATED, mode, 8, Z_DEFAULT_STRATEGY) != Z_OK) return std::nullopt;
    auto result = drain(data, stream, deflate, Z_FINISH, data.size() / 4);
    deflateEnd(&stream);
    return result;
}

static std::optional<Data> bvk_dataByInflating(const Data& data, Mode mode) {
    if (!fits(data)) return std::nullopt;
    z_stream stream{};
    if (inflateInit2(&stream, mode) != Z_OK) return std::nullopt;
    auto result = drain(data, stream, inflate, Z_NO_FLUSH, data.size() * 4);
    inflateEnd(&stream);
    return result;
}

std::optional<Data> bvk_dataByGzippingData(const Data& data, int level) { return bvk_dataByCompressing(data, level, Gzip); }
std::optional<Data> bvk_dataByDeflatingData(const Data& data, int level) { return bvk_dataByCompressing(data, level, Zlib); }
std::optional<Data> bvk_dataByRawDeflatingData(const Data& data, int level) { return bvk_dataByCompressing(data, level, Raw); }
std::optional<Data> bvk_dataByInflatingData(const Data& data) { return bvk_dataByInflating(data, ZlibOrGzip); }
std::optional<Data> bvk_dataByRawInflatingData(const Data& data) { return bvk_dataByInflating(data, Raw); }

}  // namespace dulm

#pragma once
#include <zlib.h>

#include <string>
#include <string_view>

namespace net {

// As zlib counts them.
constexpr int kGzipFormat = 31, kZlibFormat = 15, kBareDeflateFormat = -15;

inline std::string Compressed(std::string_view text, int format) {
    z_stream stream{};
    deflateInit2(&stream, 9, Z_DEFLATED, format, 8, Z_DEFAULT_STRATEGY);
    std::string result(deflateBound(&stream, text.size()) + 32, 0);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
    stream.avail_in = uInt(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(result.data());
    stream.avail_out = uInt(result.size());
    deflate(&stream, Z_FINISH);
    result.resize(stream.total_out);
    deflateEnd(&stream);
    return result;
}

}  // namespace net

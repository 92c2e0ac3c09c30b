#pragma once
#include <zlib.h>

#include "net/url_request/filters/content_filter.h"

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

/// What comes out of a body that arrives in pieces; "failed" at the end if it isn't good.
inline std::string Decoded(ContentFilter& filter, std::string_view body, size_t piece, int output_size = 4096) {
    std::string output, buffer(size_t(output_size), 0);
    bool was_full = false;
    while (!body.empty() || was_full) {
        if (!was_full && !filter.HasPendingInput()) {
            const size_t count = body.copy(filter.input_buffer()->data(), std::min(piece, size_t(filter.input_buffer_size())));
            body.remove_prefix(count);
            filter.AcceptInput(int(count));
        }
        do {
            int length = output_size;
            const ContentFilterStatus status = filter.ReadDecoded(buffer.data(), length);
            if (status == ContentFilterStatus::kFailed) return output + "failed";
            if (length == 0 && !was_full && status != ContentFilterStatus::kWantsInput) return output;  // a request takes that for the end
            output.append(buffer, 0, size_t(length));
            was_full = length == output_size;
        } while (was_full || filter.HasPendingInput());
    }
    return output;
}

}  // namespace net

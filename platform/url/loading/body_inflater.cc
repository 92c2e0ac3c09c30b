#include "platform/url/loading/body_inflater.h"

#include <array>

namespace dulm {

constexpr std::string_view gzipMark = "\x1f\x8b";

/// Zlib reads both of its formats by itself. Some servers leave out the header that deflate should have.
static int windowFor(std::string_view first) {
    constexpr int gzipOrZlib = MAX_WBITS + 32, raw = -MAX_WBITS;
    const auto one = uint8_t(first[0]), two = uint8_t(first[1]);
    const bool isZlib = (one & 15) == Z_DEFLATED && (one << 8 | two) % 31 == 0;
    return first.starts_with(gzipMark) || isZlib ? gzipOrZlib : raw;
}

/// What gzip has packed may come in several members, one after the other. But some servers fill up with zeros.
bool BodyInflater::beginsAnotherMember() {
    const bool isMember = first_.starts_with(gzipMark) && stream_.avail_in > 0 && char(*stream_.next_in) == gzipMark[0];
    return isMember && inflateReset(&stream_) == Z_OK;
}

bool BodyInflater::unpack(std::string_view bytes, const std::function<bool(std::string_view)>& take) {
    if (!stream_.state) {
        first_ += bytes;
        if (first_.size() < 2) return true;
        isGarbled_ = inflateInit2(&stream_, windowFor(first_)) != Z_OK;
        bytes = first_;
    }
    stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    stream_.avail_in = uInt(bytes.size());
    std::array<char, 32 << 10> piece;
    while (!isGarbled_ && (!atEnd_ || beginsAnotherMember())) {
        stream_.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream_.avail_out = uInt(piece.size());
        const int status = inflate(&stream_, Z_NO_FLUSH);
        isGarbled_ = status != Z_OK && status != Z_STREAM_END && status != Z_BUF_ERROR;
        atEnd_ = status == Z_STREAM_END;
        const size_t count = piece.size() - stream_.avail_out;
        if (count && !take({piece.data(), count})) return false;
        if (stream_.avail_out && !atEnd_) break;  // it has read everything
    }
    return !isGarbled_;
}

}  // namespace dulm

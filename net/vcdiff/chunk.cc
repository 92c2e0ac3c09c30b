/*
 * Keeps a read position within a borrowed run of bytes and decodes numbers from it. Each move is
 * checked against the end, which Unparsed relies on when it takes the rest of the data. The number
 * readers look ahead through Unparsed and call Advance once, after a number's last byte, so a
 * partial number is read again from its start.
 */
#include "net/vcdiff/chunk.h"

#include "net/runtime/logging.h"

namespace net::vcdiff {
namespace {

// Encoders may pad numbers with empty groups. Without an end to that, a padded number that grows with every piece of
// input would be read again from its start each time.
constexpr size_t kLongestVarint = 64;

int64_t ReadVarint(VCDiffChunk& chunk, int bits) {
    // For 31 bits this is 2^24 - 1; a larger value with another group to come wouldn't fit. The
    // bytes 88 80 80 80 reach 2^24 and fail at the fourth.
    const int64_t largest_before_last_group = (int64_t(1) << (bits - 7)) - 1;
    const std::span<const uint8_t> bytes = chunk.Unparsed();
    int64_t value = 0;
    for (size_t i = 0; i < bytes.size(); ++i) {
        value = value << 7 | (bytes[i] & 0x7f);
        if (!(bytes[i] & 0x80)) {
            chunk.Advance(i + 1);
            return value;
        }
        if (value > largest_before_last_group || i + 1 == kLongestVarint) return kError;
    }
    return kEndOfData;
}

}  // namespace

void VCDiffChunk::Advance(size_t count) {
    if (count > UnparsedSize()) {
        LogError("Internal error: position advanced by " + std::to_string(count) + " bytes, current unparsed size " +
                 std::to_string(UnparsedSize()));
        count = UnparsedSize();
    }
    position_ += count;
}

void VCDiffChunk::SetPosition(size_t position) {
    if (position > data_.size()) {
        LogError("Internal error: new data position " + std::to_string(position) + " is beyond end of data " +
                 std::to_string(data_.size()));
        position = data_.size();
    }
    position_ = position;
}

void VCDiffChunk::FinishExcept(size_t count) {
    if (count > UnparsedSize()) {
        LogError("Internal error: specified number of remaining bytes " + std::to_string(count) + " is greater than unparsed data size " +
                 std::to_string(UnparsedSize()));
        count = 0;
    }
    // With 10 bytes, a count of 3 goes to position 7. The check above keeps this from moving
    // backward.
    position_ = data_.size() - count;
}

int64_t ReadBigEndianVarint32(VCDiffChunk& chunk) { return ReadVarint(chunk, 31); }
int64_t ReadBigEndianVarint64(VCDiffChunk& chunk) { return ReadVarint(chunk, 63); }

}  // namespace net::vcdiff

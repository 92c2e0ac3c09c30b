#include "net/webp/bool_reader.h"

namespace net::webp {

uint32_t BoolReader::ReadBits(int count) {
    uint32_t value = 0;
    while (count--) value = value << 1 | uint32_t(ReadBit(128));
    return value;
}

int32_t BoolReader::ReadSignedBits(int count) {
    const int32_t value = int32_t(ReadBits(count));
    return ReadBit(128) ? -value : value;
}

void BoolReader::Load() {
    constexpr int kBytesAtOnce = 7;
    if (data_.size() - next_ >= kBytesAtOnce) {
        for (int i = 0; i < kBytesAtOnce; ++i) value_ = value_ << 8 | data_[next_++];
        bits_ += 8 * kBytesAtOnce;
    } else if (next_ < data_.size()) {
        value_ = value_ << 8 | data_[next_++];
        bits_ += 8;
    } else if (!is_past_end_) {
        value_ <<= 8;
        bits_ += 8;
        is_past_end_ = true;
    } else {
        bits_ = 0;
    }
}

}  // namespace net::webp

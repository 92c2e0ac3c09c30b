#pragma once
#include <bit>
#include <cstdint>
#include <span>

namespace net::webp {

/// Reads what the boolean entropy coder of lossy pictures wrote (RFC 6386, section 7): bits that were expected with a
/// given probability. Past the end it goes on as if zeros followed, and says so.
class BoolReader {
public:
    BoolReader() = default;
    explicit BoolReader(std::span<const uint8_t> data) : data_(data) {}

    /// The same bytes, perhaps elsewhere and with more behind them.
    void SetBuffer(std::span<const uint8_t> data) { data_ = data; }

    /// `probability` is that of a 0, out of 256.
    bool ReadBit(int probability) {
        if (bits_ < 0) Load();
        const uint32_t split = range_ * probability >> 8;
        const bool bit = value_ >> bits_ > split;
        if (bit) {
            value_ -= uint64_t(split + 1) << bits_;
            range_ -= split + 1;
        } else {
            range_ = split;
        }
        Normalise();
        return bit;
    }

    /// `value` or its negative, at even chances. Nobody can foresee those, so there is no branch.
    int ReadSign(int value) {
        if (bits_ < 0) Load();
        const uint32_t split = range_ >> 1;
        const int32_t is_negative = -int32_t(value_ >> bits_ > split);
        value_ -= uint64_t((split + 1) & is_negative) << bits_;
        range_ = is_negative ? range_ - split - 1 : split;
        Normalise();
        return (value ^ is_negative) - is_negative;
    }

    /// Even chances, the highest bit first. A sign follows the number.
    uint32_t ReadBits(int count);
    int32_t ReadSignedBits(int count);

    size_t BytesLeft() const { return data_.size() - next_; }
    bool IsPastEnd() const { return is_past_end_; }

private:
    void Normalise() {
        const int shift = std::countl_zero(uint8_t(range_ + 1));
        range_ = ((range_ + 1) << shift) - 1;
        bits_ -= shift;
    }

    void Load() {
        constexpr int kBytesAtOnce = 7;
        if (BytesLeft() >= kBytesAtOnce) {
            for (int i = 0; i < kBytesAtOnce; ++i) value_ = value_ << 8 | data_[next_++];
            bits_ += 8 * kBytesAtOnce;
        } else if (BytesLeft() > 0) {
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

    std::span<const uint8_t> data_;
    size_t next_ = 0;
    uint64_t value_ = 0;    // the bits not yet decoded
    uint32_t range_ = 254;  // less one
    int bits_ = -8;         // how many bits of the value lie below the current position
    bool is_past_end_ = false;
};

}  // namespace net::webp

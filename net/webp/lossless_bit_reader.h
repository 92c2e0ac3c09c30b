#pragma once
#include <cstdint>
#include <cstring>
#include <span>

namespace net::webp {

/// Reads bits, the lowest of each byte first, through a window of 64. Past the end there are only zeros, and
/// IsPastEnd() says so once one has been taken. Copies are cheap: one kept from earlier goes on from there.
class LosslessBitReader {
public:
    static constexpr int kMostBitsAtOnce = 24;
    static constexpr int kFullWindow = 56;

    LosslessBitReader() = default;
    explicit LosslessBitReader(std::span<const uint8_t> data) : data_(data) {}

    /// The same bytes, perhaps elsewhere and with more behind them. Not for a reader that is past the end.
    void SetBuffer(std::span<const uint8_t> data) { data_ = data; }

    uint32_t ReadBits(int count) {
        if (count > kMostBitsAtOnce) {
            next_ = data_.size();
            window_ = 0;
            bits_ = -1;
            return 0;
        }
        FillWindow();
        const uint32_t value = Peek() & ((1u << count) - 1);
        Skip(count);
        return value;
    }

    /// Makes kFullWindow bits ready for Peek() and Skip(), or all there are. No more may be skipped before the next call.
    void FillWindow() {
        if (next_ + 8 <= data_.size()) {
            uint64_t bytes;
            std::memcpy(&bytes, data_.data() + next_, sizeof bytes);
            window_ |= bytes << bits_;
            next_ += (63 - bits_) >> 3;
            bits_ |= kFullWindow;
        } else {
            for (; bits_ < kFullWindow && next_ < data_.size(); bits_ += 8) window_ |= uint64_t(data_[next_++]) << bits_;
        }
    }
    uint32_t Peek() const { return uint32_t(window_); }
    void Skip(int count) {
        window_ >>= count;
        bits_ -= count;
    }

    bool IsPastEnd() const { return bits_ < 0; }
    uint64_t BitsLeft() const { return IsPastEnd() ? 0 : bits_ + 8 * uint64_t(data_.size() - next_); }

private:
    std::span<const uint8_t> data_;
    size_t next_ = 0;  // the first byte that is not in the window
    uint64_t window_ = 0;
    int32_t bits_ = 0;  // in the window; below zero past the end
};

}  // namespace net::webp

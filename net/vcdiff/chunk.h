#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

namespace net::vcdiff {

/// What a decoding step answers. Steps that read a number answer the number itself or one of the two negative codes.
/// After kEndOfData nothing is lost: the step can be repeated when more bytes have come.
inline constexpr int kSuccess = 0;
inline constexpr int kError = -1;
inline constexpr int kEndOfData = -2;

inline std::span<const uint8_t> AsBytes(const std::string& text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }

/// Bytes that are read from front to back, and how far reading has come. Borrows the bytes.
class VCDiffChunk {
public:
    VCDiffChunk() = default;
    explicit VCDiffChunk(std::span<const uint8_t> data) : data_(data) {}

    std::span<const uint8_t> Unparsed() const { return data_.subspan(position_); }
    size_t UnparsedSize() const { return data_.size() - position_; }
    size_t ParsedSize() const { return position_; }
    bool Empty() const { return position_ == data_.size(); }

    // Positions count from the first byte. What would leave the chunk is logged and goes to its end.
    void Advance(size_t count);
    void SetPosition(size_t position);
    void Finish() { position_ = data_.size(); }
    void FinishExcept(size_t count);

private:
    std::span<const uint8_t> data_;
    size_t position_ = 0;
};

/// A number of at most 31 (63) bits, written as groups of seven bits, the highest first. Gives the number, kError when
/// it is malformed, or kEndOfData. The chunk moves on only when there is a number.
int64_t ReadBigEndianVarint32(VCDiffChunk& chunk);
int64_t ReadBigEndianVarint64(VCDiffChunk& chunk);

}  // namespace net::vcdiff

#pragma once
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace net {

/// Bits in 32-bit words, the lowest first, as files hold them.
class BitArray {
public:
    explicit BitArray(int bits = 0) { Resize(bits); }

    int size() const { return int(words_.size()) * 32; }
    void Resize(int bits) { words_.resize(size_t(bits + 31) / 32); }  // new ones are clear
    void Set(int index, bool value) { FillRange(index, index + 1, value); }
    bool Get(int index) const { return index < size() && words_[size_t(index) / 32] >> (index % 32) & 1; }  // beyond the end: clear
    void FillRange(int begin, int end, bool value);

    /// The first with this value in [index, limit).
    std::optional<int> NextBitWithValue(int index, int limit, bool value) const;

    std::string_view Bytes() const { return {reinterpret_cast<const char*>(words_.data()), words_.size() * 4}; }
    void SetBytes(std::string_view bytes);

private:
    std::vector<uint32_t> words_;
};

}  // namespace net

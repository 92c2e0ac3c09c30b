#pragma once
#include <cstdint>
#include <vector>

#include "net/vcdiff/chunk.h"

namespace net::vcdiff {

/// Turns the short forms in which a delta writes the addresses of its COPYs back into addresses, by what it remembers
/// of earlier ones. Modes: 0 the address itself, 1 the distance back from here, then one mode for each near slot and
/// one for each block of 256 same slots.
class VCDiffAddrCache {
public:
    static constexpr int kDefaultNearSize = 4;
    static constexpr int kDefaultSameSize = 3;

    explicit VCDiffAddrCache(int32_t near_size = kDefaultNearSize, int32_t same_size = kDefaultSameSize)
        : near_size_(near_size), same_size_(same_size) {}

    /// Forgets all addresses, as each window begins. False when the sizes leave no room in the 256 modes.
    bool Init();

    /// `here` is the position being written, in the source segment followed by the target window; every address lies
    /// before it. Gives the address, kError, or kEndOfData with nothing consumed.
    int64_t DecodeAddress(int64_t here, uint8_t mode, VCDiffChunk& addresses);

    int64_t LargestMode() const { return int64_t(near_size_) + same_size_ + 1; }

private:
    void Remember(int64_t address);

    int32_t near_size_, same_size_;
    int32_t next_near_slot_ = 0;
    std::vector<uint32_t> near_, same_;
};

}  // namespace net::vcdiff

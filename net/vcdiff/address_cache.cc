/*
 * Turns an encoded COPY address and its mode into a position before here, then stores that
 * position for later addresses to refer to. Init must succeed before DecodeAddress, since it gives
 * both caches their storage. The order of calls matters: each decoded address passes through
 * Remember, so skipping or repeating one changes what later modes yield.
 */
#include "net/vcdiff/address_cache.h"

#include "net/runtime/logging.h"

namespace net::vcdiff {
namespace {

constexpr int kModeSelf = 0, kModeHere = 1, kFirstNearMode = 2;
constexpr int32_t kLargestCacheSize = 254;

}  // namespace

bool VCDiffAddrCache::Init() {
    if (near_size_ < 0 || near_size_ > kLargestCacheSize) {
        LogError("Near cache size " + std::to_string(near_size_) + " is invalid");
        return false;
    }
    if (same_size_ < 0 || same_size_ > kLargestCacheSize) {
        LogError("Same cache size " + std::to_string(same_size_) + " is invalid");
        return false;
    }
    // Both sizes are at most 254 by now, so the sum can't overflow. Modes 0 and 1 take the other
    // two of the 256.
    if (near_size_ + same_size_ > kLargestCacheSize) {
        LogError("Using near cache size " + std::to_string(near_size_) + " and same cache size " + std::to_string(same_size_) +
                 " would exceed maximum number of COPY modes (256)");
        return false;
    }
    near_.assign(near_size_, 0);
    same_.assign(same_size_ * 256, 0);
    next_near_slot_ = 0;
    return true;
}

int64_t VCDiffAddrCache::DecodeAddress(int64_t here, uint8_t mode, VCDiffChunk& addresses) {
    if (here < 0) {
        LogError("DecodeAddress was passed a negative value for here_address: " + std::to_string(here));
        return kError;
    }
    if (addresses.Empty()) return kEndOfData;

    // Reading goes on in a copy, so a failure or a cut-off number leaves the caller's chunk where
    // it was.
    VCDiffChunk rest = addresses;
    const int first_same_mode = kFirstNearMode + near_size_;
    int64_t address;
    if (mode >= first_same_mode && mode <= LargestMode()) {
        // With sizes 4 and 3, mode 7 and byte 5 give slot (7 - 6) * 256 + 5 = 261.
        address = same_[(mode - first_same_mode) * 256 + rest.Unparsed().front()];
        rest.Advance(1);
    } else {
        const int64_t value = ReadBigEndianVarint32(rest);
        if (value == kEndOfData) return kEndOfData;
        if (value == kError) {
            LogError("Found invalid variable-length integer as encoded address value");
            return kError;
        }
        if (mode == kModeSelf) {
            address = value;
        } else if (mode == kModeHere) {
            address = here - value;
        } else if (mode < first_same_mode) {
            address = near_[mode - kFirstNearMode] + value;
        } else {
            LogError("Invalid mode value (" + std::to_string(mode) +
                     ") passed to DecodeAddress; maximum mode value = " + std::to_string(LargestMode()));
            return kError;
        }
    }
    // A distance greater than here ends up negative: 100 - 130 = -30.
    if (address < 0) {
        LogError("Decoded address " + std::to_string(address) + " is invalid");
        return kError;
    }
    if (address >= here) {
        LogError("Decoded address (" + std::to_string(address) + ") is beyond location in target file (" + std::to_string(here) + ")");
        return kError;
    }
    addresses = rest;
    Remember(address);
    return address;
}

void VCDiffAddrCache::Remember(int64_t address) {
    if (near_size_ > 0) {
        near_[next_near_slot_] = uint32_t(address);
        next_near_slot_ = (next_near_slot_ + 1) % near_size_;
    }
    // With 3 blocks, address 1000 goes to slot 1000 % 768 = 232, which mode 6 with byte 232 reads
    // back. A later address with the same remainder replaces it.
    if (same_size_ > 0) same_[address % (same_size_ * 256)] = uint32_t(address);
}

}  // namespace net::vcdiff

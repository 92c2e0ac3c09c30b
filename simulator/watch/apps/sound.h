#pragma once
#include <array>
#include <span>
#include <vector>

#include "platform/base/data.h"

namespace dulm::watch {

constexpr int samplesASecond = 8000;
constexpr size_t samplesOfAFrame = 256;

/// What the watch's microphone hears, since it has none. Loudness 1 is all that 16 bits hold.
std::vector<int16_t> tone(double hertz, double loudness, size_t samples);

/// Packs the microphone's sound as the watch does: SBC, 8 sub-bands, 32 blocks of 24 bits, no header. Sound comes out 73 samples late.
class SoundEncoder {
public:
    Data encode(std::span<const int16_t> samples);  // of whole frames

private:
    using Block = std::array<double, 8>;
    Block analyse(std::span<const int16_t> eightSamples);

    std::array<double, 80> heard_{};  // the newest first
};

}  // namespace dulm::watch

#include "simulator/watch/apps/sound.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace dulm::watch {
namespace {

using OfBands = std::array<int, 8>;
constexpr int bitsOfABlock = 24;

/// The codec's low-pass filter up to its middle; the rest is the mirror image.
constexpr double halfOfLowPass[41] = {0,
                                      1.56575398e-04,
                                      3.43256425e-04,
                                      5.54620202e-04,
                                      8.23919506e-04,
                                      1.13992507e-03,
                                      1.47640169e-03,
                                      1.78371725e-03,
                                      2.01182542e-03,
                                      2.10371989e-03,
                                      1.99454554e-03,
                                      1.61656283e-03,
                                      9.02154502e-04,
                                      -1.78805361e-04,
                                      -1.64973098e-03,
                                      -3.49717454e-03,
                                      -5.65949473e-03,
                                      -8.02941163e-03,
                                      -1.04584443e-02,
                                      -1.27472335e-02,
                                      -1.46525263e-02,
                                      -1.59045603e-02,
                                      -1.62208471e-02,
                                      -1.53184106e-02,
                                      -1.29371806e-02,
                                      -8.85757540e-03,
                                      -2.92408442e-03,
                                      4.91578024e-03,
                                      1.46404076e-02,
                                      2.61098752e-02,
                                      3.90751381e-02,
                                      5.31873032e-02,
                                      6.79989431e-02,
                                      8.29847578e-02,
                                      9.75753918e-02,
                                      1.11196689e-01,
                                      1.23264548e-01,
                                      1.33264415e-01,
                                      1.40753505e-01,
                                      1.45389847e-01,
                                      1.46955068e-01};

/// Each band gets what it stands above a water line, if that is two bits at least; the line sinks as far as the block's bits allow.
OfBands bitsOfBands(const OfBands& scales) {
    OfBands heights{};
    for (size_t band = 0; band < 8; ++band) {
        const int loudness = scales[band] + (band == 0 ? 2 : 0) - (band == 7 ? 1 : 0);
        heights[band] = scales[band] == 0 ? -5 : std::min(loudness, loudness / 2);
    }
    const auto above = [&](int line) {
        OfBands bits{};
        for (size_t band = 0; band < 8; ++band) bits[band] = heights[band] - line < 2 ? 0 : std::min(heights[band] - line, 16);
        return bits;
    };
    const auto spare = [](const OfBands& bits) { return std::accumulate(bits.begin(), bits.end(), bitsOfABlock, std::minus()); };
    int line = 8;
    while (spare(above(line)) > 0 && spare(above(line - 1)) >= 0) --line;

    OfBands bits = above(line);
    const OfBands deeper = above(line - 1);
    for (size_t band = 0; band < 8; ++band)
        if (deeper[band] - bits[band] <= spare(bits)) bits[band] = deeper[band];
    for (int& count : bits)
        if (count < 16 && spare(bits) > 0) ++count;
    return bits;
}

struct PackedBits {
    void put(unsigned value, int width) {
        while (width-- > 0) {
            if (count % 8 == 0) bytes += '\0';
            bytes.back() = char(bytes.back() | (value >> width & 1) << (7 - count++ % 8));
        }
    }
    std::string bytes;
    size_t count = 0;
};

}  // namespace

std::vector<int16_t> tone(double hertz, double loudness, size_t samples) {
    std::vector<int16_t> sound(samples);
    for (size_t at = 0; at < samples; ++at)
        sound[at] =
            int16_t(INT16_MAX * std::clamp(loudness, 0.0, 1.0) * std::sin(2 * std::numbers::pi * hertz * double(at) / samplesASecond));
    return sound;
}

SoundEncoder::Block SoundEncoder::analyse(std::span<const int16_t> eightSamples) {
    std::copy_backward(heard_.begin(), heard_.end() - 8, heard_.end());
    std::reverse_copy(eightSamples.begin(), eightSamples.end(), heard_.begin());
    Block block{};
    for (int band = 0; band < 8; ++band)
        for (int age = 0; age < 80; ++age)
            block[band] += heard_[age] * halfOfLowPass[std::min(age, 80 - age)] * std::cos((band + 0.5) * (age - 4) * std::numbers::pi / 8);
    return block;
}

Data SoundEncoder::encode(std::span<const int16_t> samples) {
    PackedBits frames;
    for (; samples.size() >= samplesOfAFrame; samples = samples.subspan(samplesOfAFrame)) {
        std::vector<Block> blocks;
        OfBands scales{};
        for (size_t at = 0; at < samplesOfAFrame; at += 8) {
            const Block& block = blocks.emplace_back(analyse(samples.subspan(at, 8)));
            for (size_t band = 0; band < 8; ++band)
                while (scales[band] < 15 && std::abs(block[band]) >= 2 << scales[band]) ++scales[band];
        }
        const OfBands bits = bitsOfBands(scales);
        for (const int scale : scales) frames.put(unsigned(scale), 4);
        for (const Block& block : blocks)
            for (size_t band = 0; band < 8; ++band)
                frames.put(unsigned((block[band] / (2 << scales[band]) + 1) * ((1 << bits[band]) - 1) / 2), bits[band]);
    }
    return Data(std::move(frames.bytes));
}

}  // namespace dulm::watch

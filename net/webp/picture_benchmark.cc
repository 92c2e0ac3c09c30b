#include <benchmark/benchmark.h>

#include <cstring>

#include "net/webp/decode.h"
#include "net/webp/testing/lossless_writer.h"

namespace net::webp {
namespace {

constexpr int kWidth = 800, kHeight = 600;

// Like a photo: soft shades with some noise.
Picture Photo() {
    std::mt19937 random(1);
    Picture picture{kWidth, kHeight, {}};
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            const uint32_t shade = uint32_t(x / 5 + y / 7) & 127, noise = random() & 3;
            picture.pixels.push_back(0xff000000 | (shade + noise) << 16 | (shade + 30 + noise) << 8 | (shade / 2 + noise));
        }
    }
    return picture;
}

// Like an icon or a map: areas of a few colors.
Picture Drawing() {
    Picture picture{kWidth, kHeight, {}};
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x)
            picture.pixels.push_back(0xff000000 | 0x123456u * (((x / 50) ^ (y / 40)) % 12 + (x + y) % 31 / 30));
    }
    return picture;
}

void PlainCopy(benchmark::State& state) {
    const std::vector<uint32_t> pixels = Photo().pixels;
    std::vector<uint32_t> copy(pixels.size());
    for (auto _ : state) {
        std::memcpy(copy.data(), pixels.data(), pixels.size() * 4);
        benchmark::DoNotOptimize(copy.data());
    }
    state.SetBytesProcessed(int64_t(state.iterations() * pixels.size() * 4));
}
BENCHMARK(PlainCopy);

void Decode(benchmark::State& state, const Picture& picture, const LosslessWriterOptions& options) {
    std::mt19937 random(1);
    const std::string stream = WriteLossless(picture, options, random);
    std::vector<uint8_t> pixels(picture.pixels.size() * 4);
    for (auto _ : state) {
        DecoderConfig config;
        config.output.color_mode = kModeRgba;
        config.output.caller_memory = true;
        config.output.rgba = {pixels.data(), picture.width * 4, pixels.size()};
        if (DecodePicture({reinterpret_cast<const uint8_t*>(stream.data()), stream.size()}, config) != DecodeStatus::kOk) {
            state.SkipWithError("bad picture");
        }
    }
    state.SetBytesProcessed(int64_t(state.iterations() * pixels.size()));
    state.counters["bits_per_pixel"] = double(stream.size()) * 8 / double(picture.pixels.size());
}
BENCHMARK_CAPTURE(Decode, Photo, Photo(), {{LosslessTransform::kPredictor, LosslessTransform::kSubtractGreen}, 5, 0, false});
BENCHMARK_CAPTURE(Decode, PhotoWithCache, Photo(), {{LosslessTransform::kSubtractGreen}, 5, 10, true});
BENCHMARK_CAPTURE(Decode, Drawing, Drawing(), {{LosslessTransform::kColorIndexing}});

}  // namespace
}  // namespace net::webp

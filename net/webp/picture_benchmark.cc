/*
 * Measures how fast lossless and lossy pictures decode, with a plain memory copy and a JPEG
 * decoder to compare against. Test pictures are made and encoded before the timed loops, from
 * generators with a fixed seed, so that runs can be compared. Lossless cases decode into one
 * buffer that is used again each round. Lossy ones go through LossyPixels, which makes a new
 * bitmap each time and also supplies the pixels for the JPEG case.
 */
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>
#include <fstream>

#include "net/webp/decode.h"
#include "net/webp/testing/lossless_writer.h"
#include "net/webp/testing/lossy_writer.h"
#include "platform/graphics/image.h"

namespace net::webp {
namespace {

constexpr int kWidth = 800, kHeight = 600;

// Like a photo: soft shades with some noise.
Picture Photo() {
    std::mt19937 random(1);
    Picture picture{kWidth, kHeight, {}};
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            // The largest values are 127 + 3 for red, 127 + 30 + 3 for green and 63 + 3 for blue,
            // so no sum carries into the next channel.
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
        // Tiles of 50 by 40 pixels get a factor from 0 to 11, and every 31st diagonal adds 1. That
        // makes at most 13 colors, and 12 * 0x123456 still fits in 24 bits, so alpha stays 255.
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
        // Keeps the compiler from dropping a copy that nobody reads.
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
        // A new config each round, so that nothing one decode leaves in it reaches the next.
        DecoderConfig config;
        config.output.color_mode = kModeRgba;
        config.output.caller_memory = true;
        // The caller's memory keeps the allocation of the output out of the loop.
        config.output.rgba = {pixels.data(), picture.width * 4, pixels.size()};
        if (DecodePicture({reinterpret_cast<const uint8_t*>(stream.data()), stream.size()}, config) != DecodeStatus::kOk) {
            state.SkipWithError("bad picture");
        }
    }
    // Counts bytes of pixels, not of the stream, so the rate compares directly with PlainCopy.
    state.SetBytesProcessed(int64_t(state.iterations() * pixels.size()));
    state.counters["bits_per_pixel"] = double(stream.size()) * 8 / double(picture.pixels.size());
}
BENCHMARK_CAPTURE(Decode, Photo, Photo(), {{LosslessTransform::kPredictor, LosslessTransform::kSubtractGreen}, 5, 0, false});
BENCHMARK_CAPTURE(Decode, PhotoWithCache, Photo(), {{LosslessTransform::kSubtractGreen}, 5, 10, true});
// So few colors fit a palette, which is what this transform needs.
BENCHMARK_CAPTURE(Decode, Drawing, Drawing(), {{LosslessTransform::kColorIndexing}});

// Lossy pictures beside the phone's JPEG decoder on the same pixels. WEBP_PICTURE names a real file in place of the made-up one.

std::string LossyFile() {
    if (const char* path = std::getenv("WEBP_PICTURE")) {
        // A path that can't be opened gives an empty string here, not an error.
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    std::mt19937 random(1);
    return WrapLossyInRiff(WriteLossy({.width = kWidth, .height = kHeight}, random));
}

std::shared_ptr<dulm::Bitmap> LossyPixels(const std::string& file) {
    const std::span bytes(reinterpret_cast<const uint8_t*>(file.data()), file.size());
    DecoderConfig config;
    // The bitmap must have the picture's size before decoding, so the headers are read on their
    // own first.
    ReadImageFeatures(bytes, config.features);
    const auto bitmap = std::make_shared<dulm::Bitmap>(config.features.width, config.features.height);
    // This replaces the whole output, planes included, so `rgba` has to be set afterwards.
    config.output = {.color_mode = kModeBgraPremultiplied, .caller_memory = true};
    config.output.rgba = {reinterpret_cast<uint8_t*>(bitmap->pixels.data()), bitmap->width * 4, bitmap->pixels.size() * 4};
    // There is no benchmark state here to report an error to.
    if (DecodePicture(bytes, config) != DecodeStatus::kOk) std::abort();
    return bitmap;
}

void CountMegapixels(benchmark::State& state, const dulm::Bitmap& bitmap) {
    // The counter holds the pixels of one round, 0.48 million for 800 by 600; the flag multiplies
    // by the rounds and divides by the time.
    state.counters["megapixels"] = {double(bitmap.pixels.size()) / 1e6, benchmark::Counter::kIsIterationInvariantRate};
}

void DecodeLossy(benchmark::State& state) {
    const std::string file = LossyFile();
    for (auto _ : state) benchmark::DoNotOptimize(LossyPixels(file));
    // One more decode, outside the loop, just to learn the size.
    CountMegapixels(state, *LossyPixels(file));
}
BENCHMARK(DecodeLossy);

void DecodeTheSameAsJpeg(benchmark::State& state) {
    const auto bitmap = LossyPixels(LossyFile());
    // Compressed once, ahead of the loop, so only the decoding of the JPEG is timed.
    const dulm::Data jpeg = *dulm::UIImage(bitmap).jpegRepresentation(0.85);
    for (auto _ : state) benchmark::DoNotOptimize(bool(dulm::UIImage::imageWithData(jpeg)));
    CountMegapixels(state, *bitmap);
}
BENCHMARK(DecodeTheSameAsJpeg);

}  // namespace
}  // namespace net::webp

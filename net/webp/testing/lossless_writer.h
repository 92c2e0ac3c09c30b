#pragma once
#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "net/webp/lossless_kernels.h"

namespace net::webp {

class BitWriter {
public:
    void Put(uint32_t value, int bits);
    std::string bytes;

private:
    int free_bits_ = 0;  // of the last byte
};

struct Picture {
    int width = 0, height = 0;
    std::vector<uint32_t> pixels;

    uint32_t At(int x, int y) const { return pixels[size_t(y) * width + x]; }
};

/// Which of the format's means a picture is written with. Parameters of transforms are drawn at random.
struct LosslessWriterOptions {
    std::vector<LosslessTransform::Kind> transforms;  // in this order; no palette unless there are at most 256 colors
    int tile_bits = 2;
    int cache_bits = 0;
    bool copies = true;
    int group_count = 1;
};

/// A bare lossless stream.
std::string WriteLossless(const Picture& picture, const LosslessWriterOptions& options, std::mt19937& random);

/// The same in a file.
std::string WrapInRiff(const std::string& stream);

std::string LittleEndian(uint64_t value, int count);
std::string RiffChunk(const std::string& tag, const std::string& payload);

}  // namespace net::webp

#pragma once
#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "net/webp/vp8_headers.h"

namespace net::webp {

/// The encoder as RFC 6386 describes it.
class BoolWriter {
public:
    void Write(bool bit, int probability) {
        const uint32_t split = 1 + ((range_ - 1) * probability >> 8);
        if (bit) {
            bottom_ += split;
            range_ -= split;
        } else {
            range_ = split;
        }
        for (; range_ < 128; range_ <<= 1) Shift();
    }
    std::vector<uint8_t> Finish() {
        for (int i = 0; i < 32; ++i) Shift();
        return bytes_;
    }

private:
    void Shift() {
        if (bottom_ >> 31) {
            size_t last = bytes_.size();
            while (bytes_[--last] == 255) bytes_[last] = 0;
            ++bytes_[last];
        }
        bottom_ <<= 1;
        if (--bits_to_byte_) return;
        bytes_.push_back(uint8_t(bottom_ >> 24));
        bottom_ &= 0xffffff;
        bits_to_byte_ = 8;
    }

    std::vector<uint8_t> bytes_;
    uint32_t range_ = 255, bottom_ = 0;
    int bits_to_byte_ = 24;
};

/// Which of the format's means a frame is written with.
struct LossyWriterOptions {
    int width = 16, height = 16;
    Vp8Headers::FilterType filter = Vp8Headers::kNormalFilter;
    int partition_bits = 0;
    bool segments = false;
    /// Of a hundred blocks so many have coefficients. With none, all is predicted from the average: the picture is grey.
    int detail = 30;
};

/// A bare, valid key frame whose modes and coefficients are drawn at random.
std::string WriteLossy(const LossyWriterOptions& options, std::mt19937& random);
/// The same in a file; with an alpha chunk unless that is empty.
std::string WrapLossyInRiff(const std::string& frame, const std::string& alpha = "");

}  // namespace net::webp

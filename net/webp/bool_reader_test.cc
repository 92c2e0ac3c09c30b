#include "net/webp/bool_reader.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace net::webp {
namespace {

// The encoder as RFC 6386 describes it.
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

TEST(BoolReader, ReadsWhatWasWritten) {
    for (int seed = 0; seed < 50; ++seed) {
        std::mt19937 random(seed);
        std::vector<std::pair<bool, int>> bits(random() % 3000);
        BoolWriter writer;
        for (auto& [bit, probability] : bits) {
            probability = 1 + int(random() % 255);
            bit = int(random() % 256) >= probability;
            writer.Write(bit, probability);
        }
        const std::vector<uint8_t> bytes = writer.Finish();
        BoolReader reader(bytes);
        for (const auto& [bit, probability] : bits) ASSERT_EQ(reader.ReadBit(probability), bit);
        EXPECT_FALSE(reader.IsPastEnd());
    }
}

TEST(BoolReader, ReadsNumbersAndZerosPastTheEnd) {
    BoolWriter writer;
    for (const int bit : {1, 0, 1, 1, 0, 1, 1}) writer.Write(bit, 128);
    const std::vector<uint8_t> bytes = writer.Finish();
    BoolReader reader({bytes.data(), 2});
    EXPECT_EQ(reader.ReadBits(4), 11u);
    EXPECT_EQ(reader.ReadSignedBits(2), -1);
    EXPECT_FALSE(reader.IsPastEnd());
    for (int i = 0; i < 1000; ++i) reader.ReadBit(1 + i % 255);
    EXPECT_TRUE(reader.IsPastEnd());
}

}  // namespace
}  // namespace net::webp

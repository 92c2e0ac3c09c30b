/*
 * Checks the reader against BoolWriter: random bits with random probabilities must come back
 * unchanged, and reading must go on after the data has ended.
 */
#include "net/webp/bool_reader.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>
#include "net/webp/testing/lossy_writer.h"

namespace net::webp {
namespace {

TEST(BoolReader, ReadsWhatWasWritten) {
    for (int seed = 0; seed < 50; ++seed) {
        std::mt19937 random(seed);
        std::vector<std::pair<bool, int>> bits(random() % 3000);
        BoolWriter writer;
        for (auto& [bit, probability] : bits) {
            probability = 1 + int(random() % 255);
            // A 0 comes up with exactly the chance the coder is told, and that stays within 1 to
            // 255, so neither value is ever impossible.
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
    // The first two bytes hold all seven bits: 1011 is 11, 01 is 1, and the last 1 makes it -1.
    BoolReader reader({bytes.data(), 2});
    EXPECT_EQ(reader.ReadBits(4), 11u);
    EXPECT_EQ(reader.ReadSignedBits(2), -1);
    EXPECT_FALSE(reader.IsPastEnd());
    for (int i = 0; i < 1000; ++i) reader.ReadBit(1 + i % 255);
    EXPECT_TRUE(reader.IsPastEnd());
}

}  // namespace
}  // namespace net::webp

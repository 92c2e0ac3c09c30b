/*
 * Checks the writer and the reader of wire numbers against fixed bytes and against each other:
 * byte order, refusals at the end of a buffer, and the rounding of two-byte floats.
 */
#include <gtest/gtest.h>

#include "net/quic/wire/quic_data_reader.h"
#include "net/quic/wire/quic_data_writer.h"
#include "platform/base/encoding.h"

namespace net {

using namespace std::literals;

TEST(QuicData, WritesTheLowBytesFirst) {
    char buffer[32];
    QuicDataWriter writer(16, buffer);
    // The number has seven bytes, of which WriteU48 drops the highest, 0xFF. The three writes take
    // 2 + 6 + 4 = 12 of 16 bytes.
    EXPECT_TRUE(writer.WriteU16(0x1234) && writer.WriteU48(0xFF010203040506) && writer.WritePrefixed16("ab"));
    EXPECT_EQ(dulm::lowercaseHex(writer.Written()),
              "3412060504030201"
              "02006162");
    // Only four bytes are left, and a refused write must not move the length.
    EXPECT_FALSE(writer.WriteU64(1));
    EXPECT_EQ(writer.length(), 12u);
    writer.FillRemaining();
    EXPECT_EQ(writer.Written().substr(12), "\0\0\0\0"sv);
    EXPECT_FALSE(writer.WriteU8(1));
    QuicDataWriter other(32, buffer);
    // One byte more than a 16-bit length can tell; it is refused before the prefix is written.
    EXPECT_FALSE(other.WritePrefixed16(std::string(65536, 'x')));
    EXPECT_EQ(other.length(), 0u);
}

TEST(QuicData, NothingIsLeftAfterAReadPastTheEnd) {
    QuicDataReader reader("\5\0ab"sv), short_reader("abc");
    std::string_view text;
    uint32_t number;
    // The prefix promises five bytes, but two follow.
    EXPECT_FALSE(reader.ReadPrefixed16(&text));
    EXPECT_FALSE(short_reader.ReadU32(&number));
    EXPECT_TRUE(reader.AtEnd() && short_reader.AtEnd());
}

TEST(QuicData, KeepsTheLeadingBitsOfLargeNumbers) {
    const struct {
        uint64_t value;
        uint16_t stored;
        uint64_t read;
    } cases[] = {
        {0, 0, 0},
        {4095, 4095, 4095},
        {4096, 4096, 4096},
        {4097, 4096, 4096},
        {8191, 6143, 8190},
        {1000000, 0x4F42, 999936},
        {uint64_t(4095) << 30, 0xFFFF, uint64_t(4095) << 30},
        {uint64_t(1) << 42, 0xFFFF, uint64_t(4095) << 30},
        {UINT64_MAX, 0xFFFF, uint64_t(4095) << 30},
    };
    // 8191 has 13 bits, so the exponent is 1: 4095 + 2048 = 6143 is stored, and 4095 * 2 = 8190
    // read.
    for (const auto& c : cases) {
        char buffer[2];
        QuicDataWriter writer(2, buffer);
        ASSERT_TRUE(writer.WriteUFloat16(c.value));
        uint16_t stored;
        uint64_t read;
        QuicDataReader(writer.Written()).ReadU16(&stored);
        QuicDataReader(writer.Written()).ReadUFloat16(&read);
        EXPECT_EQ(read, c.read) << c.value;
        EXPECT_EQ(stored, c.stored) << c.value;
    }
}

}  // namespace net

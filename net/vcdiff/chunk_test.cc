/*
 * Runs both number readers over the same bytes and checks the value or code they give and how far
 * the chunk moves.
 */
#include "net/vcdiff/chunk.h"

#include <gtest/gtest.h>

#include <string>

namespace net::vcdiff {
namespace {

using namespace std::string_literals;

TEST(Varint, ReadsWholeNumbersOnly) {
    const struct {
        // The s suffix keeps zero bytes, at which a plain literal would end when turned into a
        // string.
        std::string bytes;
        int64_t value32, value64;
    } cases[] = {
        {"\x81\0"s, 128, 128},
        {"\x80\x80\x80\x80\x80\0"s, 0, 0},
        {"\x87\xff\xff\xff\x7f", INT32_MAX, INT32_MAX},
        {"\x88\x80\x80\x80\0"s, kError, int64_t(1) << 31},
        {"\xff\xff\xff\xff\xff\xff\xff\xff\x7f", kError, INT64_MAX},
        {"\x81\x80\x80\x80\x80\x80\x80\x80\x80\0"s, kError, kError},
        {"\x81", kEndOfData, kEndOfData},
        {"", kEndOfData, kEndOfData},
        {std::string(1000, '\x80'), kError, kError},
    };
    for (const auto& test : cases) {
        const VCDiffChunk all(AsBytes(test.bytes));
        for (const auto& [read, value] : {std::pair(&ReadBigEndianVarint32, test.value32), {&ReadBigEndianVarint64, test.value64}}) {
            VCDiffChunk chunk = all;
            EXPECT_EQ(read(chunk), value);
            // A number uses up all its bytes, while either negative code must leave the chunk at
            // 0.
            EXPECT_EQ(chunk.ParsedSize(), value >= 0 ? test.bytes.size() : 0);
        }
    }
}

}  // namespace
}  // namespace net::vcdiff

/*
 * Checks that each compressed form reads back unchanged and that damaged, extended or oversized
 * streams give nothing.
 */
#include "foundation/data/compression.h"

#include <gtest/gtest.h>

namespace dulm {
namespace {

TEST(Compression, ReadsBackEveryForm) {
    std::string text;
    // The largest square is 19999 * 19999 = 399960001, which still fits an int.
    for (int i = 0; i < 20000; ++i) text += std::to_string(i * i);
    const Data data(text);
    size_t size = data.size();
    // 0 is moved to 1 and 99 to 9, so the sizes may stay equal between rounds but must not grow.
    for (int level : {0, 1, 9, 99}) {
        EXPECT_EQ(bvk_dataByInflatingData(*bvk_dataByGzippingData(data, level)), data);
        EXPECT_EQ(bvk_dataByInflatingData(*bvk_dataByDeflatingData(data, level)), data);
        const Data raw = *bvk_dataByRawDeflatingData(data, level);
        EXPECT_EQ(bvk_dataByRawInflatingData(raw), data);
        EXPECT_EQ(bvk_dataByInflatingData(raw), std::nullopt) << "it has no header";
        EXPECT_LE(raw.size(), size) << "level 0 compresses too";
        size = raw.size();
    }
    // These two bytes open every gzip stream.
    EXPECT_EQ(bvk_dataByGzippingData(data)->view().substr(0, 2), "\x1f\x8b");
}

TEST(Compression, RefusesDamagedStreams) {
    const std::string whole = bvk_dataByGzippingData(Data(std::string("hello, hello, hello")))->string();
    // Tries every shorter beginning, from nothing at all to all but the last byte.
    for (size_t length = 0; length < whole.size(); ++length)
        EXPECT_EQ(bvk_dataByInflatingData(Data(whole.substr(0, length))), std::nullopt);
    EXPECT_EQ(bvk_dataByInflatingData(Data(whole + "x")), std::nullopt);
    std::string changed = whole;
    changed[whole.size() / 2] ^= 1;
    EXPECT_EQ(bvk_dataByInflatingData(Data(changed)), std::nullopt);
    EXPECT_EQ(bvk_dataByGzippingData(Data()), std::nullopt);
    // 65 MiB of zeros pack into little, but exceed the 64 MiB that inflating allows.
    EXPECT_EQ(bvk_dataByInflatingData(*bvk_dataByGzippingData(Data(std::string(65 << 20, '\0')))), std::nullopt) << "too large";
}

}  // namespace
}  // namespace dulm

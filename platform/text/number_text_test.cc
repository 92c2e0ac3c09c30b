/*
 * Checks sizes on both sides of the borders between units, then a decimal comma and a percent sign
 * that comes first.
 */
#include "platform/text/number_text.h"

#include <gtest/gtest.h>

namespace dulm {
namespace {

TEST(NumberText, SizesTakeTheNextUnitWhereTheyWouldRoundToAThousand) {
    const std::pair<uint64_t, const char*> cases[] = {
        {0, "0 bytes"},      {1, "1 byte"},     {999, "999 bytes"},    {1000, "1 KB"},
        {999'499, "999 KB"}, {999'500, "1 MB"}, {1'540'000, "1.5 MB"}, {2'250'000'000, "2.25 GB"}};
    // Each call names its locale, so the results don't depend on the current region.
    for (const auto& [bytes, text] : cases) EXPECT_EQ(byteCountText(bytes, NSLocale("en_US")), text);
    EXPECT_EQ(byteCountText(1'540'000, NSLocale("de_DE")), "1,5 MB");
    EXPECT_EQ(percentText(0.375, NSLocale("tr_TR")), "%38");
}

}  // namespace
}  // namespace dulm

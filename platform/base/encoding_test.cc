#include "platform/base/encoding.h"

#include <gtest/gtest.h>

namespace dulm {

TEST(Encoding, Base64BothWays) {
    const std::pair<std::string, std::string> cases[] = {{"", ""},        {"f", "Zg=="},          {"fo", "Zm8="},
                                                         {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}, {"\xfb\xff", "+/8="}};
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(base64FromBytes(bytes), text);
        EXPECT_EQ(bytesFromBase64(text), bytes);
    }
    EXPECT_EQ(base64FromBytes("\xfb\xff", Base64::webSafe, Padding::without), "-_8");
    EXPECT_EQ(bytesFromBase64("-_\r\n8", Base64::webSafe), "\xfb\xff");
    for (const char* wrong : {"Z", "Zg=a", "-_8", "Zm9v!"}) EXPECT_EQ(bytesFromBase64(wrong), std::nullopt) << wrong;
}

TEST(Encoding, HexBothWays) {
    EXPECT_EQ(lowercaseHex("\x0a\xff"), "0aff");
    EXPECT_EQ(bytesFromHex("0aFf"), "\x0a\xff");
    for (const char* wrong : {"0", "0g", " 0a "}) EXPECT_EQ(bytesFromHex(wrong), std::nullopt) << wrong;
    EXPECT_EQ(uuidFromBytes("0123456789abcdef"), "30313233-3435-3637-3839-616263646566");
}

}  // namespace dulm

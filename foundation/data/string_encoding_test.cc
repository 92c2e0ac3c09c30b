#include "foundation/data/string_encoding.h"

#include <gtest/gtest.h>

#include "foundation/data/digest.h"

namespace dulm {
namespace {

using Encoding = std::shared_ptr<BVKStringEncoding>;

TEST(StringEncoding, WritesAndReadsEveryAlphabet) {
    struct Case {
        Encoding encoding;
        std::string bytes, text;
    };
    const Case cases[] = {
        {BVKStringEncoding::binaryStringEncoding(), "\x05", "00000101"},
        {BVKStringEncoding::hexStringEncoding(), "\x01\xab\xff", "01ABFF"},
        {BVKStringEncoding::rfc4648Base32StringEncoding(), "foob", "MZXW6YQ="},
        {BVKStringEncoding::rfc4648Base32HexStringEncoding(), "fo", "CPNG===="},
        {BVKStringEncoding::crockfordBase32StringEncoding(), "foobar", "CSQPYRK1E8"},
        {BVKStringEncoding::rfc4648Base64StringEncoding(), "\xfb\xff", "+/8="},
        {BVKStringEncoding::rfc4648Base64WebsafeStringEncoding(), "\xfb\xff\xfe", "-__-"},
        {BVKStringEncoding::rfc4648Base64StringEncoding(), "f", "Zg=="},
        {BVKStringEncoding::rfc4648Base64StringEncoding(), "", ""},
    };
    for (auto& [encoding, bytes, text] : cases) {
        EXPECT_EQ(encoding->encodeString(bytes), text);
        EXPECT_EQ(encoding->decode(text), Data(bytes)) << text;
        while (bytes.size() && text.back() == '=') const_cast<std::string&>(text).pop_back();
        EXPECT_EQ(encoding->decode(text), Data(bytes)) << "padding may be missing";
    }
    auto sevenBits = BVKStringEncoding::stringEncodingWithString([] {
        std::string all;
        for (int i = 0; i < 128; ++i) all += char(i);
        return all;
    }());
    std::string bytes;
    for (int length = 0; length < 20; ++length, bytes += char(length * 37))
        EXPECT_EQ(sevenBits->decode(sevenBits->encodeString(bytes)), Data(bytes));
}

TEST(StringEncoding, RefusesWhatNobodyWrote) {
    auto base64 = BVKStringEncoding::rfc4648Base64StringEncoding();
    for (const char* text : {"Zg=a", "Zh", "Z g", "Zg\n", "é", "Zg-"}) EXPECT_EQ(base64->decode(text), std::nullopt) << text;
    base64->ignoreCharacters("\r\n");
    EXPECT_EQ(base64->stringByDecoding("Zm9v\r\nYg==\n"), "foob");
    EXPECT_EQ(base64->stringByDecoding("/w=="), std::nullopt) << "not UTF-8";
    EXPECT_EQ(BVKStringEncoding::binaryStringEncoding()->decode("0000010="), std::nullopt) << "it has no padding character";

    EXPECT_EQ(BVKStringEncoding::hexStringEncoding()->decode("aBfF"), Data("\xab\xff", 2));
    auto crockford = BVKStringEncoding::crockfordBase32StringEncoding();
    EXPECT_EQ(crockford->decode("oOiIlL10"), crockford->decode("00111110"));
    EXPECT_EQ(crockford->decode("U0"), std::nullopt);

    for (const char* alphabet : {"", "a", "abc", "abca", "aé"}) EXPECT_EQ(BVKStringEncoding::stringEncodingWithString(alphabet), nullptr);
}

TEST(StringEncoding, NamesAMessageByItsDigest) {
    auto encoding = BVKStringEncoding::rfc4648Base64WebsafeStringEncoding();
    encoding->setDoPad(false);
    EXPECT_EQ(encoding->encode(SHA1Hash(Data(std::string("abc")))), "qZk-NkcGgWq6PiVxeFDCbJzQ2J0");
}

}  // namespace
}  // namespace dulm

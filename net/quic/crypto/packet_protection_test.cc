/*
 * Checks both directions of packet protection against each other and against published results.
 * Seal and Open wrap the calls under test and supply the buffers; Seal also makes sure that a
 * buffer one byte too small is refused. The first test takes each algorithm through setup, round
 * trips and damage, and the others compare ciphers and hashes with known values.
 */
#include "net/quic/crypto/packet_protection.h"

#include <gtest/gtest.h>

#include "net/quic/crypto/chacha20_poly1305.h"
#include "net/quic/crypto/fnv_hash.h"
#include "platform/base/encoding.h"

namespace net {
namespace {

std::string Hex(const char* digits) { return dulm::bytesFromHex(digits).value(); }

std::string Seal(QuicEncrypter& encrypter, QuicSequenceNumber number, std::string_view associated_data, std::string_view text) {
    std::string output(encrypter.GetCiphertextSize(text.size()), '\0');
    size_t length = 0;
    EXPECT_FALSE(encrypter.EncryptPacket(number, associated_data, text, output.data(), &length, output.size() - 1));
    EXPECT_TRUE(encrypter.EncryptPacket(number, associated_data, text, output.data(), &length, output.size()));
    EXPECT_EQ(length, output.size());
    return output;
}

std::optional<std::string> Open(QuicDecrypter& decrypter, QuicSequenceNumber number, std::string_view associated_data,
                                std::string_view sealed, size_t room = 2000) {
    // An empty optional means refused, while an empty string is a packet without payload that
    // opened. The default room of 2000 is enough for the longest text here, 1300 bytes.
    std::string output(room, '\0');
    size_t length = 0;
    if (!decrypter.DecryptPacket(number, associated_data, sealed, output.data(), &length, room)) return std::nullopt;
    return output.substr(0, length);
}

TEST(PacketProtection, OpensOnlyWhatWasSealed) {
    const struct {
        QuicTag algorithm;
        size_t key_size, prefix_size;
    } cases[] = {{"AESG"_tag, 16, 4}, {"CC12"_tag, 32, 0}, {"NULN"_tag, 0, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(TagToText(c.algorithm));
        const auto encrypter = QuicEncrypter::Create(c.algorithm);
        const auto decrypter = QuicDecrypter::Create(c.algorithm);
        EXPECT_EQ(encrypter->GetKeySize(), c.key_size);
        EXPECT_EQ(encrypter->GetNoncePrefixSize(), c.prefix_size);
        EXPECT_EQ(encrypter->GetCiphertextSize(100), 112u);
        const std::string key(c.key_size, 'k'), prefix(c.prefix_size, 'p');
        // One byte too many must fail on both sides. For "NULN" this is a key of one byte, where
        // only the empty one fits.
        EXPECT_FALSE(encrypter->SetKey(key + "k") || decrypter->SetKey(key + "k"));
        EXPECT_FALSE(encrypter->SetNoncePrefix(prefix + "p") || decrypter->SetNoncePrefix(prefix + "p"));
        ASSERT_TRUE(encrypter->SetKey(key) && decrypter->SetKey(key));
        ASSERT_TRUE(encrypter->SetNoncePrefix(prefix) && decrypter->SetNoncePrefix(prefix));
        EXPECT_EQ(decrypter->GetKey(), key);

        for (const std::string& text : {std::string("a payload"), std::string(), std::string(1300, 'x')}) {
            const std::string sealed = Seal(*encrypter, 7, "header", text);
            EXPECT_EQ(Open(*decrypter, 7, "header", sealed), text);
            EXPECT_EQ(Open(*decrypter, 7, "Header", sealed), std::nullopt);
            // 11 bytes are one short of a tag, where subtracting the tag size would wrap.
            EXPECT_EQ(Open(*decrypter, 7, "header", sealed.substr(0, 11)), std::nullopt);
            // "NULN" has its hash in the first 12 bytes, the others have their tag in the last 12,
            // and these places hit both. With the empty text they all lie in the tag.
            for (const size_t place : {size_t(0), size_t(11), sealed.size() / 2, sealed.size() - 1}) {
                std::string damaged = sealed;
                damaged[place] ^= 0x10;
                EXPECT_EQ(Open(*decrypter, 7, "header", damaged), std::nullopt) << place;
            }
        }
        // "NULN" ignores the number, so what was sealed as 7 opens as 8. With the others the
        // number is part of the nonce, and 8 must fail.
        const bool number_counts = c.key_size > 0;
        EXPECT_EQ(Open(*decrypter, 8, "header", Seal(*encrypter, 7, "header", "text")).has_value(), !number_counts);
    }
    EXPECT_EQ(Open(*QuicDecrypter::Create("AESG"_tag), 1, "", std::string(50, 'x')), std::nullopt);  // without a key
}

TEST(PacketProtection, AgreesWithPublishedValues) {
    // AES-GCM: test case 4 of its authors, whose nonce is made a prefix and a number.
    const auto gcm = QuicEncrypter::Create("AESG"_tag);
    ASSERT_TRUE(gcm->SetKey(Hex("feffe9928665731c6d6a8f9467308308")) && gcm->SetNoncePrefix(Hex("cafebabe")));
    // The nonce of the test case is cafebabefacedbaddecaf888; its last 8 bytes, read with the
    // lowest first, are this number. The 60 bytes of text become 60 + 12, as the 16-byte tag is
    // cut to 12.
    EXPECT_EQ(dulm::lowercaseHex(Seal(*gcm, 0x88f8cadeaddbcefa, Hex("feedfacedeadbeeffeedfacedeadbeefabaddad2"),
                                      Hex("d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6b525"
                                          "b16aedf5aa0de657ba637b39"))),
              "42831ec2217774244b7221b784d0d49ce3aa212f2c02a4e035c17e2329aca12e21d514b25466931c7d8f6a5aac84aa051ba30b396a0aac973d58e091"
              "5bc94fbc3221a5db94fae95a");

    ChaCha20Poly1305 chacha;
    ASSERT_TRUE(chacha.SetKey(Hex("4290bcb154173531f314af57f3be3b5006da371ece272afa1b5dbdd1100a1007")));
    const std::string nonce = Hex("cd7cf67be39c794a"), text = Hex("86d09974840bded2a5ca");
    // Seal isn't told the size of the buffer, so it must have room for text and tag: 10 + 12 = 22
    // bytes.
    std::string sealed(text.size() + 12, '\0');
    ASSERT_TRUE(chacha.Seal(nonce, Hex("87e229d4500845a079c0"), text, sealed.data()));
    EXPECT_EQ(dulm::lowercaseHex(sealed), "e3e446f7ede9a19b62a4677dabf4e3d24b876bb28475");
}

TEST(PacketProtection, HashesBothPartsAsOne) {
    EXPECT_EQ(Fnv1a64(""), 0xCBF29CE484222325);
    EXPECT_EQ(Fnv1a64("foobar"), 0x85944171F73967E8);
    // The second text goes on from the hash of the first, so it doesn't matter where the two are
    // split.
    EXPECT_TRUE(Fnv1a128("foo", "bar") == Fnv1a128("foobar"));
    // C++ has no 128-bit literals, so the value is joined from two halves of 64 bits.
    const QuicUint128 published = QuicUint128(0x343E1662793C64BF) << 64 | 0x6F0D3597BA446F18;
    EXPECT_TRUE(Fnv1a128("foobar") == published);
}

}  // namespace
}  // namespace net

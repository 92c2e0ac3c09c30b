/*
 * Sends messages from the builder through the parser for each signature scheme, and expects them
 * to open unchanged and to be refused after any single flipped bit. Further tests hold the rules
 * for key ids, and the core's key derivation and curve points, to known or freshly made values.
 * The helpers at the top turn OpenSSL keys into the project's own key types.
 */
#include <gtest/gtest.h>
#include <openssl/x509.h>

#include "platform/base/encoding.h"
#include "sign_in_approval/secure_message/builder.h"
#include "sign_in_approval/secure_message/openssl.h"
#include "sign_in_approval/secure_message/parser.h"
#include "sign_in_approval/secure_message/parsing.h"

using namespace dulm;

namespace {

Data bytes(std::string text) { return Data(std::move(text)); }
SMSecretKey::Ref secret(std::string text) { return SMSecretKey::withKeyData(bytes(std::move(text)), sm::KeyAlgorithm::AES_256); }

// The encoder runs twice: with null it tells the size, then it writes. The second call moves the
// pointer that it is given past the end, hence the separate variable.
sm::ByteBuffer derOf(EVP_PKEY* key, int (*encode)(const EVP_PKEY*, unsigned char**)) {
    sm::ByteBuffer der(static_cast<size_t>(encode(key, nullptr)));
    unsigned char* at = der.data();
    encode(key, &at);
    return der;
}

struct Signer {
    SMSGSigScheme scheme;
    SMKey::Ref signs, verifies;
    // "hi" alone is padded from 2 bytes to one block of 16; with the header tag in front it runs
    // into a second block, so 32.
    size_t ciphertextSize;  // of a short body
};

// The first signer shares its secret with the encryption and so gets no tag. The second has a
// secret of its own, and the last two have key pairs, so these three are tagged.
std::vector<Signer> signersWith(const SMSecretKey::Ref& encryptionKey) {
    const auto curve = *SMCryptoOps::generateEcP256KeyPair();
    // The bit count is a variadic argument that OpenSSL reads as size_t; a plain int would not be
    // converted.
    const sm::Owned<EVP_PKEY> rsa(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", size_t(2048)), EVP_PKEY_free);
    return {
        {SMSGSigScheme::HmacSha256, encryptionKey, encryptionKey, 16},
        {SMSGSigScheme::HmacSha256, secret("another"), secret("another"), 32},
        {SMSGSigScheme::EcdsaP256Sha256, curve.privateKey, curve.publicKey, 32},
        {SMSGSigScheme::Rsa2048Sha256, make<SMPrivateKey>(sm::PrivateKey(derOf(rsa.get(), i2d_PrivateKey), sm::KeyAlgorithm::RSA_2048)),
         make<SMPublicKey>(sm::PublicKey(derOf(rsa.get(), i2d_PUBKEY), sm::KeyAlgorithm::RSA_2048)), 32},
    };
}

TEST(SecureMessage, ASealedOneOpensOnlyUnchangedAndWithItsAssociatedData) {
    const auto key = secret("sixteen bytes ..");
    const SMBuilder builder{.publicMetadata = bytes("m"), .verificationKeyId = bytes("id"), .associatedData = bytes("abc")};
    for (const Signer& signer : signersWith(key)) {
        // A changed wire may no longer parse at all, and that counts as a refusal too.
        const auto open = [&](const std::string& wire, const char* associated) -> SMParser::Opened {
            const auto message = parsedOrNull<SMSGSecureMessage>(bytes(wire));
            if (!message) return nullptr;
            return SMParser::parseSignCryptedMessage(*message, signer.verifies, signer.scheme, key, SMSGEncScheme::Aes256Cbc,
                                                     bytes(associated));
        };
        const auto message =
            builder.signCryptedMessageFromSigningKey(signer.signs, signer.scheme, key, SMSGEncScheme::Aes256Cbc, bytes("hi"));
        const std::string wire = message->data().string();
        ASSERT_TRUE(open(wire, "abc"));
        EXPECT_EQ(open(wire, "abc")->body(), bytes("hi"));
        EXPECT_EQ(parseFromData<SMSGHeaderAndBody>(message->headerAndBody())->body().size(), signer.ciphertextSize);

        testing::internal::CaptureStderr();
        // "abd" has the right length, so the signature or the tag must catch it. The other two
        // also contradict the length in the header.
        for (const char* wrong : {"abd", "", "abcd"}) EXPECT_FALSE(open(wire, wrong));
        for (size_t bit = 0; bit < wire.size() * 8; ++bit) {
            std::string changed = wire;
            // The remainder is taken before the shift: bit 10 is in byte 1, with the mask 4.
            changed[bit / 8] ^= char(1 << bit % 8);
            EXPECT_FALSE(open(changed, "abc")) << bit;
        }
        testing::internal::GetCapturedStderr();
    }
}

TEST(SecureMessage, KeyIdsMustFitTheScheme) {
    const auto key = secret("k");
    const auto pair = *SMCryptoOps::generateEcP256KeyPair();
    const auto hmac = SMSGSigScheme::HmacSha256;
    const auto ecdsa = SMSGSigScheme::EcdsaP256Sha256;
    const SMBuilder plain{.associatedData = bytes("abc")};
    const SMBuilder naming{.verificationKeyId = bytes("id")};
    EXPECT_TRUE(SMParser::parseCleartextMessage(*plain.cleartextMessageFromSigningKey(key, hmac, {}), key, hmac, bytes("abc")));
    EXPECT_FALSE(SMParser::parseCleartextMessage(*plain.cleartextMessageFromSigningKey(key, hmac, {}), key, hmac, bytes("abd")));
    // The builder makes this message, but the parser refuses a verification key id beside an HMAC
    // in cleartext. With the key pair below the same id is allowed.
    EXPECT_FALSE(SMParser::parseCleartextMessage(*naming.cleartextMessageFromSigningKey(key, hmac, {}), key, hmac));
    EXPECT_TRUE(SMParser::parseCleartextMessage(*naming.cleartextMessageFromSigningKey(pair.privateKey, ecdsa, {}), pair.publicKey, ecdsa));
    EXPECT_FALSE(SMBuilder{.decryptionKeyId = bytes("id")}.cleartextMessageFromSigningKey(key, hmac, {}));
    // This builder names no verification key, and for a key pair's signcrypted message that is
    // refused.
    EXPECT_FALSE(plain.signCryptedMessageFromSigningKey(pair.privateKey, ecdsa, key, SMSGEncScheme::Aes256Cbc, {}));
}

// Hkdf makes a single block, so the expected value is the first 32 of the 42 bytes in the
// standard's first test case.
TEST(SecureMessageCore, HkdfIsThatOfRfc5869) {
    const auto key = sm::Hkdf(std::string(22, '\x0b'), *bytesFromHex("000102030405060708090a0b0c"), *bytesFromHex("f0f1f2f3f4f5f6f7f8f9"));
    EXPECT_EQ(lowercaseHex(key->view()), "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf");
    // The salt is the HMAC's key in the first step, and HmacSha256 takes no empty key.
    EXPECT_FALSE(sm::Hkdf("key", "", "info"));
}

TEST(SecureMessageCore, APointComesBackAsItsKeyAndOthersAreRefused) {
    // With two coordinates a round, 600 are drawn, so about nine runs in ten meet a short one.
    for (int round = 0; round < 300; ++round) {  // one coordinate in 256 is short
        const auto pair = *sm::GenerateEcP256KeyPair();
        sm::ByteBuffer x, y;
        ASSERT_TRUE(sm::EcP256PointFromKey(pair.publicKey, &x, &y));
        ASSERT_EQ(x.data()[0], 0);
        ASSERT_TRUE(sm::EcP256KeyFromPoint(x.view(), y.view())->bytes == pair.publicKey.bytes);
    }
    EXPECT_FALSE(sm::EcP256KeyFromPoint("\x01", "\x02"));
    // 33 bytes that begin with 1 make a number beyond the curve's 256-bit field.
    EXPECT_FALSE(sm::EcP256KeyFromPoint(std::string(33, 1), "\x02"));
}

TEST(SecureMessageCore, KeysOfAnotherCurveStopNothing) {
    const sm::Owned<EVP_PKEY> other(EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-384"), EVP_PKEY_free);
    // The label says P-256 though the key is on P-384, so a look at the label isn't enough to
    // refuse it.
    const sm::PublicKey foreign(derOf(other.get(), i2d_PUBKEY), sm::KeyAlgorithm::ECDSA_P256);
    EXPECT_FALSE(sm::KeyAgreementSha256(sm::GenerateEcP256KeyPair()->privateKey, foreign));
    EXPECT_FALSE(sm::EcP256PointFromKey(foreign, nullptr, nullptr));
}

}  // namespace

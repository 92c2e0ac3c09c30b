/*
 * Exercises the NSS and OpenSSL wrappers through round trips, known values and deliberately
 * damaged input. Where it can, a test sets two implementations against each other: a resumed
 * SecureHash against dulm::sha256, and an RSA-PSS signature made by OpenSSL against the NSS
 * verifier. The refusal cases change one thing at a time, so that a failure points to the check
 * that let it through.
 */
#include <gmock/gmock.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>
#include <prerror.h>
#include <secerr.h>

#include "net/crypto/aes_gcm.h"
#include "net/crypto/ec_private_key.h"
#include "net/crypto/nss_util.h"
#include "net/crypto/secure_hash.h"
#include "net/crypto/signature_verifier.h"
#include "platform/system/security.h"

namespace net {

using namespace std::literals;

TEST(NSS, TellsItsErrorsAndTimes) {
    InitializeNSSOnce();
    PR_SetError(SEC_ERROR_BAD_SIGNATURE, 0);
    // Setting a bare code leaves no error text behind, so the message falls back to the number:
    // NSS's errors start at -8192 and this one is 10 further on.
    EXPECT_EQ(NSSErrorMessage(), "NSS error code: -8182");
    // Time counts from the start of 1601, which is 134774 days of 86400 seconds before 1970.
    EXPECT_EQ(PRTimeToBaseTime(0).InMicroseconds(), 11644473600000000);
    EXPECT_EQ(BaseTimeToPRTime(PRTimeToBaseTime(5)), 5);
}

TEST(SecureHash, GoesOnWhereItWasSaved) {
    // The sizes lie around SHA-256's block of 64 bytes: nothing yet, a block one byte short, a
    // block just filled, and 150, which is two blocks and 22 bytes left over.
    for (const size_t size : {0, 2, 63, 64, 150}) {
        const std::string text(size, 'x');
        const auto first = SecureHash::Create(SecureHash::SHA256), second = SecureHash::Create(SecureHash::SHA256);
        first->Update(text);
        Pickle pickle;
        first->Serialize(pickle);
        // The version, the length of the kind, its three letters padded to four bytes, and then
        // the state itself.
        EXPECT_EQ(pickle.Payload().size(), 4 + 4 + 4 + 296u);
        PickleReader reader(pickle);
        ASSERT_TRUE(second->Deserialize(reader));
        second->Update("c");
        EXPECT_EQ(second->Finish(), dulm::sha256(text + "c"));
    }
}

TEST(SecureHash, RefusesStatesOfOtherKinds) {
    // In turn: a version newer than the known one, another kind, and a state that is 4 bytes
    // short.
    const struct {
        int32_t version;
        const char* kind;
        size_t size;
    } cases[] = {{2, "NSS", 296}, {1, "NSX", 296}, {1, "NSS", 292}};
    for (const auto& c : cases) {
        Pickle pickle;
        pickle.WriteInt(c.version);
        pickle.WriteString(c.kind);
        pickle.WriteBytes(std::string(c.size, 'x'));
        PickleReader reader(pickle);
        const auto hash = SecureHash::Create(SecureHash::SHA256);
        EXPECT_FALSE(hash->Deserialize(reader));
        // A refused state must leave the new hash untouched, so it still yields the plain digest
        // of "abc", here cut to 16 bytes.
        hash->Update("abc");
        EXPECT_EQ(hash->Finish(16), dulm::sha256("abc").substr(0, 16));
    }
}

TEST(ECPrivateKey, ComesBackWithItsPasswordOnly) {
    ASSERT_TRUE(NSSSupportsECKeys());
    const auto key = ECPrivateKey::Generate();
    ASSERT_TRUE(key);
    const std::string encrypted = key->WriteEncryptedPrivateKeyInfo("secret", 1).value();
    const std::string public_info = key->WritePublicKeyInfo().value();
    EXPECT_EQ(key->WriteRawPublicPoint()->size(), 64u);

    const auto imported = ECPrivateKey::ImportEncrypted("secret", encrypted, public_info);
    ASSERT_TRUE(imported);
    EXPECT_EQ(imported->WriteRawPublicPoint(), key->WriteRawPublicPoint());
    EXPECT_FALSE(ECPrivateKey::ImportEncrypted("wrong", encrypted, public_info));
    // Bad public info is refused before the encrypted half is even decoded.
    EXPECT_FALSE(ECPrivateKey::ImportEncrypted("secret", encrypted, "junk"));
    EXPECT_FALSE(ECPrivateKey::ImportEncrypted("secret", "junk", public_info));

    // Whatever a copy of the imported key signs, the first one's public half vouches for.
    const auto copy = imported->Duplicate();
    const std::string signature = ECDSASigner(*copy).Sign("a message").value();
    const std::string ecdsa_with_sha256("\x30\x0a\x06\x08\x2a\x86\x48\xce\x3d\x04\x03\x02", 12);
    for (const auto& [message, is_valid] : {std::pair("a message", true), std::pair("another", false)}) {
        SignatureVerifier verifier;
        ASSERT_TRUE(verifier.Begin(ecdsa_with_sha256, signature, public_info));
        // The refused second call must not disturb the check that is already running, whose result
        // is tested below.
        EXPECT_FALSE(verifier.Begin(ecdsa_with_sha256, signature, public_info)) << "one at a time";
        verifier.Update(message);
        EXPECT_EQ(verifier.Finish(), is_valid);
    }
}

TEST(SignatureVerifier, ChecksRSAPSS) {
    const std::shared_ptr<EVP_PKEY> key(EVP_RSA_gen(1024), EVP_PKEY_free);
    const std::shared_ptr<EVP_MD_CTX> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    EVP_PKEY_CTX* options = nullptr;
    EVP_DigestSignInit(context.get(), &options, EVP_sha256(), nullptr, key.get());
    EVP_PKEY_CTX_set_rsa_padding(options, RSA_PKCS1_PSS_PADDING);
    EVP_PKEY_CTX_set_rsa_pss_saltlen(options, 32);
    std::string signature(128, '\0');
    size_t length = signature.size();
    ASSERT_EQ(
        EVP_DigestSign(context.get(), reinterpret_cast<uint8_t*>(signature.data()), &length, reinterpret_cast<const uint8_t*>("data"), 4),
        1);
    // A null pointer makes i2d_PUBKEY allocate the buffer, which must then go back through
    // OPENSSL_free.
    uint8_t* der = nullptr;
    const int der_length = i2d_PUBKEY(key.get(), &der);
    const std::string public_info(reinterpret_cast<char*>(der), size_t(der_length));
    OPENSSL_free(der);

    // After the good case come other data, a salt length that differs from the 32 signed with, and
    // a signature of 127 bytes where a 1024-bit key needs 128.
    const struct {
        std::string data, signature;
        uint32_t salt_length;
        bool is_valid;
    } cases[] = {
        {"data", signature, 32, true},
        {"date", signature, 32, false},
        {"data", signature, 20, false},
        {"data", signature.substr(1), 32, false},
    };
    for (const auto& c : cases) {
        SignatureVerifier verifier;
        // Even the short signature gets past this call, since its length is looked at only in
        // Finish.
        ASSERT_TRUE(verifier.BeginRSAPSS(SignatureVerifier::SHA256, SignatureVerifier::SHA256, c.salt_length, c.signature, public_info));
        verifier.Update(c.data.substr(0, 1));
        verifier.Update(c.data.substr(1));
        EXPECT_EQ(verifier.Finish(), c.is_valid);
        EXPECT_FALSE(verifier.Finish()) << "once only";
    }
}

TEST(AESGCM, GivesThePublishedBytes) {
    const NSSSymmetricKey key = ImportAES128Key(std::string(16, '\0'));
    const GCMParameters parameters{std::string_view("\0\0\0\0\0\0\0\0\0\0\0\0", 12), {}};
    const std::string sealed =
        "\x03\x88\xda\xce\x60\xb6\xa3\x92\xf3\x28\xc2\xb9\x71\xb2\xfe\x78\xab\x6e\x47\xd4\x2c\xec\x13\xbd\xf5\x3a\x67\xb2\x12\x57\xbd\xdf"s;
    EXPECT_EQ(AES128GCMEncrypt(key.get(), parameters, std::string(16, '\0')), sealed);
    EXPECT_EQ(AES128GCMDecrypt(key.get(), parameters, sealed), std::string(16, '\0'));
    std::string changed = sealed;
    // The first 16 of the 32 bytes are encrypted text, so byte 20 belongs to the tag: nothing may
    // come out even though the text itself is unchanged.
    changed[20] ^= 1;
    EXPECT_EQ(AES128GCMDecrypt(key.get(), parameters, changed), std::nullopt);
    EXPECT_EQ(AES128GCMDecrypt(key.get(), parameters, "short"), std::nullopt);
}

}  // namespace net

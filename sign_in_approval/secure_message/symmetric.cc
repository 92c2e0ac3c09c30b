/*
 * Wraps OpenSSL's SHA-256, HMAC and AES-256-CBC for whole buffers, and builds HKDF and random IVs
 * on top. Input that doesn't fit is logged and gives null before OpenSSL sees it. Failures that
 * checked input shouldn't cause go to holdsOrStop, while a failed decryption is an ordinary null,
 * since the ciphertext may be anything.
 */
#include <openssl/hmac.h>
#include <openssl/rand.h>

#include <climits>

#include "sign_in_approval/secure_message/core.h"
#include "sign_in_approval/secure_message/failures.h"
#include "sign_in_approval/secure_message/openssl.h"

namespace dulm::sm {

constexpr size_t sha256Size = 32, aesKeySize = 32, aesBlockSize = 16;

MaybeBytes Sha256(Bytes message) {
    if (message.empty()) return CoreLogError("Message too short");
    ByteBuffer digest(sha256Size);
    holdsOrStop(EVP_Digest(message.data(), message.size(), digest.data(), nullptr, EVP_sha256(), nullptr), "Could not set execute SHA256");
    return digest;
}

MaybeBytes HmacSha256(Bytes key, Bytes message) {
    if (key.empty() || message.empty()) return CoreLogError("Hmac key or message too short");
    // HMAC takes the key's length as an int, so a longer one would be cut by the cast.
    if (key.size() > INT_MAX) return CoreLogError("Key too big");
    ByteBuffer mac(sha256Size);
    unsigned size = 0;
    holdsOrStop(HMAC(EVP_sha256(), key.data(), int(key.size()), unsignedBytes(message), message.size(), mac.data(), &size), "HMAC failed");
    holdsOrStop(size == sha256Size, "HMAC returned an unexpected result");
    return mac;
}

// HKDF with one round of expansion, which yields 32 bytes; a longer output would need further
// rounds with the counter at 2 and up. The salt is the key of the first HMAC and the input key its
// message.
MaybeBytes Hkdf(Bytes inputKey, Bytes salt, Bytes info) {
    const auto extracted = HmacSha256(salt, inputKey);
    if (!holdsOrLog(extracted.has_value(), "HMAC returned null")) return CoreLogError("HKDF_Extract returned an invalid result");
    return HmacSha256(extracted->view(), ByteBuffer::Concat(info, "\x01").view());
}

MaybeBytes RandomIv(EncType type) {
    // Without encryption there is no IV, and that is no error to log.
    if (type == EncType::NONE) return std::nullopt;
    holdsOrStop(type == EncType::AES_256_CBC, "Invalid encryption type");
    ByteBuffer iv(aesBlockSize);
    // OpenSSL may also return -1, which would pass for true in a plain test.
    if (RAND_bytes(iv.data(), int(iv.size())) != 1) return CoreLogError("OpenSSL could not generate random bytes");
    return iv;
}

// OpenSSL gets key and IV as bare pointers and reads 32 and 16 bytes, so a shorter buffer would be
// read past its end.
static bool sizesFitAes(const Key& key, Bytes iv) {
    return holdsOrLog(key.bytes.size() == aesKeySize, "AES 256 key should be 32 bytes long") &&
           holdsOrLog(iv.size() == aesBlockSize, "Incorrect IV size");
}

MaybeBytes Aes256CbcEncrypt(const Key& key, Bytes iv, Bytes plaintext) {
    if (key.type != KeyType::SECRET) return CoreLogError("AES Encrypt only works with SECRET keys");
    if (key.algorithm != KeyAlgorithm::AES_256) return CoreLogError("AES Encrypt only works with AES 256 keys");
    if (!sizesFitAes(key, iv)) return std::nullopt;
    if (plaintext.size() > INT_MAX) return CoreLogError("Plaintext is too large");

    const Owned<EVP_CIPHER_CTX> cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    holdsOrStop(cipher && EVP_EncryptInit(cipher.get(), EVP_aes_256_cbc(), key.bytes.data(), unsignedBytes(iv)),
                "Could not initialize encryption");
    // Padding adds 1 to 16 bytes, a full block when the input already fits: 0 and 15 bytes become
    // 16, while 16 and 17 become 32.
    ByteBuffer ciphertext(plaintext.size() - plaintext.size() % aesBlockSize + aesBlockSize);
    int written = 0;
    int last = 0;
    holdsOrStop(EVP_EncryptUpdate(cipher.get(), ciphertext.data(), &written, unsignedBytes(plaintext), int(plaintext.size())) &&
                    EVP_EncryptFinal(cipher.get(), ciphertext.data() + written, &last),
                "Error during encryption");
    holdsOrStop(size_t(written) + size_t(last) == ciphertext.size(), "Unexpected amount of bytes written by AES Encrypt");
    return ciphertext;
}

MaybeBytes Aes256CbcDecrypt(const Key& key, Bytes iv, Bytes ciphertext) {
    if (key.type != KeyType::SECRET) return CoreLogError("AES Decrypt only works with SECRET keys");
    if (key.algorithm != KeyAlgorithm::AES_256) return CoreLogError("AES Decrypt only works with AES 256 keys");
    if (!sizesFitAes(key, iv)) return std::nullopt;
    if (ciphertext.size() > INT_MAX) return CoreLogError("Ciphertext too large to decrypt");

    const Owned<EVP_CIPHER_CTX> cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    holdsOrStop(cipher && EVP_DecryptInit(cipher.get(), EVP_aes_256_cbc(), key.bytes.data(), unsignedBytes(iv)),
                "Could not initialize AES decryption");
    // OpenSSL may need up to a block more room than the input while it decrypts.
    ByteBuffer plaintext(ciphertext.size() + aesBlockSize);
    int written = 0;
    int last = 0;
    if (!EVP_DecryptUpdate(cipher.get(), plaintext.data(), &written, unsignedBytes(ciphertext), int(ciphertext.size())))
        return CoreLogError("Could not decrypt data using AES");
    // Fails when the padding is wrong or the ciphertext isn't a whole number of blocks.
    if (!EVP_DecryptFinal(cipher.get(), plaintext.data() + written, &last))
        return CoreLogError("Could not decrypt data using AES; likely a padding error");
    // Cuts off the padding: for the single block of "hi" the update writes 0 bytes and the final
    // step 2.
    return plaintext.SubArray(0, size_t(written) + size_t(last));
}

}  // namespace dulm::sm

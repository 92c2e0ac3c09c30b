/*
 * Wraps OpenSSL for digests, single-block DES, authenticated encryption and RSA signature checks.
 * Bytes go in as string views and come out as strings. seal and unseal share one layout: 12 bytes
 * of nonce, 16 of tag, then the cipher text, which is as long as the plain text. Broken
 * preconditions of the encrypting functions end in fail, whereas unseal and fromCertificate return
 * nothing for input they can't accept.
 */
#include "platform/system/security.h"

#include <openssl/des.h>
#include <openssl/evp.h>
#include <openssl/md4.h>
#include <openssl/x509.h>

#include <climits>

#include "platform/dispatch/engine.h"

namespace dulm {

static std::string digest(const EVP_MD* kind, std::string_view bytes) {
    // Room for the largest digest; size then tells how much of it this kind has filled.
    unsigned char result[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    EVP_Digest(bytes.data(), bytes.size(), result, &size, kind, nullptr);
    return std::string(reinterpret_cast<char*>(result), size);
}

std::string sha1(std::string_view bytes) { return digest(EVP_sha1(), bytes); }
std::string sha256(std::string_view bytes) { return digest(EVP_sha256(), bytes); }
std::string sha384(std::string_view bytes) { return digest(EVP_sha384(), bytes); }
std::string sha512(std::string_view bytes) { return digest(EVP_sha512(), bytes); }
std::string md5(std::string_view bytes) { return digest(EVP_md5(), bytes); }

// Casts const away to suit the library's parameter types. Writing through the result is only right
// for a buffer the caller owns, such as a result string.
static unsigned char* octets(const char* bytes) { return reinterpret_cast<unsigned char*>(const_cast<char*>(bytes)); }

// The library's new interface has these only where its module for old algorithms is installed.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"

std::string md4(std::string_view bytes) {
    std::string result(MD4_DIGEST_LENGTH, '\0');
    MD4(octets(bytes.data()), bytes.size(), octets(result.data()));
    return result;
}

std::string encryptDesBlock(std::string_view key, std::string_view eightBytes) {
    // The library reads exactly 8 bytes from each pointer and knows no lengths, so shorter input
    // would be read past its end.
    if (key.size() != sizeof(DES_cblock) || eightBytes.size() != sizeof(DES_cblock)) fail("DES takes a key and a block of 8 bytes");
    DES_key_schedule schedule;
    // Takes the key as it is, without testing its parity bits or looking for weak keys.
    DES_set_key_unchecked(reinterpret_cast<const_DES_cblock*>(octets(key.data())), &schedule);
    std::string result(sizeof(DES_cblock), '\0');
    DES_ecb_encrypt(reinterpret_cast<const_DES_cblock*>(octets(eightBytes.data())), reinterpret_cast<DES_cblock*>(result.data()), &schedule,
                    DES_ENCRYPT);
    return result;
}

#pragma GCC diagnostic pop

// Sealed bytes are a nonce, a tag and the AES-256-GCM cipher text.
static constexpr size_t secKeySize = 32, nonceSize = 12, tagSize = 16;
using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

std::string seal(std::string_view key, std::string_view bytes) {
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    // A fresh nonce for every call, since GCM loses its protection when one is used twice with the
    // same key. The zeros reserve the places of tag and cipher text: 5 bytes give 12 + 16 + 5 =
    // 33.
    std::string sealed = randomBytes(nonceSize) + std::string(tagSize + bytes.size(), '\0');
    int size = 0;
    // The order matters. The sizes are checked first, because the cipher reads 32 key bytes
    // unasked and takes the length as an int. The tag can be fetched only after the final step has
    // computed it.
    const bool done =
        key.size() == secKeySize && bytes.size() <= INT_MAX &&
        EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, octets(key.data()), octets(sealed.data())) == 1 &&
        EVP_EncryptUpdate(cipher.get(), octets(&sealed[nonceSize + tagSize]), &size, octets(bytes.data()), int(bytes.size())) == 1 &&
        EVP_EncryptFinal_ex(cipher.get(), octets(&sealed[nonceSize + tagSize] + size), &size) == 1 &&
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tagSize, &sealed[nonceSize]) == 1;
    if (!done) fail("bytes can't be encrypted");
    return sealed;
}

std::optional<std::string> unseal(std::string_view key, std::string_view sealed) {
    // Anything under 28 bytes can't hold nonce and tag, and the substr and pointers below rely on
    // both being there.
    if (key.size() != secKeySize || sealed.size() < nonceSize + tagSize || sealed.size() > INT_MAX) return std::nullopt;
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    const std::string_view hidden = sealed.substr(nonceSize + tagSize);
    std::string bytes(hidden.size(), '\0');
    int size = 0;
    // The tag must be set before the final step, which compares it. Until that succeeds the
    // decrypted bytes are unproven, so they are returned only when the whole chain has held.
    const bool intact = EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, octets(key.data()), octets(sealed.data())) == 1 &&
                        EVP_DecryptUpdate(cipher.get(), octets(bytes.data()), &size, octets(hidden.data()), int(hidden.size())) == 1 &&
                        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tagSize, octets(&sealed[nonceSize])) == 1 &&
                        EVP_DecryptFinal_ex(cipher.get(), octets(bytes.data() + size), &size) == 1;
    if (!intact) return std::nullopt;
    return bytes;
}

std::optional<PublicKey> PublicKey::fromCertificate(const Data& der) {
    // d2i_X509 moves the pointer it is given forward, so it gets this local one.
    const unsigned char* bytes = der.bytes();
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(d2i_X509(nullptr, &bytes, long(der.size())), X509_free);
    if (!certificate) return std::nullopt;
    PublicKey key;
    // X509_get_pubkey hands over a reference of its own, so the key outlives the certificate.
    // Copies of a PublicKey share it, and the last one frees it.
    key.key_ = std::shared_ptr<void>(X509_get_pubkey(certificate.get()), [](void* p) { EVP_PKEY_free(static_cast<EVP_PKEY*>(p)); });
    if (!key.key_) return std::nullopt;
    return key;
}

bool PublicKey::verifySha1(std::string_view message, std::string_view signature) const {
    auto* key = static_cast<EVP_PKEY*>(key_.get());
    // Keys of other kinds, such as elliptic curves, are refused before any verification.
    if (EVP_PKEY_get_base_id(key) != EVP_PKEY_RSA) return false;
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // Only 1 means a match: a wrong signature gives 0 and some errors a negative number, which
    // would pass as true in a plain test.
    return EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha1(), nullptr, key) == 1 &&
           EVP_DigestVerify(context.get(), reinterpret_cast<const unsigned char*>(signature.data()), signature.size(),
                            reinterpret_cast<const unsigned char*>(message.data()), message.size()) == 1;
}

}  // namespace dulm

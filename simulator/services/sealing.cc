/*
 * Seals and opens signed, encrypted messages between a service and a device. Each side has a P-256
 * key; public keys travel through encoded() and decoded(), and masterKeyOf() makes the same master
 * key on both sides. From that key derivedKey() makes separate ones for encryption, signing and
 * offline codes. seal() encrypts and then signs; open() goes the other way and gives nothing
 * unless signature, header and padding all hold.
 */
#include "simulator/services/sealing.h"

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/hmac.h>
#include <openssl/kdf.h>

#include "messages/sign_in_approval/constants.h"
#include "platform/base/format.h"
#include "platform/system/security.h"

namespace dulm::services::sealing {

constexpr size_t coordinateBytes = 32, blockBytes = 16, tagBytes = 20;

static const unsigned char* in(std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); }
static unsigned char* out(std::string& bytes) { return reinterpret_cast<unsigned char*>(bytes.data()); }

// HKDF with SHA-256. Another "info" gives another key from the same master key, so encryption and
// signing do not share one. The 32 bytes suit both AES-256 and HMAC.
static std::string derivedKey(std::string_view key, std::string_view info, std::string_view salt = secure_constants::salt) {
    const std::shared_ptr<EVP_PKEY_CTX> hkdf(EVP_PKEY_CTX_new_id(EVP_PKEY_HKDF, nullptr), EVP_PKEY_CTX_free);
    std::string derived(32, 0);
    size_t size = derived.size();
    EVP_PKEY_derive_init(hkdf.get());
    EVP_PKEY_CTX_set_hkdf_md(hkdf.get(), EVP_sha256());
    EVP_PKEY_CTX_set1_hkdf_salt(hkdf.get(), in(salt), int(salt.size()));
    EVP_PKEY_CTX_set1_hkdf_key(hkdf.get(), in(key), int(key.size()));
    EVP_PKEY_CTX_add1_hkdf_info(hkdf.get(), in(info), int(info.size()));
    if (EVP_PKEY_derive(hkdf.get(), out(derived), &size) != 1) fail("no key could be derived");
    return derived;
}

static std::string macOf(std::string_view bytes, const std::string& key) {
    std::string mac(32, 0);
    HMAC(EVP_sha256(), key.data(), int(key.size()), in(bytes), bytes.size(), out(mac), nullptr);
    return mac;
}

static std::optional<std::string> throughAes(bool encrypts, const std::string& masterKey, const Data& iv, const Data& input) {
    // OpenSSL takes the IV as a bare pointer and reads 16 bytes from it, so a shorter one must be
    // stopped here.
    if (iv.size() != blockBytes) return std::nullopt;
    const std::shared_ptr<EVP_CIPHER_CTX> aes(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    // Padding adds 1 to 16 bytes: 20 bytes of input become 32, and 32 become 48. Hence room for
    // one more block.
    std::string output(input.size() + blockBytes, 0);
    int size = 0;
    int last = 0;
    EVP_CipherInit(aes.get(), EVP_aes_256_cbc(), in(derivedKey(masterKey, secure_constants::encryptionInfo)), iv.bytes(), encrypts);
    EVP_CipherUpdate(aes.get(), out(output), &size, input.bytes(), int(input.size()));
    // Writes the last block behind what the update wrote. When decrypting, it fails if the padding
    // is wrong or the input is no multiple of 16 bytes.
    const bool isWhole = EVP_CipherFinal(aes.get(), out(output) + size, &last) == 1;
    // OpenSSL queues its errors for each thread; one left behind could be taken for the failure of
    // a later call.
    ERR_clear_error();
    return isWhole ? std::optional(output.substr(0, size_t(size + last))) : std::nullopt;
}

CurveKey newKey() { return {EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"), EVP_PKEY_free}; }

Data encoded(const CurveKey& key) {
    std::string point(1 + 2 * coordinateBytes, 0);
    // The point comes uncompressed in 65 bytes: a 4, then x and y of 32 bytes each.
    EVP_PKEY_get_octet_string_param(key.get(), OSSL_PKEY_PARAM_ENCODED_PUBLIC_KEY, out(point), point.size(), nullptr);
    const auto encoding = make<SMSGGenericPublicKey>();
    encoding->setType(SMSGPublicKeyType::EcP256);
    // The numbers are signed and big-endian, so a zero byte in front keeps one with its top bit
    // set from reading as negative.
    encoding->ecP256PublicKey()->setX(Data('\0' + point.substr(1, coordinateBytes)));
    encoding->ecP256PublicKey()->setY(Data('\0' + point.substr(1 + coordinateBytes)));
    return encoding->data();
}

CurveKey decoded(const Data& encoding) {
    const auto coordinates = parseFromData<SMSGGenericPublicKey>(encoding)->ecP256PublicKey();
    std::string point = "\x04";
    for (const Data& signedNumber : {coordinates->x(), coordinates->y()}) {
        // The zero byte in front is required. Shorter numbers are filled up on the left: one of 31
        // bytes loses its zero, and two zeros before the other 30 make 32 again.
        if (signedNumber.empty() || signedNumber.size() > coordinateBytes + 1 || signedNumber[0] != 0) return nullptr;
        point += std::string(coordinateBytes + 1 - signedNumber.size(), 0) + signedNumber.subdata(1).string();
    }
    const CurveKey key(EVP_PKEY_new(), EVP_PKEY_free);
    // An empty key knows no curve, and a point can only be set on a known one; a new key lends its
    // parameters.
    EVP_PKEY_copy_parameters(key.get(), newKey().get());
    const bool isOnCurve = EVP_PKEY_set1_encoded_public_key(key.get(), in(point), point.size()) == 1;
    ERR_clear_error();
    return isOnCurve ? key : nullptr;
}

// Elliptic-curve Diffie-Hellman, then SHA-256 over the shared x coordinate. decoded() may return
// null, so its result must be checked before it comes here.
std::string masterKeyOf(const CurveKey& mine, const CurveKey& theirs) {
    const std::shared_ptr<EVP_PKEY_CTX> agreement(EVP_PKEY_CTX_new(mine.get(), nullptr), EVP_PKEY_CTX_free);
    std::string secret(coordinateBytes, 0);
    size_t size = secret.size();
    EVP_PKEY_derive_init(agreement.get());
    EVP_PKEY_derive_set_peer(agreement.get(), theirs.get());
    if (EVP_PKEY_derive(agreement.get(), out(secret), &size) != 1) fail("no key could be agreed on");
    return sha256(secret);
}

static Data signatureByMasterKey(const SMSGSecureMessage& message, const std::string& masterKey) {
    return Data(macOf(message.headerAndBody().view(), derivedKey(masterKey, secure_constants::signingInfo)));
}

bool isSignedBy(const SMSGSecureMessage& message, const CurveKey& key) {
    const std::shared_ptr<EVP_MD_CTX> check(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    const std::string salted = std::string(secure_constants::salt) + message.headerAndBody().string();
    const Data& signature = message.signature();
    // A null key counts as no signature. OpenSSL may answer an error with a negative number, so
    // only 1 means good.
    const bool isGood = key && EVP_DigestVerifyInit(check.get(), nullptr, EVP_sha256(), nullptr, key.get()) == 1 &&
                        EVP_DigestVerify(check.get(), signature.bytes(), signature.size(), in(salted), salted.size()) == 1;
    ERR_clear_error();
    return isGood;
}

Data seal(const Payload& payload, const std::string& masterKey, const Data& keyHandle, int version) {
    const auto metadata = make<THZVHzvMetadata>();
    metadata->setType(payload.type);
    metadata->setVersion(version);
    const auto content = make<SMSGHeaderAndBody>();
    const auto header = content->header();
    header->setSignatureScheme(SMSGSigScheme::HmacSha256);
    header->setEncryptionScheme(SMSGEncScheme::Aes256Cbc);
    header->setVerificationKeyId(keyHandle);
    // New for each message, so that equal payloads do not look equal once encrypted.
    header->setIv(Data(randomBytes(blockBytes)));
    header->setPublicMetadata(metadata->data());
    // The optional can be dereferenced because the IV just set has the right size and padding
    // accepts a body of any length.
    content->setBody(Data(*throughAes(true, masterKey, header->iv(), payload.body)));

    const auto message = make<SMSGSecureMessage>();
    message->setHeaderAndBody(content->data());
    // Must follow the line above, as the signature covers the serialized header and body.
    message->setSignature(signatureByMasterKey(*message, masterKey));
    return message->data();
}

std::optional<Payload> open(const Data& bytes, const std::string& masterKey, const CurveKey& deviceKey) {
    const auto message = parseFromData<SMSGSecureMessage>(bytes);
    // The signature is checked before anything inside is parsed, over the bytes as they arrived.
    if (deviceKey ? !isSignedBy(*message, deviceKey) : message->signature() != signatureByMasterKey(*message, masterKey))
        return std::nullopt;
    // This type leaves the header as bytes, since the tag below is a hash over exactly those.
    const auto content = parseFromData<SMSGHeaderAndBodyInternal>(message->headerAndBody());
    const auto header = parseFromData<SMSGHeader>(content->header());
    const auto metadata = parseFromData<THZVHzvMetadata>(header->publicMetadata());
    // The scheme named in the header must fit the way the signature was checked above.
    if (header->signatureScheme() != (deviceKey ? SMSGSigScheme::EcdsaP256Sha256 : SMSGSigScheme::HmacSha256)) return std::nullopt;
    if (header->encryptionScheme() != SMSGEncScheme::Aes256Cbc || !metadata->hasType() || metadata->version() != 1) return std::nullopt;

    const auto plaintext = throughAes(false, masterKey, header->iv(), content->body());
    // A device puts the first 20 bytes of the header's SHA-256 before its text, which ties the two
    // together. Without a device key the tag is empty, and any text starts with that.
    const std::string tag = deviceKey ? sha256(content->header().view()).substr(0, tagBytes) : "";
    if (!plaintext || !plaintext->starts_with(tag)) return std::nullopt;
    return Payload{metadata->type(), Data(plaintext->substr(tag.size()))};
}

std::string offlineCode(const std::string& masterKey, int64_t counter, const std::string& challenge) {
    std::string input;
    // The quarter of an hour and the counter, each as eight bytes with the highest first. Codes
    // for the same counter and challenge stay equal until the next quarter begins.
    for (const int64_t number : {int64_t(Date::now().since1970()) / 900, counter})
        for (int byte = 7; byte >= 0; --byte) input += char(number >> (8 * byte));
    const std::string secret = derivedKey(masterKey, secure_constants::offlineCodeInfo, sha256(secure_constants::offlineCodeSaltLabel));
    const Data mac(macOf(input + challenge, secret));
    // At most 15, so the four bytes read from there stay within the 32 of the MAC.
    const size_t at = mac[31] % 16;
    // Without its top bit the number cannot be negative.
    const int value = (mac[at] & 0x7f) << 24 | mac[at + 1] << 16 | mac[at + 2] << 8 | mac[at + 3];
    // Counter 123 and value 1234567890 give "23567890": two digits of the counter, six of the
    // value.
    return format("%02d%06d", int(counter % 100), value % 1'000'000);
}

}  // namespace dulm::services::sealing

/*
 * Maps signature and encryption types to their wire numbers, and leads each operation to the
 * primitive for its type once key and input fit. HMAC and AES don't use the caller's secret
 * itself: both go through DeriveSchemeKey, with a different info for each purpose, so one secret
 * can serve for both. Unusable input gives null or false.
 */
#include "messages/sign_in_approval/constants.h"
#include "sign_in_approval/secure_message/core.h"
#include "sign_in_approval/secure_message/failures.h"

namespace dulm::sm {

// One above the enum's value, which leaves 0 for a type that can't be sent. Sign and Verify take
// that 0 as a refusal.
int32_t WireSigScheme(SigType type) { return type >= SigType::HMAC_SHA256 && type < SigType::SIG_TYPE_END ? int32_t(type) + 1 : 0; }
int32_t WireEncScheme(EncType type) { return type == EncType::NONE || type == EncType::AES_256_CBC ? int32_t(type) + 1 : 0; }

// Hkdf gives 32 bytes, just what an AES-256 key needs. macBy takes the same kind of key but uses
// its bytes alone.
std::optional<SecretKey> DeriveSchemeKey(const Key& key, Bytes info) {
    auto derived = Hkdf(key.bytes.view(), secure_constants::salt, info);
    if (!derived) return CoreLogError("HKDF returned invalid key");
    return SecretKey(std::move(*derived), KeyAlgorithm::AES_256);
}

static MaybeBytes macBy(const Key& key, Bytes data) {
    if (key.type != KeyType::SECRET) return CoreLogError("Invalid signing key type");
    const auto derived = DeriveSchemeKey(key, secure_constants::signingInfo);
    if (!derived) return CoreLogError("Invalid derived key");
    return HmacSha256(derived->bytes.view(), data);
}

MaybeBytes Sign(SigType type, const Key& key, Bytes data) {
    if (key.bytes.empty()) return CoreLogError("Signing Key cannot be empty!");
    if (data.empty()) return CoreLogError("Cannot sign empty data");
    holdsOrStop(type != SigType::SIG_TYPE_END, "wrong sigtype");
    if (!WireSigScheme(type)) return std::nullopt;
    if (type == SigType::HMAC_SHA256) return macBy(key, data);
    if (key.type != KeyType::PRIVATE) return CoreLogError("Expected a private key");
    // RSA is what remains: WireSigScheme has turned away unknown types, and HMAC has returned
    // already.
    return type == SigType::ECDSA_P256_SHA256 ? EcdsaP256Sha256Sign(key, data) : Rsa2048Sha256Sign(key, data);
}

bool Verify(SigType type, const Key& key, Bytes signature, Bytes data) {
    if (!holdsOrLog(!key.bytes.empty(), "Verification Key cannot be empty!")) return false;
    if (!holdsOrLog(!signature.empty(), "Signature cannot be empty")) return false;
    if (!holdsOrLog(!data.empty(), "Cannot verify signature over empty data")) return false;
    if (!WireSigScheme(type)) return false;
    if (type == SigType::HMAC_SHA256) {
        const auto expected = macBy(key, data);
        return expected && *expected == ByteBuffer(signature);
    }
    const bool isRsa = type == SigType::RSA2048_SHA256;
    if (!holdsOrLog(key.type == KeyType::PUBLIC, "Expected a public key")) return false;
    // The key must be of the scheme's own algorithm, so an RSA key can't be tried as a P-256 one.
    if (!holdsOrLog(key.algorithm == (isRsa ? KeyAlgorithm::RSA_2048 : KeyAlgorithm::ECDSA_P256), "Wrong key type")) return false;
    return isRsa ? Rsa2048Sha256Verify(key, signature, data) : EcdsaP256Sha256Verify(key, signature, data);
}

static MaybeBytes throughCipher(MaybeBytes (*cipher)(const Key&, Bytes, Bytes), const Key& key, EncType type, Bytes iv, Bytes input,
                                const char* whenFailed) {
    if (type == EncType::NONE) return CoreLogError(whenFailed);
    if (type != EncType::AES_256_CBC) return CoreLogError("Invalid encryption type");
    const auto derived = DeriveSchemeKey(key, secure_constants::encryptionInfo);
    auto output = derived ? cipher(*derived, iv, input) : std::nullopt;
    if (!output) return CoreLogError(whenFailed);
    return output;
}

MaybeBytes Encrypt(const Key& key, EncType type, Bytes iv, Bytes plaintext) {
    if (key.bytes.empty()) return CoreLogError("Cannot encrypt using empty encryption key");
    return throughCipher(Aes256CbcEncrypt, key, type, iv, plaintext, "Could not encrypt plaintext");
}

// An empty plaintext may be encrypted, but an empty ciphertext can't come of that: padding makes
// it 16 bytes.
MaybeBytes Decrypt(const Key& key, EncType type, Bytes iv, Bytes ciphertext) {
    if (ciphertext.empty()) return CoreLogError("Cannot decrypt empty ciphertext");
    if (key.bytes.empty()) return CoreLogError("Cannot decrypt using empty decryption key");
    if (iv.empty()) return CoreLogError("Cannot decrypt with empty iv");
    return throughCipher(Aes256CbcDecrypt, key, type, iv, ciphertext, "Could not decrypt ciphertext");
}

// An unknown type fails holdsOrStop here, and is not answered with false.
bool IsKeyPairSignature(SigType type) {
    holdsOrStop(WireSigScheme(type) != 0, "wrong sigtype");
    return type != SigType::HMAC_SHA256;
}

// False just for an HMAC whose key has the same bytes as the encryption key. A key pair needs the
// tag whatever the bytes are.
bool NeedsHeaderTag(const Key& signingKey, SigType type, const Key& encryptionKey) {
    return IsKeyPairSignature(type) || signingKey.bytes != encryptionKey.bytes;
}

// Null for empty bytes, as Sha256 refuses them.
MaybeBytes HeaderTag(Bytes bytes) {
    const auto digest = Sha256(bytes);
    return digest ? digest->SubArray(0, headerTagSize) : std::nullopt;
}

}  // namespace dulm::sm

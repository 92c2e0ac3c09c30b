#pragma once
#include <cstdint>

#include "sign_in_approval/secure_message/byte_buffer.h"

/// The cryptography of secure messages. Whatever input can cause is logged to standard error and answers none or false; only a fault
/// inside OpenSSL, or a type outside its enumeration, stops the process. Keeps no state: any thread may call.
namespace dulm::sm {

enum class KeyAlgorithm : int32_t { AES_256 = 0, ECDSA_P256 = 1, RSA_2048 = 2 };
enum class KeyType : int32_t { PUBLIC = 0, PRIVATE = 1, SECRET = 2 };
enum class SigType : int32_t { HMAC_SHA256 = 0, ECDSA_P256_SHA256 = 1, RSA2048_SHA256 = 2, SIG_TYPE_END = 3 };
enum class EncType : int32_t { NONE = 0, AES_256_CBC = 1 };

/// Public keys are a DER SubjectPublicKeyInfo; private ones PKCS#8 (P-256) or PKCS#1 (RSA); secret ones plain bytes. Moved, never copied.
struct Key {
    Key(ByteBuffer bytes, KeyAlgorithm algorithm, KeyType type) : bytes(std::move(bytes)), algorithm(algorithm), type(type) {}
    Key(Key&&) = default;
    Key& operator=(Key&&) = default;

    ByteBuffer bytes;
    KeyAlgorithm algorithm;
    KeyType type;
};

template <KeyType fixedType>
struct KeyOfType : Key {
    KeyOfType(ByteBuffer bytes, KeyAlgorithm algorithm) : Key(std::move(bytes), algorithm, fixedType) {}
};
using PublicKey = KeyOfType<KeyType::PUBLIC>;
using PrivateKey = KeyOfType<KeyType::PRIVATE>;
using SecretKey = KeyOfType<KeyType::SECRET>;

struct KeyPair {
    PrivateKey privateKey;
    PublicKey publicKey;
};

using Bytes = std::string_view;
using MaybeBytes = std::optional<ByteBuffer>;
inline constexpr size_t headerTagSize = 20;

// By scheme (schemes.cc). A secret key may have any length: what signs or encrypts is derived from it.

int32_t WireSigScheme(SigType type);  // 0 for an unknown one
int32_t WireEncScheme(EncType type);
MaybeBytes Sign(SigType type, const Key& key, Bytes data);
bool Verify(SigType type, const Key& key, Bytes signature, Bytes data);
MaybeBytes Encrypt(const Key& key, EncType type, Bytes iv, Bytes plaintext);
MaybeBytes Decrypt(const Key& key, EncType type, Bytes iv, Bytes ciphertext);
std::optional<SecretKey> DeriveSchemeKey(const Key& key, Bytes info);
bool IsKeyPairSignature(SigType type);
/// Whether the plaintext must name its header: else anybody could put a signature of their own on somebody's ciphertext.
bool NeedsHeaderTag(const Key& signingKey, SigType type, const Key& encryptionKey);
MaybeBytes HeaderTag(Bytes bytes);

// With one key (symmetric.cc). No digest is made of nothing.

MaybeBytes Sha256(Bytes message);
MaybeBytes HmacSha256(Bytes key, Bytes message);
MaybeBytes Hkdf(Bytes inputKey, Bytes salt, Bytes info);  // 32 bytes
MaybeBytes RandomIv(EncType type);
MaybeBytes Aes256CbcEncrypt(const Key& key, Bytes iv, Bytes plaintext);
MaybeBytes Aes256CbcDecrypt(const Key& key, Bytes iv, Bytes ciphertext);

// With a pair of keys (key_pairs.cc). Signatures cover the fixed salt, then the data.

MaybeBytes EcdsaP256Sha256Sign(const Key& key, Bytes data);
bool EcdsaP256Sha256Verify(const Key& key, Bytes signature, Bytes data);
MaybeBytes Rsa2048Sha256Sign(const Key& key, Bytes data);
bool Rsa2048Sha256Verify(const Key& key, Bytes signature, Bytes data);
MaybeBytes EcdhP256(const Key& privateKey, const Key& peerKey);
std::optional<SecretKey> KeyAgreementSha256(const Key& privateKey, const Key& publicKey);
std::optional<KeyPair> GenerateEcP256KeyPair();
std::optional<PublicKey> EcP256KeyFromPoint(Bytes x, Bytes y);
/// Each coordinate, where it is asked for, as a zero byte and then its shortest big-endian form.
bool EcP256PointFromKey(const Key& key, ByteBuffer* x, ByteBuffer* y);

}  // namespace dulm::sm

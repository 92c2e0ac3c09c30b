/*
 * Implements the two ways of agreeing on a secret, Curve25519 through OpenSSL and P-256 through
 * NSS. QuicKeyExchange::Create picks one by its tag and gives it a fresh private key; the public
 * value is worked out at construction. ComputeSharedKey then combines the private key with the
 * peer's public value, and writes its result only when all checks have passed.
 */
#include "net/quic/handshake/key_exchange.h"

#include <openssl/evp.h>

#include "net/crypto/aes_gcm.h"

#include "net/runtime/logging.h"

namespace net {

constexpr size_t kCurve25519Size = 32, kP256PointSize = 65, kP256SecretSize = 32;

// Null for an unknown tag, but also when no P-256 key could be made: its text is then empty, which
// P256EcdhExchange::Create refuses. The random source serves Curve25519 only.
std::unique_ptr<QuicKeyExchange> QuicKeyExchange::Create(QuicTag method, RandomSource* random) {
    if (method == "C255"_tag) return Curve25519KeyExchange::New(Curve25519KeyExchange::NewPrivateKey(random));
    if (method == "P256"_tag) return P256EcdhExchange::Create(P256EcdhExchange::NewPrivateKeyText());
    return nullptr;
}

// ---- Curve25519

std::string Curve25519ScalarMult(std::string_view secret, std::string_view point) {
    // A precondition, not a check of the peer's input: callers have to compare the length first,
    // as ComputeSharedKey does.
    Check(secret.size() == kCurve25519Size && point.size() == kCurve25519Size, "secret.size() == 32 && point.size() == 32");
    const auto raw = [](std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); };
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> own(
        EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, raw(secret), secret.size()), EVP_PKEY_free);
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> peer(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, raw(point), point.size()), EVP_PKEY_free);
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(EVP_PKEY_CTX_new(own.get(), nullptr), EVP_PKEY_CTX_free);
    std::string product(kCurve25519Size, '\0');
    size_t size = product.size();
    // Every failure ends in 32 zero bytes, the same result that a point of small order gives.
    // ComputeSharedKey therefore needs a single comparison to refuse both.
    if (!context || EVP_PKEY_derive_init(context.get()) != 1 || EVP_PKEY_derive_set_peer(context.get(), peer.get()) != 1 ||
        EVP_PKEY_derive(context.get(), reinterpret_cast<unsigned char*>(product.data()), &size) != 1)
        product.assign(kCurve25519Size, '\0');
    return product;
}

std::string Curve25519KeyExchange::NewPrivateKey(RandomSource* random) {
    std::string key(kCurve25519Size, '\0');
    random->FillBytes(key.data(), key.size());
    // Puts the key into the form that X25519 prescribes: a multiple of 8, with the top bit clear
    // and the next one set. A first byte 0xA5 becomes 0xA0, a last byte 0xC4 becomes 0x44.
    key.front() = char(key.front() & 0xF8);
    key.back() = char((key.back() & 0x3F) | 0x40);
    return key;
}

std::unique_ptr<Curve25519KeyExchange> Curve25519KeyExchange::New(std::string_view private_key) {
    if (private_key.size() != kCurve25519Size) return nullptr;
    return std::unique_ptr<Curve25519KeyExchange>(new Curve25519KeyExchange(private_key));
}

// Multiplies the curve's base point, 9 in little-endian order. The public key is computed from the
// member private_key_, which must therefore be declared before it.
Curve25519KeyExchange::Curve25519KeyExchange(std::string_view private_key)
    : private_key_(private_key), public_key_(Curve25519ScalarMult(private_key_, "\x09" + std::string(kCurve25519Size - 1, '\0'))) {}

bool Curve25519KeyExchange::ComputeSharedKey(std::string_view peer_public_value, std::string* shared_key) const {
    if (peer_public_value.size() != kCurve25519Size) return false;
    std::string secret = Curve25519ScalarMult(private_key_, peer_public_value);
    if (secret == std::string(kCurve25519Size, '\0')) return false;  // anybody could know it
    *shared_key = std::move(secret);
    return true;
}

// ---- P-256

std::string P256EcdhExchange::NewPrivateKeyText() {
    const std::unique_ptr<ECPrivateKey> key = ECPrivateKey::Generate();
    const auto private_info = key ? key->WriteEncryptedPrivateKeyInfo("", 1) : std::nullopt;
    const auto public_info = key ? key->WritePublicKeyInfo() : std::nullopt;
    // Create takes the empty text for a failure.
    if (!private_info || !public_info) return "";
    Check(private_info->size() < 65535, "private_info->size() < 65535");
    // Two bytes of length, low byte first, then the private and the public half. A private half of
    // 300 bytes starts with 44 and 1, which Create reads back as 44 + 256 * 1.
    return std::string{char(private_info->size()), char(private_info->size() >> 8)} + *private_info + *public_info;
}

std::unique_ptr<P256EcdhExchange> P256EcdhExchange::Create(std::string_view text) {
    if (text.size() < 2) return nullptr;
    // Without the casts to uint8_t, bytes above 127 could count as negative.
    const size_t size = uint8_t(text[0]) + 256 * size_t(uint8_t(text[1]));
    text.remove_prefix(2);
    // Equality is refused too, since at least one byte must remain for the public half.
    if (text.size() <= size) return nullptr;
    auto key = ECPrivateKey::ImportEncrypted("", text.substr(0, size), text.substr(size));
    if (!key) return nullptr;
    const std::string_view point = BytesOfNSSItem(key->public_key()->u.ec.publicValue);
    // Only an uncompressed point will do: 4, then x and y of 32 bytes each. A key on a curve of
    // another size fails here.
    if (point.size() != kP256PointSize || point.front() != 4) return nullptr;
    return std::unique_ptr<P256EcdhExchange>(new P256EcdhExchange(std::move(key)));
}

// By the time the public value is read, the parameter has been moved from, so it is read through
// key_pair_, which has to be declared first.
P256EcdhExchange::P256EcdhExchange(std::unique_ptr<ECPrivateKey> key_pair)
    : key_pair_(std::move(key_pair)), public_value_(BytesOfNSSItem(key_pair_->public_key()->u.ec.publicValue)) {}

bool P256EcdhExchange::ComputeSharedKey(std::string_view peer_public_value, std::string* shared_key) const {
    if (peer_public_value.size() != kP256PointSize || peer_public_value.front() != 4) return false;
    // A peer key put together on the stack. It borrows the curve's parameters from our own key, so
    // it must not be destroyed as an NSS key or outlive this call.
    SECKEYPublicKey peer{};
    peer.keyType = ecKey;
    peer.u.ec.DEREncodedParams = key_pair_->public_key()->u.ec.DEREncodedParams;
    peer.u.ec.publicValue = NSSItemOver(peer_public_value);
    // CKD_NULL asks for the plain x coordinate, without hashing. A point off the curve makes the
    // derivation fail.
    const NSSSymmetricKey secret(PK11_PubDeriveWithKDF(key_pair_->private_key(), &peer, PR_FALSE, nullptr, nullptr, CKM_ECDH1_DERIVE,
                                                       CKM_GENERIC_SECRET_KEY_GEN, CKA_DERIVE, 0, CKD_NULL, nullptr, nullptr));
    // NSS hands out the bytes of a key only after they have been extracted, so this must come
    // before PK11_GetKeyData.
    if (!secret || PK11_ExtractKeyValue(secret.get()) != SECSuccess) return false;
    const SECItem* const bytes = PK11_GetKeyData(secret.get());
    if (!bytes || !bytes->data || bytes->len != kP256SecretSize) return false;
    *shared_key = BytesOfNSSItem(*bytes);
    return true;
}

}  // namespace net

/*
 * Signs, verifies, agrees on secrets and makes keys with P-256 and RSA pairs through OpenSSL's EVP
 * interface. Each operation first decodes the stored DER bytes into an OpenSSL key, which lives
 * only for that call, and P-256 keys must also pass a check of curve and value. Signing and
 * verifying then share one salted digest, while results leave as buffers that wipe themselves. Bad
 * input ends in an empty answer; conditions that input should not be able to cause go through
 * holdsOrStop and end the process.
 */
#include <openssl/core_names.h>
#include <openssl/x509.h>

#include <cstring>

#include "messages/sign_in_approval/constants.h"
#include "sign_in_approval/secure_message/core.h"
#include "sign_in_approval/secure_message/failures.h"
#include "sign_in_approval/secure_message/openssl.h"

namespace dulm::sm {

// Length in bytes of one P-256 coordinate, and so also of the raw shared secret, which is the x
// coordinate of a point.
constexpr size_t coordinateSize = 32;
constexpr const char* curveName = SN_X9_62_prime256v1;

// From bytes to OpenSSL's keys, and back. What decodes is checked as well: later failures could not be told from OpenSSL's own.

using LibraryKey = Owned<EVP_PKEY>;

static LibraryKey owned(EVP_PKEY* key) { return {key, EVP_PKEY_free}; }
static Owned<EVP_PKEY_CTX> contextOf(const LibraryKey& key) { return {EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free}; }
// Takes the key out of the caller's variable only when it is good. Otherwise it logs and answers
// an empty owner, and the rejected key is freed when the caller's variable goes.
static LibraryKey keptIf(bool isGood, LibraryKey& key, const char* otherwise) {
    return holdsOrLog(isGood, otherwise) ? std::move(key) : owned(nullptr);
}

static bool isOnP256(const LibraryKey& key, int (*check)(EVP_PKEY_CTX*)) {
    char curve[32] = "";
    // The type is tested before the group name is asked for, as only a key with a group can
    // answer. The check function is passed in because public and private halves need different
    // ones; both report success as 1.
    if (!key || !EVP_PKEY_is_a(key.get(), "EC") || !EVP_PKEY_get_group_name(key.get(), curve, sizeof curve, nullptr)) return false;
    return std::strcmp(curve, curveName) == 0 && check(contextOf(key).get()) == 1;
}

static LibraryKey decodedPublicKey(const Key& key) {
    // The decoder advances the pointer it is given, so it gets a local copy. The same holds for
    // the private keys below.
    const unsigned char* bytes = key.bytes.data();
    return owned(key.bytes.empty() ? nullptr : d2i_PUBKEY(nullptr, &bytes, long(key.bytes.size())));
}

static LibraryKey p256PublicKey(const Key& key, const char* otherwise = "could not import public key") {
    auto decoded = decodedPublicKey(key);
    return keptIf(isOnP256(decoded, EVP_PKEY_public_check_quick), decoded, otherwise);
}

static LibraryKey p256PrivateKey(const Key& key) {
    const unsigned char* bytes = key.bytes.data();
    // Decoding takes two steps: the PKCS#8 wrapper is parsed first, then the key inside becomes an
    // EVP key. Each step logs its own text, which tells a broken wrapper from an unusable key.
    const Owned<PKCS8_PRIV_KEY_INFO> info(key.bytes.empty() ? nullptr : d2i_PKCS8_PRIV_KEY_INFO(nullptr, &bytes, long(key.bytes.size())),
                                          PKCS8_PRIV_KEY_INFO_free);
    if (!holdsOrLog(info != nullptr, "could not extract pkcs8 key")) return owned(nullptr);
    auto decoded = owned(EVP_PKCS82PKEY(info.get()));
    return keptIf(isOnP256(decoded, EVP_PKEY_private_check), decoded, "could not stuff extracted key into evp structure");
}

template <class T>
static MaybeBytes derOf(const T* object, int (*encode)(const T*, unsigned char**), const char* whenLengthsDiffer) {
    // With a null target the encoder only measures. The second call writes and moves its pointer
    // to the end, so it works on a separate pointer, and both calls must agree on the length or
    // the buffer would not match its content.
    const int size = encode(object, nullptr);
    if (size <= 0) return std::nullopt;
    ByteBuffer der(static_cast<size_t>(size));
    unsigned char* at = der.data();
    holdsOrStop(encode(object, &at) == size, whenLengthsDiffer);
    return der;
}

static std::optional<PublicKey> publicHalfOf(const LibraryKey& key) {
    auto der = derOf(key.get(), i2d_PUBKEY, "i2d_EC_PUBKEY returned an unexpected value");
    if (!der) return CoreLogError("Unexpected pub key length for generated key");
    return PublicKey(std::move(*der), KeyAlgorithm::ECDSA_P256);
}

// Signatures

static Owned<EVP_MD_CTX> saltedDigestOf(Bytes data) {
    // Signer and verifier both come through here, so they hash the same bytes in the same order.
    // Changing the salt or its place would make every signature made before fail to verify.
    Owned<EVP_MD_CTX> digest(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    holdsOrStop(digest && EVP_DigestInit(digest.get(), EVP_sha256()), "could not initialize digest context");
    holdsOrStop(EVP_DigestUpdate(digest.get(), secure_constants::salt.data(), secure_constants::salt.size()), "could not add salt");
    holdsOrStop(EVP_DigestUpdate(digest.get(), data.data(), data.size()), "could not set data to sign");
    return digest;
}

static bool canWorkWith(const Key& key, KeyAlgorithm algorithm, Bytes data, const char* whenTooBig) {
    // A wrong algorithm, an empty key or empty data is refused silently; only oversized data is
    // logged. Callers ask this before decoding, so no key is parsed for a request that can't
    // succeed.
    return key.algorithm == algorithm && !key.bytes.empty() && !data.empty() && holdsOrLog(data.size() <= UINT32_MAX, whenTooBig);
}

/// A failure is no reason to stop: an RSA key may decode and still be too short to sign with.
static MaybeBytes signatureBy(const LibraryKey& key, Bytes data, const char* whenFailed) {
    if (!key) return std::nullopt;
    const int longest = EVP_PKEY_get_size(key.get());
    if (longest <= 0) return CoreLogError("Invalid signature size");
    // The size asked for is an upper limit, since an ECDSA signature is DER and varies in length.
    // For P-256 the limit is 72 bytes; if 70 are written, the slice at the end drops the 2 unused
    // ones.
    ByteBuffer signature(static_cast<size_t>(longest));
    unsigned size = 0;
    if (!EVP_SignFinal(saltedDigestOf(data).get(), signature.data(), &size, key.get())) return CoreLogError(whenFailed);
    return signature.SubArray(0, size);
}

static bool isSignatureBy(const LibraryKey& key, Bytes signature, Bytes data) {
    if (!key) return false;
    // The size is tested first because the call takes an unsigned int. Only an answer of 1 counts:
    // 0 means a mismatch and a negative number an error, which would pass as true if tested
    // loosely.
    const bool isGood = signature.size() <= INT32_MAX &&
                        EVP_VerifyFinal(saltedDigestOf(data).get(), unsignedBytes(signature), unsigned(signature.size()), key.get()) == 1;
    return holdsOrLog(isGood, "could not verify signature");
}

MaybeBytes EcdsaP256Sha256Sign(const Key& key, Bytes data) {
    if (!canWorkWith(key, KeyAlgorithm::ECDSA_P256, data, "Data too big to sign")) return std::nullopt;
    return signatureBy(p256PrivateKey(key), data, "could not execute signature");
}

bool EcdsaP256Sha256Verify(const Key& key, Bytes signature, Bytes data) {
    return canWorkWith(key, KeyAlgorithm::ECDSA_P256, data, "Data too big to verify") && isSignatureBy(p256PublicKey(key), signature, data);
}

MaybeBytes Rsa2048Sha256Sign(const Key& key, Bytes data) {
    if (!canWorkWith(key, KeyAlgorithm::RSA_2048, data, "Data too large to sign")) return std::nullopt;
    const unsigned char* bytes = key.bytes.data();
    const auto decoded = owned(d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &bytes, long(key.bytes.size())));
    // The decoded type is checked too, so that only an RSA key reaches the signing.
    if (!decoded || !EVP_PKEY_is_a(decoded.get(), "RSA")) return CoreLogError("could not re-create rsa key");
    return signatureBy(decoded, data, "Error while signing");
}

bool Rsa2048Sha256Verify(const Key& key, Bytes signature, Bytes data) {
    if (!canWorkWith(key, KeyAlgorithm::RSA_2048, data, "Data too big to verify")) return false;
    const auto decoded = decodedPublicKey(key);
    return holdsOrLog(decoded && EVP_PKEY_is_a(decoded.get(), "RSA"), "could not import bytes into RSA key object for public key") &&
           isSignatureBy(decoded, signature, data);
}

// Key agreement

MaybeBytes EcdhP256(const Key& privateKey, const Key& peerKey) {
    // Both keys are decoded before either is tested, so when both are bad, both failures are
    // logged.
    const auto mine = p256PrivateKey(privateKey);
    const auto theirs = p256PublicKey(peerKey);
    if (!mine || !theirs) return std::nullopt;
    const auto context = contextOf(mine);
    holdsOrStop(context != nullptr, "could not create ECDH context");
    holdsOrStop(EVP_PKEY_derive_init(context.get()) == 1, "could not initialize context");
    if (EVP_PKEY_derive_set_peer(context.get(), theirs.get()) != 1) return CoreLogError("could not set peer");
    ByteBuffer secret(coordinateSize);
    size_t size = secret.size();
    // The secret has a fixed width, leading zeros included. A shorter one would hash to a
    // different key than the peer's.
    holdsOrStop(EVP_PKEY_derive(context.get(), secret.data(), &size) == 1 && size == secret.size(), "could not derive secret");
    return secret;
}

std::optional<SecretKey> KeyAgreementSha256(const Key& privateKey, const Key& publicKey) {
    if (privateKey.algorithm != publicKey.algorithm) return CoreLogError("Algorithms for public and private key must match");
    if (privateKey.algorithm != KeyAlgorithm::ECDSA_P256) return CoreLogError("Only ECDSA algorithms are supported for Key agreements");
    const auto secret = EcdhP256(privateKey, publicKey);
    if (!secret) return CoreLogError("Error computing key agreement");
    // The raw secret is hashed rather than used directly; the 32-byte digest fits an AES-256 key.
    // The input is never empty here, which matters because no digest is made of nothing.
    return SecretKey(*Sha256(secret->view()), KeyAlgorithm::AES_256);
}

// Making keys

std::optional<KeyPair> GenerateEcP256KeyPair() {
    const auto key = owned(EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", curveName));
    holdsOrStop(key != nullptr, "Couldn't generate new key");
    auto publicKey = publicHalfOf(key);
    if (!publicKey) return std::nullopt;
    const Owned<PKCS8_PRIV_KEY_INFO> info(EVP_PKEY2PKCS8(key.get()), PKCS8_PRIV_KEY_INFO_free);
    if (!info) return CoreLogError("could not convert evp key into pkcs8 key");
    auto der = derOf(info.get(), i2d_PKCS8_PRIV_KEY_INFO, "wrote an unexpected number of private key bytes");
    holdsOrStop(der.has_value(), "unexpected private key length returned");
    return KeyPair{PrivateKey(std::move(*der), KeyAlgorithm::ECDSA_P256), std::move(*publicKey)};
}

std::optional<PublicKey> EcP256KeyFromPoint(Bytes x, Bytes y) {
    std::string point = "\x04";  // uncompressed
    for (Bytes coordinate : {x, y}) {
        // Accepts what coordinateOf produces. A 33-byte value with a leading zero loses that byte,
        // and one of 31 bytes gets one zero in front, so each coordinate fills 32 bytes and the
        // point is 65 with its marker. An empty value, or one still longer than 32 bytes, is
        // refused.
        if (coordinate.size() == coordinateSize + 1 && coordinate[0] == 0) coordinate.remove_prefix(1);
        if (coordinate.empty() || coordinate.size() > coordinateSize) return CoreLogError("error, invalid key format");
        point.append(coordinateSize - coordinate.size(), '\0').append(coordinate);
    }
    // These parameters point into the point string and the curve name without copying, so both
    // must outlive the import. A length of 0 lets OpenSSL measure the name itself.
    OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, const_cast<char*>(curveName), 0),
        OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size()),
        OSSL_PARAM_construct_end(),
    };
    const Owned<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr), EVP_PKEY_CTX_free);
    holdsOrStop(context && EVP_PKEY_fromdata_init(context.get()) == 1, "error, couldn't create new key structure");
    EVP_PKEY* key = nullptr;
    // The import fails for coordinates that don't lie on the curve, so this is an ordinary input
    // error and doesn't stop the process.
    if (EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters) != 1) return CoreLogError("error, couldn't set public key");
    return publicHalfOf(owned(key));
}

static ByteBuffer coordinateOf(const LibraryKey& key, const char* name) {
    BIGNUM* found = nullptr;
    holdsOrStop(EVP_PKEY_get_bn_param(key.get(), name, &found), "error, could not capture coordinates of key");
    const Owned<BIGNUM> number(found, BN_free);
    // The buffer starts zeroed and the number is written from index 1, so the first byte stays 0
    // and the value reads as positive where big-endian integers are signed. A full 32-byte
    // coordinate gives 33 bytes; one whose top byte is zero gives 32.
    ByteBuffer bytes(1 + size_t(BN_num_bytes(found)));
    BN_bn2bin(found, bytes.data() + 1);
    return bytes;
}

bool EcP256PointFromKey(const Key& key, ByteBuffer* x, ByteBuffer* y) {
    if (!holdsOrLog(key.algorithm == KeyAlgorithm::ECDSA_P256, "error, invalid key type")) return false;
    const auto decoded = p256PublicKey(key, "error, couldn't import new key structure");
    if (!decoded) return false;
    // Neither output is touched unless the key has decoded, and a null pointer skips that
    // coordinate.
    if (x) *x = coordinateOf(decoded, OSSL_PKEY_PARAM_EC_PUB_X);
    if (y) *y = coordinateOf(decoded, OSSL_PKEY_PARAM_EC_PUB_Y);
    return true;
}

}  // namespace dulm::sm

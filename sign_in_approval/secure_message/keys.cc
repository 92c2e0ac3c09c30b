/*
 * Wraps the core's key operations for shared key objects and translates public keys to and from
 * their protobuf form. Core results are moved into new shared keys, so the secret bytes are not
 * duplicated on the way, while plain byte results are copied out as Data. A public key remembers
 * its encoding, whether it was received or first worked out here.
 */
#include "sign_in_approval/secure_message/keys.h"

#include "sign_in_approval/secure_message/parsing.h"

namespace dulm {

std::optional<SMKeyPair> SMCryptoOps::generateEcP256KeyPair() {
    auto pair = sm::GenerateEcP256KeyPair();
    if (!pair) return std::nullopt;
    return SMKeyPair{make<SMPublicKey>(std::move(pair->publicKey)), make<SMPrivateKey>(std::move(pair->privateKey))};
}

SMSecretKey::Ref SMCryptoOps::secretKeyAgreementSha256FromPrivateKey(const SMPrivateKey::Ref& key, const SMPublicKey::Ref& peerKey) {
    if (!key || !peerKey) return nullptr;
    auto agreed = sm::KeyAgreementSha256(key->key(), peerKey->key());
    return agreed ? make<SMSecretKey>(std::move(*agreed)) : nullptr;
}

std::optional<Data> SMCryptoOps::hkdfFromSecret(const Data& secret, const Data& salt, const Data& info) {
    return SMUtil::dataFromString(sm::Hkdf(secret.view(), salt.view(), info.view()));
}

std::optional<Data> SMCryptoOps::signData(const Data& data, const SMPrivateKey::Ref& key) {
    return key ? SMUtil::dataFromString(sm::Sign(sm::SigType::ECDSA_P256_SHA256, key->key(), data.view())) : std::nullopt;
}

bool SMCryptoOps::verifyData(const Data& data, const Data& signature, const SMPublicKey::Ref& key) {
    return key && sm::Verify(sm::SigType::ECDSA_P256_SHA256, key->key(), signature.view(), data.view());
}

std::optional<Data> SMProtoUtil::dataEncodingFromPublicKey(const SMPublicKey::Ref& key) {
    if (!key || key->algorithm() != sm::KeyAlgorithm::ECDSA_P256) return std::nullopt;
    // A remembered encoding is answered unchanged. Otherwise it is built from the key's
    // coordinates and stored in the key, so this call writes to an object that others may hold.
    if (!key->dataEncoding.empty()) return key->dataEncoding;
    sm::ByteBuffer x, y;
    if (!sm::EcP256PointFromKey(key->key(), &x, &y)) return std::nullopt;
    const auto encoding = make<SMSGGenericPublicKey>();
    encoding->setType(SMSGPublicKeyType::EcP256);
    encoding->ecP256PublicKey()->setX(Data(x.data(), x.size()));
    encoding->ecP256PublicKey()->setY(Data(y.data(), y.size()));
    key->dataEncoding = encoding->data();
    return key->dataEncoding;
}

SMPublicKey::Ref SMProtoUtil::publicKeyFromDataEncoding(const Data& data) {
    const auto encoding = parsedOrNull<SMSGGenericPublicKey>(data);
    if (!encoding || !encoding->hasType() || encoding->type() != SMSGPublicKeyType::EcP256) return nullptr;
    auto key = sm::EcP256KeyFromPoint(encoding->ecP256PublicKey()->x().view(), encoding->ecP256PublicKey()->y().view());
    // The received bytes are kept as the key's encoding, so a later request returns exactly what
    // the sender wrote, even if serialising the same key here would give different bytes.
    return key ? make<SMPublicKey>(std::move(*key), data) : nullptr;
}

}  // namespace dulm

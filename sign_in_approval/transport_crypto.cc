#include "sign_in_approval/transport_crypto.h"

#include "platform/system/security.h"
#include "sign_in_approval/secure_message/builder.h"
#include "sign_in_approval/secure_message/parser.h"
#include "sign_in_approval/secure_message/parsing.h"

namespace dulm {

constexpr int32_t transportVersion = 1;

static bool isP256Key(const SMKey::Ref& key) { return key && key->algorithm() == sm::KeyAlgorithm::ECDSA_P256; }

static std::optional<Data> sealedPayload(const VOBTransportPayload& payload, const Data& keyId, const SMKey::Ref& signingKey,
                                         SMSGSigScheme scheme, const SMSecretKey::Ref& masterKey) {
    const auto metadata = make<THZVHzvMetadata>();
    metadata->setType(payload.type);
    metadata->setVersion(transportVersion);
    const SMBuilder builder{.publicMetadata = metadata->data(), .verificationKeyId = keyId};
    const auto message = builder.signCryptedMessageFromSigningKey(signingKey, scheme, masterKey, SMSGEncScheme::Aes256Cbc, payload.message);
    return message ? std::optional(message->data()) : std::nullopt;
}

std::optional<Data> VOBKeyEncoding::encodePrivateKey(const SMPrivateKey::Ref& key) {
    return isP256Key(key) ? std::optional(key->keyData()) : std::nullopt;
}

Data VOBEnrollmentCrypto::hashFromMasterKey(const SMSecretKey& masterKey) { return Data(sha256(masterKey.key().bytes.view())); }

std::optional<Data> VOBEnrollmentCrypto::encryptedMessageWithDeviceInfo(const THZVHzvDeviceInfo& info, const SMSecretKey::Ref& masterKey,
                                                                        const SMPrivateKey::Ref& signingKey) {
    const SMBuilder builder{.verificationKeyId = info.userPublicKey()};
    const auto inner = builder.cleartextMessageFromSigningKey(signingKey, SMSGSigScheme::EcdsaP256Sha256, info.data());
    if (!inner) return std::nullopt;
    return sealedPayload({inner->data(), THZVType::Enrollment}, Data(), masterKey, SMSGSigScheme::HmacSha256, masterKey);
}

std::optional<Data> VOBTransportCrypto::keyHandleFromServerMessage(const Data& bytes) {
    const auto message = parsedOrNull<SMSGSecureMessage>(bytes);
    const auto header = message ? SMParser::unverifiedHeaderFromSecureMessage(*message) : nullptr;
    return header ? std::optional(header->verificationKeyId()) : std::nullopt;
}

std::optional<VOBTransportPayload> VOBTransportCrypto::payloadFromServerMessage(const Data& bytes, const SMSecretKey::Ref& masterKey) {
    const auto message = parsedOrNull<SMSGSecureMessage>(bytes);
    if (!message) return std::nullopt;
    const auto opened =
        SMParser::parseSignCryptedMessage(*message, masterKey, SMSGSigScheme::HmacSha256, masterKey, SMSGEncScheme::Aes256Cbc);
    const auto metadata = opened ? parsedOrNull<THZVHzvMetadata>(opened->header()->publicMetadata()) : nullptr;
    if (!metadata || metadata->version() > transportVersion) return std::nullopt;
    return VOBTransportPayload{opened->body(), metadata->type()};
}

std::optional<Data> VOBTransportCrypto::secureMessageForServerFromPayload(const VOBTransportPayload& payload, const SMKeyPair& userKeyPair,
                                                                          const SMSecretKey::Ref& masterKey) {
    const auto keyId = VOBKeyEncoding::encodePublicKey(userKeyPair.publicKey);
    if (!keyId || !isP256Key(userKeyPair.privateKey)) return std::nullopt;
    return sealedPayload(payload, *keyId, userKeyPair.privateKey, SMSGSigScheme::EcdsaP256Sha256, masterKey);
}

}  // namespace dulm

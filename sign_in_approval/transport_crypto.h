#pragma once
#include "messages/sign_in_approval/tindelwox.proto.h"
#include "sign_in_approval/secure_message/keys.h"

namespace dulm {

// How the phone and the enrolment service seal what they say. For a null key, and for any failure, all of these answer nothing. Any
// thread may call.

struct VOBKeyEncoding {
    static SMPublicKey::Ref publicKeyFromKeyData(const Data& data) { return SMProtoUtil::publicKeyFromDataEncoding(data); }
    static std::optional<Data> encodePublicKey(const SMPublicKey::Ref& key) { return SMProtoUtil::dataEncodingFromPublicKey(key); }
    static SMPrivateKey::Ref privateKeyFromKeyData(const Data& data) {
        return SMPrivateKey::withKeyData(data, sm::KeyAlgorithm::ECDSA_P256);
    }
    static std::optional<Data> encodePrivateKey(const SMPrivateKey::Ref& key);  // only one on P-256
};

struct VOBEnrollmentCrypto {
    static std::optional<SMKeyPair> generateEnrollmentKeyAgreementKeyPair() { return SMCryptoOps::generateEcP256KeyPair(); }
    static SMSecretKey::Ref secretKeyAgreementWithMyKey(const SMPrivateKey::Ref& key, const SMPublicKey::Ref& peerKey) {
        return SMCryptoOps::secretKeyAgreementSha256FromPrivateKey(key, peerKey);
    }
    static Data hashFromMasterKey(const SMSecretKey& masterKey);
    /// Signed with the device's key, and that sealed with the master key: the phone shows that it has both.
    static std::optional<Data> encryptedMessageWithDeviceInfo(const THZVHzvDeviceInfo& info, const SMSecretKey::Ref& masterKey,
                                                              const SMPrivateKey::Ref& signingKey);
};

struct VOBTransportPayload {
    Data message;
    THZVType type = THZVType::Enrollment;
};

/// Both ways the master key encrypts. The phone signs with the device's key, the service with the master key.
struct VOBTransportCrypto {
    static std::optional<Data> keyHandleFromServerMessage(const Data& bytes);  // unchecked
    static std::optional<VOBTransportPayload> payloadFromServerMessage(const Data& bytes, const SMSecretKey::Ref& masterKey);
    static std::optional<Data> secureMessageForServerFromPayload(const VOBTransportPayload& payload, const SMKeyPair& userKeyPair,
                                                                 const SMSecretKey::Ref& masterKey);
};

}  // namespace dulm

#pragma once
#include "messages/sign_in_approval/securemessage.proto.h"
#include "sign_in_approval/secure_message/core.h"

namespace dulm {

/// A key that several may hold. Its bytes are wiped when the last lets go. May be read on any thread.
class SMKey : public NSObject {
public:
    using Ref = std::shared_ptr<SMKey>;
    explicit SMKey(sm::Key key) : key_(std::move(key)) {}
    const sm::Key& key() const { return key_; }
    Data keyData() const { return Data(std::string(key_.bytes.view())); }  // a copy, which nobody wipes
    sm::KeyAlgorithm algorithm() const { return key_.algorithm; }

private:
    const sm::Key key_;
};

class SMPublicKey : public SMKey {
public:
    using Ref = std::shared_ptr<SMPublicKey>;
    explicit SMPublicKey(sm::PublicKey key, Data dataEncoding = {}) : SMKey(std::move(key)), dataEncoding(std::move(dataEncoding)) {}
    Data dataEncoding;  // as on the wire; empty until SMProtoUtil is first asked for it, which one thread at a time may do
};

template <class CoreKey>
class SMKeyFromData : public SMKey {
public:
    using Ref = std::shared_ptr<SMKeyFromData>;
    explicit SMKeyFromData(CoreKey key) : SMKey(std::move(key)) {}
    /// Null for an unknown algorithm. The bytes aren't looked at until they are used.
    static Ref withKeyData(const Data& data, sm::KeyAlgorithm algorithm) {
        if (uint32_t(algorithm) > uint32_t(sm::KeyAlgorithm::RSA_2048)) return nullptr;
        return make<SMKeyFromData>(CoreKey(sm::ByteBuffer(data.view()), algorithm));
    }
};
using SMPrivateKey = SMKeyFromData<sm::PrivateKey>;
using SMSecretKey = SMKeyFromData<sm::SecretKey>;

struct SMKeyPair {
    SMPublicKey::Ref publicKey;
    SMPrivateKey::Ref privateKey;
};

/// The core's operations on such keys. For a null key, and for any failure, each answers nothing or false.
struct SMCryptoOps {
    static std::optional<SMKeyPair> generateEcP256KeyPair();
    static SMSecretKey::Ref secretKeyAgreementSha256FromPrivateKey(const SMPrivateKey::Ref& key, const SMPublicKey::Ref& peerKey);
    static std::optional<Data> hkdfFromSecret(const Data& secret, const Data& salt, const Data& info);
    static std::optional<Data> signData(const Data& data, const SMPrivateKey::Ref& key);  // ECDSA
    static bool verifyData(const Data& data, const Data& signature, const SMPublicKey::Ref& key);
};

struct SMUtil {
    static sm::SigType sigTypeFromProtoSigScheme(SMSGSigScheme scheme) { return sm::SigType(uint32_t(scheme) - 1); }
    static sm::EncType encTypeFromProtoEncScheme(SMSGEncScheme scheme) {
        return scheme == SMSGEncScheme::Aes256Cbc ? sm::EncType::AES_256_CBC : sm::EncType::NONE;
    }
    static std::optional<Data> dataFromString(const sm::MaybeBytes& bytes) {
        return bytes ? std::optional(Data(std::string(bytes->view()))) : std::nullopt;
    }
};

/// Public keys as they travel, an SMSGGenericPublicKey. Only those on P-256.
struct SMProtoUtil {
    static std::optional<Data> dataEncodingFromPublicKey(const SMPublicKey::Ref& key);
    static SMPublicKey::Ref publicKeyFromDataEncoding(const Data& data);
};

}  // namespace dulm

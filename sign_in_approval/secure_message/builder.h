#pragma once
#include "sign_in_approval/secure_message/keys.h"

namespace dulm {

/// Makes secure messages: a header and a body under one signature, the body encrypted or not. Null for any failure. One builder may make
/// several, on one thread at a time.
struct SMBuilder {
    using Message = std::shared_ptr<SMSGSecureMessage>;

    std::optional<Data> publicMetadata, verificationKeyId, decryptionKeyId;  // for the header
    Data associatedData;                                                     // never sent: the reader must know the same bytes

    /// Not with a `decryptionKeyId`.
    Message cleartextMessageFromSigningKey(const SMKey::Ref& signingKey, SMSGSigScheme signatureScheme, const Data& body) const;
    /// What a private key signs needs a `verificationKeyId`.
    Message signCryptedMessageFromSigningKey(const SMKey::Ref& signingKey, SMSGSigScheme signatureScheme,
                                             const SMSecretKey::Ref& encryptionKey, SMSGEncScheme encryptionScheme, const Data& body) const;

    std::shared_ptr<SMSGHeader> headerFromSignatureType(sm::SigType signature, sm::EncType encryption, const std::optional<Data>& iv) const;
    static Data headerAndBodyBytesFromHeaderData(const Data& header, const Data& body);
    static Message messageFromSigningKey(const sm::Key& key, sm::SigType type, const Data& headerAndBody, const Data& associatedDataToSign);
};

}  // namespace dulm

/*
 * Builds a secure message in a fixed chain: the header is serialised first, then joined with the
 * body into one block, and that block is signed. With encryption, a fresh IV goes into the header
 * and the body is replaced by its ciphertext before the signing. The builder's optional fields and
 * associated data are only read here, so they must be set before a message is asked for and stay
 * unchanged while it is made.
 */
#include "sign_in_approval/secure_message/builder.h"

namespace dulm {

SMBuilder::Message SMBuilder::cleartextMessageFromSigningKey(const SMKey::Ref& signingKey, SMSGSigScheme signatureScheme,
                                                             const Data& body) const {
    if (!signingKey || decryptionKeyId) return nullptr;
    const auto signature = SMUtil::sigTypeFromProtoSigScheme(signatureScheme);
    // The conversion subtracts 1 from the wire value, so a scheme of 0 becomes -1, which has no
    // wire form and is turned away here. The core stops the process for a type outside its
    // enumeration, so this must come before the signing.
    if (!sm::WireSigScheme(signature)) return nullptr;
    const Data header = headerFromSignatureType(signature, sm::EncType::NONE, std::nullopt)->data();
    return messageFromSigningKey(signingKey->key(), signature, headerAndBodyBytesFromHeaderData(header, body), associatedData);
}

SMBuilder::Message SMBuilder::signCryptedMessageFromSigningKey(const SMKey::Ref& signingKey, SMSGSigScheme signatureScheme,
                                                               const SMSecretKey::Ref& encryptionKey, SMSGEncScheme encryptionScheme,
                                                               const Data& body) const {
    const auto signature = SMUtil::sigTypeFromProtoSigScheme(signatureScheme);
    const auto encryption = SMUtil::encTypeFromProtoEncScheme(encryptionScheme);
    if (!signingKey || !encryptionKey || encryption == sm::EncType::NONE) return nullptr;
    if (!verificationKeyId && sm::IsKeyPairSignature(signature)) return nullptr;
    const auto iv = SMUtil::dataFromString(sm::RandomIv(encryption));
    if (!iv) return nullptr;

    const bool isTagged = sm::NeedsHeaderTag(signingKey->key(), signature, encryptionKey->key());
    // The order matters: the header carries the IV, the tag covers the finished header, and the
    // plaintext starts with the tag. These same header bytes are later signed, so they are
    // serialised once and reused.
    const Data header = headerFromSignatureType(signature, encryption, iv)->data();
    sm::ByteBuffer plaintext(body.view());
    if (isTagged) plaintext.Prepend(sm::HeaderTag(header.string() + associatedData.string())->view());
    const auto ciphertext = SMUtil::dataFromString(sm::Encrypt(encryptionKey->key(), encryption, iv->view(), plaintext.view()));
    if (!ciphertext) return nullptr;
    // A tagged message already binds the associated data through the tag inside the ciphertext, so
    // the signature leaves it out; otherwise the signature itself must cover it.
    return messageFromSigningKey(signingKey->key(), signature, headerAndBodyBytesFromHeaderData(header, *ciphertext),
                                 isTagged ? Data() : associatedData);
}

std::shared_ptr<SMSGHeader> SMBuilder::headerFromSignatureType(sm::SigType signature, sm::EncType encryption,
                                                               const std::optional<Data>& iv) const {
    const auto header = make<SMSGHeader>();
    header->setSignatureScheme(SMSGSigScheme(sm::WireSigScheme(signature)));
    header->setEncryptionScheme(SMSGEncScheme(sm::WireEncScheme(encryption)));
    if (verificationKeyId) header->setVerificationKeyId(*verificationKeyId);
    if (decryptionKeyId) header->setDecryptionKeyId(*decryptionKeyId);
    if (publicMetadata) header->setPublicMetadata(*publicMetadata);
    if (iv) header->setIv(*iv);
    // Only the length travels. It tells the reader how many bytes of associated data were meant,
    // without revealing them.
    header->setAssociatedDataLength(uint32_t(associatedData.size()));
    return header;
}

Data SMBuilder::headerAndBodyBytesFromHeaderData(const Data& header, const Data& body) {
    const auto both = make<SMSGHeaderAndBodyInternal>();
    both->setHeader(header);
    both->setBody(body);
    return both->data();
}

SMBuilder::Message SMBuilder::messageFromSigningKey(const sm::Key& key, sm::SigType type, const Data& headerAndBody,
                                                    const Data& associatedDataToSign) {
    const auto signature = SMUtil::dataFromString(sm::Sign(type, key, headerAndBody.string() + associatedDataToSign.string()));
    if (!signature) return nullptr;
    const auto message = make<SMSGSecureMessage>();
    message->setHeaderAndBody(headerAndBody);
    message->setSignature(*signature);
    return message;
}

}  // namespace dulm

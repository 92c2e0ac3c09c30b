/*
 * Checks a signed message against what the reader expects of it and, when it is encrypted, opens
 * it. Both parse methods first go through verifiedContent, which tests the signature and then the
 * header's own claims about schemes, key ids and associated data. The signcrypted path goes on to
 * decrypt and, depending on the keys, to compare a tag that ties header and associated data to the
 * ciphertext. Nothing is kept between calls.
 */
#include "sign_in_approval/secure_message/parser.h"

#include "sign_in_approval/secure_message/failures.h"
#include "sign_in_approval/secure_message/parsing.h"

namespace dulm {

std::shared_ptr<SMSGHeader> SMParser::unverifiedHeaderFromSecureMessage(const SMSGSecureMessage& message) {
    const auto content = parsedOrNull<SMSGHeaderAndBody>(message.headerAndBody());
    return content && content->isInitialized() ? content->header() : nullptr;
}

/// Header and body as they were sent, when the signature is good and the header says what the reader expects.
static SMParser::Opened verifiedContent(const SMSGSecureMessage& message, const sm::Key& key, sm::SigType signature, sm::EncType encryption,
                                        const Data& associatedData, bool isAssociatedDataSigned) {
    // The bytes are signed as they arrived, not written anew. For a tagged message the associated
    // data is left out here, as the tag covers it.
    const std::string signedBytes = message.headerAndBody().string() + (isAssociatedDataSigned ? associatedData.string() : "");
    bool isGood = sm::Verify(signature, key, message.signature().view(), signedBytes);
    const auto content = parsedOrNull<SMSGHeaderAndBody>(message.headerAndBody());
    // This returns at once because the lines below dereference the header; the other results
    // gather in isGood.
    if (!sm::holdsOrLog(content && content->hasHeader(), "message must have header")) return nullptr;

    const auto header = content->header();
    isGood &= header->isInitialized();  // a scheme that we don't know would read as the first that we do
    isGood &= int32_t(header->signatureScheme()) == sm::WireSigScheme(signature);
    isGood &= int32_t(header->encryptionScheme()) == sm::WireEncScheme(encryption);
    // The signed bytes have no border between message and associated data, so the length fixes it:
    // "abc" needs a 3 in the header.
    isGood &= header->associatedDataLength() == associatedData.size();
    if (encryption == sm::EncType::NONE) {
        isGood &= !header->hasDecryptionKeyId();
        isGood &= sm::IsKeyPairSignature(signature) || !header->hasVerificationKeyId();
    }
    return isGood ? content : nullptr;
}

SMParser::Opened SMParser::parseCleartextMessage(const SMSGSecureMessage& message, const SMKey::Ref& verificationKey,
                                                 SMSGSigScheme signatureScheme, const Data& associatedData) {
    if (!verificationKey) return nullptr;
    const auto signature = SMUtil::sigTypeFromProtoSigScheme(signatureScheme);
    return verifiedContent(message, verificationKey->key(), signature, sm::EncType::NONE, associatedData, true);
}

static sm::MaybeBytes bodyBehindTag(const sm::ByteBuffer& plaintext, const Data& rawHeader, const Data& associatedData) {
    const auto expected = sm::HeaderTag(rawHeader.string() + associatedData.string());
    if (!expected) return sm::CoreLogError("Error computing expected tag");
    if (plaintext.SubArray(0, sm::headerTagSize) != expected) return sm::CoreLogError("Signature exception");
    return plaintext.SubArray(sm::headerTagSize, plaintext.size() - sm::headerTagSize);
}

SMParser::Opened SMParser::parseSignCryptedMessage(const SMSGSecureMessage& message, const SMKey::Ref& verificationKey,
                                                   SMSGSigScheme signatureScheme, const SMKey::Ref& decryptionKey,
                                                   SMSGEncScheme encryptionScheme, const Data& associatedData) {
    const auto signature = SMUtil::sigTypeFromProtoSigScheme(signatureScheme);
    const auto encryption = SMUtil::encTypeFromProtoEncScheme(encryptionScheme);
    // With NONE, verifiedContent would accept a cleartext message here.
    if (!sm::holdsOrLog(encryption != sm::EncType::NONE, "Not a signcrypted message")) return nullptr;
    if (!verificationKey || !decryptionKey) return nullptr;
    // An HMAC with the encryption key itself needs no tag, and its signature covers the associated
    // data. Other combinations carry a tag instead. The writer must choose by the same rule, or
    // the signature won't match.
    const bool isTagged = sm::NeedsHeaderTag(verificationKey->key(), signature, decryptionKey->key());
    const auto content = verifiedContent(message, verificationKey->key(), signature, encryption, associatedData, !isTagged);
    if (!content) return nullptr;

    // The tag is of the header's bytes as they were sent: written anew they may differ.
    const auto raw = parsedOrNull<SMSGHeaderAndBodyInternal>(message.headerAndBody());
    const auto header = raw && raw->isInitialized() ? parsedOrNull<SMSGHeader>(raw->header()) : nullptr;
    if (!sm::holdsOrLog(header && header->hasIv(), "Header and body missing some fields")) return nullptr;
    auto body = sm::Decrypt(decryptionKey->key(), encryption, header->iv().view(), raw->body().view());
    if (!sm::holdsOrLog(body.has_value(), "Failed to decrypt body")) return nullptr;
    // Until here the body still has the tag in front.
    if (isTagged) body = bodyBehindTag(*body, raw->header(), associatedData);
    if (!body) return nullptr;
    // The content that passed the checks still holds the ciphertext as its body; the plaintext
    // takes its place.
    content->setHeader(header);
    content->setBody(*SMUtil::dataFromString(body));
    return content;
}

}  // namespace dulm

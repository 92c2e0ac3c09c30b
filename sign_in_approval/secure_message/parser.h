#pragma once
#include "sign_in_approval/secure_message/keys.h"

namespace dulm {

/// Checks and opens secure messages. Null for any failure, and the caller can't tell which it was. Any thread may call.
struct SMParser {
    using Opened = std::shared_ptr<SMSGHeaderAndBody>;

    /// Anybody may have written it: good only for choosing the key to check with.
    static std::shared_ptr<SMSGHeader> unverifiedHeaderFromSecureMessage(const SMSGSecureMessage& message);
    static Opened parseCleartextMessage(const SMSGSecureMessage& message, const SMKey::Ref& verificationKey, SMSGSigScheme signatureScheme,
                                        const Data& associatedData = {});
    static Opened parseSignCryptedMessage(const SMSGSecureMessage& message, const SMKey::Ref& verificationKey,
                                          SMSGSigScheme signatureScheme, const SMKey::Ref& decryptionKey, SMSGEncScheme encryptionScheme,
                                          const Data& associatedData = {});
};

}  // namespace dulm

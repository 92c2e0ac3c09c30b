#pragma once
#include <optional>
#include <string>

#include "platform/base/data.h"

namespace dulm {

std::string sha1(std::string_view bytes);    // 20 bytes
std::string sha256(std::string_view bytes);  // 32 bytes
std::string sha384(std::string_view bytes);  // 48 bytes
std::string sha512(std::string_view bytes);  // 64 bytes
std::string md5(std::string_view bytes);     // 16 bytes

// Long broken: for old protocols that know nothing else.
std::string md4(std::string_view bytes);                                         // 16 bytes
std::string encryptDesBlock(std::string_view key, std::string_view eightBytes);  // with a key of 8 bytes

/// Encrypts with a key of 32 bytes, so that only its owner can read and nobody can change a bit unseen. Every call gives
/// other bytes.
std::string seal(std::string_view key, std::string_view bytes);
std::optional<std::string> unseal(std::string_view key, std::string_view sealed);  // none for another key or changed bytes

/// The public key of a certificate in DER form. Whether anybody trusts the certificate is not asked: use it for keys that
/// the program carries with it.
class PublicKey {
public:
    static std::optional<PublicKey> fromCertificate(const Data& der);
    /// RSA, PKCS #1 version 1.5, over a SHA-1 digest.
    bool verifySha1(std::string_view message, std::string_view signature) const;

private:
    std::shared_ptr<void> key_;
};

}  // namespace dulm

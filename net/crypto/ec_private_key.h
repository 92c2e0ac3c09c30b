#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "net/crypto/nss_pointers.h"

namespace net {

/// Whether NSS can make such keys and sign with them.
bool NSSSupportsECKeys();

/// A pair of keys over the curve P-256, as channel ids use them. For one thread at a time.
class ECPrivateKey {
public:
    // Null where there is no such key.
    static std::unique_ptr<ECPrivateKey> Generate();
    static std::unique_ptr<ECPrivateKey> ImportEncrypted(std::string_view password, std::string_view encrypted_private_key_info,
                                                         std::string_view subject_public_key_info);
    std::unique_ptr<ECPrivateKey> Duplicate() const;

    // All in DER form.
    std::optional<std::string> WriteEncryptedPrivateKeyInfo(std::string_view password, int iterations) const;
    std::optional<std::string> WritePublicKeyInfo() const;
    std::optional<std::string> WriteRawPublicPoint() const;  // 64 bytes: X, then Y

    SECKEYPrivateKey* private_key() const { return private_key_.get(); }
    SECKEYPublicKey* public_key() const { return public_key_.get(); }

private:
    ECPrivateKey(NSSPrivateKey private_key, NSSPublicKey public_key);

    NSSPrivateKey private_key_;
    NSSPublicKey public_key_;
};

/// Signs with a key, which must outlive it.
class ECDSASigner {
public:
    explicit ECDSASigner(const ECPrivateKey& key) : key_(key) {}
    std::optional<std::string> Sign(std::string_view data) const;  // of the data's SHA-256 digest, in DER form

private:
    const ECPrivateKey& key_;
};

}  // namespace net

#include "platform/system/security.h"

#include <openssl/evp.h>
#include <openssl/x509.h>

namespace dulm {

static std::string digest(const EVP_MD* kind, std::string_view bytes) {
    unsigned char result[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    EVP_Digest(bytes.data(), bytes.size(), result, &size, kind, nullptr);
    return std::string(reinterpret_cast<char*>(result), size);
}

std::string sha1(std::string_view bytes) { return digest(EVP_sha1(), bytes); }
std::string sha256(std::string_view bytes) { return digest(EVP_sha256(), bytes); }
std::string md5(std::string_view bytes) { return digest(EVP_md5(), bytes); }

std::optional<PublicKey> PublicKey::fromCertificate(const Data& der) {
    const unsigned char* bytes = der.bytes();
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(d2i_X509(nullptr, &bytes, long(der.size())), X509_free);
    if (!certificate) return std::nullopt;
    PublicKey key;
    key.key_ = std::shared_ptr<void>(X509_get_pubkey(certificate.get()), [](void* p) { EVP_PKEY_free(static_cast<EVP_PKEY*>(p)); });
    if (!key.key_) return std::nullopt;
    return key;
}

bool PublicKey::verifySha1(std::string_view message, std::string_view signature) const {
    auto* key = static_cast<EVP_PKEY*>(key_.get());
    if (EVP_PKEY_get_base_id(key) != EVP_PKEY_RSA) return false;
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    return EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha1(), nullptr, key) == 1 &&
           EVP_DigestVerify(context.get(), reinterpret_cast<const unsigned char*>(signature.data()), signature.size(),
                            reinterpret_cast<const unsigned char*>(message.data()), message.size()) == 1;
}

}  // namespace dulm

#include "foundation/config/testing/signed_config.h"

#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "foundation/data/string_encoding.h"
#include "platform/storage/property_list.h"

namespace dulm {

template <class T>
static std::string derOf(const T* thing, int (*write)(const T*, unsigned char**)) {
    unsigned char* bytes = nullptr;
    const int size = write(thing, &bytes);
    std::string der(reinterpret_cast<char*>(bytes), size_t(size));
    OPENSSL_free(bytes);
    return der;
}

static EVP_PKEY* keyFrom(const std::string& kept) {
    auto* bytes = reinterpret_cast<const unsigned char*>(kept.data());
    EVP_PKEY* key = kept.empty() ? nullptr : d2i_AutoPrivateKey(nullptr, &bytes, long(kept.size()));
    return key ? key : EVP_RSA_gen(1024);
}

SignedConfig::SignedConfig(const std::string& keptKey) : key_(keyFrom(keptKey), EVP_PKEY_free) {}

std::string SignedConfig::keptKey() const { return derOf<EVP_PKEY>(key_.get(), i2d_PrivateKey); }

/// Signed by itself: nobody asks who trusts it.
std::string SignedConfig::certificate() const {
    const std::shared_ptr<X509> certificate(X509_new(), X509_free);
    X509_set_pubkey(certificate.get(), key_.get());
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 3600);
    X509_sign(certificate.get(), key_.get(), EVP_sha256());
    return derOf<X509>(certificate.get(), i2d_X509);
}

std::string SignedConfig::sign(std::string_view bytes) const {
    const std::shared_ptr<EVP_MD_CTX> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    std::string signature(128, '\0');
    size_t size = signature.size();
    if (EVP_DigestSignInit(context.get(), nullptr, EVP_sha1(), nullptr, key_.get()) != 1 ||
        EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()), &size,
                       reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()) != 1)
        fail("can't sign");
    return BVKStringEncoding::rfc4648Base64StringEncoding()->encodeString(signature);
}

void SignedConfig::publish(const std::string& name, const std::string& version, const Dictionary& content, const std::string& locale) {
    const std::string bytes = propertyListFromValue(content)->string();
    files[locale + "/" + name] = bytes;
    Value& entries = manifest[name];
    if (entries.isNull()) entries = Dictionary();
    (*entries.getIf<Dictionary>())[locale] = Dictionary{{"version", version}, {"signature", sign(bytes)}};
    publishManifest();
}

void SignedConfig::publishManifest() {
    const std::string payload = propertyListFromValue(manifest)->string();
    files["manifest.plist"] = payload + sign(payload);
}

}  // namespace dulm

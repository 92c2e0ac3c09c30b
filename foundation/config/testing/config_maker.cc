#include "foundation/config/testing/config_maker.h"

#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "foundation/data/string_encoding.h"
#include "platform/base/text.h"

namespace dulm {

/// Signed by itself: nobody asks who trusts it.
static std::string certificateOf(EVP_PKEY* key) {
    const std::shared_ptr<X509> certificate(X509_new(), X509_free);
    X509_set_pubkey(certificate.get(), key);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 3600);
    X509_sign(certificate.get(), key, EVP_sha256());
    unsigned char* bytes = nullptr;
    const int size = i2d_X509(certificate.get(), &bytes);
    std::string der(reinterpret_cast<char*>(bytes), size_t(size));
    OPENSSL_free(bytes);
    return der;
}

ConfigMaker::ConfigMaker(const ConfigFolder& resources) : key_(EVP_RSA_gen(1024), EVP_PKEY_free) {
    resources.write("Dulm.der", Data(certificateOf(key_.get())));
}

std::string ConfigMaker::sign(std::string_view bytes) const {
    const std::shared_ptr<EVP_MD_CTX> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    std::string signature(128, '\0');
    size_t size = signature.size();
    if (EVP_DigestSignInit(context.get(), nullptr, EVP_sha1(), nullptr, key_.get()) != 1 ||
        EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()), &size,
                       reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()) != 1)
        fail("can't sign");
    return BVKStringEncoding::rfc4648Base64StringEncoding()->encodeString(signature);
}

void ConfigMaker::publish(const std::string& name, const std::string& version, const Dictionary& content, const std::string& locale) {
    const std::string bytes = propertyListFromValue(content)->string();
    files[locale + "/" + name] = bytes;
    Value& entries = manifest[name];
    if (entries.isNull()) entries = Dictionary();
    (*entries.getIf<Dictionary>())[locale] = Dictionary{{"version", version}, {"signature", sign(bytes)}};
    publishManifest();
}

void ConfigMaker::publishManifest() {
    const std::string payload = propertyListFromValue(manifest)->string();
    files["manifest.plist"] = payload + sign(payload);
}

/// "/qv-config/com.quemba.dulm/1.6.10/ANY/Flags.plist" is "ANY/Flags.plist".
std::string ConfigMaker::pathBelowFolder(const std::string& path) {
    const auto parts = split(path, "/");
    return parts.size() < 5 || parts[1] != "qv-config" ? "" : join({parts.begin() + 4, parts.end()}, "/");
}

XNConfigBackgroundUpdater::Fetch ConfigMaker::fetch() {
    return [this](const std::string& url, auto completion) {
        const std::string path = pathBelowFolder(url.substr(url.find("/qv-config")));
        fetched.push_back(path);
        const auto file = files.find(path);
        const auto answer = failure               ? Result<Data>(failure)
                            : file == files.end() ? Result<Data>(NSError("com.quemba.HTTPStatus", 404))
                                                  : Result<Data>(Data(file->second));
        mainQueue()->after(100ms, [completion, answer] { completion(answer); });
    };
}

}  // namespace dulm

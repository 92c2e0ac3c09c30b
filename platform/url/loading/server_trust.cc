#include "platform/url/loading/server_trust.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include "platform/base/encoding.h"
#include "platform/dispatch/process.h"
#include "platform/system/network_settings.h"
#include "platform/url/doubtful_date.h"

namespace dulm {

static std::string publicKeyPin(const Data& certificate) {
    const uint8_t* at = certificate.bytes();
    const std::unique_ptr<X509, decltype(&X509_free)> x509(d2i_X509(nullptr, &at, long(certificate.size())), X509_free);
    uint8_t* key = nullptr;
    const int length = x509 ? i2d_X509_PUBKEY(X509_get_X509_PUBKEY(x509.get()), &key) : 0;
    if (length <= 0) return "sha256//none";
    const std::string digest = sha256({reinterpret_cast<char*>(key), size_t(length)});
    OPENSSL_free(key);
    return "sha256//" + base64FromBytes(digest);
}

static void addAuthority(const std::string& pem, X509_STORE* store) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> text(BIO_new_mem_buf(pem.data(), int(pem.size())), BIO_free);
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr), X509_free);
    if (certificate) X509_STORE_add_cert(store, certificate.get());
}

/// The library's own check, after a look at what the server shows. Only now is it certain which authorities it uses: those that it has read
/// for an earlier connection take the place of the new one's.
static int checkCertificate(X509_STORE_CTX* context, void* shown) {
    if (Process::current().isEnding()) return 0;  // the connection is only being closed, and those that are asked here may be gone
    for (const std::string& pem : NetworkSettings::current().trustedAuthorities()) addAuthority(pem, X509_STORE_CTX_get0_store(context));
    uint8_t* bytes = nullptr;
    const int length = i2d_X509(X509_STORE_CTX_get0_cert(context), &bytes);
    if (length > 0) static_cast<std::string*>(shown)->assign(reinterpret_cast<char*>(bytes), size_t(length));
    OPENSSL_free(bytes);
    const int isValid = X509_verify_cert(context);
    const int reason = X509_STORE_CTX_get_error(context);
    if (isValid == 1) noteFittingCertificate();
    if (isValid != 1 && (reason == X509_V_ERR_CERT_NOT_YET_VALID || reason == X509_V_ERR_CERT_HAS_EXPIRED))
        noteOutdatedCertificate(reason == X509_V_ERR_CERT_NOT_YET_VALID);
    return isValid;
}

/// For as long as the connection: it outlives the exchange that opened it, and its server may show a certificate again at any time.
static void keepWithConnection(const std::shared_ptr<std::string>& shown, SSL_CTX* context) {
    const auto release = [](void*, void* kept, CRYPTO_EX_DATA*, int, long, void*) {
        delete static_cast<std::shared_ptr<std::string>*>(kept);
    };
    static const int place = SSL_CTX_get_ex_new_index(0, nullptr, nullptr, nullptr, release);
    SSL_CTX_set_ex_data(context, place, new std::shared_ptr(shown));
}

/// Without a place for the certificate, somebody has accepted one already.
static CURLcode prepareTLS(CURL*, void* sslContext, void* shown) {
    auto* const context = static_cast<SSL_CTX*>(sslContext);
    SSL_CTX_clear_mode(context, SSL_MODE_AUTO_RETRY);  // else it reads for as long as a server sends tickets
    if (!shown) return CURLE_OK;
    const auto& certificate = *static_cast<std::shared_ptr<std::string>*>(shown);
    keepWithConnection(certificate, context);
    SSL_CTX_set_cert_verify_callback(context, checkCertificate, certificate.get());
    return CURLE_OK;
}

void checkServer(CURL* handle, const SecTrust* accepted, std::shared_ptr<std::string>& shown) {
    curl_easy_setopt(handle, CURLOPT_SSL_CTX_FUNCTION, prepareTLS);
    curl_easy_setopt(handle, CURLOPT_SSL_CTX_DATA, accepted ? nullptr : &shown);
    if (accepted) {  // this certificate's key, and no other
        curl_easy_setopt(handle, CURLOPT_SSL_VERIFYPEER, 0L);
        curl_easy_setopt(handle, CURLOPT_SSL_VERIFYHOST, 0L);
        curl_easy_setopt(handle, CURLOPT_PINNEDPUBLICKEY, publicKeyPin(accepted->certificate).c_str());
    } else {
        curl_easy_setopt(handle, CURLOPT_CAPATH, nullptr);  // else the library reads the system's authorities anew for each connection
    }
}

}  // namespace dulm

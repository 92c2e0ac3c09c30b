/*
 * Makes certificates while servers run. An authority has one P-256 key and a certificate signed
 * with it; at each TLS handshake the callback set by serverTLS() has it sign another for the name
 * that the client asks for. An authority can be written out as PEM text and read back, so that
 * clients told to trust it needn't be told again.
 */
#include "platform/url/server/authority.h"

#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

namespace dulm {

constexpr long secondsOfADay = 86400;
constexpr const char* authorityName = "Dulm's simulated services";

using MemoryFile = std::unique_ptr<BIO, decltype(&BIO_free)>;

// The first -1 has the length taken from the terminating zero, the second appends the entry at the
// end.
static void setCommonName(X509_NAME* name, const std::string& text) {
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8, reinterpret_cast<const uint8_t*>(text.c_str()), -1, -1, 0);
}

// Makes the authority's own certificate and those of servers alike. The key is both the one
// certified and the one that signs, and the issuer is fixed; when the subject is the same name,
// the result is self-signed.
static std::shared_ptr<X509> signedCertificate(const std::string& subject, int extension, const std::string& value, EVP_PKEY* key,
                                               CertificateAuthority::Days validity = {}) {
    std::shared_ptr<X509> certificate(X509_new(), X509_free);
    X509* made = certificate.get();
    X509_set_version(made, X509_VERSION_3);
    uint64_t number = 0;  // clients may refuse two certificates of one authority that share it
    RAND_bytes(reinterpret_cast<uint8_t*>(&number), sizeof number);
    // The shift clears the top bit, so the number stays positive and within 8 bytes as a signed
    // integer.
    ASN1_INTEGER_set_uint64(X509_get_serialNumber(made), number >> 1);
    // The times are seconds from now: -7300 days are -630,720,000 seconds, which fits even a long
    // of 32 bits.
    X509_gmtime_adj(X509_getm_notBefore(made), validity.first * secondsOfADay);
    X509_gmtime_adj(X509_getm_notAfter(made), validity.last * secondsOfADay);
    X509_set_pubkey(made, key);
    setCommonName(X509_get_subject_name(made), subject);
    setCommonName(X509_get_issuer_name(made), authorityName);
    // The result is null when the value can't be parsed, and the certificate then goes without.
    // X509_add_ext() adds a copy, so this one is freed here.
    if (X509_EXTENSION* added = X509V3_EXT_conf_nid(nullptr, nullptr, extension, value.c_str())) {
        X509_add_ext(made, added, -1);
        X509_EXTENSION_free(added);
    }
    // Signing comes last because the signature covers everything set above.
    X509_sign(made, key, EVP_sha256());
    return certificate;
}

static std::string textWrittenBy(const std::function<void(BIO*)>& write) {
    const MemoryFile file(BIO_new(BIO_s_mem()), BIO_free);
    write(file.get());
    char* bytes = nullptr;
    const long size = BIO_get_mem_data(file.get(), &bytes);
    // The bytes belong to the BIO, so they are copied before it is freed.
    return std::string(bytes, size_t(size));
}

// The certificate is signed with key_, which therefore has to be declared before it in the class.
CertificateAuthority::CertificateAuthority()
    : key_(EVP_EC_gen("P-256"), EVP_PKEY_free),
      certificate_(signedCertificate(authorityName, NID_basic_constraints, "critical,CA:TRUE", key_.get())) {}

// Reads in the order in which kept() writes. The search for a certificate skips other blocks, so a
// key in front of it would be passed over and then missed. The validity isn't part of the text and
// starts from its defaults.
std::optional<CertificateAuthority> CertificateAuthority::fromKept(const std::string& text) {
    const MemoryFile file(BIO_new_mem_buf(text.data(), int(text.size())), BIO_free);
    std::shared_ptr<X509> certificate(PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr), X509_free);
    std::shared_ptr<EVP_PKEY> key(PEM_read_bio_PrivateKey(file.get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
    if (!key || !certificate) return std::nullopt;
    return CertificateAuthority(std::move(key), std::move(certificate));
}

std::string CertificateAuthority::certificate() const {
    return textWrittenBy([&](BIO* file) { PEM_write_bio_X509(file, certificate_.get()); });
}

std::string CertificateAuthority::kept() const {
    return certificate() +
           textWrittenBy([&](BIO* file) { PEM_write_bio_PrivateKey(file, key_.get(), nullptr, nullptr, 0, nullptr, nullptr); });
}

void CertificateAuthority::vouchFor(const std::string& host, SSL* connection) const {
    // The connection takes its own reference, so the temporary certificate may go at the end of
    // the line.
    SSL_use_certificate(connection, signedCertificate("A server", NID_subject_alt_name, "DNS:" + host, key_.get(), validity).get());
    SSL_use_PrivateKey(connection, key_.get());
}

// A client that names no host gets a certificate for "localhost". Returning 1 lets the handshake
// go on.
static int chooseCertificate(SSL* connection, void* authority) {
    const char* name = SSL_get_servername(connection, TLSEXT_NAMETYPE_host_name);
    static_cast<const CertificateAuthority*>(authority)->vouchFor(name ? name : "localhost", connection);
    return 1;
}

std::shared_ptr<SSL_CTX> serverTLS(const CertificateAuthority& authority) {
    std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    SSL_CTX_set_cert_cb(context.get(), chooseCertificate, const_cast<CertificateAuthority*>(&authority));
    // SSL_write() may then take a part of the data, and may be repeated from a buffer that has
    // moved in memory.
    SSL_CTX_set_mode(context.get(), SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    return context;
}

}  // namespace dulm

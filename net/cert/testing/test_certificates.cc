/*
 * Makes X.509 certificates with OpenSSL for tests. MakeTestCertificate does the work: it fills in
 * a new certificate from the order and signs it with the issuer's key or its own.
 * MakeTestAuthority and MakeTestServerCertificate only prepare orders for it, and MakeTestChain
 * turns finished certificates into the form that the verifier takes.
 */
#include "net/cert/testing/test_certificates.h"

#include <openssl/conf.h>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>

#include "net/runtime/logging.h"

namespace net {

template <auto encode>
static std::string EncodeDER(const auto* object) {
    // A null pointer makes OpenSSL allocate the buffer, which is released after copying.
    uint8_t* bytes = nullptr;
    const int size = encode(object, &bytes);
    const std::string der(reinterpret_cast<char*>(bytes), size_t(size));
    OPENSSL_free(bytes);
    return der;
}

std::string TestCertificate::DER() const { return EncodeDER<i2d_X509>(certificate.get()); }
std::string TestCertificate::SubjectDER() const { return EncodeDER<i2d_X509_NAME>(X509_get_subject_name(certificate.get())); }
std::string TestCertificate::PublicKeyDER() const { return EncodeDER<i2d_PUBKEY>(key.get()); }

std::shared_ptr<EVP_PKEY> MakeTestRSAKey(size_t bits) { return {EVP_RSA_gen(bits), EVP_PKEY_free}; }

static void SetSerial(ASN1_INTEGER* field, std::string serial) {
    if (serial.empty()) {
        serial.resize(8);
        RAND_bytes(reinterpret_cast<uint8_t*>(serial.data()), int(serial.size()));
        // Clearing the top bit keeps the number within eight bytes in DER, where a set one would
        // need a zero byte in front: 0xC3 becomes 0x43.
        serial[0] &= 0x7f;
    }
    const std::unique_ptr<BIGNUM, decltype(&BN_free)> number(
        BN_bin2bn(reinterpret_cast<const uint8_t*>(serial.data()), int(serial.size()), nullptr), BN_free);
    BN_to_ASN1_INTEGER(number.get(), field);
}

TestCertificate MakeTestCertificate(const TestCertificateOrder& order, const TestCertificate* issuer) {
    const TestCertificate made{{X509_new(), X509_free},
                               order.key ? order.key : std::shared_ptr<EVP_PKEY>(EVP_EC_gen("P-256"), EVP_PKEY_free)};
    // Without an issuer this refers to the certificate being made, so its names must be in place
    // before the issuer's name is copied from them.
    const TestCertificate& signer = issuer ? *issuer : made;
    X509* const x509 = made.certificate.get();
    X509_set_version(x509, X509_VERSION_3);
    SetSerial(X509_get_serialNumber(x509), order.serial);
    ASN1_TIME_set(X509_getm_notBefore(x509), (Time::Now() + order.valid_from).ToUnixSeconds());
    ASN1_TIME_set(X509_getm_notAfter(x509), (Time::Now() + order.valid_to).ToUnixSeconds());
    // The key has to be set before the extensions, as "hash" computes the key identifier from it.
    X509_set_pubkey(x509, made.key.get());
    const auto add_name = [&](const char* kind, const std::string& text) {
        X509_NAME_add_entry_by_txt(X509_get_subject_name(x509), kind, MBSTRING_UTF8, reinterpret_cast<const uint8_t*>(text.data()),
                                   int(text.size()), -1, 0);
    };
    if (!order.common_name.empty()) add_name("CN", order.common_name);
    for (const auto& [kind, text] : order.more_names) add_name(kind, text);
    X509_set_issuer_name(x509, X509_get_subject_name(signer.certificate.get()));
    X509V3_CTX context;
    X509V3_set_ctx(&context, signer.certificate.get(), x509, nullptr, nullptr, 0);
    const std::unique_ptr<CONF, decltype(&NCONF_free)> configuration(NCONF_new(nullptr), NCONF_free);
    X509V3_set_nconf(&context, configuration.get());  // some extensions want one, if only an empty one
    for (const auto& [kind, value] : order.extensions) {
        X509_EXTENSION* const extension = X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str());
        Check(extension != nullptr, value.c_str());
        // OpenSSL adds a copy, so the extension made here still has to be freed.
        X509_add_ext(x509, extension, -1);
        X509_EXTENSION_free(extension);
    }
    // Signing comes last because the signature covers the fields and extensions set above.
    Check(X509_sign(x509, signer.key.get(), order.digest ? order.digest : EVP_sha256()) > 0, "it can be signed");
    return made;
}

TestCertificate MakeTestAuthority(const std::string& name, const TestCertificate* issuer, std::shared_ptr<EVP_PKEY> key) {
    uint32_t number = 0;
    RAND_bytes(reinterpret_cast<uint8_t*>(&number), sizeof number);
    // The "hash" identifier lets certificates issued by this authority refer to its key with
    // "keyid".
    return MakeTestCertificate({.common_name = name + " " + std::to_string(number),
                                .extensions = {{NID_basic_constraints, "critical,CA:TRUE"},
                                               {NID_key_usage, "critical,keyCertSign,cRLSign,digitalSignature"},
                                               {NID_subject_key_identifier, "hash"}},
                                .valid_to = std::chrono::hours(24 * 365),
                                .key = std::move(key)},
                               issuer);
}

TestCertificate MakeTestServerCertificate(const std::string& host, const TestCertificate& issuer) {
    // The host stands only in the alternative name, not in the common name.
    return MakeTestCertificate({.common_name = "A server", .extensions = {{NID_subject_alt_name, "DNS:" + host}}}, &issuer);
}

X509CertificateRef MakeTestChain(const std::vector<TestCertificate>& certificates) {
    std::vector<CertificateHandle> handles;
    // Each certificate goes through its DER form, so the chain shares no OpenSSL objects with the
    // test's certificates.
    for (const TestCertificate& certificate : certificates) handles.push_back(CreateCertificateHandle(certificate.DER()));
    return X509Certificate::CreateFromHandles(std::move(handles));
}

}  // namespace net

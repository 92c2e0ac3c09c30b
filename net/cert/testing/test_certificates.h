#pragma once
#include <openssl/types.h>

#include <memory>
#include <string>
#include <vector>

#include "net/cert/x509_certificate.h"

namespace net {

/// A certificate made for a test, with its key. Copies share both.
struct TestCertificate {
    std::shared_ptr<X509> certificate;
    std::shared_ptr<EVP_PKEY> key;

    std::string DER() const;
    std::string PEM() const { return EncodeDERAsPEM(DER()); }
    std::string SubjectDER() const;
    std::string PublicKeyDER() const;
};

/// What a test's certificate is like. Times count from the world's present.
struct TestCertificateOrder {
    std::string common_name;
    std::vector<std::pair<const char*, std::string>> more_names = {};  // {"OU", "Sales"}
    std::vector<std::pair<int, std::string>> extensions =
        {};  // by OpenSSL's numbers and in its notation: {NID_subject_alt_name, "DNS:a.test"}
    Duration valid_from = -std::chrono::hours(24);
    Duration valid_to = std::chrono::hours(24 * 90);
    std::shared_ptr<EVP_PKEY> key;   // else a new one on the curve P-256
    const EVP_MD* digest = nullptr;  // SHA-256
    std::string serial = "";         // else any
};

/// Without an issuer, it signs itself.
TestCertificate MakeTestCertificate(const TestCertificateOrder& order, const TestCertificate* issuer = nullptr);
std::shared_ptr<EVP_PKEY> MakeTestRSAKey(size_t bits);

// An authority, and a server's certificate for one host. The authority gets a number, for NSS remembers whom
// other worlds trust.
TestCertificate MakeTestAuthority(const std::string& name, const TestCertificate* issuer = nullptr,
                                  std::shared_ptr<EVP_PKEY> key = nullptr);
TestCertificate MakeTestServerCertificate(const std::string& host, const TestCertificate& issuer);

X509CertificateRef MakeTestChain(const std::vector<TestCertificate>& certificates);  // the leaf comes first

}  // namespace net

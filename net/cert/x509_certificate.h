#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "net/runtime/pickle.h"
#include "net/runtime/time.h"
#include "net/runtime/values.h"

namespace net {

class X509Certificate;
using X509CertificateRef = std::shared_ptr<const X509Certificate>;

/// The bytes of one certificate, in DER form. While somebody holds them, the process has them once.
using CertificateHandle = std::shared_ptr<const std::string>;

/// Of a subject or an issuer.
struct CertificatePrincipal {
    std::string common_name, locality_name, state_or_province_name, country_name;
    std::vector<std::string> street_addresses, organization_names, organization_unit_names, domain_components;

    std::string GetDisplayName() const;  // the first of them that says who it is
};

struct SubjectAltNames {
    std::vector<std::string> dns_names;
    std::vector<std::string> ip_addresses;  // 4 or 16 bytes each
};

enum class PublicKeyType { kUnknown, kRSA, kDSA, kECDSA, kDH, kECDH };
struct PublicKeyFacts {
    size_t size_in_bits = 0;
    PublicKeyType type = PublicKeyType::kUnknown;
};

/// A server's certificate with the intermediates that came with it. It never changes, and may be used on any thread.
class X509Certificate {
public:
    enum PickleLayout { kSingleCertificate, kCountAfterLeaf, kCountFirst };  // only the last is written any more

    // Null when one of them is no certificate.
    static X509CertificateRef CreateFromDERCertChain(const std::vector<std::string_view>& der_certificates);  // the leaf comes first
    static X509CertificateRef CreateFromHandles(std::vector<CertificateHandle> chain);
    static X509CertificateRef CreateFromPickle(PickleReader& reader, PickleLayout layout);

    X509Certificate(CertificateHandle leaf, std::vector<CertificateHandle> intermediates);

    void WriteToPickle(Pickle& pickle) const;

    const CertificatePrincipal& subject() const { return subject_; }
    const CertificatePrincipal& issuer() const { return issuer_; }
    Time valid_start() const { return valid_start_; }
    Time valid_expiry() const { return valid_expiry_; }
    const std::string& serial_number() const { return serial_number_; }    // as it stands in the certificate
    const std::string& fingerprint() const { return fingerprint_; }        // SHA-1 of the leaf
    const std::string& ca_fingerprint() const { return ca_fingerprint_; }  // SHA-1 over all intermediates
    std::string CalculateSHA256Fingerprint() const;                        // of the leaf
    const CertificateHandle& cert_handle() const { return cert_handle_; }
    const std::vector<CertificateHandle>& intermediate_ca_certs() const { return intermediate_ca_certs_; }

    SubjectAltNames GetSubjectAltNames() const;
    std::vector<std::string> CollectDNSNames() const;  // those that it is for; the common name where it has none
    /// Whether it is for that host. `common_name_fallback_used` tells that only its subject could answer.
    bool MatchesHost(std::string_view host, bool& common_name_fallback_used) const;
    static bool HostMatchesNames(std::string_view host, const std::string& common_name, const SubjectAltNames& names,
                                 bool& common_name_fallback_used);

    /// Whether one of the chain has an issuer of that name, in DER form. False when one of the names is none.
    bool IsIssuedByEncoded(const std::vector<std::string>& issuer_names) const;

    std::vector<std::string> EncodeChainAsPEM() const;

private:
    CertificatePrincipal subject_, issuer_;
    Time valid_start_, valid_expiry_;
    std::string fingerprint_, ca_fingerprint_, serial_number_;
    const CertificateHandle cert_handle_;
    const std::vector<CertificateHandle> intermediate_ca_certs_;
};

/// Null for what is no certificate.
CertificateHandle CreateCertificateHandle(std::string_view der);
std::string EncodeDERAsPEM(std::string_view der);
PublicKeyFacts GetCertificatePublicKeyInfo(const CertificateHandle& certificate);

/// The chain for the event log.
DictValue MakeCertificateChainLogParameters(const X509Certificate& certificate);

}  // namespace net

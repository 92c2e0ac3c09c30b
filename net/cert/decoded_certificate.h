#pragma once
#include "net/cert/x509_certificate.h"
#include "net/crypto/nss_pointers.h"

namespace net {

/// A certificate's fields as NSS reads them, for a look at them. It has nothing to do with the certificates that NSS knows by issuer and
/// number, among which no two may have the same. The bytes must outlive it.
class DecodedCertificate {
public:
    explicit DecodedCertificate(std::string_view der);
    DecodedCertificate(const DecodedCertificate&) = delete;

    explicit operator bool() const { return is_valid_; }
    CERTCertificate* operator->() { return &fields_; }
    CERTCertificate* get() { return &fields_; }
    std::string_view SubjectPublicKeyInfo() const { return BytesOfNSSItem(fields_.derPublicKey); }  // in DER form

private:
    const NSSArena arena_;
    CERTCertificate fields_{};
    bool is_valid_ = false;
};

bool IsValidNow(const std::string& der);  // but for a day, by which a clock may be wrong
CertificatePrincipal ParseCertPrincipal(const CERTName& name);
Time ParseCertDate(const SECItem& der_time);  // no time at all for what is none
SubjectAltNames GetNSSSubjectAltName(CERTCertificate* certificate);
PublicKeyFacts GetNSSPublicKeyInfo(const CERTCertificate& certificate);

}  // namespace net

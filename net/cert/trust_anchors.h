#pragma once
#include "net/cert/x509_certificate.h"

// Whom to trust, and what NSS thinks of whom. Certificates and names are in DER form.

namespace net {

/// Those of that name: of the given ones, and of those that NSS trusts.
std::vector<CertificateHandle> FindTrustedAuthorities(std::string_view name, const std::vector<X509CertificateRef>& more);
bool IsDistrustedByNSS(const std::string& der);  // it has got into the wrong hands
bool IsBuiltInRoot(const std::string& der);

/// What the platform's settings name.
std::vector<X509CertificateRef> GetAnchorsOfSettings();

/// What this machine's owner has added to its authorities: from now on NSS trusts that, too. The first call reads files.
void TrustAuthoritiesOfMachine();
std::vector<std::string> AuthoritiesUnknownToNSS(std::string_view pem);
/// For good, and for the whole program: simulated processes share it.
bool TrustInNSS(std::string_view der);

/// Of a text in PEM form, in DER form.
std::vector<std::string> DecodePEMCertificates(std::string_view pem);

}  // namespace net

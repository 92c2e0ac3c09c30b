#pragma once
#include "net/cert/x509_certificate.h"

// Whom to trust besides the roots that are built into NSS.

namespace net {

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

#pragma once
#include "net/cert/x509_certificate.h"

// Whom to trust besides the roots that are built into NSS.

namespace net {

/// What the platform's settings name.
std::vector<X509CertificateRef> GetAnchorsOfSettings();

/// What this machine's owner has added to its authorities, in DER form. The first call reads files.
const std::vector<std::string>& GetAuthoritiesOfMachine();
std::vector<std::string> AuthoritiesUnknownToNSS(std::string_view pem);

/// Of a text in PEM form, in DER form.
std::vector<std::string> DecodePEMCertificates(std::string_view pem);

}  // namespace net

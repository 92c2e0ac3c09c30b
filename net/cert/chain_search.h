#pragma once
#include <functional>

#include "net/cert/x509_certificate.h"

namespace net {

/// Where a search for a chain finds certificates. They are named and compared in DER form.
struct ChainSources {
    std::vector<CertificateHandle> sent;                                         // by the server, in any order, useful or not
    std::function<std::vector<CertificateHandle>(std::string_view)> trusted;     // authorities of that name
    std::function<bool(const std::string&)> is_distrusted;                       // whatever signed it
    std::function<std::vector<CertificateHandle>(const std::string&)> download;  // issuers that the server left out, by URL; or null
};

struct FoundChain {
    std::vector<CertificateHandle> certificates;  // from the server's to the trusted authority; empty when there is none
    int nss_error = 0;                            // then, why not
};

/// Looks for a way from a server's certificate to a trusted authority, and has OpenSSL judge it; only the leaf's own names and dates are
/// left to the caller. What it has seen of others never counts. A certificate costs no more than a look at its signature until that way is
/// found: strangers can have filled it with anything.
FoundChain FindChain(const CertificateHandle& leaf, const ChainSources& sources);

}  // namespace net

#pragma once
#include <string>
#include <vector>

#include "net/cert/certificate_fetcher.h"
#include "net/cert/x509_certificate.h"

// During a verification NSS may ask the network: whether a certificate is revoked (OCSP, CRL), and for issuers that a server left out. It
// blocks a worker thread meanwhile, for 15 seconds at most; the requests themselves run on the network thread.

namespace net {

/// Before each TLS connection whose settings allow such requests; they run on the calling thread's message loop.
void EnsureNSSHttpIOInit();

/// Who carries the requests; null for nobody. On the network thread. It must live until it is replaced, which ends what it carries.
void SetOCSPRequestContext(CertificateFetcher* fetcher);

/// For a thread that verifies: what an authority's web server has at that address. `lacks_an_answer` becomes true when it may have more
/// later.
std::vector<CertificateHandle> DownloadCertificates(const std::string& url, bool& lacks_an_answer);

/// Where to ask about certificates that don't tell: those of this issuer (its DER name) and this key. None come with the program.
struct AlternateOCSPResponder {
    std::string issuer, authority_key_id, url;
};
void SetAlternateOCSPResponders(std::vector<AlternateOCSPResponder> responders);

// For whoever has NSS verify: before, so that it never opens connections of its own, and after. A thread of a process that ends leaves its
// waits by an exception, which must not cross NSS.
void RegisterNSSHttpClient();
void RethrowFromNSSCallbacks();

}  // namespace net

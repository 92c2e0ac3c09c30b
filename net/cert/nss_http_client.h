#pragma once
#include "net/cert/certificate_fetcher.h"

namespace net {

/// NSS may ask the network from now on, on behalf of verifications: whether a certificate is revoked, and for missing intermediates. The
/// requests run on the calling thread's message loop. Before each TLS connection whose settings allow it.
void EnsureNSSHttpIOInit();

/// Who carries those requests; null for nobody. It must live until it is replaced.
void SetOCSPRequestContext(CertificateFetcher* fetcher);

}  // namespace net

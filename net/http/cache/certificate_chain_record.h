#pragma once
#include "net/http/cache/disk_based_cert_cache.h"

// What it would take to keep the certificates of responses apart from them; for statistics.

namespace net {

void RecordChainRead(DiskBasedCertCache& cache, const X509Certificate& certificate);
void RecordChainWrite(DiskBasedCertCache& cache, const X509Certificate& certificate);

}  // namespace net

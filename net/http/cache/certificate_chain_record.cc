/*
 * Measures what it costs to pass a whole certificate chain through the certificate cache, and
 * which of its certificates succeed. Reading and writing share one routine, which starts the work
 * for all certificates without waiting in between. The callbacks share a counter, and the last of
 * them to run records the time for the chain. Results go to histograms only; the caller learns
 * nothing of them.
 */
#include "net/http/cache/certificate_chain_record.h"

#include "net/runtime/metrics/histogram_site.h"

namespace net {
namespace {

struct ChainHistograms {
    HistogramSite time, leaf, success, failure;  // the last two by the distance from the root
    // The names come in the order of the fields: time, leaf, success, failure.
    explicit ChainHistograms(const char* const (&names)[4])
        : time(HistogramSite::Times(names[0], std::chrono::milliseconds(1), std::chrono::minutes(10))),
          leaf(HistogramSite::Boolean(names[1])),
          success(HistogramSite::Counts(names[2], 0, 10, 7)),
          failure(HistogramSite::Counts(names[3], 0, 10, 7)) {}
};
const ChainHistograms kChainRead({"DiskBasedCertCache.ChainReadTime", "DiskBasedCertCache.CertIoReadSuccessLeaf",
                                  "DiskBasedCertCache.CertIoReadSuccess", "DiskBasedCertCache.CertIoReadFailure"});
const ChainHistograms kChainWrite({"DiskBasedCertCache.ChainWriteTime", "DiskBasedCertCache.CertIoWriteSuccessLeaf",
                                   "DiskBasedCertCache.CertIoWriteSuccess", "DiskBasedCertCache.CertIoWriteFailure"});

/// `begin` starts the work for one certificate, and has it tell how that ended.
void RecordChain(const ChainHistograms& histograms, const X509Certificate& certificate,
                 const std::function<void(const CertificateHandle&, std::function<void(bool success)>)>& begin) {
    std::vector<CertificateHandle> chain{certificate.cert_handle()};
    chain.insert(chain.end(), certificate.intermediate_ca_certs().begin(), certificate.intermediate_ca_certs().end());
    // This holds the full length before any work starts. A callback may run within `begin`, and a
    // count that grew with the loop could reach zero too early.
    const auto outstanding = std::make_shared<size_t>(chain.size());
    const TimeTicks start = TimeTicks::Now();
    // Callbacks may outlast this call, so the counter is shared and `histograms` must refer to
    // something lasting, as the two constants above are. In a chain of leaf, intermediate and
    // root, the distances are 2, 1 and 0.
    for (size_t i = 0; i < chain.size(); ++i)
        begin(chain[i], [&histograms, outstanding, start, is_leaf = i == 0, distance = int64_t(chain.size() - 1 - i)](bool success) {
            if (is_leaf) histograms.leaf.Add(success);
            (success ? histograms.success : histograms.failure).Add(distance);
            if (--*outstanding == 0) histograms.time.AddTime(TimeTicks::Now() - start);
        });
}

}  // namespace

void RecordChainRead(DiskBasedCertCache& cache, const X509Certificate& certificate) {
    RecordChain(kChainRead, certificate, [&](const CertificateHandle& one, std::function<void(bool)> done) {
        cache.Get(DiskBasedCertCache::KeyOf(one), [done](const CertificateHandle& found) { done(found != nullptr); });
    });
}

void RecordChainWrite(DiskBasedCertCache& cache, const X509Certificate& certificate) {
    RecordChain(kChainWrite, certificate, [&](const CertificateHandle& one, std::function<void(bool)> done) {
        cache.Set(one, [done](const std::string& key) { done(!key.empty()); });
    });
}

}  // namespace net

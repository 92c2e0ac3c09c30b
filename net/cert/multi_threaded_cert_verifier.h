#pragma once
#include <functional>
#include <map>
#include <tuple>

#include "net/cert/cert_verifier.h"
#include "net/cert/cert_verify_proc.h"
#include "net/cert/certificate_database.h"
#include "net/runtime/weak_ptr.h"

namespace net {

/// Authorities to trust besides those that the procedure knows, as they are now.
using CertTrustAnchorProvider = std::function<std::vector<X509CertificateRef>()>;

/// What makes two questions the same.
struct CertVerifierCacheKey {
    int flags;
    std::string host;
    std::vector<std::string> hashes;  // SHA-1, of everything else that matters
    int trust_generation;             // grows whenever the trust in authorities changes

    friend bool operator<(const CertVerifierCacheKey& a, const CertVerifierCacheKey& b) {
        return std::tie(a.flags, a.host, a.hashes, a.trust_generation) < std::tie(b.flags, b.host, b.hashes, b.trust_generation);
    }
};

struct CertVerifierCachedResult {
    int error = ERR_FAILED;
    CertificateVerifyResult result;
};

/// Answers of the last half hour. When it is full, the one with the smallest key goes.
class CertVerifierResultCache {
public:
    static constexpr size_t kMostEntries = 256;

    const CertVerifierCachedResult* Get(const CertVerifierCacheKey& key);  // null when there is none any more
    void Put(const CertVerifierCacheKey& key, CertVerifierCachedResult result);
    void Clear() { entries_.clear(); }
    size_t size() const { return entries_.size(); }

private:
    struct Entry {
        CertVerifierCachedResult result;
        Time verified, expires;
        bool IsValidAt(Time time) const { return verified <= time && time < expires; }
    };
    void Compact();
    std::map<CertVerifierCacheKey, Entry> entries_;
};

/// Verifies on worker threads, equal questions only once, and remembers the answers for a while.
class MultiThreadedCertVerifier : public CertVerifier, private CertificateDatabase::Observer {
public:
    explicit MultiThreadedCertVerifier(std::shared_ptr<const CertVerifyProc> verify_proc, CertTrustAnchorProvider anchors = nullptr);
    ~MultiThreadedCertVerifier() override;

    int Verify(X509CertificateRef certificate, const std::string& host, const std::string& ocsp_response, int flags, CRLSetRef crl_set,
               CertificateVerifyResult* result, CompletionCallback callback, std::unique_ptr<Request>* request,
               const BoundNetLog& net_log) override;
    bool SupportsOCSPStapling() override { return verify_proc_->SupportsOCSPStapling(); }

    uint64_t requests() const { return requests_; }  // the accepted ones
    uint64_t cache_hits() const { return cache_hits_; }
    uint64_t inflight_joins() const { return inflight_joins_; }

private:
    class Job;
    class WaitingRequest;
    void OnCACertChanged() override;

    const std::shared_ptr<const CertVerifyProc> verify_proc_;
    const CertTrustAnchorProvider anchors_;
    CertVerifierResultCache cache_;
    std::map<CertVerifierCacheKey, std::unique_ptr<Job>> inflight_;
    int trust_generation_ = 0;
    uint64_t requests_ = 0, cache_hits_ = 0, inflight_joins_ = 0;
};

}  // namespace net

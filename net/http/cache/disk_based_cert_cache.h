#pragma once
#include <map>
#include <vector>

#include "net/base/ordered_containers.h"
#include "net/cert/x509_certificate.h"
#include "net/disk_cache/disk_cache.h"
#include "net/runtime/weak_ptr.h"

namespace net {

/// Keeps certificates in the HTTP cache, each under its fingerprint, and the latest ones in memory. Lives on the network thread; the back
/// end outlives it. Every callback runs once, perhaps within the call.
class DiskBasedCertCache {
public:
    using GetCallback = std::function<void(const CertificateHandle& certificate)>;  // null: there is none
    using SetCallback = std::function<void(const std::string& key)>;                // empty: it couldn't be written

    explicit DiskBasedCertCache(CacheBackend& backend) : backend_(backend) {}
    static std::string KeyOf(const CertificateHandle& certificate);

    void Get(const std::string& key, GetCallback callback);
    void Set(const CertificateHandle& certificate, SetCallback callback);

    int memory_hits() const { return memory_hits_; }
    int memory_misses() const { return memory_misses_; }

private:
    // Those who ask for the same meanwhile join in.
    struct Read {
        std::string key;
        std::unique_ptr<CacheEntry> entry;
        std::vector<GetCallback> callbacks;
    };
    struct Write {
        std::string key;
        CertificateHandle certificate;
        std::unique_ptr<CacheEntry> entry;
        std::vector<SetCallback> callbacks;
    };
    using Weak = WeakPtr<DiskBasedCertCache>;
    static void ReadEntry(const Weak& cache, const std::shared_ptr<Read>& read, CacheEntryResult opened);
    static void FinishRead(const Weak& cache, const std::shared_ptr<Read>& read, const CertificateHandle& certificate, int outcome);
    static void WriteEntry(const Weak& cache, const std::shared_ptr<Write>& write, CacheEntryResult opened);
    static void FinishWrite(const Weak& cache, const std::shared_ptr<Write>& write, bool success);

    CacheBackend& backend_;
    std::map<std::string, std::shared_ptr<Read>> reads_;
    std::map<std::string, std::shared_ptr<Write>> writes_;
    RecentlyUsedCache<std::string, CertificateHandle> recently_used_{30};
    int memory_hits_ = 0, memory_misses_ = 0;
    WeakPtrMaker<DiskBasedCertCache> weak_{this};
};

}  // namespace net

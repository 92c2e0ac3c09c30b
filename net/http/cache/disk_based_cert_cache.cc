/*
 * Stores certificates as entries of the cache back end and answers from memory where it can. Get
 * and Set each join a running operation for the same key or start one, which goes through opening,
 * transfer and a finishing step. These steps are static and carry a weak pointer to the cache
 * beside the shared state of the operation, so the callers still get their answer if the cache is
 * destroyed meanwhile. The finishing steps take the operation out of its map before calling back,
 * so that a callback can start a new one for the same key.
 */
#include "net/http/cache/disk_based_cert_cache.h"

#include "net/disk_cache/run_then.h"
#include "net/runtime/metrics/histogram_site.h"
#include "platform/base/encoding.h"
#include "platform/system/security.h"

namespace net {
namespace {

enum { kServedFromMemory, kReadFromDisk, kReadNoCertificate, kReadFailed };
const HistogramSite kCacheResult = HistogramSite::Enumeration("DiskBasedCertCache.CertIoCacheResult", 4);

}  // namespace

// The key is derived from the content alone. Equal certificates therefore share an entry, and
// ReadEntry can check what it has read against the key.
std::string DiskBasedCertCache::KeyOf(const CertificateHandle& certificate) {
    return "cert:" + dulm::uppercaseHex(dulm::sha1(*certificate));
}

void DiskBasedCertCache::Get(const std::string& key, GetCallback callback) {
    if (const auto found = recently_used_.GetAndTouch(key); found != recently_used_.end()) {
        kCacheResult.Add(kServedFromMemory);
        memory_hits_++;
        return callback(CertificateHandle(found->second));
    }
    // Whoever joins a running read counts as a miss too.
    memory_misses_++;
    std::shared_ptr<Read>& running = reads_[key];
    if (running) return running->callbacks.push_back(std::move(callback));
    // The map has to hold the read before the entry is opened, since the opening may finish within
    // this call. FinishRead then erases the slot that `running` refers to, so `read` keeps a
    // pointer of its own.
    const auto read = running = std::make_shared<Read>(Read{key, nullptr, {std::move(callback)}});
    RunThen<CacheEntryResult>([&](auto next) { return backend_.OpenEntry(key, next); },
                              [cache = weak_.GetWeakPtr(), read](CacheEntryResult opened) { ReadEntry(cache, read, std::move(opened)); });
}

void DiskBasedCertCache::ReadEntry(const Weak& cache, const std::shared_ptr<Read>& read, CacheEntryResult opened) {
    if (!cache || opened.result != OK) return FinishRead(cache, read, nullptr, kReadFailed);
    read->entry = std::move(opened.entry);
    const auto buffer = std::make_shared<IOBufferWithSize>(size_t(read->entry->GetDataSize(0)));
    RunThen<int>([&](auto next) { return read->entry->ReadData(0, 0, buffer, buffer->size(), next); },
                 [cache, read, buffer](int result) {
                     // An error and a short read both end here: 500 bytes out of 800 are not
                     // parsed.
                     if (result != buffer->size()) return FinishRead(cache, read, nullptr, kReadFailed);
                     CertificateHandle certificate = CreateCertificateHandle({buffer->data(), size_t(buffer->size())});
                     // Whoever changed the file may have put another one there.
                     if (certificate && KeyOf(certificate) != read->key) certificate = nullptr;
                     FinishRead(cache, read, certificate, certificate ? kReadFromDisk : kReadNoCertificate);
                 });
}

void DiskBasedCertCache::FinishRead(const Weak& cache, const std::shared_ptr<Read>& read, const CertificateHandle& certificate,
                                    int outcome) {
    kCacheResult.Add(outcome);
    if (cache) {
        if (certificate) cache->recently_used_.Put(read->key, certificate);
        cache->reads_.erase(read->key);
    }
    // Once the cache is gone the answer is null, even if the certificate was read.
    const CertificateHandle answer = cache ? certificate : nullptr;
    // A callback may destroy the cache, so nothing after this line touches it.
    for (const GetCallback& callback : std::exchange(read->callbacks, {})) callback(answer);
    read->entry = nullptr;
}

// Memory isn't consulted here: a certificate that is already remembered is written again unless a
// write of it is running.
void DiskBasedCertCache::Set(const CertificateHandle& certificate, SetCallback callback) {
    const std::string key = KeyOf(certificate);
    std::shared_ptr<Write>& running = writes_[key];
    if (running) return running->callbacks.push_back(std::move(callback));
    const auto write = running = std::make_shared<Write>(Write{key, certificate, nullptr, {std::move(callback)}});
    const Weak cache = weak_.GetWeakPtr();
    RunThen<CacheEntryResult>([&](auto next) { return backend_.OpenEntry(key, next); },
                              [cache, write](CacheEntryResult opened) {
                                  // WriteEntry deals with both a lost cache and an opened entry.
                                  // Only a failed opening with the cache still alive leads to
                                  // creation, which needs its back end.
                                  if (!cache || opened.result == OK) return WriteEntry(cache, write, std::move(opened));
                                  RunThen<CacheEntryResult>(
                                      [&](auto next) { return cache->backend_.CreateEntry(write->key, next); },
                                      [cache, write](CacheEntryResult created) { WriteEntry(cache, write, std::move(created)); });
                              });
}

void DiskBasedCertCache::WriteEntry(const Weak& cache, const std::shared_ptr<Write>& write, CacheEntryResult opened) {
    if (!cache || opened.result != OK) return FinishWrite(cache, write, false);
    write->entry = std::move(opened.entry);
    const int length = int(write->certificate->size());
    RunThen<int>(
        [&](auto next) { return write->entry->WriteData(0, 0, std::make_shared<StringIOBuffer>(*write->certificate), length, next, true); },
        [cache, write, length](int result) { FinishWrite(cache, write, result == length); });
}

/// It is remembered whether or not it could be written.
void DiskBasedCertCache::FinishWrite(const Weak& cache, const std::shared_ptr<Write>& write, bool success) {
    if (cache) {
        cache->writes_.erase(write->key);
        cache->recently_used_.Put(write->key, write->certificate);
    }
    const std::string answer = cache && success ? write->key : "";
    for (const SetCallback& callback : std::exchange(write->callbacks, {})) callback(answer);
    write->entry = nullptr;
}

}  // namespace net

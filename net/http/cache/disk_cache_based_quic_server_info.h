#pragma once
#include "net/disk_cache/disk_cache.h"
#include "net/http/cache/http_cache.h"
#include "net/quic/handshake/quic_server_info.h"

namespace net {

/// Keeps what a QUIC server has told in an entry of the HTTP cache, which may end before it. Every loading ends well: at worst, nothing was
/// there.
class DiskCacheBasedQuicServerInfo : public QuicServerInfo {
public:
    DiskCacheBasedQuicServerInfo(const QuicServerIdentity& server, WeakPtr<HttpCache> cache)
        : QuicServerInfo(server), cache_(std::move(cache)) {}

    void Start() override;
    int WaitForDataReady(CompletionCallback callback) override;
    void ResetWaitForDataReadyCallback() override { wait_callback_ = nullptr; }
    void CancelWaitForDataReadyCallback() override;
    bool IsDataReady() const override { return ready_; }
    bool IsReadyToPersist() override;
    void Persist() override;
    void OnExternalCacheHit() override;

private:
    // Histograms hold the numbers.
    enum class Call { kStart, kWaitForDataReady, kParse, kCancelWait, kReadyToPersist, kPersist, kExternalCacheHit };
    enum class Failure {
        kInvalidArgument,
        kGetBackend,
        kOpen,
        kCreateOrOpen,
        kParseNoData,
        kParse,
        kRead,
        kNotReadyToPersist,
        kPersistNoBackend,
        kWrite,
        kNone,
    };
    std::string Key() const { return "quicserverinfo:" + server().ToText(); }
    CacheBackend* Backend() const { return cache_ ? cache_->CurrentBackend() : nullptr; }

    void Open();
    void Read();
    void FinishLoading(std::string_view data);
    void SaveToDisk();
    void Write();
    void FinishWriting();

    void Count(Call call) const;
    void Count(Failure failure);
    void ReportLastFailure();

    const WeakPtr<HttpCache> cache_;
    std::unique_ptr<CacheEntry> entry_;  // while it is in use
    bool ready_ = false, found_entry_ = false;
    CompletionCallback wait_callback_;
    std::string new_data_;            // that is being written
    std::string pending_write_data_;  // for afterwards
    TimeTicks load_start_time_;
    Failure last_failure_ = Failure::kNone;
    WeakPtrMaker<DiskCacheBasedQuicServerInfo> weak_{this};
};

}  // namespace net

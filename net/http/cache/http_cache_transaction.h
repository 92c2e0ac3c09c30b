#pragma once
#include "net/http/cache/active_entry.h"
#include "net/http/cache/cache_access_record.h"
#include "net/http/cache/network_legs.h"
#include "net/http/cache/range_request_tracker.h"
#include "net/runtime/timer.h"

namespace net {

/// Answers one request from the cache, from the network, or from both, and stores what comes:
///
///     back end → open the entry, or create one → wait for a turn at it → read the stored response
///        |                    |                                             |             |
///        |                    |                         stale, or a part is missing    fresh
///        v                    v                                             v             v
///     without the cache → send the request ←------------------------------- '     read from the cache
///                             |                                                           ^
///                             |-- 304, or the part: update what is stored ----------------'
///                             '-- anything else: store it anew, → read from the network, writing along
///
/// `next_` is what runs next, with the result of what ran before. A request for bytes of which only some are stored goes through validation
/// and the network once for each segment.
class HttpCache::Transaction : public HttpTransactionBase {
public:
    Transaction(PriorityLevel priority, WeakPtr<HttpCache> cache) : cache_(std::move(cache)), priority_(priority) {}
    ~Transaction() override;

    int Start(const HttpRequestInfo* request, CompletionCallback callback, const BoundNetLog& net_log) override;
    int RetryIgnoringError(CompletionCallback callback) override;
    int RetryWithClientCert(X509CertificateRef certificate, CompletionCallback callback) override;
    int RetryWithCredentials(const AuthCredentials& credentials, CompletionCallback callback) override;
    bool ReadyForAuthRetry() override { return network_.current() && network_.current()->ReadyForAuthRetry(); }
    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    void StopStoring() override;
    void FinishedReading() override;

    bool SentRequestHeaders(HttpRequestHeaders& headers) const override;
    int64_t ReceivedByteCount() const override { return network_.ReceivedByteCount(); }
    const HttpResponseInfo* Response() const override { return auth_response_.headers ? &auth_response_ : &response_; }
    LoadState CurrentLoadState() const override;
    UploadProgress UploadPosition() const override { return network_.UploadPosition(); }
    bool LoadTiming(LoadTimingInfo& timing) const override;
    ConnectionAttempts ConnectionAttemptList() const override { return network_.ConnectionAttemptList(); }
    void SetPriority(PriorityLevel priority) override;

    void AttachQuicServerInfo(QuicServerInfo*) override {}
    void SetWebSocketStreamMaker(WebSocketStreamCreator* maker) override;
    void SetBeforeStreamHook(BeforeStreamHook hook) override { network_.before_stream_hook = std::move(hook); }
    int ResumeAfterHook() override { return network_.current() ? network_.current()->ResumeAfterHook() : int(ERR_UNEXPECTED); }
    void SetProxyHeadersHook(ProxyHeadersHook hook) override { network_.proxy_headers_hook = std::move(hook); }

    // For the cache.
    const std::string& key() const { return key_; }
    int generation() const { return generation_; }
    bool MayWrite() const { return mode_ & kWrite; }
    LoadState LoadStateAsWriter() const;
    WeakPtr<Transaction> GetWeakPtr() { return weak_.GetWeakPtr(); }
    void OnAnswer(int result, ActiveEntryRef entry = nullptr);

private:
    /// What the entry is used for.
    enum Mode {
        kNone = 0,
        kReadHeaders = 1,
        kReadBody = 2,
        kWrite = 4,
        kRead = kReadHeaders | kReadBody,
        kUpdate = kReadHeaders | kWrite,  // the caller asks for a change since what he has himself
        kReadWrite = kRead | kWrite,
    };
    using Step = int (Transaction::*)(int result);

    int Begin(Step step, CompletionCallback callback);
    int Retry(CompletionCallback callback, const std::function<int(HttpTransactionBase&, CompletionCallback)>& retry);
    int RunSteps(int result);
    void OnStepComplete(int result);
    CompletionCallback StepCallback();
    int GoOn(Step next) { return next_ = next, OK; }

    // An entry, and a turn at it.
    int DoGetBackend(int);
    int DoGetBackendComplete(int result);
    int DoInitEntry(int);
    int DoOpenEntry(int);
    int DoOpenEntryComplete(int result);
    int DoDoomEntry(int);
    int DoDoomEntryComplete(int result);
    int DoCreateEntry(int);
    int DoCreateEntryComplete(int result);
    int DoAddToEntry(int);
    int DoAddToEntryComplete(int result);
    void OnLockTimeout();
    bool IsPassedThrough() const;
    Mode ChooseMode();
    int SendWithoutCache();
    void LeaveEntry(bool success);

    // What is stored.
    int DoCacheReadResponse(int);
    int DoCacheReadResponseComplete(int result);
    int DoCacheDispatchValidation(int);
    int DoCacheQueryDataComplete(int);
    int DoStartPartialCacheValidation(int);
    int DoCompletePartialCacheValidation(int result);
    int ReadStoredResponse();
    int OnCacheReadError(int result, bool may_restart);

    // The network.
    int DoSendRequest(int);
    int DoSendRequestComplete(int result);
    int DoSuccessfulSendRequest(int);
    int HandleAuthChallenge();
    void InvalidateAfterChange(int response_code);
    int DoUpdateCachedResponse(int);
    int DoUpdateCachedResponseComplete(int);
    int DoOverwriteCachedResponse(int);
    int DoTruncateCachedData(int);
    int DoTruncateCachedMetadata(int);
    int DoPartialHeadersReceived(int);

    // The body, and what others have stored beside it.
    int DoCacheReadMetadata(int);
    int DoCacheReadMetadataComplete(int result);
    int DoNetworkRead(int);
    int DoNetworkReadComplete(int result);
    int DoCacheReadData(int);
    int DoCacheReadDataComplete(int result);
    int DoCacheWriteData(int result);
    int DoCacheWriteDataComplete(int result);

    int WriteResponseInfo(Step next);
    std::shared_ptr<PickleBackedIOBuffer> StoredResponseInfo() const;
    int WriteStream(int stream, std::shared_ptr<IOBuffer> bytes, int length, NetLogEventType event, Step next);
    int DoWriteStreamComplete(int result);
    void GiveUpStoring();
    bool CanResume(bool has_data) const;
    bool MarkTruncated();

    // What the request's headers mean to the cache, and whether the stored response may be used (http_cache_validation.cc).
    void SetRequest(const HttpRequestInfo& request);
    void TakeNewCookies();
    void SetUpRange();
    bool MatchesVary() const;
    HttpResponseHeaders::ValidationNeed RequiresValidation();
    int BeginPartialCacheValidation();
    int ValidateEntryHeadersAndContinue();
    int BeginCacheValidation();
    int BeginExternallyConditionalizedRequest();
    int SetUpEntryForRead();
    bool ConditionalizeRequest();
    bool IsOfStoredVersion(const HttpResponseHeaders& headers) const;
    bool ValidatePartialResponse();
    int RestartPartialRequest();
    void ResetPartialState(bool delete_range);
    void DoomPartialEntry(bool delete_range);
    void IgnoreRangeRequest();

    CacheEntry& disk_entry() const { return *entry_->disk_entry; }
    HttpResponseHeaders& OwnResponseHeaders();

    const WeakPtr<HttpCache> cache_;
    PriorityLevel priority_;
    BoundNetLog net_log_;
    Step next_ = nullptr;
    CompletionCallback callback_;

    // What is asked for.
    int generation_ = 0;
    const HttpRequestInfo* caller_request_ = nullptr;
    HttpRequestInfo request_;  // its headers change on the way
    int effective_load_flags_ = 0;
    std::string external_validators_[2];  // the caller's own
    bool has_external_validators_ = false;
    std::unique_ptr<RangeRequestTracker> range_;  // also for completing what is stored in part
    bool range_requested_ = false;                // by the caller

    // The entry.
    std::string key_;
    int mode_ = kNone;
    ActiveEntryRef entry_, pending_entry_;
    OneShotTimer lock_timer_;
    TimeTicks lock_wait_start_;
    bool is_truncated_ = false;       // the stored body ends too early
    bool is_sparse_ = false;          // it is made of parts
    bool is_range_unusable_ = false;  // what is wanted lies outside of it
    bool is_body_complete_ = false;
    bool vary_mismatch_ = false;
    bool conditionalize_failed_ = false;

    // The response.
    HttpResponseInfo response_, auth_response_;
    NetworkLegs network_;
    const HttpResponseInfo* network_response_ = nullptr;  // while it is looked at
    bool is_handling_partial_reply_ = false;
    bool is_reading_ = false;  // the caller has begun with the body
    std::shared_ptr<IOBuffer> read_buffer_;
    int read_length_ = 0;
    int read_offset_ = 0;
    int write_length_ = 0;
    NetLogEventType write_event_{};
    Step after_write_ = nullptr;
    CacheAccessRecord access_;

    WeakPtrMaker<Transaction> weak_{this};
};

}  // namespace net

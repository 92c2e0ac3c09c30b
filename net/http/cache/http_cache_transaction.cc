/*
 * Answers one HTTP request from the cache, from the network, or from both in turns, and stores
 * what the network sends. The work is a chain of steps: a step names its follower in next_ and
 * returns a result, RunSteps feeds that result to the follower, and the chain rests when a result
 * is pending or no step is named. Start goes through backend, entry and turn at the entry to the
 * headers; Read then moves the body piece by piece, and between two pieces of a range may go back
 * to validation and the network. What may be done with the entry is held in mode_, which becomes
 * kNone once the entry is left.
 */
#include "net/http/cache/http_cache_transaction.h"

#include "net/http/cache/certificate_chain_record.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {
namespace {

using namespace std::chrono_literals;

// The longest wait for a turn at an entry that others hold. After it DoAddToEntryComplete goes on
// without the cache, so a slow writer delays a request but doesn't fail it.
constexpr Duration kLockTimeout = 20s;
constexpr Duration kLockTimeoutBetweenRanges = 25ms;  // they may be far apart, so it isn't worth waiting

const HistogramSite kEntryLockWait = HistogramSite::Times("HttpCache.EntryLockWait");
// Sparse, since the samples are network error codes with their sign turned, which lie far apart.
const HistogramSite kReadErrorRestartable = HistogramSite::Sparse("HttpCache.ReadErrorRestartable");
const HistogramSite kReadErrorNonRestartable = HistogramSite::Sparse("HttpCache.ReadErrorNonRestartable");
const HistogramSite kMainFrameNoStore = HistogramSite::Boolean("Net.MainFrameNoStore");

// The upper bound is open: 399 still counts, 400 doesn't.
bool IsSuccessOrRedirect(int response_code) { return response_code >= 200 && response_code < 400; }

}  // namespace

// Leaving early is where a half-read body is kept or thrown away. The cache is told of success
// just when this is the writer, the caller had begun to read, and MarkTruncated finds the stored
// part of use.
HttpCache::Transaction::~Transaction() {
    if (!cache_ || !entry_) return;
    bool is_worth_keeping = is_reading_ && response_.headers;
    // Parts of a range are judged in MarkTruncated and need no status check here. A body without
    // range_ is worth keeping for a plain 200 and no other status.
    if (is_worth_keeping && range_)
        disk_entry().CancelSparseIO();
    else if (is_worth_keeping)
        is_worth_keeping = response_.headers->response_code() == 200;
    // MarkTruncated writes to the entry, so the test for the writer has to stand before it in the
    // condition. A mere reader passes false without touching the disk.
    const bool is_writer = entry_->writer == this;
    cache_->DoneWithEntry(entry_, *this, is_writer && is_worth_keeping && MarkTruncated());
}

// ---- For the caller

int HttpCache::Transaction::Start(const HttpRequestInfo* request, CompletionCallback callback, const BoundNetLog& net_log) {
    if (!cache_) return ERR_UNEXPECTED;
    net_log_ = net_log;
    generation_ = cache_->generation_;
    // The steps work on request_, not on the caller's object, so this has to come before Begin.
    SetRequest(*request);
    return Begin(&Transaction::DoGetBackend, std::move(callback));
}

// Takes up the chain again at the point where the first answer came in. It needs the network
// transaction that brought the refusal or error, so it fails once that has been ended.
int HttpCache::Transaction::Retry(CompletionCallback callback, const std::function<int(HttpTransactionBase&, CompletionCallback)>& retry) {
    if (!cache_ || !network_.current()) return ERR_UNEXPECTED;
    is_reading_ = false;  // what there was of a body belonged to the question
    // Named before the call, because the answer may come at once, and then RunSteps below needs
    // it, or later through StepCallback.
    next_ = &Transaction::DoSendRequestComplete;
    int result = retry(*network_.current(), StepCallback());
    if (result != ERR_IO_PENDING) result = RunSteps(result);
    if (result == ERR_IO_PENDING) callback_ = std::move(callback);
    return result;
}

int HttpCache::Transaction::RetryIgnoringError(CompletionCallback callback) {
    return Retry(std::move(callback),
                 [](HttpTransactionBase& network, CompletionCallback done) { return network.RetryIgnoringError(std::move(done)); });
}

int HttpCache::Transaction::RetryWithClientCert(X509CertificateRef certificate, CompletionCallback callback) {
    return Retry(std::move(callback), [&](HttpTransactionBase& network, CompletionCallback done) {
        return network.RetryWithClientCert(certificate, std::move(done));
    });
}

int HttpCache::Transaction::RetryWithCredentials(const AuthCredentials& credentials, CompletionCallback callback) {
    // If this stayed set, the next Read would take the body for that of the refusal and leave the
    // entry.
    auth_response_ = {};
    TakeNewCookies();
    return Retry(std::move(callback), [&](HttpTransactionBase& network, CompletionCallback done) {
        return network.RetryWithCredentials(credentials, std::move(done));
    });
}

/// The refusal may have set some, and the caller has put them into his request.
void HttpCache::Transaction::TakeNewCookies() {
    std::string cookies;
    const bool has_cookies = caller_request_->extra_headers.FindHeaderValue("Cookie", cookies);
    const auto renew = [&](HttpRequestHeaders& headers) {
        has_cookies ? headers.PutHeader("Cookie", cookies) : headers.DropHeader("Cookie");
    };
    renew(request_.extra_headers);
    // The range keeps headers of its own, from which those of later requests are built. Without
    // this the next part would go out with the old cookies.
    if (range_) renew(range_->extra_headers());
}

int HttpCache::Transaction::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (!cache_) return ERR_UNEXPECTED;
    if (auth_response_.headers && mode_ != kNone) {  // the refusal is read, not the resource
        access_.Note(CacheAccessRecord::kNotCovered);
        // LeaveEntry sets mode_ to kNone, and so DoNetworkReadComplete doesn't store the refusal's
        // body. An entry opened for kReadWrite still holds a good response and is left as a
        // success; one made for kWrite has nothing in it yet.
        LeaveEntry(mode_ == kReadWrite);
    }
    is_reading_ = true;
    read_buffer_ = std::move(buffer);
    read_length_ = length;
    // An open network transaction means that the body, or its present part, comes from there.
    // Steps that want the stored bytes read have to end it first.
    return Begin(network_.current() ? &Transaction::DoNetworkRead : &Transaction::DoCacheReadData, std::move(callback));
}

/// What is stored already stays, as the beginning of the body.
void HttpCache::Transaction::StopStoring() {
    // The entry is kept and only the mode changes: later reads pass by the disk, and the
    // destructor decides whether the stored beginning can be marked as truncated.
    if (cache_ && entry_ && MayWrite() && network_.current() && !is_sparse_ && !range_requested_) mode_ = kNone;
}

void HttpCache::Transaction::FinishedReading() {
    if (cache_ && mode_ != kNone) LeaveEntry(true);  // else the end isn't stored
}

bool HttpCache::Transaction::SentRequestHeaders(HttpRequestHeaders& headers) const {
    return network_.current() && network_.current()->SentRequestHeaders(headers);
}

LoadState HttpCache::Transaction::LoadStateAsWriter() const {
    if (network_.current()) return network_.current()->CurrentLoadState();
    // The method is empty as long as no request has been set, and then there is nothing to wait
    // for.
    return entry_ || request_.method.empty() ? LoadState::IDLE : LoadState::WAITING_FOR_CACHE;
}

LoadState HttpCache::Transaction::CurrentLoadState() const {
    const LoadState state = LoadStateAsWriter();
    return state == LoadState::WAITING_FOR_CACHE && cache_ && !entry_ ? cache_->PendingLoadState(*this) : state;
}

// Prefers the running network transaction, then the timing kept from an ended one. For a pure
// cache answer just the two send times are filled in, both with the moment the entry was first
// asked for.
bool HttpCache::Transaction::LoadTiming(LoadTimingInfo& timing) const {
    if (network_.current()) return network_.current()->LoadTiming(timing);
    if (network_.EarlierLoadTiming()) {
        timing = *network_.EarlierLoadTiming();
        return true;
    }
    timing.send_start = timing.send_end = access_.first_access;
    return !access_.first_access.IsNull();
}

void HttpCache::Transaction::SetPriority(PriorityLevel priority) {
    priority_ = priority;
    if (network_.current()) network_.current()->SetPriority(priority);
}

void HttpCache::Transaction::SetWebSocketStreamMaker(WebSocketStreamCreator* maker) {
    network_.websocket_stream_maker = maker;
    if (network_.current()) network_.current()->SetWebSocketStreamMaker(maker);
}

// ---- The steps

int HttpCache::Transaction::Begin(Step step, CompletionCallback callback) {
    next_ = step;
    const int result = RunSteps(OK);
    if (result == ERR_IO_PENDING) callback_ = std::move(callback);
    return result;
}

int HttpCache::Transaction::RunSteps(int result) {
    // next_ is cleared before the step runs, so a step that names no follower ends the operation,
    // and its result goes to the caller. A step that starts something asynchronous has to set
    // next_ before it returns.
    do { result = (this->*std::exchange(next_, nullptr))(result); } while (result != ERR_IO_PENDING && next_);
    // The buffer stays while steps are pending, since one Read may pass through several parts
    // before it has bytes to give.
    if (result != ERR_IO_PENDING) read_buffer_ = nullptr;
    return result;
}

void HttpCache::Transaction::OnStepComplete(int result) {
    result = RunSteps(result);
    if (result == ERR_IO_PENDING || !callback_) return;
    // Moved to a local first: the callback may store a new one in callback_, or destroy the object
    // that holds it.
    const CompletionCallback callback = std::exchange(callback_, nullptr);
    callback(result);  // which may begin the next operation, or destroy this
}

CompletionCallback HttpCache::Transaction::StepCallback() {
    // Bound through a weak pointer, since the disk or the network may answer after the transaction
    // is gone.
    return weak_.GetWeakPtr().Bind([this](int result) { OnStepComplete(result); });
}

// The cache's way to answer a transaction it let wait. The entry has to be in place before the
// steps run, because DoAddToEntry takes it from pending_entry_.
void HttpCache::Transaction::OnAnswer(int result, ActiveEntryRef entry) {
    if (entry) pending_entry_ = std::move(entry);
    OnStepComplete(result);
}

// ---- An entry, and a turn at it

int HttpCache::Transaction::DoGetBackend(int) {
    net_log_.LogBegin(NetLogEventType::HTTP_CACHE_GET_BACKEND);
    next_ = &Transaction::DoGetBackendComplete;
    return cache_->GetBackendForTransaction(*this);
}

int HttpCache::Transaction::DoGetBackendComplete(int result) {
    net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_CACHE_GET_BACKEND, result);
    // The result above is just logged. A backend that couldn't be had shows as a null backend_,
    // for which ChooseMode gives kNone, and the request goes to the network.
    mode_ = ChooseMode();
    if (mode_ == kNone) return SendWithoutCache();
    // Kept apart from range_, which SendWithoutCache drops. Another transaction that waits for
    // this one reads it to choose its timeout.
    range_requested_ = range_ != nullptr;
    return GoOn(&Transaction::DoInitEntry);
}

// A POST can use the cache if its upload has an identifier other than 0; without one, two posts to
// the same address couldn't be told apart. A PUT or DELETE goes past the cache, though it may
// still invalidate an entry afterwards.
bool HttpCache::Transaction::IsPassedThrough() const {
    if (!cache_->backend_ || effective_load_flags_ & LOAD_DISABLE_CACHE) return true;
    if (request_.method == "GET" || request_.method == "HEAD") return false;
    return request_.method != "POST" || !request_.upload_data_stream || request_.upload_data_stream->Identifier() == 0;
}

// LOAD_ONLY_FROM_CACHE wins over LOAD_BYPASS_CACHE if both are set. With the caller's own
// validators kRead becomes kNone, and SendWithoutCache then answers ERR_CACHE_MISS because of the
// same flag; the other modes become kUpdate.
HttpCache::Transaction::Mode HttpCache::Transaction::ChooseMode() {
    if (IsPassedThrough()) return kNone;
    key_ = GenerateCacheKey(request_);
    Mode mode = kReadWrite;
    if (effective_load_flags_ & LOAD_ONLY_FROM_CACHE)
        mode = kRead;
    else if (effective_load_flags_ & LOAD_BYPASS_CACHE)
        mode = kWrite;
    if (has_external_validators_) mode = mode == kRead ? kNone : kUpdate;

    // The answer to a HEAD has no body, so it can't fill a new entry.
    if (request_.method == "HEAD" && mode == kWrite) return kNone;
    return mode;
}

int HttpCache::Transaction::SendWithoutCache() {
    mode_ = kNone;
    if (effective_load_flags_ & LOAD_ONLY_FROM_CACHE) return ERR_CACHE_MISS;
    // Has to come before range_ is dropped, for it puts the caller's range back into the headers
    // to be sent.
    if (range_) range_->BuildRestartHeaders(request_.extra_headers);
    range_ = nullptr;
    return GoOn(&Transaction::DoSendRequest);
}

// The point to which each lost race returns. The mode may have changed since the first time: a
// kReadWrite that found nothing and then lost the race to create comes back as kWrite, and dooms
// instead of opening.
int HttpCache::Transaction::DoInitEntry(int) {
    if (!cache_) return ERR_UNEXPECTED;
    return GoOn(mode_ == kWrite ? &Transaction::DoDoomEntry : &Transaction::DoOpenEntry);
}

int HttpCache::Transaction::DoOpenEntry(int) {
    net_log_.LogBegin(NetLogEventType::HTTP_CACHE_OPEN_ENTRY);
    access_.first_access = TimeTicks::Now();
    next_ = &Transaction::DoOpenEntryComplete;
    return cache_->OpenEntry(*this, pending_entry_);
}

int HttpCache::Transaction::DoOpenEntryComplete(int result) {
    net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_CACHE_OPEN_ENTRY, result);
    if (result == OK) return GoOn(&Transaction::DoAddToEntry);
    if (result == ERR_CACHE_RACE) return GoOn(&Transaction::DoInitEntry);
    // What a miss means depends on the mode. kRead has nowhere else to go, a HEAD or kUpdate has
    // no body to store and goes to the network alone, and kReadWrite creates the entry and fills
    // it.
    if (mode_ == kRead) return ERR_CACHE_MISS;
    if (request_.method == "HEAD" || mode_ == kUpdate) return SendWithoutCache();
    mode_ = kWrite;
    return GoOn(&Transaction::DoCreateEntry);
}

int HttpCache::Transaction::DoDoomEntry(int) {
    net_log_.LogBegin(NetLogEventType::HTTP_CACHE_DOOM_ENTRY);
    // After a miss and a lost race the time of the first attempt is already there and is kept.
    if (access_.first_access.IsNull()) access_.first_access = TimeTicks::Now();
    next_ = &Transaction::DoDoomEntryComplete;
    return cache_->DoomEntry(key_, this);
}

int HttpCache::Transaction::DoDoomEntryComplete(int result) {
    net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_CACHE_DOOM_ENTRY, result);
    // Other errors don't matter here: there may have been nothing to doom, and creating will show
    // whether the key is free.
    return GoOn(result == ERR_CACHE_RACE ? &Transaction::DoInitEntry : &Transaction::DoCreateEntry);
}

int HttpCache::Transaction::DoCreateEntry(int) {
    net_log_.LogBegin(NetLogEventType::HTTP_CACHE_CREATE_ENTRY);
    next_ = &Transaction::DoCreateEntryComplete;
    return cache_->CreateEntry(*this, pending_entry_);
}

int HttpCache::Transaction::DoCreateEntryComplete(int result) {
    net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_CACHE_CREATE_ENTRY, result);
    if (result == OK) return GoOn(&Transaction::DoAddToEntry);
    // Failing to create costs the storing, not the request.
    return result == ERR_CACHE_RACE ? GoOn(&Transaction::DoInitEntry) : SendWithoutCache();
}

int HttpCache::Transaction::DoAddToEntry(int) {
    net_log_.LogBegin(NetLogEventType::HTTP_CACHE_ADD_TO_ENTRY);
    lock_wait_start_ = TimeTicks::Now();
    next_ = &Transaction::DoAddToEntryComplete;
    const int result = cache_->AddTransactionToEntry(pending_entry_, *this);
    if (result == ERR_IO_PENDING) {
        const Transaction* writer = pending_entry_->writer;
        const bool both_want_ranges = range_ && writer && writer->range_requested_;
        // The timer is needed just when the turn didn't come at once. If this request and the
        // writer's both have ranges, it waits 25 ms, otherwise 20 s.
        lock_timer_.Start(both_want_ranges ? kLockTimeoutBetweenRanges : kLockTimeout, [this] { OnLockTimeout(); });
    }
    return result;
}

void HttpCache::Transaction::OnLockTimeout() {
    // Out of the queue first, or the entry could later give a turn to a transaction that has gone
    // on without it.
    pending_entry_->pending_queue.remove_if([this](const WeakPtr<Transaction>& waiter) { return waiter.get() == this; });
    OnStepComplete(ERR_CACHE_LOCK_TIMEOUT);
}

int HttpCache::Transaction::DoAddToEntryComplete(int result) {
    lock_timer_.Stop();
    net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_CACHE_ADD_TO_ENTRY, result);
    kEntryLockWait.AddTime(TimeTicks::Now() - lock_wait_start_);
    const ActiveEntryRef entry = std::exchange(pending_entry_, nullptr);
    if (result == ERR_CACHE_RACE) return GoOn(&Transaction::DoInitEntry);
    if (result == ERR_CACHE_LOCK_TIMEOUT) return SendWithoutCache();
    if (result != OK) return result;
    entry_ = entry;
    // A writer has no use for what was stored and sends at once. The other modes need the stored
    // head to decide what to ask.
    if (mode_ != kWrite) return GoOn(&Transaction::DoCacheReadResponse);
    if (range_) range_->BuildRestartHeaders(request_.extra_headers);
    return GoOn(&Transaction::DoSendRequest);
}

/// For good. What a writer leaves without success, nobody will find.
void HttpCache::Transaction::LeaveEntry(bool success) {
    // Set even if there is no entry, so that the steps after this don't try to store.
    mode_ = kNone;
    if (!entry_) return;
    if (cache_->backend_->GetCacheType() == CacheType::kHttp && request_.method == "GET") access_.WriteHistograms();
    // entry_ is emptied before the cache is told, so nothing here can use the entry after giving
    // it back.
    cache_->DoneWithEntry(std::exchange(entry_, nullptr), *this, success);
}

/// Nobody shall find the entry any more; but whoever has begun to read it goes on.
void HttpCache::Transaction::GiveUpStoring() {
    if (mode_ & kReadBody)
        cache_->Doom(*entry_);
    else
        LeaveEntry(false);
}

// ---- What is stored

int HttpCache::Transaction::DoCacheReadResponse(int) {
    net_log_.LogBegin(NetLogEventType::HTTP_CACHE_READ_INFO);
    next_ = &Transaction::DoCacheReadResponseComplete;
    read_length_ = disk_entry().GetDataSize(kResponseInfoStream);
    // Buffer and length are the same fields that Read uses for the body, so this must not run
    // while a caller's buffer is in use.
    read_buffer_ = std::make_shared<IOBuffer>(size_t(read_length_));
    return disk_entry().ReadData(kResponseInfoStream, 0, read_buffer_, read_length_, StepCallback());
}

int HttpCache::Transaction::DoCacheReadResponseComplete(int result) {
    net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_CACHE_READ_INFO, result);
    response_ = {};
    // A short read and an unreadable head are treated alike: the entry is doomed, and the request
    // starts again without it.
    if (result != read_length_ || !ParseResponseInfo({read_buffer_->data(), size_t(read_length_)}, response_, is_truncated_))
        return OnCacheReadError(result, true);
    if (cache_->cert_cache_ && response_.ssl_info.cert) RecordChainRead(*cache_->cert_cache_, *response_.ssl_info.cert);
    // The mark is out of date if the body has its full length after all, say 1000 bytes stored for
    // a Content-Length of 1000.
    if (disk_entry().GetDataSize(kBodyStream) == response_.headers->ContentLengthValue()) is_truncated_ = false;

    const bool is_prefetch = request_.load_flags & LOAD_PREFETCH;
    if (response_.prefetched_unused == is_prefetch) return GoOn(&Transaction::DoCacheDispatchValidation);
    // The next one will see the new mark; this one still sees the old.
    response_.prefetched_unused = is_prefetch;
    result = WriteResponseInfo(&Transaction::DoCacheDispatchValidation);
    // The bytes for the disk were made within the call above, so turning the mark back here
    // doesn't change what is written, even if the write is still pending.
    response_.prefetched_unused = !is_prefetch;
    return result;
}

// A restart is possible as long as the caller has received nothing. The entry is doomed before
// that, or the new attempt would find the same one and fail again. A short read has a result of 0
// or more and is counted as 0.
int HttpCache::Transaction::OnCacheReadError(int result, bool may_restart) {
    (may_restart ? kReadErrorRestartable : kReadErrorNonRestartable).Add(std::max(0, -result));
    cache_->Doom(*entry_);
    if (!may_restart) return ERR_CACHE_READ_FAILURE;
    LeaveEntry(false);
    return GoOn(&Transaction::DoGetBackend);
}

int HttpCache::Transaction::DoCacheDispatchValidation(int) {
    switch (mode_) {
        case kRead:
            access_.Note(CacheAccessRecord::kEntryUsed);
            return ReadStoredResponse();
        case kReadWrite:
            return BeginPartialCacheValidation();
        case kUpdate:
            return BeginExternallyConditionalizedRequest();
        default:  // the entry was lost on the way
            return SendWithoutCache();
    }
}

/// Without the network, so it has to be whole.
int HttpCache::Transaction::ReadStoredResponse() {
    // A stored 206, a wanted range, a truncated body or other request headers than those it varies
    // on would each need the server, which this mode may not ask.
    if (response_.headers->response_code() == 206 || range_ || is_truncated_ || !MatchesVary()) return ERR_CACHE_MISS;
    return GoOn(&Transaction::DoPartialHeadersReceived);
}

int HttpCache::Transaction::DoCacheQueryDataComplete(int) { return cache_ ? ValidateEntryHeadersAndContinue() : int(ERR_UNEXPECTED); }

int HttpCache::Transaction::DoStartPartialCacheValidation(int) {
    // The entry has been given up in the middle of the body. For a Read this OK is 0, the end of
    // the data.
    if (mode_ == kNone) return OK;
    next_ = &Transaction::DoCompletePartialCacheValidation;
    return range_->FindCachedSegment(disk_entry(), StepCallback());
}

// A result above 0 means there is another segment, stored or not; 0 means the range is used up;
// below 0 is an error, after which a new start is possible only before the caller has begun to
// read.
int HttpCache::Transaction::DoCompletePartialCacheValidation(int result) {
    if (result < 0) return is_reading_ ? OnCacheReadError(result, false) : RestartPartialRequest();
    if (result == 0) {
        LeaveEntry(true);  // all of it has been handed out
        return result;
    }
    range_->PrepareSegmentRequest(request_.extra_headers);
    // Once the body has begun, the stored parts have been validated and are read without asking
    // again. The first segment goes through validation even if it is stored.
    if (is_reading_ && range_->SegmentIsCached()) return GoOn(&Transaction::DoCacheReadData);
    return BeginCacheValidation();
}

// ---- The network

int HttpCache::Transaction::DoSendRequest(int) {
    if (!cache_) return ERR_UNEXPECTED;
    access_.sent = TimeTicks::Now();
    if (const int result = network_.Begin(cache_->network_, priority_); result != OK) return result;
    next_ = &Transaction::DoSendRequestComplete;
    return network_.current()->Start(&request_, StepCallback(), net_log_);
}

int HttpCache::Transaction::DoSendRequestComplete(int result) {
    if (!cache_) return ERR_UNEXPECTED;
    // No condition could be put into the request, so the server sends the whole, which has to
    // replace the entry and not be merged into it.
    if (conditionalize_failed_ && entry_) mode_ = kWrite;
    if (result == OK) return GoOn(&Transaction::DoSuccessfulSendRequest);

    const HttpResponseInfo& response = *network_.current()->Response();
    response_.network_used = response.network_used;
    access_.Note(CacheAccessRecord::kNotCovered);
    // For the two certificate cases the caller gets what he needs to decide, and the entry is
    // held, because a retry comes back to this step.
    if (IsCertificateError(result))
        response_.ssl_info = response.ssl_info;
    else if (result == ERR_SSL_CLIENT_AUTH_CERT_NEEDED)
        response_.client_cert_request = response.client_cert_request;
    else if (response_.from_cache)
        LeaveEntry(true);  // it is as good as before
    return result;
}

int HttpCache::Transaction::DoSuccessfulSendRequest(int) {
    network_response_ = network_.current()->Response();
    const int code = network_response_->headers->response_code();
    if (code == 401 || code == 407) return HandleAuthChallenge();

    // The answer doesn't fit what was asked for. What was taken from the entry is forgotten, and
    // the request goes out again on a fresh network transaction.
    if (!ValidatePartialResponse()) {
        net_log_.LogEvent(NetLogEventType::HTTP_CACHE_RE_SEND_PARTIAL_REQUEST);
        access_.Note(CacheAccessRecord::kNotCovered);
        response_ = {};
        network_.End();
        return GoOn(&Transaction::DoSendRequest);
    }
    // The caller has part of the body, to which nothing else fits.
    if (is_reading_ && !is_handling_partial_reply_) return ERR_CACHE_READ_FAILURE;

    // That the entry couldn't be validated says more than that nothing was cached, so it isn't
    // overwritten.
    if (mode_ == kWrite && access_.pattern != CacheAccessRecord::kEntryCantConditionalize) access_.Note(CacheAccessRecord::kEntryNotCached);
    InvalidateAfterChange(code);
    if (request_.load_flags & LOAD_MAIN_FRAME)
        kMainFrameNoStore.Add(network_response_->headers->HasHeaderWithValue("cache-control", "no-store"));

    if (network_response_->headers->response_code() == 416 && (request_.method == "GET" || request_.method == "POST")) {
        response_ = *network_response_;
        // A 416 brings nothing to store. An entry that was there before stays good, while one
        // opened for writing is still without its response and is given up.
        LeaveEntry(mode_ != kWrite);
        return OK;
    }
    if (mode_ == kReadWrite || mode_ == kUpdate) {
        // A 304, or a part that fits the stored ones, confirms the entry and is merged into it.
        // Another answer, such as a full 200, replaces it, and kWrite makes
        // DoOverwriteCachedResponse do so.
        if (code == 304 || is_handling_partial_reply_) {
            access_.Note(CacheAccessRecord::kEntryValidated);
            return GoOn(&Transaction::DoUpdateCachedResponse);
        }
        access_.Note(CacheAccessRecord::kEntryUpdated);
        mode_ = kWrite;
    }
    return GoOn(&Transaction::DoOverwriteCachedResponse);
}

int HttpCache::Transaction::HandleAuthChallenge() {
    // response_ is left alone, for the stored response is still wanted if the retry succeeds. A
    // Read instead of a retry gives up the entry.
    if (!is_reading_) {
        auth_response_ = *network_response_;
        return OK;
    }
    // The caller knows nothing of this request for the next part. But he has signed in for the one before it.
    if (ReadyForAuthRetry()) {
        next_ = &Transaction::DoSendRequestComplete;
        return network_.current()->RetryWithCredentials({}, StepCallback());
    }
    DoomPartialEntry(true);
    network_.End();
    return ERR_CACHE_AUTH_FAILURE_AFTER_READ;
}

/// A request that may have changed the resource makes what is stored of it worthless, also if it asked for nothing from the cache itself.
void HttpCache::Transaction::InvalidateAfterChange(int response_code) {
    constexpr std::string_view kHarmlessMethods[] = {"GET", "HEAD", "OPTIONS", "TRACE"};
    const bool is_harmless = std::ranges::find(kHarmlessMethods, request_.method) != std::end(kHarmlessMethods);
    if (!is_harmless && IsSuccessOrRedirect(response_code)) cache_->DoomEntryForUrl(request_.url);
}

int HttpCache::Transaction::DoUpdateCachedResponse(int) {
    HttpResponseHeaders& headers = OwnResponseHeaders();
    headers.MergeValidationResponse(*network_response_->headers);
    response_.response_time = network_response_->response_time;
    response_.request_time = network_response_->request_time;
    response_.network_used = network_response_->network_used;
    response_.prefetched_unused = network_response_->prefetched_unused;
    response_.ssl_info = network_response_->ssl_info;
    if (network_response_->vary_data.is_valid())
        response_.vary_data = network_response_->vary_data;
    else if (response_.vary_data.is_valid())
        response_.vary_data.ComputeDigest(request_, headers);

    // After no-store nobody new may find the entry, but this transaction still reads from it. In
    // the middle of the body the head isn't written again.
    if (headers.HasHeaderWithValue("cache-control", "no-store"))
        cache_->Doom(*entry_);
    else if (!is_reading_)
        return WriteResponseInfo(&Transaction::DoUpdateCachedResponseComplete);
    return GoOn(&Transaction::DoUpdateCachedResponseComplete);
}

int HttpCache::Transaction::DoUpdateCachedResponseComplete(int) {
    if (!entry_) return GoOn(&Transaction::DoOverwriteCachedResponse);  // it couldn't be stored
    // LeaveEntry makes the mode kNone, so the next step copies the server's own answer to
    // response_: a caller who sent validators himself gets to see the 304.
    if (mode_ == kUpdate) {
        LeaveEntry(true);  // the caller has what is meant
    } else if (!is_handling_partial_reply_) {
        // Nothing more will be written, so other readers needn't wait for this one to finish. With
        // further segments to come it stays the writer, as they may need the network.
        if (!range_ || range_->IsFinalSegment()) {
            cache_->ConvertWriterToReader(entry_);
            mode_ = kRead;
        }
        network_.End();
    } else if (is_truncated_ && range_->IsInitialValidation()) {
        // The server will go on where the body ends. The caller gets its beginning first.
        network_.End();
        // With 400 of 1000 bytes stored, the search now begins at 0 and finds those 400. When they
        // are read, DoCacheReadDataComplete looks for the next segment, and the rest is asked for
        // then.
        range_->RestartFromZero();
        return GoOn(&Transaction::DoStartPartialCacheValidation);
    }
    return GoOn(&Transaction::DoOverwriteCachedResponse);
}

int HttpCache::Transaction::DoOverwriteCachedResponse(int) {
    // The stored head has been merged already and is what the caller should get, so
    // network_response_ isn't touched; its transaction may have ended.
    if (mode_ & kReadHeaders) return GoOn(&Transaction::DoPartialHeadersReceived);
    if (is_handling_partial_reply_) range_->SetFullContentLength(*network_response_->headers);
    response_ = *network_response_;
    if (request_.method == "HEAD") {
        LeaveEntry(false);
        return OK;
    }
    // A part is stored just if later parts can be joined to it. The caller gets it in either case.
    if (is_handling_partial_reply_ && !CanResume(false)) {
        LeaveEntry(false);
        return GoOn(&Transaction::DoPartialHeadersReceived);
    }
    // The new head goes first, then the old body and metadata are cut to nothing, for they belong
    // to the old response. Without an entry these writes are passed over and the chain still
    // reaches DoPartialHeadersReceived.
    return WriteResponseInfo(&Transaction::DoTruncateCachedData);
}

int HttpCache::Transaction::DoTruncateCachedData(int) {
    return WriteStream(kBodyStream, std::make_shared<IOBuffer>(0), 0, NetLogEventType::HTTP_CACHE_WRITE_DATA,
                       &Transaction::DoTruncateCachedMetadata);
}

int HttpCache::Transaction::DoTruncateCachedMetadata(int) {
    return WriteStream(kMetadataStream, std::make_shared<IOBuffer>(0), 0, NetLogEventType::HTTP_CACHE_WRITE_INFO,
                       &Transaction::DoPartialHeadersReceived);
}

// Ends the headers phase in two ways. If the caller is in the middle of the body, he isn't told of
// new headers, and the pending Read goes on with this part; otherwise the headers are rewritten to
// fit the range and returned.
int HttpCache::Transaction::DoPartialHeadersReceived(int) {
    network_response_ = nullptr;
    if (!range_) return entry_ && disk_entry().GetDataSize(kMetadataStream) > 0 ? GoOn(&Transaction::DoCacheReadMetadata) : int(OK);
    if (is_reading_) return GoOn(network_.current() ? &Transaction::DoNetworkRead : &Transaction::DoCacheReadData);
    if (mode_ != kNone || is_handling_partial_reply_) range_->RewriteResponseHeaders(OwnResponseHeaders(), true);
    return OK;
}

// ---- Writing

/// The head of the response, unless it must not be stored.
int HttpCache::Transaction::WriteResponseInfo(Step next) {
    if (!entry_) return GoOn(next);
    const bool has_certificate_error = response_.ssl_info.cert_status & CERT_STATUS_ALL_ERRORS;
    if (has_certificate_error || response_.headers->HasHeaderWithValue("cache-control", "no-store")) {
        GiveUpStoring();
        return GoOn(next);
    }
    if (cache_->cert_cache_ && response_.ssl_info.cert) RecordChainWrite(*cache_->cert_cache_, *response_.ssl_info.cert);
    const auto info = StoredResponseInfo();
    return WriteStream(kResponseInfoStream, info, int(info->pickle().Bytes().size()), NetLogEventType::HTTP_CACHE_WRITE_INFO, next);
}

std::shared_ptr<PickleBackedIOBuffer> HttpCache::Transaction::StoredResponseInfo() const {
    const auto info = std::make_shared<PickleBackedIOBuffer>();
    response_.Persist(info->pickle(), true, is_truncated_);
    info->Finish();
    return info;
}

/// All of a stream, in place of what was there.
int HttpCache::Transaction::WriteStream(int stream, std::shared_ptr<IOBuffer> bytes, int length, NetLogEventType event, Step next) {
    if (!entry_) return GoOn(next);
    net_log_.LogBegin(event);
    write_event_ = event;
    write_length_ = length;
    after_write_ = next;
    next_ = &Transaction::DoWriteStreamComplete;
    return disk_entry().WriteData(stream, 0, std::move(bytes), length, StepCallback(), true);
}

int HttpCache::Transaction::DoWriteStreamComplete(int result) {
    net_log_.LogEndWithErrorParameter(write_event_, result);
    if (!cache_) return ERR_UNEXPECTED;
    // A failed or short write costs the entry, not the response: the step that was to follow still
    // runs.
    if (result != write_length_) GiveUpStoring();
    return GoOn(after_write_);
}

// The rest of a body can be fetched later only if its length is known, the server doesn't refuse
// ranges, and a strong validator proves that both pieces are of the same version. has_data also
// asks for at least one stored byte.
bool HttpCache::Transaction::CanResume(bool has_data) const {
    if (has_data && disk_entry().GetDataSize(kBodyStream) == 0) return false;
    const HttpResponseHeaders& headers = *response_.headers;
    return request_.method == "GET" && headers.ContentLengthValue() > 0 && !headers.HasHeaderWithValue("Accept-Ranges", "none") &&
           headers.ValidatorsAreStrong();
}

/// When the caller leaves before the end of the body. False when what is stored is of no use.
bool HttpCache::Transaction::MarkTruncated() {
    if (range_ && !is_truncated_) return true;  // parts are as good as they are
    if (!CanResume(true)) return false;
    if (is_body_complete_) return true;
    is_truncated_ = true;
    const auto info = StoredResponseInfo();
    // Nobody waits for the outcome, since this is called while the transaction is being destroyed.
    // The callback therefore holds nothing, and the buffer is shared with the write.
    disk_entry().WriteData(
        kResponseInfoStream, 0, info, int(info->pickle().Bytes().size()), [](int) {}, true);
    return true;
}

// ---- The body, and what others have stored beside it

int HttpCache::Transaction::DoCacheReadMetadata(int) {
    net_log_.LogBegin(NetLogEventType::HTTP_CACHE_READ_INFO);
    next_ = &Transaction::DoCacheReadMetadataComplete;
    response_.metadata = std::make_shared<IOBufferWithSize>(size_t(disk_entry().GetDataSize(kMetadataStream)));
    return disk_entry().ReadData(kMetadataStream, 0, response_.metadata, response_.metadata->size(), StepCallback());
}

int HttpCache::Transaction::DoCacheReadMetadataComplete(int result) {
    net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_CACHE_READ_INFO, result);
    if (!cache_) return ERR_UNEXPECTED;
    return result == response_.metadata->size() ? int(OK) : OnCacheReadError(result, false);
}

int HttpCache::Transaction::DoNetworkRead(int) {
    next_ = &Transaction::DoNetworkReadComplete;
    return network_.current()->Read(read_buffer_, read_length_, StepCallback());
}

int HttpCache::Transaction::DoNetworkReadComplete(int result) {
    if (!cache_) return ERR_UNEXPECTED;
    // A result of 0 goes this way too, because the end of the body is where the entry is completed
    // or the next segment begins.
    if (mode_ != kNone && result >= 0) next_ = &Transaction::DoCacheWriteData;
    return result;
}

int HttpCache::Transaction::DoCacheWriteData(int result) {
    next_ = &Transaction::DoCacheWriteDataComplete;
    write_length_ = result;
    // With nothing to write the next step still runs, and gets the same number that write_length_
    // holds, so it doesn't look like a failed write.
    if (!entry_ || result == 0) return result;
    net_log_.LogBegin(NetLogEventType::HTTP_CACHE_WRITE_DATA);
    if (range_) return range_->WriteToCache(disk_entry(), read_buffer_, result, StepCallback());
    // Appends at the present end of the stream. That gives the right place because the old body
    // was cut to 0 bytes before.
    return disk_entry().WriteData(kBodyStream, disk_entry().GetDataSize(kBodyStream), read_buffer_, result, StepCallback(), true);
}

int HttpCache::Transaction::DoCacheWriteDataComplete(int result) {
    if (entry_ && write_length_ > 0) net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_CACHE_WRITE_DATA, result);
    if (!cache_) return ERR_UNEXPECTED;
    const int64_t content_length = response_.headers->ContentLengthValue();
    if (result != write_length_) {
        GiveUpStoring();
        // From here on result again counts the bytes from the network, which is what Read has to
        // return.
        result = write_length_;  // the caller has it all the same
    } else if (entry_ && content_length >= 0 && content_length <= disk_entry().GetDataSize(kBodyStream)) {
        is_body_complete_ = true;
    }

    // True as long as there may be more to fetch after this part. If a part has ended, the next
    // segment is looked for within the same Read, and the caller doesn't see the 0 in between.
    if (range_ && (result > 0 || is_truncated_ || !(range_->IsFinalSegment() || mode_ == kWrite))) {
        range_->NetworkReadDone(result);
        if (result == 0) {
            if (range_->IsStuck()) return ERR_CACHE_READ_FAILURE;
            network_.End();
            next_ = &Transaction::DoStartPartialCacheValidation;
        }
        return result;
    }
    // Else the end came too early, which is noted when this is destroyed.
    if (result == 0 && (is_body_complete_ || range_ || content_length <= 0)) LeaveEntry(true);
    return result;
}

int HttpCache::Transaction::DoCacheReadData(int) {
    // Also the answer to a Read after the end, when the entry has already been left.
    if (request_.method == "HEAD" || !entry_) return 0;
    net_log_.LogBegin(NetLogEventType::HTTP_CACHE_READ_DATA);
    next_ = &Transaction::DoCacheReadDataComplete;
    if (range_) return range_->ReadFromCache(disk_entry(), read_buffer_, read_length_, StepCallback());
    return disk_entry().ReadData(kBodyStream, read_offset_, read_buffer_, read_length_, StepCallback());
}

int HttpCache::Transaction::DoCacheReadDataComplete(int result) {
    net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_CACHE_READ_DATA, result);
    if (!cache_) return ERR_UNEXPECTED;
    if (result < 0) return OnCacheReadError(result, false);
    if (range_) {
        access_.Note(CacheAccessRecord::kNotCovered);
        // The range expected more stored bytes here, so an empty read means a damaged entry and
        // not the end of the segment.
        if (result == 0 && read_length_ > 0 && range_->HasCachedBytes()) return OnCacheReadError(ERR_CACHE_READ_FAILURE, false);
        range_->CacheReadDone(result);
        // This segment is used up, and the next one may have to come from the network. In kRead
        // the 0 goes to the caller as the end.
        if (result == 0 && mode_ == kReadWrite) next_ = &Transaction::DoStartPartialCacheValidation;
        return result;
    }
    read_offset_ += result;
    if (result == 0) LeaveEntry(true);
    return result;
}

// To be called before changing the headers of response_. The reference belongs to the new copy,
// and a later call puts another in its place.
HttpResponseHeaders& HttpCache::Transaction::OwnResponseHeaders() {
    response_.headers = std::make_shared<HttpResponseHeaders>(*response_.headers);  // others may hold the old ones
    return *response_.headers;
}

}  // namespace net

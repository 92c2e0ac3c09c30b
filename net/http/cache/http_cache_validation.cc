// What a request's headers mean to the cache, whether a stored response may be used, and whether the network's answer fits to it.
#include "net/http/cache/http_cache_transaction.h"
#include "net/http/http_text.h"
#include "net/runtime/metrics/histogram_site.h"
#include "platform/base/format.h"

namespace net {
namespace {

/// Headers that ask for more than a flag could say. The first that is there counts.
constexpr struct {
    std::string_view name, value;  // empty: any
    int load_flag;
} kHeaderRules[] = {
    {"if-unmodified-since", "", LOAD_DISABLE_CACHE},
    {"if-match", "", LOAD_DISABLE_CACHE},
    {"if-range", "", LOAD_DISABLE_CACHE},
    {"cache-control", "no-cache", LOAD_BYPASS_CACHE},
    {"pragma", "no-cache", LOAD_BYPASS_CACHE},
    {"cache-control", "max-age=0", LOAD_VALIDATE_CACHE},
};

/// Headers by which a caller validates what he has himself, and what they are compared with.
constexpr struct {
    std::string_view request_header, response_header;
} kValidators[] = {{"if-modified-since", "last-modified"}, {"if-none-match", "etag"}};

constexpr size_t kETagValidator = 1;

constexpr Duration kPrefetchReuse = std::chrono::minutes(5);  // without validation

const HistogramSite kExternallyConditionalized = HistogramSite::Enumeration("HttpCache.ExternallyConditionalized", 3);

bool HasListValue(std::string_view header, std::string_view value) {
    for (ValuesIterator values(header); values.Next();)
        if (EqualsIgnoringAsciiCase(values.Value(), value)) return true;
    return false;
}

}  // namespace

void HttpCache::Transaction::SetRequest(const HttpRequestInfo& request) {
    caller_request_ = &request;
    request_ = request;
    effective_load_flags_ = request.load_flags;
    const HttpRequestHeaders& headers = request.extra_headers;
    bool is_special = headers.HasHeader("Range");
    for (const auto& [name, value, load_flag] : kHeaderRules) {
        std::string text;
        if (!headers.FindHeaderValue(name, text) || (!value.empty() && !HasListValue(text, value))) continue;
        effective_load_flags_ |= load_flag;
        is_special = true;
        break;
    }
    bool is_malformed = false;
    for (size_t i = 0; i < std::size(kValidators); ++i) {
        if (!headers.FindHeaderValue(kValidators[i].request_header, external_validators_[i])) continue;
        has_external_validators_ = true;
        is_malformed = is_malformed || external_validators_[i].empty();
    }
    if (is_special || has_external_validators_)
        net_log_.LogEventWithParameters(NetLogEventType::HTTP_CACHE_CALLER_REQUEST_HEADERS,
                                        [&](NetLogDetailLevel level) { return headers.MakeLogParameters("", level); });

    if (headers.HasHeader("Range") && has_external_validators_) {
        LogWarning("Byte ranges AND validation headers found.");
        effective_load_flags_ |= LOAD_DISABLE_CACHE;
    }
    if (is_malformed) {
        LogWarning("Multiple or malformed validation headers found.");
        effective_load_flags_ |= LOAD_DISABLE_CACHE;
    }
    if (headers.HasHeader("Range") && !(effective_load_flags_ & LOAD_DISABLE_CACHE)) SetUpRange();
}

void HttpCache::Transaction::SetUpRange() {
    access_.Note(CacheAccessRecord::kNotCovered);
    auto range = std::make_unique<RangeRequestTracker>();
    if (request_.method != "GET" || !range->StartFromRequestHeaders(request_.extra_headers)) {
        LogRecord(LogSeverity(-1)) << "Invalid byte range found.";
        effective_load_flags_ |= LOAD_DISABLE_CACHE;
        return;
    }
    request_.extra_headers.DropHeader("Range");
    range->KeepExtraHeaders(request_.extra_headers);
    range_ = std::move(range);
}

// ---- May the stored response be used?

bool HttpCache::Transaction::MatchesVary() const {
    return !response_.vary_data.is_valid() || response_.vary_data.DigestMatches(request_, *response_.headers);
}

HttpResponseHeaders::ValidationNeed HttpCache::Transaction::RequiresValidation() {
    using Need = HttpResponseHeaders::ValidationNeed;
    const HttpResponseHeaders& headers = *response_.headers;
    const Time now = Time::Now();
    if (!MatchesVary()) {
        vary_mismatch_ = true;
        return Need::kSynchronous;
    }
    if (effective_load_flags_ & LOAD_PREFERRING_CACHE) return Need::kNone;
    if (response_.prefetched_unused && !(effective_load_flags_ & LOAD_PREFETCH) &&
        headers.ComputeCurrentAge(response_.request_time, response_.response_time, now) < kPrefetchReuse)
        return Need::kNone;
    if (effective_load_flags_ & LOAD_VALIDATE_CACHE) return Need::kSynchronous;
    const Need need = headers.ValidationNeeded(response_.request_time, response_.response_time, now);
    return need == Need::kAsynchronous && request_.method != "GET" && request_.method != "HEAD" ? Need::kSynchronous : need;
}

int HttpCache::Transaction::BeginPartialCacheValidation() {
    if (response_.headers->response_code() != 206 && !range_ && !is_truncated_) return BeginCacheValidation();
    access_.Note(CacheAccessRecord::kNotCovered);
    if (request_.method == "HEAD") return BeginCacheValidation();
    if (!range_) {  // all is wanted, but only parts are there
        range_ = std::make_unique<RangeRequestTracker>();
        range_->KeepExtraHeaders(request_.extra_headers);
        if (is_truncated_) return ValidateEntryHeadersAndContinue();
    }
    next_ = &Transaction::DoCacheQueryDataComplete;
    return disk_entry().ReadyForSparseIO(StepCallback());
}

int HttpCache::Transaction::ValidateEntryHeadersAndContinue() {
    if (!range_->LoadStoredHeaders(*response_.headers, disk_entry(), is_truncated_)) return RestartPartialRequest();
    if (response_.headers->response_code() == 206) is_sparse_ = true;
    if (!range_->CheckRequestedRange()) {
        if (!range_requested_) return RestartPartialRequest();  // the stored sizes contradict each other
        is_range_unusable_ = true;
    }
    return GoOn(&Transaction::DoStartPartialCacheValidation);
}

int HttpCache::Transaction::BeginCacheValidation() {
    bool skip = RequiresValidation() == HttpResponseHeaders::ValidationNeed::kNone;
    if (request_.method == "HEAD" && (is_truncated_ || response_.headers->response_code() == 206)) {
        if (skip) return SetUpEntryForRead();
        LeaveEntry(true);
        return SendWithoutCache();
    }
    if (is_truncated_) {
        access_.Note(CacheAccessRecord::kNotCovered);
        skip = !range_->IsInitialValidation();
    }
    if (range_ && (is_sparse_ || is_truncated_) && (!range_->SegmentIsCached() || is_range_unusable_)) skip = false;
    if (skip) {
        access_.Note(CacheAccessRecord::kEntryUsed);
        return SetUpEntryForRead();
    }
    if (!ConditionalizeRequest()) {
        conditionalize_failed_ = true;
        access_.Note(CacheAccessRecord::kEntryCantConditionalize);
        if (range_) return RestartPartialRequest();
    }
    return GoOn(&Transaction::DoSendRequest);
}

/// Makes it a question whether the stored response is still good. False when there is nothing to ask by.
bool HttpCache::Transaction::ConditionalizeRequest() {
    const HttpResponseHeaders& stored = *response_.headers;
    if (stored.response_code() != 200 && stored.response_code() != 206) return false;
    std::string etag, last_modified;
    if (stored.http_version() > HttpVersion::k1_0) stored.FirstHeaderValue("etag", etag);
    if (!vary_mismatch_) stored.FirstHeaderValue("last-modified", last_modified);
    const bool fetches_gap = range_ && !range_->SegmentIsCached();
    const bool use_if_range = fetches_gap && !is_range_unusable_;
    if (use_if_range && etag.starts_with("W/")) etag.clear();  // a weak one never matches there
    if (etag.empty() && last_modified.empty()) return false;

    HttpRequestHeaders& headers = request_.extra_headers;
    if (!use_if_range) {
        const auto window = stored.ComputeFreshness(response_.response_time);
        const Duration age = stored.ComputeCurrentAge(response_.request_time, response_.response_time, Time::Now());
        if (window.staleness > Duration())
            headers.PutHeader("Resource-Freshness",
                              dulm::format("max-age=%lld,stale-while-revalidate=%lld,age=%lld", window.freshness.InSeconds(),
                                           window.staleness.InSeconds(), age.InSeconds()));
    }
    if (!etag.empty()) {
        headers.PutHeader(use_if_range ? "If-Range" : "If-None-Match", etag);
        if (fetches_gap) return true;  // a part takes only one validator
    }
    if (!last_modified.empty()) headers.PutHeader(use_if_range ? "If-Range" : "If-Modified-Since", last_modified);
    return true;
}

int HttpCache::Transaction::SetUpEntryForRead() {
    network_.End();
    if (range_ && (is_truncated_ || is_sparse_ || !is_range_unusable_)) return GoOn(&Transaction::DoPartialHeadersReceived);
    range_ = nullptr;
    cache_->ConvertWriterToReader(entry_);
    mode_ = kRead;
    if (request_.method == "HEAD" && response_.headers->response_code() == 206) {
        response_.headers->DropHeader("Content-Range");
        response_.headers->SetStatusLine("HTTP/1.1 200 OK");
    }
    return GoOn(&Transaction::DoPartialHeadersReceived);
}

/// The caller validates what he has himself. The entry can learn from the answer if it holds the same.
int HttpCache::Transaction::BeginExternallyConditionalizedRequest() {
    for (size_t i = 0; i < std::size(kValidators) && entry_; ++i) {
        if (external_validators_[i].empty()) continue;
        std::string stored;
        response_.headers->FirstHeaderValue(kValidators[i].response_header, stored);
        if (response_.headers->response_code() == 200 && !is_truncated_ && stored == external_validators_[i]) continue;
        access_.Note(CacheAccessRecord::kNotCovered);
        LeaveEntry(true);
    }
    enum { kNeededValidation, kWasFresh, kIsAnother };
    const bool is_fresh = RequiresValidation() == HttpResponseHeaders::ValidationNeed::kNone;
    if (vary_mismatch_ && external_validators_[kETagValidator].empty()) LeaveEntry(true);  // a date doesn't tell variants apart
    kExternallyConditionalized.Add(!entry_ ? kIsAnother : is_fresh ? kWasFresh : kNeededValidation);
    return GoOn(&Transaction::DoSendRequest);
}

// ---- Does the answer fit to what is stored?

/// Some servers take no notice of the question whether the resource is still the same.
bool HttpCache::Transaction::IsOfStoredVersion(const HttpResponseHeaders& headers) const {
    if (!is_sparse_ && !is_truncated_) return true;  // nothing is stored
    for (const char* name : {"etag", "last-modified"}) {
        std::string stored, received;
        if (response_.headers->FirstHeaderValue(name, stored) && headers.FirstHeaderValue(name, received)) return stored == received;
    }
    return true;
}

/// False: it doesn't, and the request has to be sent again as the caller made it.
bool HttpCache::Transaction::ValidatePartialResponse() {
    is_handling_partial_reply_ = false;
    if (!entry_ || request_.method != "GET") return true;
    HttpResponseHeaders& headers = *network_response_->headers;
    const int code = headers.response_code();
    if (is_range_unusable_) {
        if (code == 304) range_->RewriteResponseHeaders(headers, false);
        if (code == 200 || code == 206)
            DoomPartialEntry(true);
        else
            IgnoreRangeRequest();
        return true;
    }
    if (!range_) {
        if (code == 206) IgnoreRangeRequest();
        return true;
    }

    bool is_changed = code == 200 || code == 206 || code == 416;
    if (range_->SegmentIsCached()) {
        if (code == 304 && range_->AcceptNetworkHeaders(headers)) return true;
    } else {
        is_handling_partial_reply_ = code == 206 && IsOfStoredVersion(headers) && range_->AcceptNetworkHeaders(headers);
        if (is_handling_partial_reply_) return true;
        const bool can_be_stored = code == 200 || (!is_truncated_ && code != 304 && code != 416);
        if (!is_reading_ && !is_sparse_ && code != 206 && can_be_stored) {
            range_ = nullptr;
            is_truncated_ = false;
            return true;
        }
        is_changed = is_changed || is_truncated_;
    }
    if (!is_changed) {
        IgnoreRangeRequest();
        return true;
    }
    access_.Note(CacheAccessRecord::kNotCovered);
    const bool has_parts = is_sparse_ || is_truncated_;
    if (!is_reading_ && mode_ != kWrite && (has_parts || code != 200)) {  // it answers what was stored, not what the caller asks
        ResetPartialState(true);
        return false;
    }
    if (has_parts) LogWarning("Failed to revalidate partial entry");
    DoomPartialEntry(true);
    return true;
}

int HttpCache::Transaction::RestartPartialRequest() {
    net_log_.LogEvent(NetLogEventType::HTTP_CACHE_RESTART_PARTIAL_REQUEST);
    ResetPartialState(!range_requested_);
    mode_ = kWrite;
    return GoOn(&Transaction::DoCreateEntry);
}

/// Back to what the caller asked for.
void HttpCache::Transaction::ResetPartialState(bool delete_range) {
    range_->BuildRestartHeaders(request_.extra_headers);
    DoomPartialEntry(delete_range);
    if (delete_range) return;
    range_ = std::make_unique<RangeRequestTracker>();
    if (range_->StartFromRequestHeaders(request_.extra_headers))
        range_->KeepExtraHeaders(request_.extra_headers);
    else
        range_ = nullptr;
}

void HttpCache::Transaction::DoomPartialEntry(bool delete_range) {
    if (entry_) cache_->Doom(*entry_);
    LeaveEntry(false);
    is_truncated_ = is_sparse_ = false;
    if (delete_range) range_ = nullptr;
}

void HttpCache::Transaction::IgnoreRangeRequest() {
    access_.Note(CacheAccessRecord::kNotCovered);
    LeaveEntry(mode_ != kWrite);
    range_ = nullptr;
}

}  // namespace net

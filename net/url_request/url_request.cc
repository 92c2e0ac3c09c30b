/*
 * Drives one fetch from its start to its end, between a job that does the work, a network delegate
 * that may veto or divert it, and the delegate it works for. Start asks for a verdict, StartJob
 * hands the settings to a job, and the job reports back through redirects, headers, questions and
 * body bytes. A redirect or an interception drops the job and starts another within the same
 * request, while the URL chain and the completion flag carry on. Cancelling and completing meet in
 * ReportCompletion, which tells the network delegate once.
 */
#include "net/url_request/url_request.h"

#include <atomic>

#include "net/base/network_delegate.h"
#include "net/dns/network_change_notifier.h"
#include "net/http/transport_security/transport_security_state.h"
#include "net/url/credential_sharing.h"
#include "net/url_request/jobs/synthetic_jobs.h"
#include "net/url_request/request_job_factory.h"
#include "net/url_request/url_request_context.h"
#include "net/url_request/url_request_job.h"
#include "platform/dispatch/process.h"

namespace net {

using AuthVerdict = NetworkDelegate::AuthVerdict;

static uint64_t NextRequestIdentifier() {
    struct Counter : dulm::NSObject {
        std::atomic<uint64_t> last = 0;
    };
    // Atomic, so that requests made on different threads can't draw the same number. The first one
    // gets 1.
    return ++dulm::shared<Counter>().last;
}

void RequestDelegate::CredentialsWanted(URLRequest* request, const AuthChallengeInfo&) { request->ProceedWithoutCredentials(); }

void RequestDelegate::ClientCertificateWanted(URLRequest* request, const SSLCertRequestInfo&) {
    request->AbortWithError(ERR_SSL_CLIENT_AUTH_CERT_NEEDED);
}

void RequestDelegate::CertificateErrorSeen(URLRequest* request, const SSLInfo&, bool) { request->Abort(); }

// StartJob compares the result with the referrer it was given, so this also defines which
// referrers are allowed to go out. From a secure page to an insecure one of another origin, the
// first two policies give nothing, the third still gives the origin, and the last the full URL.
QURL RedirectReferrerFor(ReferrerPolicy policy, std::string_view referrer, const QURL& destination) {
    const QURL source = QURL::FromText(referrer);
    const bool becomes_insecure = source.IsSecureScheme() && !destination.IsSecureScheme();
    const bool is_same_origin = source.OriginOnly() == destination.OriginOnly();
    switch (policy) {
        case ReferrerPolicy::kClearOnSecureToInsecure:
            return becomes_insecure ? QURL() : source;
        case ReferrerPolicy::kReduceGranularityAcrossOrigins:
            if (is_same_origin) return source;
            return becomes_insecure ? QURL() : source.OriginOnly();
        case ReferrerPolicy::kOriginOnlyAcrossOrigins:
            return is_same_origin ? source : source.OriginOnly();
        case ReferrerPolicy::kNeverClear:
            return source;
    }
    return QURL();
}

/// Without a password, unless the log's observer may see it.
static std::string DescribeURL(const QURL& url, NetLogDetailLevel level = {}) {
    // An invalid URL can't be taken apart to strip it, so it is shown as it stands.
    return level.IncludesCredentials() || !url.IsValid() ? url.PossiblyInvalidSpec() : url.SpecWithoutCredentialsAndRef();
}

URLRequest::URLRequest(const QURL& url, PriorityLevel priority, RequestDelegate* delegate, URLRequestContext* context,
                       NetworkDelegate* network_delegate)
    : context_(context),
      network_delegate_(network_delegate ? network_delegate : context->network_delegate),
      net_log_(BoundNetLog::Create(context->net_log, NetLogSourceType::URL_REQUEST)),
      url_chain_{url},
      delegate_(delegate),
      priority_(priority),
      identifier_(NextRequestIdentifier()) {
    // The context keeps a plain pointer, which the destructor takes out again; the context must
    // therefore outlive the request.
    context_->live_requests_.insert(this);
    net_log_.LogBegin(NetLogEventType::REQUEST_ALIVE);
}

URLRequest::~URLRequest() {
    // Cancelling comes first, while the job is still attached: it has to be terminated, and the
    // network delegate is told at completion whether there was one. The destroyed hook follows, so
    // it sees a request that has already ended.
    Cancel(ERR_ABORTED, {});
    if (network_delegate_) {
        network_delegate_->RunRequestDestroyedHook(this);
        if (job_) job_->RequestDestroyed();
    }
    if (job_) DetachJob();
    context_->live_requests_.erase(this);
    // A cancelled request is logged as OK here; an error shows up for a failed one.
    net_log_.LogEndWithErrorParameter(NetLogEventType::REQUEST_ALIVE, status_.state == RequestStatus::FAILED ? status_.error : OK);
}

void URLRequest::AssignReferrer(std::string_view referrer) {
    const QURL url = QURL::FromText(referrer);
    // Text that doesn't parse as a URL is kept unchanged; StartJob then weighs it against the
    // policy.
    referrer_ = url.IsValid() ? url.AsReferrer().SpecOrEmpty() : std::string(referrer);
}

void URLRequest::AddExtraHeader(std::string_view name, std::string_view value, bool overwrite) {
    if (overwrite)
        extra_headers_.PutHeader(name, value);
    else
        extra_headers_.PutHeaderIfAbsent(name, value);
}

void URLRequest::StoreLoadFlags(int flags) {
    load_flags_ = flags;
    // Raised at once, and from then on ChangePriority turns down anything but HIGHEST, as long as
    // the flag is set.
    if (flags & LOAD_IGNORE_LIMITS) ChangePriority(HIGHEST);
}

void URLRequest::ChangePriority(PriorityLevel priority) {
    if (priority == priority_ || (load_flags_ & LOAD_IGNORE_LIMITS && priority != HIGHEST)) return;
    priority_ = priority;
    // Before there is a job, storing the value is enough, because StartJob passes it on.
    if (!job_) return;
    net_log_.LogEventWithParameters(NetLogEventType::URL_REQUEST_SET_PRIORITY, NetLog::MakeIntParameterCallback("priority", priority));
    job_->ChangePriority(priority);
}

// Start.

void URLRequest::Start() {
    NoteStartTime();
    if (!network_delegate_) return StartJob(RequestJobRouter::JobFor(this, nullptr));
    BeginDelegateCall();
    // Set before the call, because the network delegate may cancel the request from inside it.
    // AbortWithError then clears the flag, and the verdict that still comes back finds nothing to
    // do.
    awaits_verdict_ = true;
    // Bound to a weak pointer, so an answer that arrives after the request is destroyed goes
    // nowhere.
    const CompletionCallback callback = weak_maker_.GetWeakPtr().Bind([this](int result) { BeforeRequestVerdict(result); });
    const int result = network_delegate_->OnBeforeURLRequest(this, callback, &delegate_redirect_url_);
    if (result != ERR_IO_PENDING) BeforeRequestVerdict(result);
}

void URLRequest::NoteStartTime() {
    response_info_.request_time = Time::Now();
    load_timing_ = {.request_start_time = response_info_.request_time, .request_start = TimeTicks::Now()};
}

void URLRequest::BeforeRequestVerdict(int result) {
    if (!std::exchange(awaits_verdict_, false)) return;  // it was cancelled meanwhile
    EndDelegateCall();
    // Taken out and emptied, as a redirect runs Start again and must not find the previous hop's
    // destination.
    const QURL destination = std::exchange(delegate_redirect_url_, {});
    if (result != OK) {
        LogDelegateCancelled();
        // The refusal travels through a job, so the delegate hears of it the same way as of any
        // other failure.
        StartJob(std::make_shared<FailingRequestJob>(this, network_delegate_, result));
    } else if (!destination.IsEmpty()) {
        // A 307 keeps the method and the body, so a diverted POST stays a POST.
        StartJob(std::make_shared<InternalRedirectJob>(this, network_delegate_, destination, 307, "Delegate"));
    } else {
        StartJob(RequestJobRouter::JobFor(this, network_delegate_));
    }
}

// Any earlier job must have been detached by now. The new one gets its headers, priority and
// upload stream before it starts; the stream is passed as a plain pointer and stays owned by the
// request.
void URLRequest::StartJob(std::shared_ptr<URLRequestJob> job) {
    net_log_.LogBeginWithParameters(NetLogEventType::URL_REQUEST_START_JOB, [this](NetLogDetailLevel level) {
        DictValue parameters;
        parameters.Set("url", DescribeURL(Url(), level));
        parameters.Set("method", method_);
        parameters.Set("load_flags", load_flags_);
        parameters.Set("priority", PriorityLevelName(priority_));
        if (upload_stream_ && upload_stream_->Identifier() >= 0) parameters.Set("upload_id", std::to_string(upload_stream_->Identifier()));
        return parameters;
    });
    job_ = job;
    job->ApplyExtraHeaders(extra_headers_);
    job->ChangePriority(priority_);
    if (upload_stream_) job->AttachUploadStream(upload_stream_.get());
    is_pending_ = true;
    is_redirecting_ = false;
    response_info_.from_cache = false;

    const QURL referrer = QURL::FromText(referrer_);
    // A referrer that the policy would have changed is dropped whole, not trimmed. Under the
    // default policy, a secure referrer for an insecure URL yields an empty one, which differs, so
    // it is cleared. The network delegate may then fail the request instead; if it doesn't, the
    // job starts without a referrer.
    if (referrer != RedirectReferrerFor(referrer_policy_, referrer_, Url())) {
        referrer_.clear();
        if (network_delegate_ && network_delegate_->MustCancelForReferrer(*this, Url(), referrer)) {
            LogDelegateCancelled();
            // The job just set up was never started, yet it has to be detached before the failing
            // one can take its place.
            ResetForNewJob();
            return StartJob(std::make_shared<FailingRequestJob>(this, network_delegate_, ERR_BLOCKED_BY_CLIENT));
        }
    }
    job->Start();
}

// Needs a job, which DetachJob uses unchecked. The URL chain, the redirect budget and the
// completion flag are left alone, since they belong to the whole request.
void URLRequest::ResetForNewJob() {
    net_log_.LogEnd(NetLogEventType::URL_REQUEST_START_JOB);
    DetachJob();
    response_info_ = {};
    // Must follow the clearing of the response info, because it writes the request time into it.
    NoteStartTime();
    status_ = {};
    is_pending_ = false;
    proxy_server_ = {};
}

void URLRequest::DetachJob() {
    job_->Terminate();
    // The job is shared, so letting go of the pointer may not destroy it. Its way back to the
    // request has to be cut first.
    job_->DetachFromRequest();
    job_.reset();
}

// Redirects.

void URLRequest::RedirectPending(const RedirectRecord& redirect, bool& defer) {
    is_redirecting_ = true;
    if (auto job = RequestJobRouter::InterceptRedirect(this, network_delegate_, redirect.new_url)) {
        ResetForNewJob();
        StartJob(std::move(job));
    } else if (delegate_) {
        BeginDelegateCall();
        // The delegate may have destroyed the request by the time this returns, so nothing of it
        // may be touched afterwards. The delegate call stays open in the log until the redirect is
        // taken or the request is cancelled.
        delegate_->RedirectArrived(this, redirect, defer);
    }
}

// Errors are returned before anything is reset, so the current job is still in place to report
// them. The redirect hook runs even for a redirect that is then turned down.
int URLRequest::TakeRedirect(const RedirectRecord& redirect) {
    EndDelegateCall();
    net_log_.LogEventWithParameters(NetLogEventType::URL_REQUEST_REDIRECTED, [&](NetLogDetailLevel level) {
        DictValue parameters;
        parameters.Set("location", DescribeURL(redirect.new_url, level));
        return parameters;
    });
    if (network_delegate_) network_delegate_->RunBeforeRedirectHook(this, redirect.new_url);
    // The budget starts at 20, so twenty redirects are followed and the 21st fails.
    if (redirect_budget_ < 1) return ERR_TOO_MANY_REDIRECTS;
    if (!redirect.new_url.IsValid()) return ERR_INVALID_URL;
    // Read before the reset, which drops the job that knows it. Once a job has sent something, its
    // figure stands and later hops don't overwrite it.
    if (final_upload_progress_.position == 0) final_upload_progress_ = job_->UploadPosition();
    ResetForNewJob();

    if (redirect.new_method != method_) {
        for (const char* name : kHeadersOfBody) extra_headers_.DropHeader(name);
        // Freed only now that the old job, which was handed a plain pointer to it, is detached.
        upload_stream_.reset();
        method_ = redirect.new_method;
    }
    // This and the credentials check compare against the URL being left, so both must come before
    // the new one joins the chain.
    const bool is_same_origin = redirect.new_url.OriginOnly() == Url().OriginOnly();
    if (!is_same_origin && extra_headers_.HasHeader("Origin")) extra_headers_.PutHeader("Origin", "null");
    if (!MayShareCredentials(Url(), redirect.new_url))
        for (const char* name : kCredentialHeaders) extra_headers_.DropHeader(name);
    referrer_ = redirect.new_referrer;
    first_party_url_ = redirect.new_first_party_url;
    url_chain_.push_back(redirect.new_url);
    --redirect_budget_;
    Start();
    return OK;
}

// The response.

/// From when the connection was used to when this request waited for it: what happened before the request is none of its time.
static void ClipToRequest(LoadTimingInfo& timing) {
    const auto clip = [](TimeTicks& start, TimeTicks& end, TimeTicks earliest) {
        // A null start means that the phase didn't take place, and it has to stay that way.
        if (start.IsNull()) return;
        start = std::max(start, earliest);
        end = std::max(end, earliest);
    };
    // With a request start of 100 and no proxy lookup, DNS from 80 to 90 becomes 100 to 100, and a
    // connect from 90 to 110 becomes 100 to 110. If a proxy lookup ended at 105, the connect would
    // begin at 105.
    TimeTicks earliest = timing.request_start;
    if (!timing.proxy_resolve_start.IsNull()) {
        clip(timing.proxy_resolve_start, timing.proxy_resolve_end, earliest);
        earliest = timing.proxy_resolve_end;
    }
    ConnectTiming& connect = timing.connect_timing;
    clip(connect.dns_start, connect.dns_end, earliest);
    clip(connect.connect_start, connect.connect_end, earliest);
    clip(connect.ssl_start, connect.ssl_end, earliest);
}

void URLRequest::HeadersArrived() {
    if (!job_) return;
    LoadTimingInfo timing;
    job_->FillLoadTiming(timing);
    // The job's figures replace the whole record, so the request's own start is carried over
    // first; clipping needs it.
    timing.request_start_time = load_timing_.request_start_time;
    timing.request_start = load_timing_.request_start;
    ClipToRequest(timing);
    load_timing_ = timing;
}

void URLRequest::ResponseReady() {
    net_log_.LogEndWithErrorParameter(NetLogEventType::URL_REQUEST_START_JOB, status_.IsSuccess() ? OK : status_.error);
    if (auto job = RequestJobRouter::InterceptResponse(this, network_delegate_)) {
        ResetForNewJob();
        return StartJob(std::move(job));
    }
    if (!delegate_) return;
    if (!status_.IsSuccess())
        ReportCompletion();
    else if (network_delegate_ && !has_reported_completion_)
        network_delegate_->RunResponseStartedHook(this);
    BeginDelegateCall();
    // Noted before the call, since the delegate may destroy the request in it. After a failure,
    // BodyBytesReady then stays silent towards the delegate.
    has_told_end_ = !status_.IsSuccess();
    delegate_->ResponseBegun(this);
}

bool URLRequest::ReadBody(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) {
    bytes_read = 0;
    // Coming back to read is what ends the delegate's turn that began with ResponseBegun.
    EndDelegateCall();
    if (!job_ || job_->is_done()) return false;
    // Nothing asked for, or a request that has already failed, gives true with 0 bytes. The status
    // tells that apart from the end of the body.
    if (size == 0 || !status_.IsSuccess()) return true;
    const bool is_read = job_->ReadBodyBytes(std::move(buffer), size, bytes_read);
    if (is_read && bytes_read == 0) {
        // The caller learns of the end from this return value, so BodyReadDone must not repeat it.
        has_told_end_ = true;
        if (status_.IsSuccess()) ReportCompletion();
    }
    return is_read;
}

void URLRequest::BodyBytesReady(int bytes) {
    // Completion is reported even if the delegate already knows the end, and ReportCompletion
    // sorts out repeats. Bytes from the cache don't count as received data.
    if (bytes <= 0)
        ReportCompletion();
    else if (!response_info_.from_cache)
        NetworkChangeNotifier::NotifyDataReceived(*this, bytes);
    if (!delegate_ || has_told_end_) return;
    has_told_end_ = bytes <= 0;
    delegate_->BodyReadDone(this, bytes);
}

// The end.

void URLRequest::AbortWithError(int error, const SSLInfo& ssl_info) {
    Cancel(error, ssl_info);
    // While a verdict is awaited there is no job. The flag is cleared as well, so that a late
    // verdict can't start one.
    if (!std::exchange(awaits_verdict_, false)) return;
    job_ = std::make_shared<FailingRequestJob>(this, network_delegate_, error);  // there was none yet that could tell the delegate
    job_->Terminate();
}

void URLRequest::Cancel(int error, const SSLInfo& ssl_info) {
    EndDelegateCall();
    // The first error stands: aborting a request that has already failed or been cancelled changes
    // neither its status nor its SSL info.
    if (status_.IsSuccess()) {
        status_ = {RequestStatus::CANCELED, error};
        response_info_.ssl_info = ssl_info;
        if (!has_reported_completion_) net_log_.LogEventWithErrorParameter(NetLogEventType::CANCELLED, error == ERR_ABORTED ? OK : error);
    }
    // Has to come before ReportCompletion, which clears the pending flag. That same flag keeps a
    // second cancel from terminating the job again.
    if (is_pending_ && job_) job_->Terminate();
    ReportCompletion();
}

void URLRequest::ReportCompletion() {
    is_pending_ = false;
    is_redirecting_ = false;
    // The flag is set even without a network delegate and isn't reset for a new job, so it counts
    // once per request, not per hop.
    if (!std::exchange(has_reported_completion_, true) && network_delegate_) network_delegate_->OnCompleted(this, job_ != nullptr);
}

// Questions.

void URLRequest::CredentialsRequired(std::shared_ptr<AuthChallengeInfo> challenge) {
    // The challenge and the credentials are kept as members, because the network delegate may hold
    // on to them until it answers through the callback.
    auth_challenge_ = std::move(challenge);
    if (!network_delegate_) return CredentialsVerdict(AuthVerdict::kNoAction);
    BeginDelegateCall();
    const auto callback = weak_maker_.GetWeakPtr().Bind([this](AuthVerdict verdict) { CredentialsVerdict(verdict); });
    const AuthVerdict verdict = network_delegate_->RunAuthRequiredHook(this, *auth_challenge_, callback, &auth_credentials_);
    if (verdict != AuthVerdict::kPending) CredentialsVerdict(verdict);
}

void URLRequest::CredentialsVerdict(AuthVerdict verdict) {
    EndDelegateCall();
    const AuthCredentials credentials = std::exchange(auth_credentials_, {});
    // Taking the challenge out makes a second verdict harmless, as it finds none. The local
    // pointer also keeps it alive should the delegate destroy the request while looking at it.
    const std::shared_ptr<AuthChallengeInfo> challenge = std::exchange(auth_challenge_, nullptr);
    if (!challenge || !status_.IsSuccess()) return;  // it was cancelled meanwhile
    if (verdict == AuthVerdict::kSetCredentials)
        SupplyCredentials(credentials);
    else if (verdict == AuthVerdict::kCancel)
        ProceedWithoutCredentials();
    else if (delegate_)
        delegate_->CredentialsWanted(this, *challenge);
}

// An answer that comes after the end changes nothing.

void URLRequest::SupplyCredentials(const AuthCredentials& credentials) {
    // The job is used unchecked here and in the next two methods, so they are meant as answers to
    // a question that a job has asked.
    if (status_.IsSuccess()) job_->SupplyCredentials(credentials);
}

void URLRequest::ProceedWithoutCredentials() {
    if (status_.IsSuccess()) job_->CancelAuth();
}

void URLRequest::ContinueDespiteCertError() {
    if (status_.IsSuccess()) job_->ContinueDespiteLastError();
}

void URLRequest::ClientCertificateRequired(const SSLCertRequestInfo& wanted) {
    if (delegate_) delegate_->ClientCertificateWanted(this, wanted);
}

void URLRequest::CertificateErrorArrived(const SSLInfo& ssl_info, bool is_fatal) {
    if (delegate_) delegate_->CertificateErrorSeen(this, ssl_info, is_fatal);
}

void URLRequest::BeforeNetworkStart(bool& defer) {
    // Asked once per request; the jobs that follow a redirect go ahead without asking.
    if (!delegate_ || std::exchange(has_asked_before_network_start_, true)) return;
    BeginDelegateCall();
    const WeakPtr<URLRequest> weak = weak_maker_.GetWeakPtr();
    delegate_->NetworkStartPending(this, defer);
    // The weak pointer is tested first, as the request may be gone. If deferred, the call stays
    // open, and the load state shows that the delegate is being waited for.
    if (weak && !defer) EndDelegateCall();
}

void URLRequest::BeginDelegateCall() {
    is_calling_delegate_ = true;
    net_log_.LogBegin(NetLogEventType::URL_REQUEST_DELEGATE);
}

void URLRequest::EndDelegateCall() {
    // Does nothing when no call is open, so it can be called from any path that might end one.
    if (std::exchange(is_calling_delegate_, false)) net_log_.LogEnd(NetLogEventType::URL_REQUEST_DELEGATE);
}

void URLRequest::LogDelegateCancelled() const {
    const std::string source = "delegate";
    net_log_.LogEventWithParameters(NetLogEventType::CANCELLED, NetLog::MakeStringParameterCallback("source", &source));
}

// What there is to know.

std::string URLRequest::ResponseHeaderValue(std::string_view name) const {
    std::string value;
    if (response_info_.headers) response_info_.headers->CombinedHeaderValue(name, value);
    return value;
}

int URLRequest::ResponseStatusCode() const { return job_ ? job_->ResponseStatusCode() : -1; }

std::string URLRequest::ResponseMimeType() const { return job_ ? job_->ResponseMimeType() : ""; }

std::string URLRequest::ResponseCharset() const { return job_ ? job_->ResponseCharset() : ""; }

UploadProgress URLRequest::UploadPosition() const {
    // After a redirect that took the body away, what was sent before stands.
    return final_upload_progress_.position || !job_ ? final_upload_progress_ : job_->UploadPosition();
}

int64_t URLRequest::RawBodyPosition() const { return job_ ? job_->raw_byte_count() : 0; }

LoadState URLRequest::CurrentLoadState() const {
    // Goes before the job's own state: while the delegate has its turn, the job isn't what holds
    // things up.
    if (is_calling_delegate_) return LoadState::WAITING_FOR_DELEGATE;
    return job_ ? job_->CurrentLoadState() : LoadState::IDLE;
}

bool URLRequest::RefreshesQualityEstimate() const { return load_flags_ & LOAD_MAIN_FRAME; }

DictValue URLRequest::DescribeState() const {
    // Indexed by the status state, so the order must match the enum in RequestStatus.
    constexpr const char* states[] = {"SUCCESS", "IO_PENDING", "CANCELED", "FAILED"};
    DictValue state;
    state.Set("url", DescribeURL(OriginalUrl()));
    // The chain is listed once there has been a redirect; until then it would just repeat the URL
    // above.
    if (url_chain_.size() > 1) {
        ArrayValue urls;
        for (const QURL& url : url_chain_) urls.emplace_back(DescribeURL(url));
        state.Set("url_chain", std::move(urls));
    }
    state.Set("load_flags", load_flags_);
    state.Set("load_state", int(CurrentLoadState()));
    state.Set("method", method_);
    state.Set("has_upload", HasUploadStream());
    state.Set("is_pending", is_pending_);
    state.Set("status", states[status_.state]);
    if (status_.error != OK) state.Set("net_error", status_.error);
    return state;
}

// Turns http into https and ws into wss, leaving the rest of the URL as it is. The target is
// written on success alone, so a caller must look at the result first. A context without a
// security state never asks for an upgrade.
bool URLRequest::SecureUpgradeTarget(QURL& target) const {
    const bool is_http = Url().HasScheme("http");
    if (!is_http && !Url().HasScheme("ws")) return false;
    TransportSecurityState* const security = context_->transport_security_state;
    if (!security || !security->MustUpgradeToHttps(std::string(Url().Part(kHost)))) return false;
    target = Url().WithReplacedParts(URLReplacements().Set(kScheme, is_http ? "https" : "wss"));
    return true;
}

}  // namespace net

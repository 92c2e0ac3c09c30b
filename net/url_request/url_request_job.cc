#include "net/url_request/url_request_job.h"

#include "net/base/network_delegate.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/numbers.h"
#include "net/runtime/task_runner.h"
#include "net/url_request/url_request_context.h"

namespace net {

static const HistogramSite kErrorHasContentMainFrame = HistogramSite::Boolean("Net.ErrorResponseHasContentMainFrame");
static const HistogramSite kErrorHasContentElsewhere = HistogramSite::Boolean("Net.ErrorResponseHasContentNonMainFrame");

URLRequestJob::URLRequestJob(URLRequest* request, NetworkDelegate* network_delegate)
    : request_(request), network_delegate_(network_delegate) {
    if (PowerStateMonitor* const monitor = GetPowerStateMonitor()) monitor->Watch(this);
}

URLRequestJob::~URLRequestJob() {
    if (PowerStateMonitor* const monitor = GetPowerStateMonitor()) monitor->StopWatching(this);
}

void URLRequestJob::Terminate() {
    if (request_) ReportCanceled();
}

void URLRequestJob::PostToSelf(Closure task, TrackedLocation from) {
    const auto run = [weak = weak_from_this(), task = std::move(task)] {
        if (const auto self = weak.lock()) task();
    };
    GetCurrentThreadTaskRunner()->PostTask(run, from);
}

// The response.

bool URLRequestJob::CheckRedirectResponse(QURL& location, int& status_code) const {
    const auto& headers = request_->ParsedResponseHeaders();
    std::string target;
    if (!headers || !headers->IsRedirect(&target)) return false;
    location = request_->Url().ResolveRelative(target);
    status_code = headers->response_code();
    return true;
}

RedirectRecord URLRequestJob::DescribeRedirect(const QURL& location, int status_code) const {
    const std::string& method = request_->method();
    const bool becomes_get = status_code == 303 ? method != "HEAD" : (status_code == 301 || status_code == 302) && method == "POST";
    const QURL& url = request_->Url();
    const bool keeps_fragment = url.IsValid() && url.Has(kRef) && !location.Has(kRef) && KeepsFragmentOnRedirect(location);
    RedirectRecord redirect;
    redirect.status_code = status_code;
    redirect.new_method = becomes_get ? "GET" : method;
    redirect.new_url = keeps_fragment ? location.WithReplacedParts(URLReplacements().Set(kRef, url.Part(kRef))) : location;
    redirect.new_first_party_url = request_->first_party_url();
    redirect.new_referrer = RedirectReferrerFor(request_->referrer_policy_, request_->referrer(), redirect.new_url).SpecOrEmpty();
    return redirect;
}

void URLRequestJob::NotifyHeadersReady() {
    if (!request_ || !request_->delegate_ || has_handled_response_) return;
    const auto self = shared_from_this();
    request_->response_info_.response_time = Time::Now();
    FillResponseInfo(request_->response_info_);
    request_->HeadersArrived();

    QURL location;
    int status_code = 0;
    if (CheckRedirectResponse(location, status_code)) {
        FinishedRedirectBody();
        // Nobody hears of a place where a server may not send them: some delegates go there themselves.
        if (location.IsValid() && !AllowsRedirectTo(location)) return NotifyDone({RequestStatus::FAILED, ERR_UNSAFE_REDIRECT});
        const RedirectRecord redirect = DescribeRedirect(location, status_code);
        bool defer = false;
        request_->RedirectPending(redirect, defer);
        if (!request_) return;
        if (request_->status_.IsSuccess()) {
            if (defer) return;
            const int result = request_->TakeRedirect(redirect);
            if (result != OK) NotifyDone({RequestStatus::FAILED, result});
            return;
        }
    } else if (WantsCredentials()) {
        if (auto challenge = AuthChallenge()) return request_->CredentialsRequired(std::move(challenge));
    }

    has_handled_response_ = true;
    if (request_->status_.IsSuccess()) filter_ = BuildContentFilter();
    if (filter_) {
        request_->net_log().LogEventWithParameters(NetLogEventType::URL_REQUEST_FILTERS_SET, [this](NetLogDetailLevel) {
            DictValue parameters;
            parameters.Set("filters", filter_->DescribeChain());
            return parameters;
        });
    } else if (const std::string length = request_->ResponseHeaderValue("content-length"); !length.empty()) {
        ParseInt64(length, expected_content_size_);
    }
    request_->ResponseReady();
}

void URLRequestJob::NotifyStartFailure(RequestStatus status) {
    if (!request_) return;
    const auto self = shared_from_this();
    has_handled_response_ = true;
    FillResponseInfo(request_->response_info_);
    request_->status_ = status;
    request_->ResponseReady();
}

// The body.

bool URLRequestJob::ReadRawBytes(std::shared_ptr<IOBuffer>, int, int& bytes_read) {
    bytes_read = 0;
    return true;
}

bool URLRequestJob::ReadBodyBytes(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) {
    bytes_read = 0;
    bool is_read;
    if (filter_) {
        filter_output_ = std::move(buffer);
        filter_output_size_ = size;
        is_read = ReadFiltered(bytes_read);
        if (is_read && bytes_read == 0) FinishedReading();
    } else {
        is_read = ReadRaw(std::move(buffer), size, bytes_read);
    }
    if (is_read && bytes_read == 0) NotifyDone({});
    return is_read;
}

bool URLRequestJob::ReadRaw(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) {
    raw_buffer_ = buffer;
    const bool is_read = ReadRawBytes(std::move(buffer), size, bytes_read);
    if (JobStatus().state != RequestStatus::IO_PENDING) NoteRawBytes(bytes_read);
    return is_read;
}

void URLRequestJob::NoteRawBytes(int count) {
    const std::shared_ptr<IOBuffer> buffer = std::exchange(raw_buffer_, nullptr);
    if (count <= 0) return;
    if (!filter_) {
        request_->net_log().LogBytesTransferred(NetLogEventType::URL_REQUEST_JOB_BYTES_READ, count, buffer->data());
        filtered_byte_count_ += count;
    }
    raw_byte_count_ += count;
    if (NetworkQualityMonitor* const monitor = request_->RequestContext()->network_quality_monitor)
        monitor->OnBodyBytesRead(*request_, raw_byte_count_, count);
    NotePacketTimes();
    if (network_delegate_) network_delegate_->RunBytesReadHook(*request_, count);
}

/// Reads raw bytes until the filters make something of them.
bool URLRequestJob::ReadFiltered(int& bytes_read) {
    for (;;) {
        bytes_read = 0;
        if (is_done_) return true;
        if (!filter_output_was_full_ && !filter_->HasPendingInput()) {
            int raw_bytes = 0;
            if (!ReadRaw(filter_->input_buffer(), filter_->input_buffer_size(), raw_bytes)) return false;
            if (raw_bytes < 1) break;
            filter_->AcceptInput(raw_bytes);
        }
        int length = filter_output_size_;
        const ContentFilterStatus status = filter_->ReadDecoded(filter_output_->data(), length);
        if (status == ContentFilterStatus::kFailed) {
            NotifyDone({RequestStatus::FAILED, ERR_CONTENT_DECODING_FAILED});
            return false;
        }
        const bool was_full = std::exchange(filter_output_was_full_, length == filter_output_size_);
        if (length == 0 && (was_full || status == ContentFilterStatus::kWantsInput)) continue;
        if (status == ContentFilterStatus::kFinished) filter_output_was_full_ = false;
        bytes_read = length;
        break;
    }
    if (bytes_read > 0) {
        filtered_byte_count_ += bytes_read;
        request_->net_log().LogBytesTransferred(NetLogEventType::URL_REQUEST_JOB_FILTERED_BYTES_READ, bytes_read, filter_output_->data());
    }
    filter_output_.reset();
    return true;
}

void URLRequestJob::NotifyReadComplete(int bytes_read) {
    if (!request_ || !request_->delegate_) return;
    const auto self = shared_from_this();
    NoteRawBytes(bytes_read);
    if (!request_->status_.IsSuccess()) return;  // NotifyDone tells
    if (filter_) {
        filter_->AcceptInput(bytes_read);
        if (!ReadFiltered(bytes_read)) return;
        if (bytes_read == 0) FinishedReading();
    }
    request_->BodyBytesReady(bytes_read);
}

// The end.

void URLRequestJob::NotifyDone(RequestStatus status) {
    if (std::exchange(is_done_, true) || !request_) return;
    request_->is_pending_ = false;
    if (request_->status_.IsSuccess()) {
        if (status.state == RequestStatus::FAILED) request_->net_log().LogEventWithErrorParameter(NetLogEventType::FAILED, status.error);
        request_->status_ = status;
    }
    if (request_->status_.IsSuccess()) RecordErrorBody();
    PostToSelf([this] { TellFailure(); });
}

void URLRequestJob::TellFailure() {
    if (!request_ || request_->status_.IsSuccess()) return;
    if (std::exchange(has_handled_response_, true))
        request_->BodyBytesReady(-1);
    else
        request_->ResponseReady();
}

/// Whether servers say more about errors than the status code.
void URLRequestJob::RecordErrorBody() const {
    const int code = ResponseStatusCode();
    if (code < 400 || code > 599) return;
    const bool is_main_frame = request_->load_flags() & LOAD_MAIN_FRAME;
    (is_main_frame ? kErrorHasContentMainFrame : kErrorHasContentElsewhere).Add(filtered_byte_count_ != 0);
}

// Of the request.

void URLRequestJob::ForwardCertificateRequest(const SSLCertRequestInfo& wanted) {
    if (request_) request_->ClientCertificateRequired(wanted);
}

void URLRequestJob::ForwardCertificateError(const SSLInfo& ssl_info, bool is_fatal) {
    if (request_) request_->CertificateErrorArrived(ssl_info, is_fatal);
}

void URLRequestJob::ForwardBeforeNetworkStart(bool& defer) {
    if (request_) request_->BeforeNetworkStart(defer);
}

RequestStatus URLRequestJob::JobStatus() const {
    return request_ ? request_->status_ : RequestStatus{RequestStatus::CANCELED, ERR_ABORTED};
}

void URLRequestJob::StoreStatus(RequestStatus status) {
    if (request_) request_->status_ = status;
}

bool URLRequestJob::MayGetCookies(const std::vector<CanonicalCookie>& cookies) const {
    return request_ && (!request_->network_delegate_ || request_->network_delegate_->MayReadCookies(*request_, cookies));
}

bool URLRequestJob::MaySetCookie(const std::string& line, const CookieAccessOptions& options) const {
    return request_ && (!request_->network_delegate_ || request_->network_delegate_->MayStoreCookie(*request_, line, options));
}

bool URLRequestJob::MayUsePrivacyMode() const {
    return request_ && request_->network_delegate_ &&
           request_->network_delegate_->MayUsePrivacyMode(request_->Url(), request_->first_party_url());
}

void URLRequestJob::BeginDelegateCall() {
    if (request_) request_->BeginDelegateCall();
}

void URLRequestJob::EndDelegateCall() {
    if (request_) request_->EndDelegateCall();
}

void URLRequestJob::LogDelegateCancelled() const {
    if (request_) request_->LogDelegateCancelled();
}

void URLRequestJob::RecordProxyServer(const HostPortPair& proxy_server) {
    if (request_) request_->proxy_server_ = proxy_server;
}

void URLRequestJob::StoreReceivedContentLength(int64_t length) {
    if (request_) request_->received_content_length_ = length;
}

}  // namespace net

#include "net/url_request/jobs/http_job.h"

#include "net/base/network_delegate.h"
#include "net/cert/cert_status.h"
#include "net/http/http_text.h"
#include "net/http/session/http_stream_factory_impl.h"
#include "net/http/transport_security/transport_security_state.h"
#include "net/runtime/random.h"
#include "net/url_request/filters/sdch_dictionary_store.h"
#include "net/url_request/jobs/synthetic_jobs.h"
#include "net/url_request/request_job_factory.h"
#include "net/url_request/throttling.h"
#include "net/url_request/url_request_context.h"

namespace net {

constexpr double kSdchHoldbackShare = 0.01;  // of the requests that could name dictionaries: they don't, to compare

const void* WebSocketHandshakeKey() {
    static constexpr char key[] = "WebSocket";
    return key;
}

/// What filters learn of the response. The request may be gone by the time they end.
class URLRequestHttpJob::FilterContext : public ContentFilterContext {
public:
    explicit FilterContext(const URLRequestHttpJob& job) : job_(job) {}

    std::string MimeType() const override { return job_.ResponseMimeType(); }
    QURL RequestURL() const override { return job_.request() ? job_.request()->Url() : QURL(); }
    Time RequestTime() const override { return job_.request() ? job_.request()->response_info().request_time : Time(); }
    bool WasCached() const override { return job_.is_from_cache_; }
    const SdchDictionaryGroup* AdvertisedDictionaries() const override { return job_.advertised_dictionaries_.get(); }
    int64_t BytesReadCount() const override { return job_.raw_byte_count(); }
    int ResponseCode() const override { return job_.ResponseStatusCode(); }
    URLRequestContext* RequestContext() const override { return job_.request() ? job_.request()->RequestContext() : nullptr; }
    void RecordPacketStatistic(SdchPacketStatistic statistic) const override { job_.RecordSdchPacketStats(statistic); }
    const BoundNetLog& EventLog() const override { return job_.request() ? job_.request()->net_log() : no_log_; }

private:
    const URLRequestHttpJob& job_;
    const BoundNetLog no_log_;
};

std::shared_ptr<URLRequestJob> URLRequestHttpJob::MakeJob(URLRequest* request, NetworkDelegate* network_delegate) {
    if (!request->RequestContext()->http_transaction_factory)
        return std::make_shared<FailingRequestJob>(request, network_delegate, ERR_INVALID_ARGUMENT);
    QURL secure_url;
    if (request->SecureUpgradeTarget(secure_url))
        return std::make_shared<InternalRedirectJob>(request, network_delegate, secure_url, 307, "HSTS");
    return std::make_shared<URLRequestHttpJob>(request, network_delegate);
}

URLRequestHttpJob::URLRequestHttpJob(URLRequest* request, NetworkDelegate* network_delegate)
    : URLRequestJob(request, network_delegate), filter_context_(std::make_unique<FilterContext>(*this)) {
    if (ThrottlingRegistry* const registry = request->RequestContext()->throttling_registry)
        throttling_entry_ = registry->EntryForURL(request->Url());
    StartFirstByteClock();
}

URLRequestHttpJob::~URLRequestHttpJob() {
    if (!is_from_cache_) {
        if (is_sdch_experiment_holdback_) RecordSdchPacketStats(SdchPacketStatistic::kExperimentHoldback);
        if (is_sdch_experiment_decode_) RecordSdchPacketStats(SdchPacketStatistic::kExperimentDecode);
    }
    DropFilters();
    MarkDone(DoneCause::kAborted);
}

void URLRequestHttpJob::ChangePriority(PriorityLevel priority) {
    priority_ = priority;
    if (transaction_) transaction_->SetPriority(priority);
}

// ---- The request

void URLRequestHttpJob::Start() {
    const URLRequest& request = *this->request();
    request_info_.url = request.Url();
    request_info_.method = request.method();
    request_info_.load_flags = request.load_flags();
    const bool is_private = request.load_flags() & (LOAD_DO_NOT_SAVE_COOKIES | LOAD_DO_NOT_SEND_COOKIES) || MayUsePrivacyMode();
    request_info_.privacy_mode = is_private ? PrivacyMode::kEnabled : PrivacyMode::kDisabled;

    HttpRequestHeaders& headers = request_info_.extra_headers;
    headers.DropHeader("Referer");
    const QURL referrer = QURL::FromText(request.referrer());
    if (referrer.IsValid()) headers.PutHeader("Referer", referrer.SpecOrEmpty());
    headers.PutHeaderIfAbsent("User-Agent", request.RequestContext()->user_agent_settings.user_agent);
    AddContentNegotiationHeaders();
    LoadCookiesThenStart();
}

void URLRequestHttpJob::AddContentNegotiationHeaders() {
    HttpRequestHeaders& headers = request_info_.extra_headers;
    if (!headers.HasHeader("Accept-Encoding")) {
        const bool takes_sdch = ChooseDictionaries();
        headers.PutHeader("Accept-Encoding", takes_sdch ? "gzip, deflate, sdch" : "gzip, deflate");
        if (advertised_dictionaries_) {
            headers.PutHeader("Avail-Dictionary", advertised_dictionaries_->ClientHashList());
            measures_packets_ = true;
        }
    }
    const std::string& accept_language = request()->RequestContext()->user_agent_settings.accept_language;
    if (!accept_language.empty()) headers.PutHeaderIfAbsent("Accept-Language", accept_language);
}

/// Whether the server may use shared dictionaries. Those that there are for it are named then.
bool URLRequestHttpJob::ChooseDictionaries() {
    SdchDictionaryStore* const store = request()->RequestContext()->sdch_dictionary_store;
    if (!store || request_info_.method == "POST") return false;
    const SdchProblem problem = store->CheckDomainAllowed(request_info_.url);
    if (problem != SdchProblem::OK) {
        ReportSdchProblem(problem);
        return false;
    }
    advertised_dictionaries_ = store->DictionariesForURL(request_info_.url);
    if (!advertised_dictionaries_ || !store->LatencyExperimentAllowed(request_info_.url)) return true;
    measures_packets_ = true;
    is_sdch_experiment_holdback_ = RandDouble() < kSdchHoldbackShare;
    is_sdch_experiment_decode_ = !is_sdch_experiment_holdback_;
    if (is_sdch_experiment_holdback_) advertised_dictionaries_.reset();
    return is_sdch_experiment_decode_;
}

void URLRequestHttpJob::ReportSdchProblem(SdchProblem problem) const {
    if (problem != SdchProblem::DISABLED) ContentFilter::ReportSdchProblem(*filter_context_, problem);
}

void URLRequestHttpJob::StartTransaction() {
    if (!network_delegate()) return StartTransactionInternal();
    BeginDelegateCall();
    const int result = network_delegate()->RunBeforeSendHeadersHook(
        request(), WhileWorking([this](int later) { MaybeStartTransactionInternal(later); }), &request_info_.extra_headers);
    if (result != ERR_IO_PENDING) MaybeStartTransactionInternal(result);
}

void URLRequestHttpJob::MaybeStartTransactionInternal(int result) {
    EndDelegateCall();
    if (result == OK) return StartTransactionInternal();
    LogDelegateCancelled();
    PostToSelf([this, result] {
        if (IsWorking()) NotifyStartFailure({RequestStatus::FAILED, result});
    });
}

void URLRequestHttpJob::StartTransactionInternal() {
    const HttpRequestHeaders& headers = request_info_.extra_headers;
    if (network_delegate()) network_delegate()->RunSendHeadersHook(request(), headers);
    // The cache knows answers by their URLs: what one account is shown must not be there for the next.
    const bool is_personal = headers.HasHeader("Cookie") || headers.HasHeader("Authorization");
    if (is_personal && !(request_info_.load_flags & LOAD_ONLY_FROM_CACHE)) request_info_.load_flags |= LOAD_DISABLE_CACHE;
    const auto callback = [this](int result) { TransactionStarted(result); };
    int result;
    if (transaction_) {
        result = transaction_->RetryWithCredentials(std::exchange(credentials_, {}), callback);
    } else {
        result = request()->RequestContext()->http_transaction_factory->CreateTransaction(priority_, transaction_);
        if (result == OK) result = PrepareTransaction();
        if (result == OK) {
            transaction_start_time_ = TimeTicks::Now();
            result = transaction_->Start(&request_info_, callback, request()->net_log());
        }
    }
    if (result != ERR_IO_PENDING) PostStartResult(result);
}

int URLRequestHttpJob::PrepareTransaction() {
    if (request_info_.url.IsWebSocketScheme()) {
        const auto maker = dynamic_cast<WebSocketStreamCreator*>(request()->Find(WebSocketHandshakeKey()));
        if (!maker) return ERR_DISALLOWED_URL_SCHEME;
        transaction_->SetWebSocketStreamMaker(maker);
    }
    // The transaction waits meanwhile: the answer may be to destroy it, which it can't bear inside the hook.
    transaction_->SetBeforeStreamHook([this](bool& defer) {
        defer = true;
        PostToSelf([this] { AskBeforeNetworkStart(); });
    });
    if (network_delegate()) {
        transaction_->SetProxyHeadersHook([this](const ProxyResolution& proxies, HttpRequestHeaders& headers) {
            network_delegate()->RunProxyHeadersHook(request(), proxies, &headers);
        });
    }
    return throttling_entry_ && throttling_entry_->ShouldRefuse(*request()) ? int(ERR_TEMPORARILY_THROTTLED) : int(OK);
}

void URLRequestHttpJob::AskBeforeNetworkStart() {
    if (!IsWorking()) return;
    bool defer = false;
    ForwardBeforeNetworkStart(defer);
    if (!defer) ResumeBeforeNetwork();
}

void URLRequestHttpJob::ResumeBeforeNetwork() {
    if (transaction_) transaction_->ResumeAfterHook();
}

/// What is known at once is told later, so that nobody is called inside his own call.
void URLRequestHttpJob::PostStartResult(int result) {
    PostToSelf([this, result] { TransactionStarted(result); });
}

// ---- The response

void URLRequestHttpJob::TransactionStarted(int result) {
    RecordTimeToFirstByte();
    if (!IsWorking()) return;
    const HttpResponseInfo* const response = transaction_ ? transaction_->Response() : nullptr;
    headers_received_time_ = TimeTicks::Now();
    StoreStatus({});
    if (result == ERR_SSL_PINNED_KEY_NOT_IN_CERT_CHAIN && response) {
        const auto& report = request()->RequestContext()->report_fraudulent_certificate;
        if (report) report(request_info_.url.HostWithoutBrackets(), response->ssl_info);
    }

    if (result == OK) return AcceptHeaders();
    if (IsCertificateError(result) && response) return ReportCertificateError(result);
    if (result == ERR_SSL_CLIENT_AUTH_CERT_NEEDED && response && response->client_cert_request) {
        const std::shared_ptr<SSLCertRequestInfo> wanted = response->client_cert_request;
        return ForwardCertificateRequest(*wanted);
    }
    response_info_ = response;  // the cache may have had something
    NotifyStartFailure({RequestStatus::FAILED, result});
}

void URLRequestHttpJob::ReportCertificateError(int error) {
    SSLInfo ssl_info = transaction_->Response()->ssl_info;
    bool is_fatal = error == ERR_SSL_PINNED_KEY_NOT_IN_CERT_CHAIN || error == ERR_SSL_WEAK_SERVER_EPHEMERAL_DH_KEY;
    if (is_fatal) {
        ssl_info.cert_status = CertStatusFromNetError(error);
    } else if (TransportSecurityState* const security = request()->RequestContext()->transport_security_state) {
        is_fatal = security->ErrorsAreFatal(std::string(request_info_.url.Part(kHost)));
    }
    ForwardCertificateError(ssl_info, is_fatal);
}

void URLRequestHttpJob::AcceptHeaders() {
    RecordProxyServer(transaction_->Response()->proxy_address);
    override_response_headers_.reset();
    allowed_unsafe_redirect_url_ = {};
    if (!network_delegate()) return SaveResponseCookies(OK);
    BeginDelegateCall();
    const int result =
        network_delegate()->RunHeadersReceivedHook(request(), WhileWorking([this](int later) { SaveResponseCookies(later); }),
                                                   Headers().get(), &override_response_headers_, &allowed_unsafe_redirect_url_);
    if (result != ERR_IO_PENDING) SaveResponseCookies(result);
}

void URLRequestHttpJob::FinishResponseHeaders() {
    response_info_ = transaction_->Response();
    is_from_cache_ = response_info_->from_cache;
    if (throttling_entry_ && !is_from_cache_) throttling_entry_->NoteResponseCode(ResponseStatusCode());
    ApplySecurityHeaders();
    NoteDictionaryOffer();
    if (transaction_->ReadyForAuthRetry()) return RestartWithCredentials({});
    NotifyHeadersReady();
}

void URLRequestHttpJob::ApplySecurityHeaders() {
    const SSLInfo& ssl_info = response_info_->ssl_info;
    TransportSecurityState* const security = request()->RequestContext()->transport_security_state;
    if (!security || !ssl_info.is_valid() || ssl_info.cert_status & CERT_STATUS_ALL_ERRORS || request_info_.url.HostIsIPLiteral()) return;
    const std::string host(request_info_.url.Part(kHost));
    std::string value;
    if (Headers()->FirstHeaderValue("Strict-Transport-Security", value)) security->ApplyHstsHeader(host, value);
    if (Headers()->FirstHeaderValue("Public-Key-Pins", value)) security->ApplyPinsHeader(host, value, ssl_info);
}

void URLRequestHttpJob::NoteDictionaryOffer() {
    const QURL& url = request_info_.url;
    std::string value;
    if (SdchDictionaryStore* const store = request()->RequestContext()->sdch_dictionary_store) {
        const SdchProblem problem = store->CheckDomainAllowed(url);
        if (problem != SdchProblem::OK) {
            ReportSdchProblem(problem);
        } else if (Headers()->FirstHeaderValue("Get-Dictionary", value)) {
            const QURL dictionary_url = url.ResolveRelative(value);
            const SdchProblem offer = dictionary_url.IsValid() ? store->DictionaryOffered(url, dictionary_url) : SdchProblem::OK;
            if (offer != SdchProblem::OK) {
                SdchDictionaryStore::RecordProblem(offer);
                request()->net_log().LogEventWithParameters(NetLogEventType::SDCH_DICTIONARY_ERROR, [&](NetLogDetailLevel) {
                    DictValue parameters;
                    parameters.Set("sdch_problem_code", int32_t(offer));
                    parameters.Set("dictionary_url", dictionary_url.SpecWithoutCredentialsAndRef());
                    return parameters;
                });
            }
        }
    }
    for (size_t i = 0; advertised_dictionaries_ && Headers()->NextHeaderValue(i, "X-Sdch-Encode", value);)
        if (value == "0") advertised_dictionaries_.reset();  // the server says that it hasn't used them
}

const std::shared_ptr<HttpResponseHeaders>& URLRequestHttpJob::Headers() const {
    return override_response_headers_ ? override_response_headers_ : transaction_->Response()->headers;
}

int URLRequestHttpJob::ResponseStatusCode() const { return HasHeaders() ? Headers()->response_code() : -1; }

MediaType URLRequestHttpJob::ContentType() const {
    MediaType type;
    std::string value;
    if (HasHeaders())
        for (size_t i = 0; Headers()->NextHeaderValue(i, "Content-Type", value);) ParseMediaType(value, type);
    return type;
}

void URLRequestHttpJob::FillResponseInfo(HttpResponseInfo& info) const {
    if (!response_info_) return;
    info = *response_info_;
    if (override_response_headers_) info.headers = override_response_headers_;
}

void URLRequestHttpJob::FillLoadTiming(LoadTimingInfo& timing) const {
    if (transaction_ && !headers_received_time_.IsNull() && transaction_->LoadTiming(timing))
        timing.headers_received = headers_received_time_;
}

ConnectionAttempts URLRequestHttpJob::ConnectionAttemptList() const {
    return transaction_ ? transaction_->ConnectionAttemptList() : ConnectionAttempts();
}

bool URLRequestHttpJob::CopySentRequestHeaders(HttpRequestHeaders& headers) const {
    return transaction_ && transaction_->SentRequestHeaders(headers);
}

bool URLRequestHttpJob::KeepsFragmentOnRedirect(const QURL& location) const {
    return !allowed_unsafe_redirect_url_.IsValid() || allowed_unsafe_redirect_url_ != location;
}

bool URLRequestHttpJob::AllowsRedirectTo(const QURL& location) const {
    if (location.IsValid() && (location.IsHTTPOrHTTPS() || location == allowed_unsafe_redirect_url_)) return true;
    const RequestJobFactory* const factory = request()->RequestContext()->job_factory;
    return factory && factory->AllowsRedirectTarget(location);
}

// ---- Questions

URLRequestHttpJob::JobAuthState& URLRequestHttpJob::AwaitedAuthState() {
    return proxy_auth_state_ == JobAuthState::kNeeded ? proxy_auth_state_ : server_auth_state_;
}

bool URLRequestHttpJob::WantsCredentials() {
    const int code = ResponseStatusCode();
    if (code != 401 && code != 407) return false;
    JobAuthState& state = code == 407 ? proxy_auth_state_ : server_auth_state_;
    if (state == JobAuthState::kCanceled) return false;
    state = JobAuthState::kNeeded;
    return true;
}

void URLRequestHttpJob::SupplyCredentials(const AuthCredentials& credentials) {
    AwaitedAuthState() = JobAuthState::kSupplied;
    RestartWithCredentials(credentials);
}

void URLRequestHttpJob::RestartWithCredentials(const AuthCredentials& credentials) {
    credentials_ = credentials;
    ForgetResponse();
    // The response may have changed those of the store. Without them the caller's own stand there.
    if (!(request_info_.load_flags & LOAD_DO_NOT_SEND_COOKIES)) request_info_.extra_headers.DropHeader("Cookie");
    LoadCookiesThenStart();
}

void URLRequestHttpJob::CancelAuth() {
    AwaitedAuthState() = JobAuthState::kCanceled;
    ForgetResponse();
    PostStartResult(OK);  // the response is taken as it is
}

void URLRequestHttpJob::ForgetResponse() {
    response_info_ = nullptr;
    headers_received_time_ = {};
    response_cookie_lines_.clear();
    StartFirstByteClock();
}

void URLRequestHttpJob::ContinueWithCertificate(X509CertificateRef certificate) {
    RestartTransaction([&](CompletionCallback callback) { return transaction_->RetryWithClientCert(std::move(certificate), callback); });
}

void URLRequestHttpJob::ContinueDespiteLastError() {
    RestartTransaction([&](CompletionCallback callback) { return transaction_->RetryIgnoringError(callback); });
}

void URLRequestHttpJob::RestartTransaction(const std::function<int(CompletionCallback)>& retry) {
    if (!transaction_) return;
    headers_received_time_ = {};
    StartFirstByteClock();
    StoreStatus({RequestStatus::IO_PENDING});
    const int result = retry([this](int later) { TransactionStarted(later); });
    if (result != ERR_IO_PENDING) PostStartResult(result);
}

// ---- The body

std::unique_ptr<ContentFilter> URLRequestHttpJob::BuildContentFilter() {
    if (!HasHeaders()) return nullptr;
    std::vector<ContentFilterType> types;
    std::string coding;
    for (size_t i = 0; Headers()->NextHeaderValue(i, "Content-Encoding", coding);) types.push_back(ContentFilter::TypeForEncoding(coding));
    ContentFilter::FixUpTypes(*filter_context_, types);
    return ContentFilter::BuildChain(types, *filter_context_);
}

bool URLRequestHttpJob::ReadRawBytes(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) {
    int result = transaction_->Read(std::move(buffer), size, [this](int later) { BodyReadFinished(later); });
    if (ShouldFixMismatchedContentLength(result)) result = 0;
    if (result >= 0) {
        bytes_read = result;
        if (result == 0) MarkDone(DoneCause::kFinished);
        return true;
    }
    if (result == ERR_IO_PENDING)
        StoreStatus({RequestStatus::IO_PENDING});
    else
        CompleteWithStatus({RequestStatus::FAILED, result});
    return false;
}

void URLRequestHttpJob::BodyReadFinished(int result) {
    if (ShouldFixMismatchedContentLength(result)) result = 0;
    if (result > 0)
        StoreStatus({});
    else
        CompleteWithStatus(result == 0 ? RequestStatus() : RequestStatus{RequestStatus::FAILED, result});
    NotifyReadComplete(result);
}

/// Some servers send a compressed body with the length that it has when it is decoded.
bool URLRequestHttpJob::ShouldFixMismatchedContentLength(int result) const {
    if (result != ERR_CONTENT_LENGTH_MISMATCH && result != ERR_INCOMPLETE_CHUNKED_ENCODING) return false;
    if (!request() || !request()->ParsedResponseHeaders()) return false;
    const int64_t expected = request()->ParsedResponseHeaders()->ContentLengthValue();
    LogRecord(LogSeverity(-1)) << "ShouldFixMismatchedContentLength() \"" << request_info_.url.Part(URLPart::kHost)
                               << request_info_.url.Part(URLPart::kPath)  // a query may hold a token
                               << "\" content-length = " << expected << " pre total = " << raw_byte_count()
                               << " post total = " << filtered_byte_count();
    return filtered_byte_count() == expected;
}

// ---- The end

void URLRequestHttpJob::HaltCaching() {
    if (transaction_) transaction_->StopStoring();
}

void URLRequestHttpJob::FinishedReading() {
    if (transaction_) transaction_->FinishedReading();
    MarkDone(DoneCause::kFinished);
}

void URLRequestHttpJob::FinishedRedirectBody() {
    if (transaction_) {
        const auto& headers = transaction_->Response()->headers;
        if (headers && headers->IsRedirect(nullptr))
            transaction_->FinishedReading();
        else
            transaction_->StopStoring();  // the redirect is the network delegate's, and the body somebody else's
    }
    MarkDone(DoneCause::kFinished);
}

void URLRequestHttpJob::CompleteWithStatus(RequestStatus status) {
    MarkDone(DoneCause::kFinished);
    NotifyDone(status);
}

void URLRequestHttpJob::MarkDone(DoneCause cause) {
    if (std::exchange(is_marked_done_, true)) return;
    RecordTotalTime(cause);
    if (cause == DoneCause::kFinished) StoreReceivedContentLength(raw_byte_count());
}

void URLRequestHttpJob::Terminate() {
    MarkDone(DoneCause::kAborted);
    response_info_ = nullptr;
    headers_received_time_ = {};
    transaction_.reset();
    URLRequestJob::Terminate();
}

}  // namespace net

/*
 * Runs one load on the network thread. Start builds the chain of clients and the URLRequest, and
 * starts the latter once a body stream, if there is one, has been read. The request then calls
 * back about redirects, certificates, headers and body, and the results go through top_client_
 * down to the proxy. However a load ends, StopNetRequest clears its state, so that tasks which
 * come late find nothing to do. Reading pauses while the proxy has enough, and a watch fails a
 * load in which nothing moves.
 */
#include "net/loader/protocol/core.h"

#include <algorithm>
#include <set>

#include "net/base/element_upload_stream.h"
#include "net/base/load_flags.h"
#include "net/loader/platform_url.h"
#include "net/loader/protocol/client_thread_proxy.h"
#include "net/loader/responses.h"
#include "net/runtime/threading/worker_pool.h"
#include "net/url/credential_sharing.h"
#include "net/url_request/url_request_context.h"
#include "platform/dispatch/run_loop.h"
#include "platform/system/network_settings.h"
#include "platform/url/cookie.h"
#include "platform/url/doubtful_date.h"
#include "platform/url/url_error.h"

namespace net {

constexpr int kReadSize = 4096;
// That is 262144 bytes, or 64 full reads of 4096.
constexpr size_t kMostAtOnce = 256 << 10;  // of a body, before others on the network thread have their turn
constexpr Duration kDefaultTimeout = std::chrono::seconds(60);
constexpr int kLooksPerTimeout = 10;
constexpr Duration kLookAtUploadEvery = std::chrono::milliseconds(100);

namespace {
// Plain pointers will do: a core enters itself in Start, and StopNetRequest, which its destructor
// calls too, takes it out.
struct RunningCores {
    std::set<HttpProtocolHandlerCore*> all;
};
}  // namespace

static RunningCores& CoresOfThisThread() { return dulm::Thread::current().local<RunningCores>(); }

std::shared_ptr<HttpProtocolHandlerCore> HttpProtocolHandlerCore::Create(dulm::NSURLRequest& request,
                                                                         std::shared_ptr<URLRequestContextGetter> context) {
    // The last reference may be dropped on any thread, but the request must die on the network
    // thread. There, `owned` deletes the core when it leaves the scope; elsewhere DeleteSoon takes
    // it across.
    const auto die_on_network_thread = [runner = context->NetworkTaskRunner()](HttpProtocolHandlerCore* core) {
        std::shared_ptr<HttpProtocolHandlerCore> owned(core);
        if (!runner->RunsTasksOnCurrentThread()) runner->DeleteSoon(std::move(owned));
    };
    return {new HttpProtocolHandlerCore(request, std::move(context)), die_on_network_thread};
}

HttpProtocolHandlerCore::HttpProtocolHandlerCore(dulm::NSURLRequest& request, std::shared_ptr<URLRequestContextGetter> context)
    : context_getter_(std::move(context)), request_(request.mutableCopy()), read_buffer_(std::make_shared<IOBuffer>(size_t(kReadSize))) {}

HttpProtocolHandlerCore::~HttpProtocolHandlerCore() {
    // There is no client yet if Start was never called.
    if (top_client_) top_client_->cancelAuthRequest();
    StopNetRequest();
}

void HttpProtocolHandlerCore::StopAllOnThisThread() {
    // StopNetRequest takes the core out of this set, so the loop asks for the first one anew each
    // time; an iterator would become invalid.
    auto& running = CoresOfThisThread().all;
    while (!running.empty()) (*running.begin())->StopNetRequest();
}

// ---- The way out

void HttpProtocolHandlerCore::PushClient(std::shared_ptr<YKDNetworkClientProtocol> client) {
    // The newest client hears first and passes on to the one before it. The proxy is set first and
    // so stays at the end.
    client->setUnderlyingClient(std::move(top_client_));
    top_client_ = std::move(client);
}

void HttpProtocolHandlerCore::Start(std::shared_ptr<YKDHTTPProtocolHandlerProxy> proxy) {
    // The proxy calls this on the client thread, hence the post. ReadingOn holds the core only
    // weakly, so the proxy doesn't keep it alive.
    proxy->callWhenThereIsRoom([read_on = ReadingOn(), runner = context_getter_->NetworkTaskRunner()] { runner->PostTask(read_on); });
    proxy_ = proxy;
    top_client_ = std::move(proxy);
    for (auto& client : ClientsForAnyRequest()) PushClient(std::move(client));

    const QURL url = QURLFromNSURL(request_->URL);
    const std::string& method = request_->HTTPMethod;
    // The method goes into the request line, where a space or a line break would start something
    // else. Only visible ASCII passes.
    const bool is_one_word = std::all_of(method.begin(), method.end(), [](char c) { return c > ' ' && c < 0x7F; });
    if (!url.IsValid() || !is_one_word) return Fail(dulm::NSURLErrorBadURL, ERR_INVALID_URL);

    net_request_ = context_getter_->GetContext()->NewRequest(url, LOWEST, this);
    // From here until StopNetRequest, being in the set and having a net_request_ go together.
    CoresOfThisThread().all.insert(this);
    net_request_->AssignMethod(method);
    net_request_->AssignFirstPartyURL(QURLFromNSURL(request_->mainDocumentURL));
    CopyRequestHeaders();
    top_client_->didCreateNativeRequest(net_request_.get());
    net_request_->StoreLoadFlags(LoadFlagsOfRequest());
    const Duration asked = std::chrono::duration_cast<std::chrono::microseconds>(request_->timeoutInterval);
    // Zero or less means that no time was asked for.
    const Duration timeout = asked > Duration() ? asked : kDefaultTimeout;
    // Started before the body stream is read, so a stream that stalls runs into the timeout as
    // well.
    watch_.Start(timeout / kLooksPerTimeout, [this] { GiveUpWhenNothingMoves(); });
    if (request_->HTTPBodyStream && !request_->HTTPBody) return ReadBodyStream();
    StartWithBody(request_->HTTPBody.value_or(dulm::Data()).string());
}

void HttpProtocolHandlerCore::CopyRequestHeaders() {
    // The length is given because the text contains a zero, at which a plain literal would end.
    const auto breaks_line = [](const std::string& text) { return text.find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos; };
    HttpRequestHeaders headers;
    for (const auto& [name, value] : request_->allHTTPHeaderFields) {
        if (breaks_line(name) || breaks_line(value)) continue;  // it would be several headers, or another request
        if (name == "Referer") {
            // URLRequest keeps the referrer apart from the other headers. With kNeverClear, it
            // stays even where the usual policy would drop it, as from https to http.
            net_request_->AssignReferrer(value);
            net_request_->AssignReferrerPolicy(ReferrerPolicy::kNeverClear);
        } else if (name != "User-Agent") {  // the stack has one of its own
            headers.PutHeader(name, value);
        }
    }
    headers.PutHeaderIfAbsent("Accept", "*/*");
    const bool has_body = request_->HTTPBodyStream || !request_->HTTPBody.value_or(dulm::Data()).empty();
    // A type that the application has set stays; this fills the gap only for a POST that really
    // has a body.
    if (request_->HTTPMethod == "POST" && has_body) headers.PutHeaderIfAbsent("Content-Type", "application/x-www-form-urlencoded");
    net_request_->ReplaceExtraHeaders(headers);
}

int HttpProtocolHandlerCore::LoadFlagsOfRequest() const {
    int flags = LOAD_VERIFY_EV_CERT;
    const auto jar = dulm::NSHTTPCookieStorage::sharedHTTPCookieStorage();
    // If the jar was emptied after the request was made, the cookies in it now may belong to
    // somebody else, so the request neither sends nor saves any.
    const bool is_next_users = jar->timesEmptied() != jar->timesEmptiedBefore(*request_);
    if (!request_->HTTPShouldHandleCookies || is_next_users) flags |= LOAD_DO_NOT_SAVE_COOKIES | LOAD_DO_NOT_SEND_COOKIES;
    const QURL& url = net_request_->Url();
    if (dulm::NetworkSettings::current().destination(url.HostWithoutBrackets(), uint16_t(url.PortOrSchemeDefault())))
        flags |= LOAD_BYPASS_PROXY;
    const bool is_doubted = url.HasScheme("http") && dulm::NetworkSettings::current().isDoubtedOverHttp(url.HostWithoutBrackets());
    // A request that may only use the cache is left out: with the cache disabled as well, it would
    // have no source at all.
    if (is_doubted && request_->cachePolicy != dulm::NSURLRequest::ReturnCacheDataDontLoad) flags |= LOAD_DISABLE_CACHE;
    switch (request_->cachePolicy) {
        case dulm::NSURLRequest::ReloadIgnoringLocalCacheData:
            return flags | LOAD_DISABLE_CACHE;
        case dulm::NSURLRequest::ReturnCacheDataElseLoad:
            return flags | LOAD_PREFERRING_CACHE;
        case dulm::NSURLRequest::ReturnCacheDataDontLoad:
            return flags | LOAD_ONLY_FROM_CACHE;
        case dulm::NSURLRequest::ReloadIgnoringLocalAndRemoteCacheData:
            return flags | LOAD_DISABLE_CACHE | LOAD_BYPASS_CACHE;
        case dulm::NSURLRequest::ReloadRevalidatingCacheData:
            return flags | LOAD_VALIDATE_CACHE;
        default:
            return flags;
    }
}

/// A stream that is read to its end on a thread that may wait for it.
struct HttpProtocolHandlerCore::BodyReading {
    explicit BodyReading(std::shared_ptr<dulm::NSInputStream> s) : stream(std::move(s)) {}
    const std::shared_ptr<dulm::NSInputStream> stream;
    // This and the count are atomic because the network thread uses them while Run is at work. The
    // bytes and has_failed aren't: they are read only in the reply, which comes after Run.
    std::atomic<bool> is_stopped = false;
    std::atomic<size_t> count = 0;  // of the bytes so far
    std::string bytes;
    bool has_failed = false;

    void Run() {
        stream->open();
        char piece[kReadSize];
        // Above zero, so that a reading stopped before its first piece doesn't count as failed.
        int64_t read = 1;
        while (!is_stopped && (read = stream->read(piece, sizeof piece)) > 0) count = bytes.append(piece, size_t(read)).size();
        has_failed = read < 0;
        stream->close();
    }
};

void HttpProtocolHandlerCore::ReadBodyStream() {
    body_reading_ = std::make_shared<BodyReading>(request_->HTTPBodyStream);
    // Task and reply share the reading, so the worker can finish even when the core is gone.
    PostTaskToWorkerPoolAndReply([reading = body_reading_] { reading->Run(); },
                                 [weak = weak_from_this(), reading = body_reading_] {
                                     const auto self = weak.lock();
                                     // After StopNetRequest body_reading_ is null, so the end of
                                     // an abandoned reading is ignored.
                                     if (self && self->body_reading_ == reading) self->BodyStreamEnded(*reading);
                                 },
                                 /*task_is_slow=*/true);
}

void HttpProtocolHandlerCore::BodyStreamEnded(BodyReading& reading) {
    if (reading.has_failed) return Fail(dulm::NSURLErrorUnknown, ERR_UNEXPECTED);
    request_->HTTPBodyStream = nullptr;  // it can't be read again, and a redirect may want the body once more
    request_->HTTPBody = dulm::Data(std::move(reading.bytes));
    body_reading_ = nullptr;
    StartWithBody(request_->HTTPBody->string());
}

void HttpProtocolHandlerCore::StartWithBody(std::string body) {
    if (!body.empty()) {
        net_request_->AttachUploadStream(ElementUploadStream::FromSingleReader(std::make_unique<OwnedBytesReader>(std::move(body)), 0));
        // The request doesn't call back as its body goes out, so the position is looked up every
        // 100 milliseconds.
        upload_watch_.Start(kLookAtUploadEvery, [this] { TellHowMuchIsSent(); });
    }
    net_request_->Start();
}

/// The phone's loader leaves that to us: it can't know whether we wait for the server or for a user.
void HttpProtocolHandlerCore::GiveUpWhenNothingMoves() {
    // A snapshot of bytes read from the stream, sent and received, and of the state. A difference
    // in any of them counts as movement.
    const Movement now{body_reading_ ? body_reading_->count.load() : 0, net_request_->UploadPosition().position,
                       net_request_->RawBodyPosition(), net_request_->CurrentLoadState()};
    // Kept bytes wait for the loader or for their next turn, and in the two socket states other
    // requests are in the way. Neither is the server's silence, so the count starts over.
    const bool waits_for_others =
        kept_bytes_ > 0 || now.state == LoadState::WAITING_FOR_AVAILABLE_SOCKET || now.state == LoadState::WAITING_FOR_STALLED_SOCKET_POOL;
    // With 60 seconds there is a look every 6. The tenth in a row without a change fails the load,
    // which is 60 to 66 seconds after the last movement.
    if (waits_for_others || std::exchange(last_movement_, now) != now)
        looks_without_movement_ = 0;
    else if (++looks_without_movement_ == kLooksPerTimeout)
        Fail(dulm::NSURLErrorTimedOut, ERR_TIMED_OUT);
}

void HttpProtocolHandlerCore::TellHowMuchIsSent() {
    const UploadProgress now = net_request_->UploadPosition();
    // Only growth is told, so a call with nothing new is silent and the callers needn't check.
    if (now.position > told_sent_) proxy_->didSendBody(int64_t(told_sent_ = now.position), int64_t(now.size));
    if (now.size > 0 && now.position == now.size) upload_watch_.Stop();
}

// ---- Questions on the way

void HttpProtocolHandlerCore::RedirectArrived(URLRequest* request, const RedirectRecord& redirect, bool&) {
    // The timer may not have seen the last bytes go out; they are told before what follows them.
    TellHowMuchIsSent();
    if (!redirect.new_url.IsValid()) return Fail(dulm::NSURLErrorBadURL, ERR_INVALID_URL);
    // The redirect isn't followed here. The request is changed and handed to the loader, which
    // starts a new load with it, and this one ends.
    const auto next = std::exchange(request_, nullptr);
    const dulm::NSURL from = std::exchange(next->URL, NSURLFromQURL(redirect.new_url));
    // When a POST becomes a GET, the body goes, and so do the headers that describe it. If the
    // method stays, as after a 307, the body is sent again.
    if (redirect.new_method != next->HTTPMethod) {
        for (const char* name : kHeadersOfBody) next->setValue({}, name);
        next->HTTPMethod = redirect.new_method;
        next->HTTPBody.reset();
    }
    if (!dulm::mayShareCredentials(from, next->URL)) next->allHTTPHeaderFields.removeCredentials();
    const auto response = std::dynamic_pointer_cast<dulm::NSHTTPURLResponse>(MakeResponseForRequest(*request));
    top_client_->wasRedirectedToRequest(next, request, response);
    // Only now, because the clients above are still given the request that this destroys.
    StopNetRequest();
}

// The server's refusal then reaches the application as an ordinary response.
void HttpProtocolHandlerCore::CredentialsWanted(URLRequest* request, const AuthChallengeInfo&) { request->ProceedWithoutCredentials(); }

void HttpProtocolHandlerCore::ClientCertificateWanted(URLRequest*, const SSLCertRequestInfo&) {
    // No certificate can be chosen here, so the load ends with the same pair of codes that
    // FailWithMapping gives for this error.
    Fail(dulm::NSURLErrorClientCertificateRequired, ERR_SSL_PROTOCOL_ERROR);
}

void HttpProtocolHandlerCore::CertificateErrorSeen(URLRequest* request, const SSLInfo& ssl_info, bool is_fatal) {
    constexpr CertStatus revocation_unknown = CERT_STATUS_NO_REVOCATION_MECHANISM | CERT_STATUS_UNABLE_TO_CHECK_REVOCATION;
    const CertStatus errors = ssl_info.cert_status & CERT_STATUS_ALL_ERRORS;
    // Goes on only if revocation couldn't be checked and nothing else is wrong. With an invalid
    // date besides, the mask leaves that bit over and the load fails. No error bits at all, or a
    // fatal error, fails too.
    if (!is_fatal && errors != 0 && (errors & ~revocation_unknown) == 0) return request->ContinueDespiteCertError();
    // True is for a certificate that isn't valid yet, false for one that has expired.
    if ((errors & CERT_STATUS_DATE_INVALID) && ssl_info.cert) dulm::noteOutdatedCertificate(ssl_info.cert->valid_start() > Time::Now());
    Fail(dulm::NSURLErrorCancelled, ERR_BLOCKED_BY_CLIENT);
}

// ---- The answer

void HttpProtocolHandlerCore::ResponseBegun(URLRequest* request) {
    if (!request->status().IsSuccess()) return FailWithMapping();
    // An answer from the cache proves nothing about the certificate the server has now, so only
    // the network counts.
    if (request->HasHeadersFromNetwork() && request->response_info().ssl_info.is_valid()) dulm::noteFittingCertificate();
    TellHowMuchIsSent();
    top_client_->didReceiveResponse(MakeResponseForRequest(*request));
    int count = 0;
    // True means that the read is done, with a count of 0 at the end of the body. False means
    // either that BodyReadDone will be called later or that the read failed, which the status
    // tells.
    if (request->ReadBody(read_buffer_, kReadSize, count))
        BodyReadDone(request, count);
    else if (!request->status().IsSuccess())
        FailWithMapping();
}

/// Gives in one piece what can be had without waiting, unless that is much.
void HttpProtocolHandlerCore::BodyReadDone(URLRequest* request, int bytes_read) {
    // The bytes stay in read_buffer_, and no new read is begun that could overwrite them, until
    // the proxy has room. The end of the body, with 0 bytes, isn't held up.
    if (bytes_read > 0 && proxy_->hasEnough()) {
        kept_bytes_ = bytes_read;
        return;
    }
    std::string piece;
    bool is_pending = false;
    while (bytes_read > 0 && !is_pending && piece.size() < kMostAtOnce) {
        piece.append(read_buffer_->data(), size_t(bytes_read));
        is_pending = !request->ReadBody(read_buffer_, kReadSize, bytes_read);
    }
    // A false from ReadBody in the loop may have been a failure and not a wait, so this comes
    // before is_pending is believed.
    if (!request->status().IsSuccess()) return FailWithMapping();
    if (!piece.empty()) top_client_->didLoadData(dulm::Data(std::move(piece)));
    if (is_pending) return;
    // The loop stopped at its limit with one more read already in the buffer: after 64 full reads
    // the piece is complete, and the 65th is kept for the next turn.
    if (bytes_read > 0) {
        kept_bytes_ = bytes_read;
        GetCurrentThreadTaskRunner()->PostTask(ReadingOn());
        return;
    }
    // The load is over before the last report goes out, so whatever that leads to finds nothing
    // running.
    StopNetRequest();
    top_client_->didFinishLoading();
}

/// With what was kept for later.
Closure HttpProtocolHandlerCore::ReadingOn() {
    return [weak = weak_from_this()] {
        const auto self = weak.lock();
        // Taking the bytes sets them to 0, so when this is posted twice, the second run does
        // nothing. StopNetRequest zeroes them too, so net_request_ is there whenever bytes are
        // found.
        if (const int bytes = self ? std::exchange(self->kept_bytes_, 0) : 0) self->BodyReadDone(self->net_request_.get(), bytes);
    };
}

// ---- The end

void HttpProtocolHandlerCore::Fail(int64_t system_code, int net_error) {
    StopNetRequest();
    top_client_->didFailWithNSErrorCode(system_code, net_error);
}

void HttpProtocolHandlerCore::FailWithMapping() {
    // Copied first, because Fail destroys the request that holds it.
    const int error = net_request_->status().error;
    switch (error) {
        case ERR_SSL_PROTOCOL_ERROR:
            return Fail(dulm::NSURLErrorClientCertificateRequired, error);
        case ERR_CONNECTION_RESET:
        case ERR_NETWORK_CHANGED:
            return Fail(dulm::NSURLErrorNetworkConnectionLost, error);
        case ERR_UNEXPECTED:
            return Fail(dulm::NSURLErrorUnknown, error);
        // Everything else looks the same to the system, but the error keeps the exact code
        // underneath.
        default:
            return Fail(dulm::NSURLErrorCannotConnectToHost, error);
    }
}

// It can be called at any time and more than once. The worker ends its reading after the piece at
// hand. The watches stop before the request goes, since what they call uses it without asking
// whether it is there.
void HttpProtocolHandlerCore::StopNetRequest() {
    if (const auto reading = std::exchange(body_reading_, nullptr)) reading->is_stopped = true;
    watch_.Stop();
    upload_watch_.Stop();
    kept_bytes_ = 0;
    if (!net_request_) return;
    CoresOfThisThread().all.erase(this);
    net_request_.reset();
}

}  // namespace net

/*
 * Lets NSS, which expects blocking HTTP calls, fetch through a `CertificateFetcher` that works
 * asynchronously on the network thread. The verifying thread fills an `OCSPRequestSession`, posts
 * it and waits; the network thread collects the response and wakes it. `EnsureNSSHttpIOInit` has
 * to run on the network thread and a fetcher has to be set before requests can succeed. Exceptions
 * in NSS's callbacks are kept per thread until `RethrowFromNSSCallbacks`. `DownloadCertificates`
 * uses the same sessions without NSS's callbacks.
 */
#include "net/cert/nss_http_client.h"

#include <ocsp.h>
#include <prerror.h>
#include <secerr.h>

#include <algorithm>

#include "net/base/element_upload_stream.h"
#include "net/base/host_port_pair.h"
#include "net/base/load_flags.h"
#include "net/crypto/nss_pointers.h"
#include "net/crypto/nss_util.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/task_runner.h"
#include "net/runtime/threading/lock.h"
#include "platform/base/text.h"
#include "platform/dispatch/process.h"

namespace net {

using namespace std::chrono_literals;
using dulm::lowercaseAscii;

// An upper bound on what NSS asks for: a timeout of 60 s becomes 15 s, one of 5 s stays.
constexpr Duration kLongestWait = 15s;
constexpr size_t kReadSize = 4096;
constexpr size_t kLargestBody = 32 << 20;  // where NSS names no limit; revocation lists are the largest
constexpr size_t kLargestCertificates = 64 << 10;
constexpr int kNoResponse = -1;
constexpr int kLoadFlags = LOAD_DISABLE_CACHE | LOAD_DO_NOT_SAVE_COOKIES | LOAD_DO_NOT_SEND_COOKIES;
constexpr LogSeverity kVerbose = LogSeverity(-1);

static const HistogramSite kOCSPTime = HistogramSite::Times("Net.OCSPRequestTimeMs");
static const HistogramSite kOCSPFailedTime = HistogramSite::Times("Net.OCSPRequestFailedTimeMs");
static const HistogramSite kOCSPSuccess = HistogramSite::Boolean("Net.OCSPRequestSuccess");
static const HistogramSite kCRLTime = HistogramSite::Times("Net.CRLRequestTimeMs");
static const HistogramSite kCRLFailedTime = HistogramSite::Times("Net.CRLRequestFailedTimeMs");
static const HistogramSite kCRLSuccess = HistogramSite::Boolean("Net.CRLRequestSuccess");
static const HistogramSite kCertificateTime = HistogramSite::Times("Net.CRTRequestTimeMs");
static const HistogramSite kUnknownTypeTime = HistogramSite::Times("Net.UnknownTypeRequestTimeMs");

namespace {

class OCSPRequestSession;

/// What a process's requests have in common.
class OCSPIOLoop : public dulm::NSObject {
public:
    static OCSPIOLoop& Get() { return dulm::shared<OCSPIOLoop>(); }

    // Takes the calling thread for the network thread, so it must be called there. A later call
    // replaces the runner.
    void StartUsing() {
        AutoLock guard(lock_);
        io_runner_ = GetCurrentThreadTaskRunner();
    }
    // False when no runner is known yet or it refuses the task; the task won't run then. The
    // runner is copied so that posting happens outside the lock.
    bool PostTaskToIOLoop(Closure task) {
        std::shared_ptr<TaskRunner> runner;
        {
            AutoLock guard(lock_);
            runner = io_runner_;
        }
        return runner && runner->PostTask(std::move(task));
    }

    void SetFetcher(CertificateFetcher* fetcher) {
        AutoLock guard(lock_);
        fetcher_ = fetcher;
    }
    CertificateFetcher* GetFetcher() {
        AutoLock guard(lock_);
        return fetcher_;
    }

    void SetAlternateResponders(std::vector<AlternateOCSPResponder> responders) {
        AutoLock guard(lock_);
        alternate_responders_ = std::move(responders);
    }
    // Returns a copy, so that the caller can go through it without the lock while another thread
    // replaces the list.
    std::vector<AlternateOCSPResponder> GetAlternateResponders() {
        AutoLock guard(lock_);
        return alternate_responders_;
    }

    // Keeps them while their requests run. For the network thread only.
    std::vector<std::shared_ptr<OCSPRequestSession>> live_sessions;

private:
    Lock lock_;
    std::shared_ptr<TaskRunner> io_runner_;
    CertificateFetcher* fetcher_ = nullptr;
    std::vector<AlternateOCSPResponder> alternate_responders_;
};

/// One HTTP request of NSS. It is prepared and waited for on the verifying thread, and runs on the network thread in between.
class OCSPRequestSession : public std::enable_shared_from_this<OCSPRequestSession>, private CertificateFetch::Delegate {
public:
    OCSPRequestSession(QURL url, std::string method, Duration timeout) : timeout_(timeout) {
        // URL and method are kept twice because `order_` is moved away when the request starts,
        // while the metrics still ask for both afterwards.
        order_.url = url_ = std::move(url);
        order_.method = method_ = std::move(method);
        order_.load_flags = kLoadFlags;
    }

    void AddHeader(const std::string& name, const std::string& value) {
        // The last value wins, whatever the case of the name: "content-type" gives way to
        // "Content-Type".
        std::erase_if(order_.headers, [&](const auto& header) { return lowercaseAscii(header.first) == lowercaseAscii(name); });
        order_.headers.emplace_back(name, value);
    }
    void SetPostData(std::string bytes, const std::string& content_type) {
        upload_content_ = std::move(bytes);
        upload_content_type_ = content_type;
    }

    /// False when it has been sent before.
    bool Start(size_t largest_body) {
        if (std::exchange(is_started_, true)) return false;
        largest_body_ = largest_body;
        // The task holds a reference of its own, so the session survives even if NSS frees its
        // handle first. If the task can't be posted, finishing here spares `Wait` the whole
        // timeout.
        if (!OCSPIOLoop::Get().PostTaskToIOLoop([self = shared_from_this()] { self->StartURLRequest(); })) Finish();
        return true;
    }
    /// Whether there is a response. If so, nobody changes it any more.
    bool Wait() {
        AutoLock guard(lock_);
        // The predicate also covers a request that finished before the wait began. `Finish` takes
        // the same lock after the last write, which makes the response visible here. After a
        // timeout the network thread may still be writing, so callers must not touch the response
        // fields when this returns false.
        if (condition_.wait(lock_, timeout_.ForPlatform(), [this] { return is_finished_; })) return response_code != kNoResponse;
        LogRecord(kVerbose) << "OCSP Timed out";
        Cancel();
        return false;
    }
    void Cancel() {
        OCSPIOLoop::Get().PostTaskToIOLoop([self = shared_from_this()] { self->CancelURLRequest(); });
    }

    void CancelURLRequest() {  // on the network thread
        // Null before the start and after the end. A late cancel, such as the one from `OCSPFree`
        // after a success, therefore leaves a finished response as it is.
        if (!fetch_) return;
        response_code = kNoResponse;
        EndURLRequest();
    }

    const QURL& url() const { return url_; }
    const std::string& method() const { return method_; }

    // The response.
    int response_code = kNoResponse;
    std::string content_type, headers, data;

private:
    void StartURLRequest() {
        CertificateFetcher* const fetcher = OCSPIOLoop::Get().GetFetcher();
        // The fetcher may have been taken away since `OCSPCreateSession` looked. Finishing at once
        // wakes the waiting thread without a response.
        if (!fetcher) return Finish();
        if (method_ == "POST") {
            // Added last, so it replaces a Content-Type that came through `AddHeader`.
            AddHeader("Content-Type", upload_content_type_);
            order_.upload = ElementUploadStream::FromSingleReader(std::make_unique<OwnedBytesReader>(std::move(upload_content_)), 0);
        }
        OCSPIOLoop::Get().live_sessions.push_back(shared_from_this());  // first, for the request may end before `Start` returns
        fetch_ = fetcher->NewRequest(std::move(order_), this);
        fetch_->Start();
    }

    void OnReceivedRedirect(const QURL& new_url) override {
        // A redirect to https, for one, ends the request without a response. Such a fetch could
        // itself need a certificate verified while this verification is still waiting.
        if (!new_url.HasScheme("http")) CancelURLRequest();
    }
    void OnResponseStarted(int result) override {
        if (result != OK) return EndURLRequest();
        // Copied now, since `fetch_` is gone by the time the waiting thread reads them.
        response_code = fetch_->GetResponseCode();
        content_type = fetch_->GetMimeType();
        headers = fetch_->GetRawHeaders();
        Read();
    }
    void OnReadCompleted(int result) override {
        if (Take(result)) Read();
    }
    void Read() {
        while (true) {
            // Loops over results that come at once; a pending one continues in `OnReadCompleted`.
            // When `Take` returns false, `fetch_` has been reset, so the loop must not touch it
            // again.
            const int result = fetch_->Read(buffer_, kReadSize);
            if (result == ERR_IO_PENDING || !Take(result)) return;
        }
    }
    /// False when that was the end.
    bool Take(int result) {
        if (result > 0) data.append(buffer_->data(), size_t(result));
        // The chunk that crosses the limit is kept, so callers recognise an oversized body by its
        // size. With a limit of 65536, sixteen reads of 4096 still pass; one more byte makes 65537
        // and ends the request. A result of 0 is the regular end and keeps the response code.
        if (result > 0 && data.size() <= largest_body_) return true;
        if (result < 0) response_code = kNoResponse;  // half a body is none
        EndURLRequest();
        return false;
    }

    void EndURLRequest() {
        // The entry in `live_sessions` may be the last other reference, and `Finish` still needs
        // the members after it is erased.
        const std::shared_ptr<OCSPRequestSession> self = shared_from_this();
        fetch_.reset();
        std::erase(OCSPIOLoop::Get().live_sessions, self);
        // Must come last: the waiting thread may read the response as soon as this lets it go.
        Finish();
    }
    void Finish() {
        AutoLock guard(lock_);
        is_finished_ = true;
        condition_.wakeAll();
    }

    QURL url_;
    std::string method_;
    const Duration timeout_;
    std::string upload_content_, upload_content_type_;
    CertificateFetchOrder order_;
    // Touched by the verifying thread only, hence without the lock.
    bool is_started_ = false;
    size_t largest_body_ = 0;

    std::unique_ptr<CertificateFetch> fetch_;
    const std::shared_ptr<IOBuffer> buffer_ = std::make_shared<IOBuffer>(kReadSize);

    Lock lock_;
    WaitCondition condition_;
    bool is_finished_ = false;
};

/// The exception that left a wait inside NSS on this thread.
struct ThrownInNSS {
    std::exception_ptr exception;
};
std::exception_ptr& ThrownHere() { return dulm::Thread::current().local<ThrownInNSS>().exception; }

SECStatus Fail(int error) {
    PORT_SetError(error);
    return SECFailure;
}

/// For each function that NSS calls.
template <class Call>
SECStatus Guarded(Call call) {
    // Once an exception is kept, further callbacks on this thread fail immediately. NSS gets out
    // quickly, and the first exception isn't overwritten by a later one.
    if (ThrownHere()) return Fail(SEC_ERROR_BAD_HTTP_RESPONSE);
    try {
        return call();
    } catch (...) {
        // NSS is C code, through which no exception may pass, so it sees an ordinary failure
        // instead.
        ThrownHere() = std::current_exception();
        return Fail(SEC_ERROR_BAD_HTTP_RESPONSE);
    }
}

using SessionRef = std::shared_ptr<OCSPRequestSession>;
// NSS's handle is a pointer to a shared pointer on the heap. Freeing the handle drops NSS's
// reference but not those of the network thread.
OCSPRequestSession& SessionOf(SEC_HTTP_REQUEST_SESSION request) { return **static_cast<SessionRef*>(request); }

SECStatus OCSPCreateSession(const char* host, PRUint16 port, SEC_HTTP_SERVER_SESSION* session) {
    return Guarded([&] {
        LogRecord(kVerbose) << "OCSP create session: host=" << host << " port=" << port;
        if (!OCSPIOLoop::Get().GetFetcher()) {
            LogRecord(kLogError) << "No URLRequestContext for NSS HTTP handler. host: " << host;
            return Fail(PR_NOT_IMPLEMENTED_ERROR);
        }
        *session = new HostPortPair{host, port};
        return SECSuccess;
    });
}

SECStatus OCSPKeepAlive(SEC_HTTP_SERVER_SESSION, PRPollDesc** poll) {
    LogRecord(kVerbose) << "OCSP keep alive";
    // A null descriptor tells NSS that there is nothing to poll for.
    if (poll) *poll = nullptr;
    return SECSuccess;
}

SECStatus OCSPFreeSession(SEC_HTTP_SERVER_SESSION session) {
    LogRecord(kVerbose) << "OCSP free session";
    delete static_cast<HostPortPair*>(session);
    return SECSuccess;
}

SECStatus OCSPCreate(SEC_HTTP_SERVER_SESSION session, const char* protocol, const char* path_and_query, const char* method,
                     const PRIntervalTime timeout, SEC_HTTP_REQUEST_SESSION* request) {
    *request = nullptr;
    return Guarded([&] {
        LogRecord(kVerbose) << "OCSP create protocol=" << protocol << " path_and_query=" << path_and_query
                            << " http_request_method=" << method << " timeout=" << timeout;
        if (std::string_view(protocol) != "http") return Fail(PR_NOT_IMPLEMENTED_ERROR);
        const std::string url = "http://" + static_cast<HostPortPair*>(session)->Text() + path_and_query;
        LogRecord(kVerbose) << "URL [" << url << "]";
        // The length of NSPR's ticks depends on the platform, so they are converted before the
        // comparison.
        const Duration wait = std::chrono::milliseconds(PR_IntervalToMilliseconds(timeout));
        *request = new SessionRef(std::make_shared<OCSPRequestSession>(QURL::FromText(url), method, std::min(wait, kLongestWait)));
        return SECSuccess;
    });
}

SECStatus OCSPSetPostData(SEC_HTTP_REQUEST_SESSION request, const char* data, const PRUint32 length, const char* content_type) {
    return Guarded([&] {
        LogRecord(kVerbose) << "OCSP set post data len=" << length;
        // The length is passed along because DER may contain zero bytes. The string is a copy, so
        // NSS's buffer isn't needed after this call.
        SessionOf(request).SetPostData({data, length}, content_type);
        return SECSuccess;
    });
}

SECStatus OCSPAddHeader(SEC_HTTP_REQUEST_SESSION request, const char* name, const char* value) {
    return Guarded([&] {
        LogRecord(kVerbose) << "OCSP add header name=" << name << " value=" << value;
        SessionOf(request).AddHeader(name, value);
        return SECSuccess;
    });
}

enum class Subject { kOCSP, kCRL, kCertificate, kUnknown };

/// By the type of the answer; if that doesn't tell, by the question.
Subject Classify(const OCSPRequestSession& session, std::string_view content_type) {
    const std::string type = lowercaseAscii(content_type);
    if (type == "application/ocsp-response") return Subject::kOCSP;
    for (const char* known : {"application/x-pkcs7-crl", "application/x-x509-crl", "application/pkix-crl"})
        if (type == known) return Subject::kCRL;
    for (const char* known :
         {"application/x-x509-ca-cert", "application/x-x509-server-cert", "application/pkix-cert", "application/pkcs7-mime"})
        if (type == known) return Subject::kCertificate;

    const auto contains = [](std::string_view text, const char* part) { return lowercaseAscii(text).find(part) != std::string::npos; };
    const std::string_view path = session.url().Part(URLPart::kPath);
    // The path goes before the host: a GET for /root.crl on ocsp.test counts as a CRL. A POST
    // whose path names no known file type counts as OCSP on any host.
    if (contains(path, ".crl")) return Subject::kCRL;
    if (contains(path, ".crt") || contains(path, ".p7c") || contains(path, ".cer")) return Subject::kCertificate;
    if (contains(session.url().Part(URLPart::kHost), "ocsp") || session.method() == "POST") return Subject::kOCSP;
    return Subject::kUnknown;
}

/// A web page in place of an answer is no success.
bool IsAnswer(const OCSPRequestSession& session) {
    // OCSP responses, CRLs and certificates in DER all begin with this tag. An HTML page sent with
    // status 200 begins with "<" and fails, and so does an empty body.
    constexpr char kDERSequence = 0x30;
    const bool is_error_code = session.response_code >= 400 && session.response_code <= 599;
    return !is_error_code && session.data.starts_with(kDERSequence);
}

void RecordMetrics(const OCSPRequestSession& session, bool has_response, Duration duration) {
    const bool is_ok = has_response && IsAnswer(session);
    // Without a proper answer the type is left out, and the question decides. This also avoids
    // reading `content_type` after a timeout, when the network thread may still write it.
    switch (Classify(session, is_ok ? session.content_type : "")) {
        case Subject::kOCSP:
            (is_ok ? kOCSPTime : kOCSPFailedTime).AddTime(duration);
            kOCSPSuccess.Add(is_ok);
            break;
        case Subject::kCRL:
            (is_ok ? kCRLTime : kCRLFailedTime).AddTime(duration);
            kCRLSuccess.Add(is_ok);
            break;
        case Subject::kCertificate:
            if (is_ok) kCertificateTime.AddTime(duration);
            break;
        case Subject::kUnknown:
            if (is_ok) kUnknownTypeTime.AddTime(duration);
    }
}

SECStatus OCSPTrySendAndReceive(SEC_HTTP_REQUEST_SESSION request, PRPollDesc** poll, PRUint16* response_code, const char** content_type,
                                const char** headers, const char** data, PRUint32* data_length) {
    // Goes in as NSS's limit, where 0 means none, and comes out as the size. Zeroed first, so that
    // failures report no data, except for an oversized body, whose size is given below.
    const size_t maximum = data_length ? std::exchange(*data_length, 0) : 0;
    if (poll) *poll = nullptr;
    return Guarded([&] {
        LogRecord(kVerbose) << "OCSP try send and receive";
        OCSPRequestSession& session = SessionOf(request);
        const Time start = Time::Now();
        // A session can be sent once; a second call for the same request fails here.
        if (!session.Start(maximum ? maximum : kLargestBody)) return Fail(SEC_ERROR_BAD_HTTP_RESPONSE);
        const bool has_response = session.Wait();
        RecordMetrics(session, has_response, Time::Now() - start);
        if (!has_response) return Fail(SEC_ERROR_BAD_HTTP_RESPONSE);
        const size_t size = session.data.size();
        // Loading stopped at the first chunk beyond this same limit, so `size` is what was read
        // until then, not necessarily the length of the whole body.
        if (size > (maximum ? maximum : kLargestBody)) {
            LogRecord(kLogError) << "response body too large: " << maximum << " < " << size;
            if (data_length) *data_length = PRUint32(size);
            return Fail(SEC_ERROR_BAD_HTTP_RESPONSE);
        }

        LogRecord(kVerbose) << "OCSP response  response_code=" << session.response_code << " content_type=" << session.content_type
                            << " header=" << session.headers << " data_len=" << size;
        // The pointers handed out below lead into the session's own strings. They hold until
        // `OCSPFree`, as a finished response doesn't change.
        if (response_code) *response_code = PRUint16(session.response_code);
        if (content_type) *content_type = session.content_type.c_str();
        if (headers) *headers = session.headers.c_str();
        if (data) *data = session.data.data();
        if (data_length) *data_length = PRUint32(size);
        return SECSuccess;
    });
}

SECStatus OCSPFree(SEC_HTTP_REQUEST_SESSION request) {
    // Takes the handle over outside `Guarded`, which skips its call when an exception is kept; the
    // handle is deleted even then.
    const std::unique_ptr<SessionRef> session(static_cast<SessionRef*>(request));
    Guarded([&] {
        LogRecord(kVerbose) << "OCSP free";
        (*session)->Cancel();
        return SECSuccess;
    });
    return SECSuccess;
}

char* GetAlternateOCSPAIAInfo(CERTCertificate* certificate) {
    if (!certificate || certificate->isRoot || !certificate->authKeyID) return nullptr;
    const std::string_view issuer = BytesOfNSSItem(certificate->derIssuer), key = BytesOfNSSItem(certificate->authKeyID->keyID);
    char* url = nullptr;
    Guarded([&] {
        // Issuer and key must both match, and the first match wins: `!url` also prevents a second
        // copy that would leak the first. The copy comes from NSS's allocator because NSS is to
        // free it.
        for (const AlternateOCSPResponder& responder : OCSPIOLoop::Get().GetAlternateResponders())
            if (!url && responder.issuer == issuer && responder.authority_key_id == key) url = PORT_Strdup(responder.url.c_str());
        return SECSuccess;
    });
    return url;
}

}  // namespace

void RegisterNSSHttpClient() {
    // Static, since NSS keeps the pointer. The null entry is the hook for cancelling.
    static const SEC_HttpClientFcn client = {1,
                                             {{OCSPCreateSession, OCSPKeepAlive, OCSPFreeSession, OCSPCreate, OCSPSetPostData,
                                               OCSPAddHeader, OCSPTrySendAndReceive, nullptr, OCSPFree}}};
    [[maybe_unused]] static const bool is_registered = [] {
        InitializeNSSOnce();
        SEC_RegisterDefaultHttpClient(&client);
        CERT_RegisterAlternateOCSPAIAInfoCallBack(GetAlternateOCSPAIAInfo, nullptr);
        return true;
    }();
}

// To be called after NSS returns, on the same thread. It also empties the slot; until then every
// guarded callback on this thread fails.
void RethrowFromNSSCallbacks() {
    if (const std::exception_ptr thrown = std::exchange(ThrownHere(), nullptr)) std::rethrow_exception(thrown);
}

// Call it on the network thread, whose runner it records. Repeated calls register with NSS only
// once.
void EnsureNSSHttpIOInit() {
    OCSPIOLoop::Get().StartUsing();
    RegisterNSSHttpClient();
}

// Blocks for up to 15 s, so it must not run on the network thread, which has to do the fetching.
// `lacks_an_answer` is only ever set to true, so the caller initializes it: a timeout or a 503
// sets it, a 404 or an address that isn't http leaves it alone.
std::vector<CertificateHandle> DownloadCertificates(const std::string& url, bool& lacks_an_answer) {
    const QURL address = QURL::FromText(url);
    if (!address.HasScheme("http")) return {};
    const auto session = std::make_shared<OCSPRequestSession>(address, "GET", kLongestWait);
    const Time start = Time::Now();
    session->Start(kLargestCertificates);
    const bool has_response = session->Wait();
    RecordMetrics(*session, has_response, Time::Now() - start);
    if (!has_response || session->response_code >= 500) lacks_an_answer = true;
    std::vector<CertificateHandle> certificates;
    if (!has_response || session->data.size() > kLargestCertificates) return certificates;
    // Captures nothing, so that it converts to the C function pointer NSS wants; the vector
    // travels through the untyped argument. Items that yield no handle are skipped.
    const auto take = [](void* taken, SECItem** items, int count) {
        for (int i = 0; i < count; ++i)
            if (CertificateHandle handle = CreateCertificateHandle(BytesOfNSSItem(*items[i])))
                static_cast<std::vector<CertificateHandle>*>(taken)->push_back(std::move(handle));
        return SECSuccess;
    };
    // Accepts a single certificate as well as a PKCS #7 bundle, so there may be several results,
    // or none if decoding fails.
    CERT_DecodeCertPackage(session->data.data(), int(session->data.size()), take, &certificates);
    return certificates;
}

// For the network thread, as it touches `live_sessions`. The fetcher isn't owned and must live
// until it is replaced. Setting null makes new sessions fail.
void SetOCSPRequestContext(CertificateFetcher* fetcher) {
    OCSPIOLoop::Get().SetFetcher(fetcher);
    // A copy, because each cancelled session erases itself from the original list during the loop.
    const auto sessions = OCSPIOLoop::Get().live_sessions;
    for (const auto& session : sessions) session->CancelURLRequest();  // they are with the old one
}

void SetAlternateOCSPResponders(std::vector<AlternateOCSPResponder> responders) {
    OCSPIOLoop::Get().SetAlternateResponders(std::move(responders));
}

}  // namespace net

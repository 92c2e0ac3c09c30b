#pragma once
#include <memory>
#include <string>
#include <vector>

#include "net/cookies/canonical_cookie.h"
#include "net/http/session/http_transaction.h"
#include "net/runtime/power_state_monitor.h"
#include "net/runtime/task_runner.h"
#include "net/url_request/filters/content_filter.h"
#include "net/url_request/url_request.h"

namespace net {

/// Does the work of one URLRequest, for one URL. Kinds of jobs derive from it, tell how they get on by the protected operations, and
/// deliver raw bytes; running those through the content's filters is done here. Kept in shared pointers: a request may let go of its job
/// inside anything that the job tells it, and `request()` is null from then on. Lives on the network thread.
class URLRequestJob : public std::enable_shared_from_this<URLRequestJob>, public PowerStateMonitor::Observer {
public:
    URLRequestJob(URLRequest* request, NetworkDelegate* network_delegate);
    ~URLRequestJob() override;
    URLRequestJob(const URLRequestJob&) = delete;

    // Before the start. The stream is the request's.
    virtual void AttachUploadStream(UploadDataStream*) {}
    virtual void ApplyExtraHeaders(const HttpRequestHeaders&) {}
    virtual void ChangePriority(PriorityLevel) {}  // also later

    virtual void Start() = 0;  // tells nothing before it has returned
    /// Ends the work. The request learns of it later, unless it has let go of the job by then.
    virtual void Terminate();

    // What is known of the response.
    virtual std::string ResponseMimeType() const { return ""; }
    virtual std::string ResponseCharset() const { return ""; }
    virtual int ResponseStatusCode() const { return -1; }
    virtual void FillResponseInfo(HttpResponseInfo&) const {}
    virtual void FillLoadTiming(LoadTimingInfo&) const {}
    virtual std::vector<std::string> TakeResponseCookies() const { return {}; }  // the lines that set them
    virtual HostPortPair PeerHostPort() const { return {}; }
    virtual ConnectionAttempts ConnectionAttemptList() const { return {}; }
    virtual bool CopySentRequestHeaders(HttpRequestHeaders&) const { return false; }
    virtual int64_t ReceivedByteTotal() const { return 0; }
    virtual LoadState CurrentLoadState() const { return LoadState::IDLE; }
    virtual UploadProgress UploadPosition() const { return {}; }

    virtual bool CheckRedirectResponse(QURL& location, int& status_code) const;
    virtual bool KeepsFragmentOnRedirect(const QURL& /* location */) const { return true; }
    virtual bool AllowsRedirectTo(const QURL& /* location */) const { return true; }

    // Answers to its questions.
    virtual bool WantsCredentials() { return false; }
    virtual std::shared_ptr<AuthChallengeInfo> AuthChallenge() const { return nullptr; }
    virtual void SupplyCredentials(const AuthCredentials&) {}
    virtual void CancelAuth() {}
    virtual void ContinueWithCertificate(X509CertificateRef) {}  // null: go on without
    virtual void ContinueDespiteLastError() {}
    virtual void ResumeBeforeNetwork() {}

    virtual void HaltCaching() {}
    virtual void RequestDestroyed() {}  // soon

    /// As URLRequest::ReadBody: what the filters make of the raw bytes.
    bool ReadBodyBytes(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read);
    bool is_done() const { return is_done_; }
    int64_t expected_content_size() const { return expected_content_size_; }  // -1: unknown

protected:
    URLRequest* request() const { return request_; }
    NetworkDelegate* network_delegate() const { return network_delegate_; }

    /// True with a count, 0 at the end. False after `StoreStatus` with IO_PENDING, and then `NotifyReadComplete` follows; or after
    /// `NotifyDone` with the error.
    virtual bool ReadRawBytes(std::shared_ptr<IOBuffer>, int /* size */, int& bytes_read);
    virtual std::unique_ptr<ContentFilter> BuildContentFilter() { return nullptr; }
    virtual void FinishedReading() {}
    virtual void FinishedRedirectBody() {}  // which nobody reads
    virtual void NotePacketTimes() {}

    /// For answers that come later: does nothing when the job is done by then, or has lost its request.
    template <class Call>
    auto WhileWorking(Call call) {
        return [weak = weak_from_this(), call = std::move(call)](auto&&... arguments) {
            const auto self = weak.lock();
            if (self && self->IsWorking()) call(std::forward<decltype(arguments)>(arguments)...);
        };
    }
    bool IsWorking() const { return request_ && !is_done_; }
    /// Later, if the job is still there.
    void PostToSelf(Closure task, TrackedLocation from = TrackedLocation::Here());

    // Of these, those that reach the request's delegate are the last thing that a caller does; he may be gone.
    void NotifyHeadersReady();
    void NotifyStartFailure(RequestStatus status);
    void NotifyReadComplete(int bytes_read);  // the status says by then whether all is well
    void NotifyDone(RequestStatus status);    // tells the delegate later
    void ReportCanceled() { NotifyDone({RequestStatus::CANCELED, ERR_ABORTED}); }
    void ForwardCertificateRequest(const SSLCertRequestInfo& wanted);
    void ForwardCertificateError(const SSLInfo& ssl_info, bool is_fatal);
    void ForwardBeforeNetworkStart(bool& defer);

    // Of the request, if there still is one.
    RequestStatus JobStatus() const;
    void StoreStatus(RequestStatus status);  // whatever it was
    bool MayGetCookies(const std::vector<CanonicalCookie>& cookies) const;
    bool MaySetCookie(const std::string& line, const CookieAccessOptions& options) const;
    bool MayUsePrivacyMode() const;
    void BeginDelegateCall();
    void EndDelegateCall();
    void LogDelegateCancelled() const;
    void RecordProxyServer(const HostPortPair& proxy_server);
    void StoreReceivedContentLength(int64_t length);

    void DropFilters() { filter_.reset(); }  // for those who know what the filters ask, and end before them
    void set_expected_content_size(int64_t size) { expected_content_size_ = size; }
    int64_t raw_byte_count() const { return raw_byte_count_; }
    int64_t filtered_byte_count() const { return filtered_byte_count_; }

private:
    friend class URLRequest;
    void DetachFromRequest() { request_ = nullptr; }

    void SystemSuspending() override { Terminate(); }

    RedirectRecord DescribeRedirect(const QURL& location, int status_code) const;
    bool ReadRaw(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read);
    void NoteRawBytes(int count);
    bool ReadFiltered(int& bytes_read);
    void TellFailure();
    void RecordErrorBody() const;

    URLRequest* request_;
    NetworkDelegate* const network_delegate_;
    bool is_done_ = false;
    bool has_handled_response_ = false;
    int64_t raw_byte_count_ = 0, filtered_byte_count_ = 0;
    int64_t expected_content_size_ = -1;
    std::unique_ptr<ContentFilter> filter_;
    bool filter_output_was_full_ = false;      // so there may be more
    std::shared_ptr<IOBuffer> filter_output_;  // of a read that is under way
    int filter_output_size_ = 0;
    std::shared_ptr<IOBuffer> raw_buffer_;
};

}  // namespace net

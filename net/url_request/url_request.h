#pragma once
#include <memory>
#include <string>
#include <vector>

#include "net/base/load_states.h"
#include "net/base/network_delegate.h"
#include "net/base/network_quality_monitor.h"
#include "net/base/request_priority.h"
#include "net/base/upload_data_stream.h"
#include "net/http/auth/auth_credentials.h"
#include "net/http/http_response_info.h"
#include "net/http/http_stream.h"
#include "net/runtime/supports_user_data.h"
#include "net/runtime/weak_ptr.h"
#include "net/url_request/referrer_policy.h"

namespace net {

class URLRequest;
class URLRequestContext;
class URLRequestJob;

struct RequestStatus {
    enum State : int32_t { SUCCESS, IO_PENDING, CANCELED, FAILED };
    State state = SUCCESS;
    int error = OK;  // of those that were cancelled or failed

    bool IsSuccess() const { return state == SUCCESS || state == IO_PENDING; }  // so far
    friend bool operator==(const RequestStatus&, const RequestStatus&) = default;
};

/// Where a redirect leads, and how the request goes on there.
struct RedirectRecord {
    int status_code = -1;
    std::string new_method;
    QURL new_url;
    QURL new_first_party_url;
    std::string new_referrer;
};

/// Whoever a request works for. Each of these may cancel or destroy the request. `ResponseBegun` comes once; if the status isn't a success
/// then, that was the end. What a read can't give at once comes with `BodyReadDone`.
class RequestDelegate {
public:
    virtual ~RequestDelegate() = default;

    /// The request follows, unless it is cancelled or destroyed here. Deferred, it only waits for that.
    virtual void RedirectArrived(URLRequest* request, const RedirectRecord& redirect, bool& defer) = 0;
    virtual void ResponseBegun(URLRequest* request) = 0;
    virtual void BodyReadDone(URLRequest* request, int bytes_read) = 0;  // 0 at the end; -1 for an error, which the status tells

    // Questions. These answers are the safe ones.
    virtual void CredentialsWanted(URLRequest* request, const AuthChallengeInfo& challenge);         // go on without
    virtual void ClientCertificateWanted(URLRequest* request, const SSLCertRequestInfo& wanted);     // fail
    virtual void CertificateErrorSeen(URLRequest* request, const SSLInfo& ssl_info, bool is_fatal);  // cancel
    virtual void NetworkStartPending(URLRequest*, bool& /* defer */) {}
};

/// One fetch, with all redirects on the way. A job does the work, chosen by the URL's scheme; after a redirect it is another one.
///
///     request = context.NewRequest(url, MEDIUM, this);
///     request->AddExtraHeader("Accept", "text/html", false);
///     request->Start();
///     … ResponseBegun: request->ReadBody(…) until it gives 0 bytes, or false
///
/// Lives on the network thread, and dies before its context. To destroy it is to cancel it. A request that was cancelled, but not
/// destroyed, tells its end later, as any other does.
class URLRequest : public SupportsUserData, public ObservedRequest {
public:
    /// Without a network delegate it is the context's.
    URLRequest(const QURL& url, PriorityLevel priority, RequestDelegate* delegate, URLRequestContext* context,
               NetworkDelegate* network_delegate = nullptr);
    ~URLRequest() override;
    URLRequest(const URLRequest&) = delete;

    // Before the start.
    void AssignMethod(std::string method) { method_ = std::move(method); }
    void AssignReferrer(std::string_view referrer);
    void AssignReferrerPolicy(ReferrerPolicy policy) { referrer_policy_ = policy; }
    void AssignFirstPartyURL(QURL url) { first_party_url_ = std::move(url); }  // on whose behalf cookies are asked for
    void ReplaceExtraHeaders(const HttpRequestHeaders& headers) { extra_headers_ = headers; }
    void AddExtraHeader(std::string_view name, std::string_view value, bool overwrite);
    void AttachUploadStream(std::unique_ptr<UploadDataStream> stream) { upload_stream_ = std::move(stream); }
    void StoreLoadFlags(int flags);
    void ChangePriority(PriorityLevel priority);  // also later; a request that ignores limits keeps the highest

    void Start();
    /// True with a count, which is 0 when there are no more. False: `BodyReadDone` will tell.
    bool ReadBody(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read);
    void Abort() { AbortWithError(ERR_ABORTED); }
    void AbortWithError(int error, const SSLInfo& ssl_info = {});

    // Answers to the delegate's questions.
    void SupplyCredentials(const AuthCredentials& credentials);
    void ProceedWithoutCredentials();
    void ContinueDespiteCertError();

    const QURL& Url() const override { return url_chain_.back(); }
    const QURL& OriginalUrl() const { return url_chain_.front(); }
    const std::vector<QURL>& UrlChain() const { return url_chain_; }
    const QURL& first_party_url() const { return first_party_url_; }
    const std::string& method() const { return method_; }
    const std::string& referrer() const { return referrer_; }
    const HttpRequestHeaders& extra_headers() const { return extra_headers_; }
    int load_flags() const { return load_flags_; }
    PriorityLevel priority() const { return priority_; }
    uint64_t identifier() const { return identifier_; }  // unique in the process
    bool HasUploadStream() const { return upload_stream_ != nullptr; }
    URLRequestContext* RequestContext() const { return context_; }
    const BoundNetLog& net_log() const { return net_log_; }

    const RequestStatus& status() const { return status_; }
    bool is_pending() const { return is_pending_; }
    bool is_redirecting() const { return is_redirecting_; }
    const HttpResponseInfo& response_info() const { return response_info_; }
    const std::shared_ptr<HttpResponseHeaders>& ParsedResponseHeaders() const { return response_info_.headers; }  // or null
    std::string ResponseHeaderValue(std::string_view name) const;                                                 // of all its lines
    int ResponseStatusCode() const;                                                                               // -1 without
    std::string ResponseMimeType() const;                                                                         // these may be empty
    std::string ResponseCharset() const;
    const HostPortPair& proxy_server() const { return proxy_server_; }
    int64_t received_content_length() const { return received_content_length_; }  // of the whole body as it came, once it is read
    UploadProgress UploadPosition() const;
    int64_t RawBodyPosition() const;  // before it is decoded
    LoadState CurrentLoadState() const;
    DictValue DescribeState() const;  // for those who look for faults

    TimeTicks CreationTime() const override { return creation_time_; }
    bool HasHeadersFromNetwork() const override { return response_info_.headers && !response_info_.from_cache; }
    bool RefreshesQualityEstimate() const override;
    LoadTimingInfo LoadTiming() const override { return load_timing_; }

    /// The same URL with a safe scheme, if its host insists on that.
    bool SecureUpgradeTarget(QURL& target) const;

private:
    friend class URLRequestJob;  // which tells the request how it gets on

    // Towards the job.
    void Cancel(int error, const SSLInfo& ssl_info);
    void BeforeRequestVerdict(int result);
    void StartJob(std::shared_ptr<URLRequestJob> job);
    void ResetForNewJob();
    void DetachJob();
    void NoteStartTime();

    // From the job. After each that reaches the delegate, the request may be gone.
    void RedirectPending(const RedirectRecord& redirect, bool& defer);
    int TakeRedirect(const RedirectRecord& redirect);
    void HeadersArrived();
    void ResponseReady();
    void BodyBytesReady(int bytes);
    void CredentialsRequired(std::shared_ptr<AuthChallengeInfo> challenge);
    void CredentialsVerdict(NetworkDelegate::AuthVerdict verdict);
    void ClientCertificateRequired(const SSLCertRequestInfo& wanted);
    void CertificateErrorArrived(const SSLInfo& ssl_info, bool is_fatal);
    void BeforeNetworkStart(bool& defer);
    void BeginDelegateCall();
    void EndDelegateCall();
    void ReportCompletion();
    void LogDelegateCancelled() const;

    URLRequestContext* const context_;
    NetworkDelegate* const network_delegate_;
    const BoundNetLog net_log_;
    std::shared_ptr<URLRequestJob> job_;
    std::unique_ptr<UploadDataStream> upload_stream_;
    std::vector<QURL> url_chain_;
    QURL first_party_url_;
    QURL delegate_redirect_url_;  // where the network delegate wants it to go instead
    std::string method_ = "GET";
    std::string referrer_;
    ReferrerPolicy referrer_policy_ = ReferrerPolicy::kClearOnSecureToInsecure;
    HttpRequestHeaders extra_headers_;
    int load_flags_ = 0;
    RequestDelegate* const delegate_;
    RequestStatus status_;
    HttpResponseInfo response_info_;
    bool awaits_verdict_ = false;  // of the network delegate, whether it may start
    bool is_pending_ = false;
    bool is_redirecting_ = false;
    int redirect_budget_ = 20;
    UploadProgress final_upload_progress_;  // of the job that a redirect ended
    PriorityLevel priority_;
    const uint64_t identifier_;
    bool is_calling_delegate_ = false;
    bool has_reported_completion_ = false;  // to the network delegate
    bool has_told_end_ = false;             // to the delegate
    AuthCredentials auth_credentials_;      // the network delegate's answer
    std::shared_ptr<AuthChallengeInfo> auth_challenge_;
    int64_t received_content_length_ = 0;
    const TimeTicks creation_time_ = TimeTicks::Now();
    LoadTimingInfo load_timing_;
    bool has_asked_before_network_start_ = false;
    HostPortPair proxy_server_;
    WeakPtrMaker<URLRequest> weak_maker_{this};
};

}  // namespace net

#pragma once
#include "net/http/http_text.h"
#include "net/url_request/url_request_job.h"

namespace net {

/// Under which a request to a WebSocket keeps the WebSocketStreamCreator that makes its stream.
const void* WebSocketHandshakeKey();

class SdchDictionaryGroup;
class ThrottlingEntry;
enum class SdchProblem : int32_t;

/// Serves "http" and "https" through a transaction of the context's factory. Adds what transactions leave out: headers that follow from
/// the request and the context, cookies, what the response says of the host's security, decoding, and measurements.
///
///     Start → cookies are read → the transaction starts → its cookies are stored → headers → body
///               ↑ credentials ↩                          ↩ a question about certificates
class URLRequestHttpJob : public URLRequestJob {
public:
    /// Or a job that fails, or that leads to the safe form of the URL.
    static std::shared_ptr<URLRequestJob> MakeJob(URLRequest* request, NetworkDelegate* network_delegate);

    URLRequestHttpJob(URLRequest* request, NetworkDelegate* network_delegate);
    ~URLRequestHttpJob() override;

    void AttachUploadStream(UploadDataStream* stream) override { request_info_.upload_data_stream = stream; }
    void ApplyExtraHeaders(const HttpRequestHeaders& headers) override { request_info_.extra_headers = headers; }
    void ChangePriority(PriorityLevel priority) override;
    void Start() override;
    void Terminate() override;

    std::string ResponseMimeType() const override { return ContentType().mime_type; }
    std::string ResponseCharset() const override { return ContentType().charset; }
    int ResponseStatusCode() const override;
    void FillResponseInfo(HttpResponseInfo& info) const override;
    void FillLoadTiming(LoadTimingInfo& timing) const override;
    std::vector<std::string> TakeResponseCookies() const override;
    HostPortPair PeerHostPort() const override { return response_info_ ? response_info_->socket_address : HostPortPair(); }
    ConnectionAttempts ConnectionAttemptList() const override;
    bool CopySentRequestHeaders(HttpRequestHeaders& headers) const override;
    int64_t ReceivedByteTotal() const override { return transaction_ ? transaction_->ReceivedByteCount() : 0; }
    LoadState CurrentLoadState() const override { return transaction_ ? transaction_->CurrentLoadState() : LoadState::IDLE; }
    UploadProgress UploadPosition() const override { return transaction_ ? transaction_->UploadPosition() : UploadProgress(); }
    bool KeepsFragmentOnRedirect(const QURL& location) const override;
    bool AllowsRedirectTo(const QURL& location) const override;

    bool WantsCredentials() override;
    std::shared_ptr<AuthChallengeInfo> AuthChallenge() const override { return response_info_->auth_challenge; }
    void SupplyCredentials(const AuthCredentials& credentials) override;
    void CancelAuth() override;
    void ContinueWithCertificate(X509CertificateRef certificate) override;
    void ContinueDespiteLastError() override;
    void ResumeBeforeNetwork() override;

    void HaltCaching() override;

protected:
    bool ReadRawBytes(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) override;
    std::unique_ptr<ContentFilter> BuildContentFilter() override;
    void FinishedReading() override;
    void FinishedRedirectBody() override;
    void NotePacketTimes() override;

private:
    class FilterContext;
    enum class JobAuthState { kNotNeeded, kNeeded, kSupplied, kCanceled };
    enum class DoneCause { kFinished, kAborted };

    // The request.
    void AddContentNegotiationHeaders();
    bool ChooseDictionaries();
    void LoadCookiesThenStart();
    void CheckCookieReadPolicy(const std::vector<CanonicalCookie>& cookies);
    void CookieLineArrived(const std::string& line);
    void StartTransaction();
    void MaybeStartTransactionInternal(int result);
    void StartTransactionInternal();
    int PrepareTransaction();
    void AskBeforeNetworkStart();
    void PostStartResult(int result);

    // The response.
    void TransactionStarted(int result);
    void AcceptHeaders();
    void ReportCertificateError(int error);
    static std::vector<std::string> SetCookieLines(const HttpResponseHeaders& headers);
    void SaveResponseCookies(int result);
    void StoreNextCookie();
    void FinishResponseHeaders();
    void ApplySecurityHeaders();
    void NoteDictionaryOffer();
    void RestartWithCredentials(const AuthCredentials& credentials);
    void RestartTransaction(const std::function<int(CompletionCallback)>& retry);
    void ForgetResponse();
    JobAuthState& AwaitedAuthState();
    void BodyReadFinished(int result);
    bool ShouldFixMismatchedContentLength(int result) const;
    void CompleteWithStatus(RequestStatus status);
    void MarkDone(DoneCause cause);

    // Measurements.
    void StartFirstByteClock();
    void RecordTimeToFirstByte();
    void RecordTotalTime(DoneCause cause);
    void RecordSdchPacketStats(SdchPacketStatistic statistic) const;
    void ReportSdchProblem(SdchProblem problem) const;

    bool HasHeaders() const { return response_info_ && Headers(); }
    const std::shared_ptr<HttpResponseHeaders>& Headers() const;  // of the transaction, or what the network delegate made of them
    MediaType ContentType() const;

    PriorityLevel priority_ = LOWEST;
    HttpRequestInfo request_info_;
    const HttpResponseInfo* response_info_ = nullptr;  // the transaction's, once its headers are accepted
    std::shared_ptr<HttpResponseHeaders> override_response_headers_;
    QURL allowed_unsafe_redirect_url_;      // by the network delegate
    uint64_t times_store_was_emptied_ = 0;  // as the request's cookies were read
    std::vector<std::string> response_cookie_lines_;
    size_t next_cookie_line_ = 0;
    Time response_date_;
    JobAuthState proxy_auth_state_ = JobAuthState::kNotNeeded, server_auth_state_ = JobAuthState::kNotNeeded;
    AuthCredentials credentials_;                        // for the next restart
    std::shared_ptr<ThrottlingEntry> throttling_entry_;  // or null

    std::unique_ptr<SdchDictionaryGroup> advertised_dictionaries_;  // or null
    bool is_sdch_experiment_decode_ = false, is_sdch_experiment_holdback_ = false;
    bool is_from_cache_ = false;
    bool is_marked_done_ = false;

    Time first_byte_clock_start_;  // null while it stands
    TimeTicks transaction_start_time_, headers_received_time_;
    bool measures_packets_ = false;
    int64_t bytes_in_packets_ = 0;
    Time first_packet_time_, last_packet_time_;

    const std::unique_ptr<FilterContext> filter_context_;
    std::unique_ptr<HttpTransactionBase> transaction_;  // uses what stands above
};

}  // namespace net

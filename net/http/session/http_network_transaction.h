#pragma once
#include "net/http/session/http_stream_request.h"
#include "net/http/session/http_transaction.h"

namespace net {

/// Carries one request over the network:
///
///     create stream → init stream → sign in to the proxy, to the server → send the request → read headers → read body
///           ^                ^                                                                     |
///           |                `--the same connection, once the rest of the refusal is read--401,407-+
///           `--a new connection: the old one had been closed, the server speaks only old TLS, …----'
///
/// A connection that is left in order serves the next request, also when this one is destroyed half way.
class HttpNetworkTransaction : public HttpTransactionBase, StreamRequestDelegate {
public:
    HttpNetworkTransaction(PriorityLevel priority, HttpNetworkSession* session);
    ~HttpNetworkTransaction() override;

    int Start(const HttpRequestInfo* request, CompletionCallback callback, const BoundNetLog& net_log) override;
    int RetryIgnoringError(CompletionCallback callback) override;
    int RetryWithClientCert(X509CertificateRef certificate, CompletionCallback callback) override;
    int RetryWithCredentials(const AuthCredentials& credentials, CompletionCallback callback) override;
    bool ReadyForAuthRetry() override;
    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    void StopStoring() override {}
    void FinishedReading() override {}

    bool SentRequestHeaders(HttpRequestHeaders& headers) const override;
    int64_t ReceivedByteCount() const override;
    const HttpResponseInfo* Response() const override { return &response_; }
    LoadState CurrentLoadState() const override;
    UploadProgress UploadPosition() const override { return stream_ ? stream_->GetUploadProgress() : UploadProgress(); }
    bool LoadTiming(LoadTimingInfo& timing) const override;
    ConnectionAttempts ConnectionAttemptList() const override { return connection_attempts_; }
    void SetPriority(PriorityLevel priority) override;

    void AttachQuicServerInfo(QuicServerInfo*) override {}
    void SetWebSocketStreamMaker(WebSocketStreamCreator* maker) override { websocket_stream_maker_ = maker; }
    void SetBeforeStreamHook(BeforeStreamHook hook) override { before_stream_hook_ = std::move(hook); }
    int ResumeAfterHook() override { return RunStateLoop(OK); }
    void SetProxyHeadersHook(ProxyHeadersHook hook) override { proxy_headers_hook_ = std::move(hook); }

private:
    enum class State {
        kNotifyBeforeStream,
        kCreateStream,
        kCreateStreamComplete,
        kInitStream,
        kInitStreamComplete,
        kProxyAuthToken,
        kProxyAuthTokenComplete,
        kServerAuthToken,
        kServerAuthTokenComplete,
        kInitRequestBody,
        kInitRequestBodyComplete,
        kBuildRequest,
        kSendRequest,
        kSendRequestComplete,
        kReadHeaders,
        kReadHeadersComplete,
        kReadBody,
        kReadBodyComplete,
        kDrainBodyForAuth,
        kDrainBodyForAuthComplete,
        kNone,
    };

    // StreamRequestDelegate
    void StreamReady(const SSLSettings& used_ssl_settings, const ProxyResolution& used_proxy,
                     std::unique_ptr<HttpStreamBase> stream) override;
    void StreamFailed(int error, const SSLSettings& used_ssl_settings, int ssl_failure_state) override;
    void CertificateError(int error, const SSLSettings& used_ssl_settings, const SSLInfo& ssl_info) override;
    void ProxyAuthNeeded(const HttpResponseInfo& proxy_response, const SSLSettings& used_ssl_settings, const ProxyResolution& used_proxy,
                         std::shared_ptr<AuthChallengeController> controller) override;
    void ClientCertNeeded(const SSLSettings& used_ssl_settings, std::shared_ptr<SSLCertRequestInfo> info) override;
    void ProxyTunnelResponse(const HttpResponseInfo& response, const SSLSettings& used_ssl_settings, const ProxyResolution& used_proxy,
                             std::unique_ptr<HttpStreamBase> stream) override;

    int RunStateLoop(int result, CompletionCallback callback);
    int RunStateLoop(int result);
    int RunState(State state, int result);
    int GoOn(State next, int result);
    CompletionCallback StepCallback();
    void OnStepComplete(int result);
    void NotifyCaller(int result);

    int DoNotifyBeforeStream();
    int DoCreateStream();
    int DoCreateStreamComplete(int result);
    int DoInitStreamComplete(int result);
    int DoProxyAuthToken();
    int DoServerAuthToken();
    int DoBuildRequest();
    int DoSendRequest();
    int DoSendRequestComplete(int result);
    int DoReadHeadersComplete(int result);
    int DoReadBodyComplete(int result);
    int DoDrainBodyForAuth();
    int DoDrainComplete(int result);

    void BuildRequestHeaders();
    void ProcessAlternateProtocols();
    int HandleAuthChallenge();
    void PrepareAuthRetry(AuthTarget target);
    void AfterDrainForAuth(bool keep_alive);
    void ClearAttemptState();
    void ResetForRestart();
    void ReplaceStream(std::unique_ptr<HttpStreamBase> stream);

    // When something went wrong: OK when there is another attempt. The TLS settings keep what an attempt has taught, for all later ones.
    int HandleIoError(int error);
    bool MaySendAgainAfter(int error);
    void GiveUpQuic();
    void ResetConnectionForResend();
    int HandleTlsHandshakeError(int error);
    bool MayLowerTlsVersion(int error) const;
    int HandleClientCertRequest(int error);
    void ForgetClientCertOnError(int error);
    void UseClientCert(X509CertificateRef certificate);
    void RecordFallbackMetrics(int result) const;

    bool IsWebSocketHandshake() const { return websocket_stream_maker_ && request_->url.IsWebSocketScheme(); }
    bool UsesPlainProxy() const;  // which sees the request, instead of making a tunnel
    QURL AuthUrl(AuthTarget target) const;
    std::shared_ptr<AuthChallengeController>& AuthController(AuthTarget target) { return auth_controllers_[size_t(target)]; }
    AuthChallengeController& EnsureAuthController(AuthTarget target);

    HttpNetworkSession* const session_;
    const HttpRequestInfo* request_ = nullptr;
    BoundNetLog net_log_;
    PriorityLevel priority_;
    WebSocketStreamCreator* websocket_stream_maker_ = nullptr;
    BeforeStreamHook before_stream_hook_;
    ProxyHeadersHook proxy_headers_hook_;
    CompletionCallback caller_callback_;
    State next_state_ = State::kNone;

    // Over all attempts.
    std::shared_ptr<AuthChallengeController> auth_controllers_[2];
    SSLSettings server_ssl_settings_, proxy_ssl_settings_;
    int ssl_failure_state_ = 0;  // of the last stream that failed
    int fallback_error_ = ERR_SSL_INAPPROPRIATE_FALLBACK, fallback_failure_state_ = 0;
    int uncaused_resends_ = 0;          // in a row, for errors that a new connection may meet again
    bool has_connected_again_ = false;  // after one that broke before it could carry a request
    int64_t total_received_bytes_ = 0;
    ConnectionAttempts connection_attempts_;

    // Of this attempt.
    std::unique_ptr<HttpStreamFactoryImpl::Request> stream_request_;  // also while a proxy waits for a password before making a tunnel
    std::unique_ptr<HttpStreamBase> stream_;
    ProxyResolution proxy_resolution_;
    HttpRequestHeaders request_headers_;
    HttpResponseInfo response_;
    bool headers_valid_ = false;
    bool establishing_tunnel_ = false;
    std::optional<AuthTarget> pending_auth_target_;  // that waits for credentials
    TimeTicks send_start_, send_end_;
    std::shared_ptr<IOBuffer> read_buf_;
    int read_buf_len_ = 0;
    int drained_ = 0;
    OneShotTimer drain_timer_;

    WeakPtrMaker<HttpNetworkTransaction> weak_{this};
};

}  // namespace net

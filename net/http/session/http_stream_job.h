#pragma once
#include "net/http/session/http_stream_factory_impl.h"

namespace net {

/// One way to a stream for a request, or to connections that nobody has asked for yet:
///
///     start → resolve proxy → wait for the other job → init connection → create stream → done
///                  ^                                     |  ^     |
///                  `--the next proxy, after an error-----'  |     `--a certificate in error, or a proxy that wants a password:
///                                                           |        wait for the user
///                                                           `------- restart the tunnel
///
/// The way over an alternative service starts first. Once it has something to wait for, or has failed, it releases the usual way, and both
/// race. What a job finds out is told from a task of its own.
class HttpStreamFactoryImpl::Job {
public:
    /// Without an alternative service it is the main job.
    Job(HttpStreamFactoryImpl* factory, HttpNetworkSession* session, const HttpRequestInfo& request_info, PriorityLevel priority,
        const SSLSettings& server_ssl_settings, const SSLSettings& proxy_ssl_settings, AlternativeService alternative_service,
        NetLog* net_log);
    ~Job();

    void Start(Request* request);
    void Preconnect(int stream_count);
    void RestartTunnelWithAuth();

    void BlockOn(Job* alternative_job);  // until it calls `Resume`
    void Resume();
    /// Its request no longer wants it. It may be gone afterwards.
    void Orphan();
    void MarkOtherJobComplete(const Job& other);
    void ReportJobSucceeded() const;  // against others

    LoadState GetLoadState() const;
    void SetPriority(PriorityLevel priority) { priority_ = priority; }  // for what it hasn't asked for yet

    const BoundNetLog& net_log() const { return net_log_; }
    const SSLSettings& server_ssl_settings() const { return server_ssl_settings_; }
    const ProxyResolution& proxy_resolution() const { return proxy_resolution_; }
    const Negotiation& negotiation() const { return negotiation_; }

private:
    enum class State {
        kStart,
        kResolveProxy,
        kResolveProxyComplete,
        kWaitForJob,
        kWaitForJobComplete,
        kInitConnection,
        kInitConnectionComplete,
        kWaitingForUser,
        kRestartTunnelAuth,
        kRestartTunnelAuthComplete,
        kCreateStream,
        kCreateStreamComplete,
        kDone,
        kNone,
    };
    enum class Status { kRunning, kFailed, kBroken, kSucceeded };

    void StartInternal();
    void RunLoop(int result);
    int DoLoop(int result);
    int DoStart();
    int DoResolveProxy();
    int DoResolveProxyComplete(int result);
    int DoInitConnection();
    int OrderConnection();
    int DoInitQuicConnection();
    int DoInitConnectionComplete(int result);
    int DoInitQuicConnectionComplete(int result);
    int DoRestartTunnelAuth();
    int DoRestartTunnelAuthComplete(int result);
    int DoCreateStream();
    int DoCreateSpdyStream();
    int DoCreateSpdySession(bool direct);
    int DoCreateStreamComplete(int result);

    CompletionCallback IOCallback();
    int NoteOutcome(int result);
    void Report(int result);
    void ReportProblem(int result);
    void OfferNewSpdySession();
    void AppendConnectionAttemptsToRequest();

    void ResumeWaitingJob();
    void UnlinkFromOtherJob();
    bool TakeTunnelSocket(int result);
    bool ReadNegotiation(int result);
    int TakeExistingSpdySession();
    int ReconsiderProxyAfterError(int error);
    int HandleCertificateError(int error);
    void ReturnToStateInitConnection(bool close_connection);
    void ResetConnection(bool close_connection);
    int FailAsBroken(int error);
    void MaybeMarkAlternativeServiceBroken();
    void InitSslConfig(SSLSettings& settings, bool for_proxy) const;

    /// Fails when the session is there and hasn't proved to speak for the origin.
    int CheckValidityForOrigin(const WeakPtr<SpdySession>& session) const;
    SpdySessionKey SpdySessionKeyOf() const;
    bool IsHttpsProxyAndHttpUrl() const;
    bool MayUseExistingSpdySession() const;

    bool IsMainJob() const { return !IsAlternateProtocolValid(alternative_service_.protocol); }
    bool IsSpdyAlternative() const { return !IsMainJob() && alternative_service_.protocol != AlternateProtocol::kQUIC; }
    bool IsPreconnecting() const { return preconnect_count_ > 0; }
    const ProxyServer& FirstProxy() const { return proxy_resolution_.proxy_list.First(); }
    bool HasFreshSocket() const;
    ByteStreamSocket* socket() const { return connection_ ? connection_->socket() : nullptr; }
    TunnelClientSocket& tunnel_socket() const { return static_cast<TunnelClientSocket&>(*socket()); }

    HttpStreamFactoryImpl* const factory_;
    HttpNetworkSession* const session_;
    const HttpRequestInfo request_info_;
    const AlternativeService alternative_service_;
    const BoundNetLog net_log_;
    Request* request_ = nullptr;  // none for preconnecting, and once it is orphaned
    int preconnect_count_ = 0;
    PriorityLevel priority_;
    SSLSettings server_ssl_settings_, proxy_ssl_settings_;
    const std::string accepted_bad_certs_;  // by the request

    State next_state_ = State::kNone;
    HostPortPair server_;
    QURL origin_url_;  // after the mapping of hosts
    ProxyResolution proxy_resolution_;
    ProxyResolveRequest* pac_request_ = nullptr;
    std::unique_ptr<ClientSocketHandle> connection_ = std::make_unique<ClientSocketHandle>();  // until a stream has it
    std::unique_ptr<QuicStreamRequest> quic_request_;
    bool using_ssl_ = false, using_quic_ = false, using_existing_quic_session_ = false;
    Negotiation negotiation_;
    SSLInfo ssl_info_;  // of a certificate in error
    int spdy_certificate_error_ = OK;

    std::unique_ptr<HttpStreamBase> stream_;
    WeakPtr<SpdySession> existing_spdy_session_, new_spdy_session_;
    bool opened_spdy_session_ = false;  // the new one may be gone again
    bool new_spdy_session_direct_ = false;

    // The race.
    Job* blocking_job_ = nullptr;  // for which this one waits
    Job* waiting_job_ = nullptr;   // that waits for this one
    Status status_ = Status::kRunning, other_status_ = Status::kRunning;
    AlternativeService other_alternative_service_;

    WeakPtrMaker<Job> weak_{this};
};

}  // namespace net

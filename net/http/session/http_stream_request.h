#pragma once
#include "net/http/session/http_stream_factory_impl.h"

namespace net {

/// One transaction's wish for a stream. Its jobs race, and it binds the first that has anything to say; the others are orphaned. A failure
/// is passed on only if nobody else is left. Destroying it cancels.
class HttpStreamFactoryImpl::Request {
public:
    Request(const QURL& url, HttpStreamFactoryImpl* factory, StreamRequestDelegate* delegate, WebSocketStreamCreator* creator,
            const BoundNetLog& net_log);
    ~Request();

    // For the transaction.
    void RetryTunnelWithCredentials();  // that it has given to the controller
    void ChangePriority(PriorityLevel priority);
    LoadState CurrentLoadState() const;
    bool ProtocolWasNegotiated() const { return negotiation_.was_negotiated; }
    NextProtocol NegotiatedProtocol() const { return negotiation_.protocol; }
    bool UsesSpdy() const { return negotiation_.using_spdy; }
    const ConnectionAttempts& ConnectionAttemptList() const { return connection_attempts_; }

    // For the factory and the jobs.
    Job& AddJob(std::unique_ptr<Job> job);
    void WaitForSpdySession(const SpdySessionKey& key);
    bool IsWaitingForSpdySession() const { return spdy_session_key_.has_value(); }
    void LeaveSpdySessionWaitList();
    void RecordNegotiation(const Negotiation& negotiation) { negotiation_ = negotiation; }
    void AppendConnectionAttempts(const ConnectionAttempts& attempts);
    const QURL& url() const { return url_; }
    const BoundNetLog& net_log() const { return net_log_; }
    WebSocketStreamCreator* websocket_stream_creator() const { return creator_; }

    // What became of a job. The request may be gone afterwards, and with it the job.
    void DeliverStream(Job& job, std::unique_ptr<HttpStreamBase> stream);
    void DeliverNewSpdySession(Job& job, std::unique_ptr<HttpStreamBase> stream, WeakPtr<SpdySession> session, bool direct);
    void ReportJobFailure(Job& job, int error, int ssl_failure_state);
    void ReportCertificateError(Job& job, int error, const SSLInfo& ssl_info);
    void ReportProxyChallenge(Job& job, const HttpResponseInfo& response, std::shared_ptr<AuthChallengeController> controller);
    void ReportClientCertificateRequest(Job& job, std::shared_ptr<SSLCertRequestInfo> info);
    void ReportTunnelResponse(Job& job, const HttpResponseInfo& response, std::unique_ptr<HttpStreamBase> stream);
    /// Another request's job has opened a session that serves this one, too.
    void DeliverStreamOfOtherRequest(const SSLSettings& used_ssl_settings, const ProxyResolution& used_proxy,
                                     std::unique_ptr<HttpStreamBase> stream);

private:
    void AdoptJob(Job& job);  // unless there is one
    void DropAllJobs();
    std::unique_ptr<Job> TakeJob(const Job& job);

    const QURL url_;
    HttpStreamFactoryImpl* const factory_;
    StreamRequestDelegate* const delegate_;
    WebSocketStreamCreator* const creator_;
    const BoundNetLog net_log_;
    std::unique_ptr<Job> bound_job_;
    std::vector<std::unique_ptr<Job>> jobs_;  // that still race; none once one is bound
    std::optional<SpdySessionKey> spdy_session_key_;
    Negotiation negotiation_;
    ConnectionAttempts connection_attempts_;
};

}  // namespace net

#pragma once
#include <list>

#include "net/http/http_stream_factory.h"
#include "net/http/session/http_network_session.h"

namespace net {

class AuthChallengeController;

/// Hears of one request for a stream, once, unless it destroys the request before. Any of these may destroy it.
class StreamRequestDelegate {
public:
    virtual ~StreamRequestDelegate() = default;
    virtual void StreamReady(const SSLSettings& used_ssl_settings, const ProxyResolution& used_proxy,
                             std::unique_ptr<HttpStreamBase> stream) = 0;
    virtual void StreamFailed(int error, const SSLSettings& used_ssl_settings, int ssl_failure_state) = 0;
    virtual void CertificateError(int error, const SSLSettings& used_ssl_settings, const SSLInfo& ssl_info) = 0;
    /// Of a proxy that is to make a tunnel. The request goes on with `RetryTunnelWithCredentials`, and then there is another call.
    virtual void ProxyAuthNeeded(const HttpResponseInfo& proxy_response, const SSLSettings& used_ssl_settings,
                                 const ProxyResolution& used_proxy, std::shared_ptr<AuthChallengeController> controller) = 0;
    virtual void ClientCertNeeded(const SSLSettings& used_ssl_settings, std::shared_ptr<SSLCertRequestInfo> info) = 0;
    /// The proxy sends the user elsewhere instead of making a tunnel. The stream stands for its answer.
    virtual void ProxyTunnelResponse(const HttpResponseInfo& response, const SSLSettings& used_ssl_settings,
                                     const ProxyResolution& used_proxy, std::unique_ptr<HttpStreamBase> stream) = 0;
};

/// Makes the stream for the handshake of a WebSocket.
class WebSocketStreamCreator {
public:
    virtual ~WebSocketStreamCreator() = default;
    virtual std::unique_ptr<HttpStreamBase> CreateBasicStream(std::unique_ptr<ClientSocketHandle> connection, bool using_proxy) = 0;
};

/// Finds a connection for each request: a new one or one that is there, by whatever proxies and protocols lead to the server. Where there
/// is another way than the usual one, both race. Lives on the network thread.
///
/// A Request is a transaction's wish for a stream, and a Job one way to fulfil it.
class HttpStreamFactoryImpl : public HttpStreamFactory {
public:
    class Job;
    class Request;

    HttpStreamFactoryImpl(HttpNetworkSession* session, bool for_websockets);
    ~HttpStreamFactoryImpl() override;

    /// The creator is for WebSockets. The delegate is never called from in here.
    std::unique_ptr<Request> StartStreamRequest(const HttpRequestInfo& request_info, PriorityLevel priority,
                                                const SSLSettings& server_ssl_settings, const SSLSettings& proxy_ssl_settings,
                                                StreamRequestDelegate* delegate, WebSocketStreamCreator* creator,
                                                const BoundNetLog& net_log);
    /// Connects ahead of need.
    void Preconnect(int stream_count, const HttpRequestInfo& request_info, PriorityLevel priority, const SSLSettings& server_ssl_settings,
                    const SSLSettings& proxy_ssl_settings);
    size_t preconnecting() const { return preconnect_jobs_.size(); }
    size_t orphaned() const { return orphaned_jobs_.size(); }

    const HostMappingRules* GetHostMappingRules() const override { return session_->settings().host_mapping_rules; }

private:
    /// How a session turned out, for all that it serves.
    struct Negotiation {
        bool was_negotiated = false;
        NextProtocol protocol = kProtocolUnknown;
        bool using_spdy = false;
    };

    std::vector<AlternativeService> UsableAlternativeServices(const QURL& url) const;
    bool IsUsable(const AlternativeService& service, const QURL& url, HostPortPair& origin) const;
    void OrphanJob(std::unique_ptr<Job> job);
    void JobFinished(Job* job);  // one that has no request
    void OnNewSpdySession(const WeakPtr<SpdySession>& session, bool direct, const SSLSettings& used_ssl_settings,
                          const ProxyResolution& used_proxy, const Negotiation& negotiation);

    HttpNetworkSession* const session_;
    const bool for_websockets_;
    std::map<SpdySessionKey, std::list<Request*>> spdy_session_requests_;  // that wait for a session, too; the first came first
    std::list<std::unique_ptr<Job>> orphaned_jobs_;                        // whose requests were served otherwise, or are gone
    std::list<std::unique_ptr<Job>> preconnect_jobs_;
};

}  // namespace net

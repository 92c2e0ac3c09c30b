#pragma once
#include <tuple>

#include "net/http/http_proxy_client_socket.h"
#include "net/proxy/proxy_server.h"
#include "net/runtime/weak_ptr.h"

// What the rest of the stack asks of SPDY and HTTP/2, where many requests share one connection.

namespace net {

/// Whose requests may share a session.
struct SpdySessionKey {
    HostPortPair host_port_pair;
    ProxyServer proxy;  // on the way there
    PrivacyMode privacy_mode = PrivacyMode::kDisabled;

    friend bool operator==(const SpdySessionKey&, const SpdySessionKey&) = default;
    friend bool operator<(const SpdySessionKey& a, const SpdySessionKey& b) { return a.Order() < b.Order(); }

private:
    std::tuple<PrivacyMode, const HostPortPair&, ProxyServer::Scheme, const HostPortPair&> Order() const {
        return {privacy_mode, host_port_pair, proxy.scheme(), proxy.GetHostPortPair()};
    }
};

/// Asks a session for a stream that becomes a tunnel. Destroying it cancels.
class SpdyTunnelRequest {
public:
    virtual ~SpdyTunnelRequest() = default;
    virtual int StartRequest(const QURL& url, PriorityLevel priority, const BoundNetLog& net_log, CompletionCallback callback) = 0;
    /// After OK; not yet connected.
    virtual std::unique_ptr<TunnelClientSocket> TakeSocket(const HttpProxyClientSocket::Options& options, HttpAuthCache* auth_cache,
                                                           AuthSchemeHandlerFactory* auth_handler_factory) = 0;
};

/// Belongs to its pool, and may end at any time: others hold it weakly.
class SpdySession {
public:
    virtual ~SpdySession() = default;
    virtual const SpdySessionKey& key() const = 0;
    virtual bool IsAvailable() const = 0;  // for new streams
    /// Whether it has proved to speak for that host, too. Without asking, no secure request may use a session that was opened for another
    /// host, or over a certificate in error.
    virtual bool CanServeDomain(const std::string& host) const = 0;
    virtual bool MeetsHttp2TransportSecurity() const = 0;
    virtual void CloseSessionOnError(int error, const std::string& description) = 0;

    virtual std::unique_ptr<HttpStreamBase> CreateHttpStream(bool use_relative_url) = 0;
    virtual std::unique_ptr<SpdyTunnelRequest> CreateTunnelRequest() = 0;
};

/// All sessions of one network session.
class SpdySessionPool {
public:
    virtual ~SpdySessionPool() = default;
    virtual WeakPtr<SpdySession> FindAvailableSession(const SpdySessionKey& key, const BoundNetLog& net_log) = 0;  // or null
    /// Over a connection that has just agreed to speak it, when no session for the key is available.
    virtual WeakPtr<SpdySession> CreateSessionFromSocket(const SpdySessionKey& key, std::unique_ptr<ClientSocketHandle> connection,
                                                         const BoundNetLog& net_log, int certificate_error, bool is_secure) = 0;
    virtual void CloseCurrentIdleSessions() = 0;
    virtual void CloseAllSessions() = 0;
    virtual ArrayValue SessionPoolInfoToValue() const = 0;
};

/// Stands in until there is one: the session then offers no server to speak SPDY or HTTP/2.
class NoSpdySessions : public SpdySessionPool {
public:
    WeakPtr<SpdySession> FindAvailableSession(const SpdySessionKey&, const BoundNetLog&) override { return {}; }
    WeakPtr<SpdySession> CreateSessionFromSocket(const SpdySessionKey&, std::unique_ptr<ClientSocketHandle>, const BoundNetLog&, int,
                                                 bool) override {
        return {};
    }
    void CloseCurrentIdleSessions() override {}
    void CloseAllSessions() override {}
    ArrayValue SessionPoolInfoToValue() const override { return {}; }
};

}  // namespace net

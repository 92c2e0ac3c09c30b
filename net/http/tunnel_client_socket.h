#pragma once
#include <memory>
#include <string>

#include "net/base/host_port_pair.h"
#include "net/http/http_request_headers.h"
#include "net/http/http_stream.h"
#include "net/socket/socket.h"

namespace net {

class AuthChallengeController;
class HttpResponseHeaders;

/// Lets an application see tunnels through proxies, and send the proxies headers of its own.
class ProxyDelegate {
public:
    virtual ~ProxyDelegate() = default;
    virtual void OnBeforeTunnelRequest(const HostPortPair& proxy, HttpRequestHeaders& extra_headers) = 0;
    virtual void OnTunnelHeadersReceived(const HostPortPair& origin, const HostPortPair& proxy, const HttpResponseHeaders& headers) = 0;
    virtual void OnTunnelConnectCompleted(const HostPortPair& endpoint, const HostPortPair& proxy, int result) = 0;
};

/// A byte stream to a server through a proxy. Connecting may end with
///
/// - ERR_PROXY_AUTH_REQUESTED: once the controller has credentials, `RestartWithCredentials` goes on;
/// - ERR_HTTPS_PROXY_TUNNEL_RESPONSE: the proxy redirects, and `MakeRedirectStream` stands for its answer.
///
/// In both cases `ConnectResponseInfo` is what the caller may see of the answer: a proxy isn't the server that the user wants to talk to.
class TunnelClientSocket : public ByteStreamSocket {
public:
    virtual const HttpResponseInfo* ConnectResponseInfo() const = 0;  // null when there was none
    virtual std::unique_ptr<HttpStreamBase> MakeRedirectStream() = 0;
    virtual std::shared_ptr<AuthChallengeController> AuthController() const = 0;  // null without a tunnel
    virtual int RestartWithCredentials(CompletionCallback callback) = 0;
    virtual bool SpdyInUse() const = 0;              // between here and the proxy
    virtual NextProtocol ProxyProtocol() const = 0;  // that was negotiated with the proxy

protected:
    // What tunnels have in common, whatever carries them.

    struct TunnelRequest {
        std::string line;
        HttpRequestHeaders headers;
    };
    static TunnelRequest BuildProxyTunnelRequest(const HostPortPair& endpoint, const HttpRequestHeaders& auth_headers,
                                                 const std::string& user_agent);
    /// ERR_PROXY_AUTH_REQUESTED, or why that is of no use.
    static int ProcessTunnelAuthChallenge(AuthChallengeController& controller, HttpResponseInfo& response, const BoundNetLog& net_log);
    static void ReduceProxyAuthResponse(HttpResponseInfo& response);
    static bool ReduceProxyRedirectResponse(HttpResponseInfo& response);  // false, and it stays, when it is none
    static void RecordBlockedTunnelResponseCode(int status, bool https_proxy);
};

}  // namespace net

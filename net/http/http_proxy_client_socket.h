#pragma once
#include <optional>

#include "net/http/auth/auth_challenge_controller.h"
#include "net/http/http_request_info.h"
#include "net/http/http_response_info.h"
#include "net/http/http_stream_parser.h"
#include "net/http/tunnel_client_socket.h"
#include "net/runtime/timer.h"
#include "net/socket/pool/client_socket_handle.h"

namespace net {

/// A tunnel through a proxy that speaks HTTP/1.x: it asks with CONNECT, and after a 200 the connection belongs to both ends. Without a
/// tunnel it only forwards. Lives on the network thread.
class HttpProxyClientSocket : public TunnelClientSocket {
public:
    struct Options {
        std::string user_agent;  // none when it is empty
        HostPortPair endpoint;   // of the tunnel
        HostPortPair proxy_server;
        bool tunnel = true;
        bool https_proxy = false;                        // the proxy is reached over TLS
        bool spdy_proxy = false;                         // the connection to it speaks SPDY
        NextProtocol proxy_protocol = kProtocolUnknown;  // negotiated with it
    };
    /// Over a connection to the proxy. All that is pointed to outlives it; the delegate may be null.
    HttpProxyClientSocket(std::unique_ptr<ClientSocketHandle> transport, Options options, HttpAuthCache* auth_cache,
                          AuthSchemeHandlerFactory* auth_handler_factory, ProxyDelegate* proxy_delegate);
    ~HttpProxyClientSocket() override;

    const HttpResponseInfo* ConnectResponseInfo() const override { return response_.headers ? &response_ : nullptr; }
    std::unique_ptr<HttpStreamBase> MakeRedirectStream() override;
    std::shared_ptr<AuthChallengeController> AuthController() const override { return auth_controller_; }
    int RestartWithCredentials(CompletionCallback callback) override;
    bool SpdyInUse() const override { return options_.spdy_proxy; }
    NextProtocol ProxyProtocol() const override { return options_.proxy_protocol; }

    int Connect(CompletionCallback callback) override;
    void Disconnect() override;
    bool IsConnected() const override;
    bool IsConnectedAndIdle() const override;
    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;

    // The connection's own.
    int SetReceiveBufferSize(int size) override;
    int SetSendBufferSize(int size) override;
    int GetPeerAddress(IPAndPort& address) const override;
    int GetLocalAddress(IPAndPort& address) const override;
    const BoundNetLog& GetNetLog() const override { return net_log_; }
    void MarkFirstSpeculationKind() override;
    void MarkSecondSpeculationKind() override;
    bool HasCarriedData() const override;
    bool UsesTCPFastOpen() const override;
    void EnableTCPFastOpenIfSupported() override;
    bool WasProtocolNegotiated() const override;
    NextProtocol GetNegotiatedProtocol() const override;
    bool GetSSLInfo(SSLInfo& info) override;

private:
    enum class State {
        kNone,
        kGenerateAuthToken,
        kGenerateAuthTokenComplete,
        kSendRequest,
        kSendRequestComplete,
        kReadHeaders,
        kReadHeadersComplete,
        kDrainBody,
        kDrainBodyComplete,
        kTCPRestart,
        kTCPRestartComplete,
        kConnected,
    };

    int RunLoop(int result, CompletionCallback callback);
    int RunLoop(int result);
    CompletionCallback IOCallback();
    int SendRequest();
    int ReadHeadersComplete(int result);
    int TakeRedirect();
    int PrepareForAuthRestart();
    int ReconnectAfterError(int error);
    void Restart(bool keep_alive);

    ByteStreamSocket* socket() const { return transport_ ? transport_->socket() : nullptr; }

    std::unique_ptr<ClientSocketHandle> transport_;  // null after a redirect
    const Options options_;
    const std::shared_ptr<AuthChallengeController> auth_controller_;
    ProxyDelegate* const proxy_delegate_;
    const BoundNetLog net_log_;

    State state_ = State::kNone;
    CompletionCallback caller_callback_;
    HttpRequestInfo request_;
    HttpResponseInfo response_;
    std::unique_ptr<HttpStreamParser> parser_;  // a new one for each attempt
    std::shared_ptr<IOBuffer> drain_buf_;
    int drained_ = 0;
    OneShotTimer drain_timer_;
    std::optional<LoadTimingInfo> redirect_timing_;

    WeakPtrMaker<HttpProxyClientSocket> weak_{this};
};

}  // namespace net

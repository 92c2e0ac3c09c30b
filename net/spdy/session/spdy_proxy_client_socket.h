#pragma once
#include "net/http/http_proxy_client_socket.h"
#include "net/spdy/session/spdy_session.h"

namespace net {

/// A tunnel through a proxy, as one stream of a session with it. The stream serves one request only: once there are credentials, a new
/// socket has to ask. Lives on the network thread.
class SpdyProxyClientSocket : public TunnelClientSocket, SpdyStreamDelegate {
public:
    /// On a stream that was just opened. All that is pointed to outlives it.
    SpdyProxyClientSocket(WeakPtr<SpdyStream> stream, const std::string& user_agent, const HostPortPair& endpoint,
                          const HostPortPair& proxy_server, const NetLogSource& source, HttpAuthCache* auth_cache,
                          AuthSchemeHandlerFactory* auth_handler_factory);
    ~SpdyProxyClientSocket() override;

    const HttpResponseInfo* ConnectResponseInfo() const override { return response_.headers ? &response_ : nullptr; }
    std::unique_ptr<HttpStreamBase> MakeRedirectStream() override;
    std::shared_ptr<AuthChallengeController> AuthController() const override { return auth_; }
    int RestartWithCredentials(CompletionCallback callback) override;
    bool SpdyInUse() const override { return true; }
    NextProtocol ProxyProtocol() const override { return proxy_protocol_; }

    int Connect(CompletionCallback callback) override;
    void Disconnect() override;
    bool IsConnected() const override { return state_ == State::kOpen; }
    bool IsConnectedAndIdle() const override;
    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;

    int SetReceiveBufferSize(int) override { return ERR_NOT_IMPLEMENTED; }
    int SetSendBufferSize(int) override { return ERR_NOT_IMPLEMENTED; }
    int GetPeerAddress(IPAndPort& address) const override;
    int GetLocalAddress(IPAndPort& address) const override;
    const BoundNetLog& GetNetLog() const override { return net_log_; }
    bool HasCarriedData() const override { return was_ever_used_ || (stream_ && stream_->WasEverUsed()); }
    bool GetSSLInfo(SSLInfo& info) override { return stream_ && stream_->GetSSLInfo(info); }

private:
    enum class State {
        kDisconnected,
        kGenerateAuthToken,
        kGenerateAuthTokenComplete,
        kSendRequest,
        kSendRequestComplete,
        kReadReplyComplete,
        kOpen,
        kClosed,  // by the proxy; what came before can still be read
    };

    void OnRequestHeadersSent() override { OnIOComplete(OK); }
    SpdyResponseHeadersStatus OnResponseHeadersUpdated(const SpdyHeaderBlock& response_headers) override;
    void OnDataReceived(std::unique_ptr<SpdyBuffer> buffer) override;
    void OnDataSent() override;
    void OnClose(int status) override;

    void OnIOComplete(int result);
    int DoLoop(int result);
    int DoSendRequest();
    int DoReadReplyComplete(int result);
    int TakeRedirect();
    void CompleteRead();

    State state_ = State::kDisconnected;
    WeakPtr<SpdyStream> stream_;
    const std::string user_agent_;
    const HostPortPair endpoint_;
    const NextProtocol proxy_protocol_;
    const std::shared_ptr<AuthChallengeController> auth_;
    const BoundNetLog net_log_;
    HttpRequestInfo request_;
    HttpResponseInfo response_;  // the proxy's
    std::optional<LoadTimingInfo> redirect_timing_;

    CompletionCallback read_callback_, write_callback_;  // the first is also for connecting
    SpdyReadQueue read_buffer_queue_;
    bool has_proxy_sent_all_ = false;
    std::shared_ptr<IOBuffer> user_buffer_;  // while a read waits
    int user_buffer_length_ = 0;
    int write_buffer_length_ = 0;
    bool was_ever_used_;

    WeakPtrMaker<SpdyProxyClientSocket> weak_{this}, write_weak_{this};
};

}  // namespace net

#pragma once
#include "net/dns/host_resolver.h"
#include "net/socket/pool/client_socket_handle.h"

namespace net {

/// What both versions of SOCKS share: over a connection to the proxy, `Connect` asks it to connect onwards; then bytes pass unchanged.
/// Nothing is ever read beyond the proxy's answer, for what follows is the application's. No time limit. Lives on the network thread.
class SOCKSSocketBase : public ByteStreamSocket {
public:
    ~SOCKSSocketBase() override { SOCKSSocketBase::Disconnect(); }

    int Connect(CompletionCallback callback) override;
    void Disconnect() override;
    bool IsConnected() const override { return completed_handshake_ && transport().IsConnected(); }
    bool IsConnectedAndIdle() const override { return completed_handshake_ && transport().IsConnectedAndIdle(); }
    const BoundNetLog& GetNetLog() const override { return net_log_; }
    bool HasCarriedData() const override { return was_ever_used_; }  // the handshake doesn't count

    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;

    // As the connection to the proxy has them.
    int SetReceiveBufferSize(int size) override { return transport().SetReceiveBufferSize(size); }
    int SetSendBufferSize(int size) override { return transport().SetSendBufferSize(size); }
    int GetPeerAddress(IPAndPort& address) const override { return transport().GetPeerAddress(address); }
    int GetLocalAddress(IPAndPort& address) const override { return transport().GetLocalAddress(address); }
    void MarkFirstSpeculationKind() override { transport().MarkFirstSpeculationKind(); }
    void MarkSecondSpeculationKind() override { transport().MarkSecondSpeculationKind(); }
    bool UsesTCPFastOpen() const override { return transport().UsesTCPFastOpen(); }
    bool WasProtocolNegotiated() const override { return transport().WasProtocolNegotiated(); }
    NextProtocol GetNegotiatedProtocol() const override { return transport().GetNegotiatedProtocol(); }
    bool GetSSLInfo(SSLInfo& info) override { return transport().GetSSLInfo(info); }

protected:
    /// The handle holds a connected socket.
    SOCKSSocketBase(std::unique_ptr<ClientSocketHandle> transport, HostResolverRequestInfo destination, NetLogEventType connect_event);

    // The handshake: each step is given the result of the one before. It is over when a step names no next one.
    using Step = std::function<int(int result)>;
    virtual int StartHandshake() = 0;
    virtual void LogLateEnd(int result) const { net_log_.LogEndWithErrorParameter(connect_event_, result); }
    void Then(Step step) { next_step_ = std::move(step); }
    CompletionCallback Resume();  // for an operation of a step that may be pending

    // One transfer each; they may move fewer bytes than were wanted.
    int WriteSome(std::string_view bytes);
    int ReadSome(size_t reply_size);  // of what `reply_` lacks
    void AppendToReply(int count) { reply_.append(read_buffer_->data(), size_t(count)); }
    uint8_t ReplyByte(size_t index) const { return uint8_t(reply_[index]); }
    std::string DestinationPortBytes() const;

    const HostResolverRequestInfo destination_;
    const BoundNetLog net_log_;  // the transport's
    std::string reply_;

private:
    ByteStreamSocket& transport() const { return *transport_->socket(); }
    int DoLoop(int result);
    int NoteUse(int result);
    CompletionCallback NotingUse(CompletionCallback callback);

    const std::unique_ptr<ClientSocketHandle> transport_;
    const NetLogEventType connect_event_;
    Step next_step_;
    CompletionCallback user_callback_;
    std::shared_ptr<IOBuffer> read_buffer_;
    bool completed_handshake_ = false, was_ever_used_ = false;
};

}  // namespace net

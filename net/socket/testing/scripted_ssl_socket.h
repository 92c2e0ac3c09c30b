/*
 * Stands in for a TLS socket on top of a pooled transport, with its answers taken from a script.
 * Connect sets completed_handshake_, and until then reads and writes are refused; afterwards they
 * go straight to the transport. Addresses, buffer sizes and the log are the transport's at any
 * time, while protocol, certificate data and connect result are the script's.
 */
#pragma once
#include "net/runtime/timer.h"
#include "net/socket/pool/client_socket_handle.h"
#include "net/ssl/ssl_client_socket.h"

namespace net {

/// What becomes of one TLS connection.
struct SSLScript {
    // Read when the handshake finishes, so it can still be changed while a connect waits on its
    // timer. A value of ERR_IO_PENDING is checked at the start of Connect.
    int connect_result = OK;  // ERR_IO_PENDING: never
    bool answers_at_once = false;
    NextProtocol next_protocol = kProtocolUnknown;
    SSLInfo info;
    SSLCertRequestInfo cert_request;  // with ERR_SSL_CLIENT_AUTH_CERT_NEEDED

    // What the socket was made with.
    HostPortPair host_and_port;
    SSLSettings settings;
    SSLClientSocketContext context;
};

/// Speaks no TLS: what is read and written passes unchanged through the transport. Needs a message loop.
class ScriptedSSLSocket : public SecureClientSocket {
public:
    // The handle must already hold a socket and keep it, as transport() dereferences it without a
    // check, up to and including the destructor.
    ScriptedSSLSocket(std::unique_ptr<ClientSocketHandle> transport, std::shared_ptr<const SSLScript> script)
        : transport_(std::move(transport)), script_(std::move(script)) {}
    // Runs before the members are destroyed, so the transport is still there to be disconnected.
    // The class is named because a destructor doesn't dispatch to overrides in derived classes.
    ~ScriptedSSLSocket() override { ScriptedSSLSocket::Disconnect(); }

    int Connect(CompletionCallback callback) override;
    void Disconnect() override;
    // Needs both: the transport can be lost after the handshake, and it is connected before the
    // handshake starts.
    bool IsConnected() const override { return completed_handshake_ && transport().IsConnected(); }
    bool IsConnectedAndIdle() const override { return completed_handshake_ && transport().IsConnectedAndIdle(); }
    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
        return completed_handshake_ ? transport().Read(std::move(buffer), length, std::move(callback)) : int(ERR_SOCKET_NOT_CONNECTED);
    }
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
        return completed_handshake_ ? transport().Write(std::move(buffer), length, std::move(callback)) : int(ERR_SOCKET_NOT_CONNECTED);
    }

    int SetReceiveBufferSize(int size) override { return transport().SetReceiveBufferSize(size); }
    int SetSendBufferSize(int size) override { return transport().SetSendBufferSize(size); }
    int GetPeerAddress(IPAndPort& address) const override { return transport().GetPeerAddress(address); }
    int GetLocalAddress(IPAndPort& address) const override { return transport().GetLocalAddress(address); }
    const BoundNetLog& GetNetLog() const override { return transport().GetNetLog(); }
    bool HasCarriedData() const override { return transport().HasCarriedData(); }

    // Answers from the script alone, so the protocol is known even before Connect.
    bool WasProtocolNegotiated() const override { return script_->next_protocol != kProtocolUnknown; }
    NextProtocol GetNegotiatedProtocol() const override { return script_->next_protocol; }
    bool GetSSLInfo(SSLInfo& info) override;

    int ExportKeyingMaterial(std::string_view, std::optional<std::string_view>, std::string&, size_t) override {
        return ERR_NOT_IMPLEMENTED;
    }
    int GetChannelBinding(std::string&) override { return ERR_NOT_IMPLEMENTED; }
    void GetSSLCertRequestInfo(SSLCertRequestInfo& info) override { info = script_->cert_request; }
    NextProtocolStatus GetNegotiationResult(std::string& protocol) const override;
    ChannelIDService* GetChannelIDService() const override { return script_->context.channel_id_service; }
    // Gives 1 whenever no handshake stands, which includes the time before Connect and after
    // Disconnect.
    int GetSSLFailureState() const override { return completed_handshake_ ? 0 : 1; }

private:
    ByteStreamSocket& transport() const { return *transport_->socket(); }
    int FinishHandshake();

    // Owned for the whole life of this socket; being const, it can't be released or replaced.
    const std::unique_ptr<ClientSocketHandle> transport_;
    const std::shared_ptr<const SSLScript> script_;
    // Set by FinishHandshake and reset by Disconnect.
    bool completed_handshake_ = false;
    OneShotTimer connect_timer_;
};

}  // namespace net

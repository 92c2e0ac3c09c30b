#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "net/base/io_buffer.h"
#include "net/base/ip_address.h"
#include "net/base/log/net_log.h"
#include "net/base/net_errors.h"
#include "net/base/next_protocol.h"

// What all sockets of the stack can do. They live on the network thread. An operation that answers ERR_IO_PENDING runs its callback
// once, later, unless the socket is disconnected or destroyed before; the callback may do either, or start the next operation.

namespace net {

class ChannelIDService;
struct SSLCertRequestInfo;
struct SSLInfo;

class SocketBase {
public:
    SocketBase() = default;
    SocketBase(const SocketBase&) = delete;
    virtual ~SocketBase() = default;

    // The number of bytes, or an error. One read and one write may be pending at a time.
    virtual int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) = 0;
    virtual int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) = 0;

    virtual int SetReceiveBufferSize(int size) = 0;
    virtual int SetSendBufferSize(int size) = 0;
};

/// An address that was tried in vain.
struct ConnectionAttempt {
    IPAndPort endpoint;  // empty when the name had no address
    int result = OK;
    friend bool operator==(const ConnectionAttempt&, const ConnectionAttempt&) = default;
};
using ConnectionAttempts = std::vector<ConnectionAttempt>;

/// TCP, or whatever carries bytes as TCP does. A read of 0 bytes is the end of the stream; a write may take only the first bytes.
class ByteStreamSocket : public SocketBase {
public:
    virtual int Connect(CompletionCallback callback) = 0;  // OK when it is connected already
    virtual void Disconnect() = 0;
    virtual bool IsConnected() const = 0;
    virtual bool IsConnectedAndIdle() const = 0;  // and no byte waits to be read
    virtual int GetPeerAddress(IPAndPort& address) const = 0;
    virtual int GetLocalAddress(IPAndPort& address) const = 0;
    virtual const BoundNetLog& GetNetLog() const = 0;

    // Why it was connected ahead of need; for statistics.
    virtual void MarkFirstSpeculationKind() {}
    virtual void MarkSecondSpeculationKind() {}
    virtual bool HasCarriedData() const = 0;

    // The phone's system has no fast open.
    virtual bool UsesTCPFastOpen() const { return false; }
    virtual void EnableTCPFastOpenIfSupported() {}

    // What only a socket with TLS in it knows.
    virtual bool WasProtocolNegotiated() const { return false; }
    virtual NextProtocol GetNegotiatedProtocol() const { return kProtocolUnknown; }
    virtual bool GetSSLInfo(SSLInfo&) { return false; }
    virtual void GetSSLCertRequestInfo(SSLCertRequestInfo&) {}  // once the server has asked who we are

    // What only a socket that tries addresses itself keeps.
    virtual ConnectionAttempts GetConnectionAttempts() const { return {}; }
    virtual void ClearConnectionAttempts() {}
    virtual void AddConnectionAttempts(const ConnectionAttempts&) {}  // in front of its own
};

/// A byte stream inside TLS. After a certificate error it is connected all the same: whoever doesn't accept the error disconnects it.
class SecureClientSocket : public ByteStreamSocket {
public:
    /// Bytes that only both ends can know. Each operation fails on a socket that isn't connected.
    virtual int ExportKeyingMaterial(std::string_view label, std::optional<std::string_view> context, std::string& output,
                                     size_t output_length) = 0;
    /// What is unique to this connection.
    virtual int GetChannelBinding(std::string& output) = 0;

    virtual NextProtocolStatus GetNegotiationResult(std::string& protocol) const = 0;
    virtual ChannelIDService* GetChannelIDService() const = 0;
    virtual int GetSSLFailureState() const = 0;  // 0: the handshake was completed

    bool tls_scts_received() const { return tls_scts_received_; }
    bool ocsp_stapled() const { return ocsp_stapled_; }
    NegotiationExtension protocol_extension() const { return protocol_extension_; }

protected:
    // What the handshake has shown.
    bool tls_scts_received_ = false;
    bool ocsp_stapled_ = false;
    NegotiationExtension protocol_extension_ = NegotiationExtension::kNone;
};

/// Exchanges whole datagrams with one peer. What doesn't fit into a read's buffer is lost.
class ConnectedDatagramSocket : public SocketBase {
public:
    enum BindType { kRandomBind, kDefaultBind };                           // who chooses the local port: we or the system
    using RandomIntSource = std::function<int(int minimum, int maximum)>;  // both included

    virtual int Connect(const IPAndPort& address) = 0;  // never pending
    virtual void Close() = 0;
    virtual int GetPeerAddress(IPAndPort& address) const = 0;
    virtual int GetLocalAddress(IPAndPort& address) const = 0;
    virtual const BoundNetLog& GetNetLog() const = 0;
};

}  // namespace net

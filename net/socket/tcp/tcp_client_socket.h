#pragma once
#include "net/base/address_list.h"
#include "net/socket/socket.h"
#include "net/socket/tcp/connection_histograms.h"
#include "net/socket/tcp/socket_core.h"

namespace net {

/// The phone's system has no fast open, and so no setting for it.
constexpr bool IsTCPFastOpenUserEnabled() { return false; }

/// Connects to the first of a host's addresses that answers, one after the other and with no time limit of its own; then carries
/// bytes, logs and counts them. Small writes are never held back. Lives on the network thread.
class TCPClientSocket : public ByteStreamSocket {
public:
    TCPClientSocket(AddressList addresses, NetLog* net_log, const NetLogSource& source);
    ~TCPClientSocket() override;

    int Connect(CompletionCallback callback) override;  // fails as the last address did
    void Disconnect() override;
    bool IsConnected() const override { return core_.IsConnected(); }
    bool IsConnectedAndIdle() const override { return core_.IsConnectedAndIdle(); }
    int GetPeerAddress(IPAndPort& address) const override;
    int GetLocalAddress(IPAndPort& address) const override { return core_.GetLocalAddress(address); }
    const BoundNetLog& GetNetLog() const override { return net_log_; }

    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;

    int SetReceiveBufferSize(int size) override { return core_.SetOption(Option::ReceiveBufferSize, size); }
    int SetSendBufferSize(int size) override { return core_.SetOption(Option::SendBufferSize, size); }
    bool SetNoDelay(bool enable) { return core_.SetOption(Option::NoDelay, enable) == OK; }
    bool SetKeepAlive(bool enable, int delay_seconds);

    void MarkFirstSpeculationKind() override { use_history_.MarkFirstSpeculationKind(); }
    void MarkSecondSpeculationKind() override { use_history_.MarkSecondSpeculationKind(); }
    bool HasCarriedData() const override { return use_history_.HasCarriedData(); }

    ConnectionAttempts GetConnectionAttempts() const override { return attempts_; }  // each new connection starts the list anew
    void ClearConnectionAttempts() override { attempts_.clear(); }
    void AddConnectionAttempts(const ConnectionAttempts& attempts) override;

private:
    using Option = dulm::NetworkSocket::Option;

    int DoConnect();
    int DoConnectComplete(int result);
    int TryFurtherAddresses(int result);
    void LogConnectEnd(int result);
    void CloseConnection();
    int DidRead(const IOBuffer& buffer, int result);
    int DidWrite(const IOBuffer& buffer, int result);
    void DidTransfer(const IOBuffer& buffer, int result, NetLogEventType bytes_event, NetLogEventType error_event);

    const AddressList addresses_;
    const BoundNetLog net_log_;
    size_t current_address_ = 0;
    bool previously_disconnected_ = false;
    CompletionCallback connect_callback_;
    ConnectionAttempts attempts_;
    SocketUseHistory use_history_;
    SocketCore core_;
};

}  // namespace net

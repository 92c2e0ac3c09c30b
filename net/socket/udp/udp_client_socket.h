/*
 * Holds one UDP conversation: the platform socket, the two addresses and the transfers under way.
 * Connect has to return OK before reads, writes and the address getters give anything but
 * ERR_SOCKET_NOT_CONNECTED. After Close the object is back at its start and can be connected
 * again.
 */
#pragma once
#include <optional>

#include "net/socket/pending_transfers.h"
#include "net/socket/socket.h"

namespace net {

/// UDP to one peer over the platform's network. Lives on the network thread.
class UDPClientSocket : public ConnectedDatagramSocket {
public:
    UDPClientSocket(BindType bind_type, RandomIntSource random_int, NetLog* net_log, const NetLogSource& source);
    ~UDPClientSocket() override;

    int Connect(const IPAndPort& address) override;
    void Close() override;
    int GetPeerAddress(IPAndPort& address) const override;
    int GetLocalAddress(IPAndPort& address) const override;
    const BoundNetLog& GetNetLog() const override { return net_log_; }

    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    int SetReceiveBufferSize(int size) override { return SetOption(dulm::NetworkSocket::Option::ReceiveBufferSize, size); }
    int SetSendBufferSize(int size) override { return SetOption(dulm::NetworkSocket::Option::SendBufferSize, size); }

private:
    int InternalConnect(const dulm::SocketAddress& peer);
    int RandomBind(const std::string& any_address);
    int Bind(const dulm::SocketAddress& local);
    // One attempt each: a byte count, ERR_IO_PENDING or another net error.
    int TryRead(IOBuffer& buffer, int length);
    int TryWrite(const IOBuffer& buffer, int length);
    int Failed(NetLogEventType event, const dulm::NSError& error);
    int SetOption(dulm::NetworkSocket::Option option, int value);

    const BindType bind_type_;
    const RandomIntSource random_int_;
    const BoundNetLog net_log_;
    // Null before Connect has opened it and after Close.
    std::shared_ptr<dulm::DatagramSocket> socket_;
    std::optional<IPAndPort> remote_address_;         // while it is connected
    // Mutable because the const GetLocalAddress fills it.
    mutable std::optional<IPAndPort> local_address_;  // once somebody has asked
    // Its attempts capture a bare `this`, so they must not outlast the object.
    PendingTransfers transfers_;
};

}  // namespace net

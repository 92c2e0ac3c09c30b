#pragma once
#include "net/base/io_buffer.h"
#include "net/base/ip_address.h"
#include "net/socket/pending_transfers.h"

namespace net {

/// One TCP connection of the platform's network, with the stack's callbacks and error codes. Lives on the network thread.
class SocketCore {
public:
    SocketCore() = default;
    ~SocketCore() { Close(); }

    /// Opens a new connection. One that has failed stays open until `Close`.
    int Connect(const IPAndPort& peer, CompletionCallback callback);
    void Close();  // pending callbacks never run
    bool IsOpen() const { return connection_ != nullptr; }
    bool IsConnected() const;
    bool IsConnectedAndIdle() const;

    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);

    int GetLocalAddress(IPAndPort& address) const;
    int GetPeerAddress(IPAndPort& address) const;
    int SetOption(dulm::NetworkSocket::Option option, int value);
    int last_system_error() const { return last_system_error_; }  // of a connect, read or write

private:
    int ConnectionError();
    int TryRead(IOBuffer& buffer, int length);
    int TryWrite(const IOBuffer& buffer, int length);
    int Failed(const dulm::NSError& error);

    std::shared_ptr<dulm::NetworkConnection> connection_;
    IPAndPort peer_;
    bool is_established_ = false;
    int last_system_error_ = 0;
    PendingTransfers transfers_;
};

}  // namespace net

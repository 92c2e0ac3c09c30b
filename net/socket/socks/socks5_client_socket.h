#pragma once
#include "net/socket/socks/socks_socket_base.h"

namespace net {

/// SOCKS 5 without authentication. The proxy is sent the destination's name, and looks it up. Lives on the network thread.
///
///     write the greeting --> read the chosen method --> write the request --> read the reply's header --> read its rest
class SOCKS5ClientSocket : public SOCKSSocketBase {
public:
    SOCKS5ClientSocket(std::unique_ptr<ClientSocketHandle> transport, HostResolverRequestInfo destination)
        : SOCKSSocketBase(std::move(transport), std::move(destination), NetLogEventType::SOCKS5_CONNECT) {}

private:
    using State = int (SOCKS5ClientSocket::*)();

    int StartHandshake() override;
    void LogLateEnd(int) const override { net_log_.LogEnd(NetLogEventType::SOCKS5_CONNECT); }  // the step's end tells the error
    int DoGreetRead();
    int CheckGreetReply();
    int DoHandshakeWrite();
    int DoHandshakeRead();
    int CheckHandshakeReply();

    // Each transfer stands between a begin and an end of `event`.
    int Send(std::string unsent, NetLogEventType event, State next);
    /// Until the reply has `reply_size_` bytes. `check` sees it when it has, and may ask for more; no `next` ends the handshake.
    int Receive(NetLogEventType event, NetLogEventType closed_event, State check, State next);
    int Fail(NetLogEventType event) const;
    int Fail(NetLogEventType event, const char* name, uint8_t value) const;

    size_t reply_size_ = 0;
};

}  // namespace net

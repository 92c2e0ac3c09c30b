#pragma once
#include "net/socket/one_shot_host_resolver.h"
#include "net/socket/socks/socks_socket_base.h"

namespace net {

/// SOCKS 4, which knows only IPv4 addresses: the destination's name is looked up here. Lives on the network thread.
///
///     look up --> write the request --> read the reply
class SOCKSClientSocket : public SOCKSSocketBase {
public:
    SOCKSClientSocket(std::unique_ptr<ClientSocketHandle> transport, HostResolverRequestInfo destination, PriorityLevel priority,
                      HostResolver* host_resolver);
    void Disconnect() override;

private:
    int StartHandshake() override;
    int DoResolveHostComplete(int result);
    int DoHandshakeWrite(std::string unsent);
    int DoHandshakeRead();
    int DoHandshakeReadComplete(int result);

    const PriorityLevel priority_;
    AddressList addresses_;
    OneShotHostResolver resolver_;
};

}  // namespace net

#pragma once
#include "net/base/address_list.h"
#include "net/socket/socket.h"

namespace net {

/// Where everything above gets its sockets, not yet connected; so a test can put others in their place (testing/scripted_socket.h).
/// `source` is whoever asks.
class ClientSocketFactory {
public:
    virtual ~ClientSocketFactory() = default;
    /// TCP and UDP on the process's network.
    static ClientSocketFactory& DefaultSocketFactoryInstance();

    virtual std::unique_ptr<ConnectedDatagramSocket> CreateDatagramClientSocket(ConnectedDatagramSocket::BindType bind_type,
                                                                                ConnectedDatagramSocket::RandomIntSource random_int,
                                                                                NetLog* net_log, const NetLogSource& source) = 0;
    virtual std::unique_ptr<ByteStreamSocket> CreateTransportClientSocket(const AddressList& addresses, NetLog* net_log,
                                                                          const NetLogSource& source) = 0;
};

}  // namespace net

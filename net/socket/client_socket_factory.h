#pragma once
#include "net/base/address_list.h"
#include "net/socket/socket.h"

namespace net {

class ClientSocketHandle;
struct HostPortPair;
struct SSLClientSocketContext;
struct SSLSettings;

/// Where everything above gets its sockets, not yet connected; so a test can put others in their place (testing/scripted_socket.h).
/// The process's own is DefaultSocketFactoryInstance() (net/ssl/default_client_socket_factory.h). `source` is whoever asks.
class ClientSocketFactory {
public:
    virtual ~ClientSocketFactory() = default;

    virtual std::unique_ptr<ConnectedDatagramSocket> CreateDatagramClientSocket(ConnectedDatagramSocket::BindType bind_type,
                                                                                ConnectedDatagramSocket::RandomIntSource random_int,
                                                                                NetLog* net_log, const NetLogSource& source) = 0;
    virtual std::unique_ptr<ByteStreamSocket> CreateTransportClientSocket(const AddressList& addresses, NetLog* net_log,
                                                                          const NetLogSource& source) = 0;
    /// TLS with that server inside the transport, which is connected. See net/ssl/ssl_client_socket.h.
    virtual std::unique_ptr<SecureClientSocket> CreateSSLClientSocket(std::unique_ptr<ClientSocketHandle> transport,
                                                                      const HostPortPair& host_and_port, const SSLSettings& settings,
                                                                      const SSLClientSocketContext& context) = 0;
    /// Forgets all TLS sessions, so that the next handshake with each server is a full one.
    virtual void ClearTLSSessionCache() = 0;
};

}  // namespace net

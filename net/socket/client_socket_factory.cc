/*
 * Supplies UDP and TCP sockets through the factory interface, from a class that only this source
 * file can name. Each call makes a new socket and hands its ownership to the caller, passing on
 * the log and source it was given.
 */
#include "net/socket/client_socket_factory.h"

#include "net/socket/tcp/tcp_client_socket.h"
#include "net/socket/udp/udp_client_socket.h"
#include "platform/dispatch/process.h"

namespace net {

namespace {

class DefaultClientSocketFactory : public dulm::NSObject, public ClientSocketFactory {
public:
    std::unique_ptr<ConnectedDatagramSocket> CreateDatagramClientSocket(ConnectedDatagramSocket::BindType bind_type,
                                                                        ConnectedDatagramSocket::RandomIntSource random_int,
                                                                        NetLog* net_log, const NetLogSource& source) override {
        // The random source came by value and is moved on into the socket.
        return std::make_unique<UDPClientSocket>(bind_type, std::move(random_int), net_log, source);
    }
    std::unique_ptr<ByteStreamSocket> CreateTransportClientSocket(const AddressList& addresses, NetLog* net_log,
                                                                  const NetLogSource& source) override {
        return std::make_unique<TCPClientSocket>(addresses, net_log, source);
    }
};

}  // namespace

// Callers get a reference and don't own the factory.
ClientSocketFactory& ClientSocketFactory::DefaultSocketFactoryInstance() { return dulm::shared<DefaultClientSocketFactory>(); }

}  // namespace net

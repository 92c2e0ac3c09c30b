#include "net/ssl/default_client_socket_factory.h"

#include "net/base/host_port_pair.h"
#include "net/socket/pool/client_socket_handle.h"
#include "net/socket/tcp/tcp_client_socket.h"
#include "net/socket/udp/udp_client_socket.h"
#include "net/ssl/ssl_client_socket.h"
#include "platform/dispatch/process.h"

namespace net {

namespace {

class DefaultClientSocketFactory : public dulm::NSObject, public ClientSocketFactory {
public:
    std::unique_ptr<ConnectedDatagramSocket> CreateDatagramClientSocket(ConnectedDatagramSocket::BindType bind_type,
                                                                        ConnectedDatagramSocket::RandomIntSource random_int,
                                                                        NetLog* net_log, const NetLogSource& source) override {
        return std::make_unique<UDPClientSocket>(bind_type, std::move(random_int), net_log, source);
    }
    std::unique_ptr<ByteStreamSocket> CreateTransportClientSocket(const AddressList& addresses, NetLog* net_log,
                                                                  const NetLogSource& source) override {
        return std::make_unique<TCPClientSocket>(addresses, net_log, source);
    }
    std::unique_ptr<SecureClientSocket> CreateSSLClientSocket(std::unique_ptr<ClientSocketHandle>, const HostPortPair&, const SSLSettings&,
                                                              const SSLClientSocketContext&) override {
        Check(false, "the TLS socket comes with the next change");
        return nullptr;
    }
    void ClearTLSSessionCache() override {}
};

}  // namespace

ClientSocketFactory& DefaultSocketFactoryInstance() { return dulm::shared<DefaultClientSocketFactory>(); }

}  // namespace net

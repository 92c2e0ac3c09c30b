/*
 * Makes the process's real sockets: each create method passes its arguments to a new TCP, UDP or
 * NSS-based TLS socket, which the caller then owns. The factory also listens to the certificate
 * database and empties the TLS session cache when a certificate is added or a CA certificate
 * changes, so that later connections don't resume sessions from before.
 */
#include "net/ssl/default_client_socket_factory.h"

#include "net/cert/certificate_database.h"
#include "net/socket/tcp/tcp_client_socket.h"
#include "net/socket/udp/udp_client_socket.h"
#include "net/ssl/nss/ssl_client_socket_nss.h"
#include "net/ssl/nss/ssl_library.h"
#include "platform/dispatch/process.h"

namespace net {

namespace {

class DefaultClientSocketFactory : public dulm::NSObject, public ClientSocketFactory, CertificateDatabase::Observer {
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
    std::unique_ptr<SecureClientSocket> CreateSSLClientSocket(std::unique_ptr<ClientSocketHandle> transport,
                                                              const HostPortPair& host_and_port, const SSLSettings& settings,
                                                              const SSLClientSocketContext& context) override {
        // The socket gets the runner of the thread that calls this, so call it on the thread where
        // the socket is to work.
        return std::make_unique<SSLClientSocketNSS>(GetCurrentThreadTaskRunner(), std::move(transport), host_and_port, settings, context);
    }
    // The ssl:: is needed: without it the name would mean this method, which would call itself
    // without end.
    void ClearTLSSessionCache() override { ssl::ClearTLSSessionCache(); }

    // Sessions stand for certificates that were trusted before.
    void OnCertAdded() override { ClearTLSSessionCache(); }
    void OnCACertChanged() override { ClearTLSSessionCache(); }
};

}  // namespace

ClientSocketFactory& DefaultSocketFactoryInstance() { return dulm::shared<DefaultClientSocketFactory>(); }

}  // namespace net

#pragma once
#include <set>

#include "platform/dispatch/process.h"
#include "platform/url/server/authority.h"
#include "platform/url/server/server.h"

namespace dulm {

class Network;
class NetworkConnection;
struct NetworkListener;

/// A small HTTP server for as long as the object lives. The handler is called on the server's own queue.
class HTTPServer : public NSObject {
public:
    struct Options {
        std::optional<CertificateAuthority> authority;  // with one it speaks TLS, and has a certificate for every name
        uint16_t port = 0;                              // any other when that one is taken
        size_t mostKept = 1 << 20;                      // of a request's body
        bool renegotiates = false;                      // speaks TLS 1.2, and shakes hands anew at every request
        std::shared_ptr<Network> network = nullptr;     // the process's own, unless this is another
    };
    explicit HTTPServer(ServerHandler handler) : HTTPServer(std::move(handler), Options()) {}
    HTTPServer(ServerHandler handler, Options options);
    ~HTTPServer() override;
    std::string url(const std::string& target) const;
    uint16_t port() const;
    int connections() const { return connectionsMade_; }

private:
    struct Connection;
    void welcome(std::shared_ptr<NetworkConnection> wire);
    const ServerHandler handler_;
    const Options options_;
    const QueueRef queue_;
    const std::shared_ptr<SSL_CTX> tls_;
    std::atomic<int> connectionsMade_{0};
    std::shared_ptr<NetworkListener> door_;
    std::set<std::shared_ptr<Connection>> open_;  // the queue's
};

}  // namespace dulm

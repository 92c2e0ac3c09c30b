#pragma once
#include "platform/dispatch/process.h"
#include "platform/url/server/authority.h"
#include "platform/url/server/server.h"

namespace dulm {

/// A small HTTP server on this machine, for as long as the object lives. The handler is called on the server's own queue.
class HTTPServer : public NSObject {
public:
    struct Options {
        std::optional<CertificateAuthority> authority;  // with one it speaks TLS, and has a certificate for every name
        uint16_t port = 0;                              // any other when that one is taken
        size_t mostKept = 1 << 20;                      // of a request's body
        bool renegotiates = false;                      // speaks TLS 1.2, and shakes hands anew at every request
    };
    explicit HTTPServer(ServerHandler handler) : HTTPServer(std::move(handler), Options()) {}
    HTTPServer(ServerHandler handler, Options options);
    ~HTTPServer() override;
    std::string url(const std::string& target) const;
    uint16_t port() const { return port_; }
    int connections() const { return connectionsMade_; }

private:
    struct Connection;
    void accept();
    const ServerHandler handler_;
    const Options options_;
    const QueueRef queue_;
    const std::shared_ptr<void> tls_;
    int descriptor_;
    uint16_t port_ = 0;
    std::atomic<int> connectionsMade_{0};
    std::shared_ptr<DescriptorWatch> accepting_;
    std::map<int, std::shared_ptr<Connection>> open_;  // the queue's
};

}  // namespace dulm

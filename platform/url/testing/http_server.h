#pragma once
#include "platform/dispatch/process.h"
#include "platform/url/testing/server.h"

namespace dulm {

/// A small HTTP server on this machine, for as long as the object lives. The handler is called on the server's own queue.
/// With TLS it shows a certificate that it has signed itself.
class HTTPServer : public NSObject {
public:
    enum Security { Plain, TLS };
    explicit HTTPServer(ServerHandler handler, Security security = Plain);
    ~HTTPServer() override;
    std::string url(const std::string& target) const;
    int connections() const { return connectionsMade_; }

private:
    struct Connection;
    void accept();
    const ServerHandler handler_;
    const QueueRef queue_;
    const std::shared_ptr<void> tls_;
    int descriptor_;
    int port_ = 0;
    std::atomic<int> connectionsMade_{0};
    std::shared_ptr<DescriptorWatch> accepting_;
    std::map<int, std::shared_ptr<Connection>> open_;  // the queue's
};

}  // namespace dulm

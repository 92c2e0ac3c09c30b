#pragma once
#include <openssl/types.h>

#include <optional>
#include <string>
#include <vector>

#include "net/cert/testing/test_certificates.h"
#include "platform/sockets/network.h"

namespace net {

/// A TLS server by another library, on the process's network: in a simulated world in memory, else on this machine. It says back whatever
/// it is told. Lives on the main queue.
class TLSTestServer {
public:
    struct Options {
        std::vector<TestCertificate> chain = {};  // the leaf comes first
        int min_version = 0x0301, max_version = 0x0303;
        std::string ciphers = "ALL";              // in OpenSSL's notation
        std::vector<std::string> protocols = {};  // that it speaks, the best first
        bool asks_for_certificate = false, demands_certificate = false;
        std::optional<size_t> cuts_after = {};  // so many bytes of its own it closes the connection
        std::string greeting = "";              // what it says first
    };
    explicit TLSTestServer(Options options);
    ~TLSTestServer();

    uint16_t port() const { return listener_->port; }
    const std::string& heard() const { return heard_; }  // of all connections, decrypted
    int handshakes() const { return handshakes_; }
    int resumed() const { return resumed_; }

    // On all connections
    void Say(const std::string& text);
    void HangUp();
    /// Asks for another handshake, in which it shows this certificate.
    void Renegotiate(const TestCertificate& leaf);

private:
    struct Connection;

    const Options options_;
    const std::shared_ptr<SSL_CTX> context_;
    std::vector<std::shared_ptr<Connection>> connections_;
    std::string heard_;
    int handshakes_ = 0, resumed_ = 0;
    std::shared_ptr<dulm::NetworkListener> listener_;
};

}  // namespace net

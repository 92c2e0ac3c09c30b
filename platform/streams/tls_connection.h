#pragma once
#include <openssl/bio.h>

#include "platform/sockets/network.h"

namespace dulm {

/// A connection under TLS, on top of one that stands. Nothing may be read or written before the handshake has succeeded. Who is told that
/// a write took nothing comes back with the same bytes. Lives on the queue of the connection below.
class TLSConnection : public NetworkConnection {
public:
    /// TLS 1.2 to a server whose certificate must be for that name, from one of the system's authorities or of `NetworkSettings`.
    static std::shared_ptr<TLSConnection> toHost(const std::string& host, std::shared_ptr<NetworkConnection> below, QueueRef queue);
    static std::shared_ptr<TLSConnection> asServer(SSL_CTX* context, std::shared_ptr<NetworkConnection> below, QueueRef queue);

    TLSConnection(SSL_CTX* context, std::shared_ptr<NetworkConnection> below, QueueRef queue);
    ~TLSConnection() override;

    /// Answers once, perhaps at once, unless it is closed first. Errors are those of network_error.h.
    void shakeHands(std::function<void(const NSError&)> done);
    /// For servers that try their clients: once more, on a connection under TLS 1.2.
    void shakeHandsAnew();

    Result<Data> read(size_t atMost) override;
    Result<bool> peek() override;
    Result<size_t> write(std::string_view bytes) override;
    void whenReadable(Job job) override;
    void whenWritable(Job job) override { below_->whenWritable(std::move(job)); }
    Result<SocketAddress> localAddress() override { return below_->localAddress(); }
    Result<> setOption(Option option, int value) override { return below_->setOption(option, value); }
    void close() override;

private:
    static BIO_METHOD* wayBelow();
    static int readBelow(BIO* way, char* into, int room);
    static int writeBelow(BIO* way, const char* bytes, int count);
    NSError failureOf(int returned);  // none when the call only has to wait

    const std::shared_ptr<NetworkConnection> below_;
    const QueueRef queue_;
    SSL* const ssl_;
    NSError failure_;  // the first, which stays
    std::shared_ptr<Timer> readableAtOnce_;
};

}  // namespace dulm

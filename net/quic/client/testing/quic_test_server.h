#pragma once
#include "net/cert/testing/test_certificates.h"
#include "net/quic/handshake/crypto_client_config.h"
#include "net/quic/streams/headers_session.h"
#include "platform/sockets/network.h"

namespace net {

/// A QUIC server for HTTP, on port 443 of the process's network. Lives on the network thread, which has a message loop. What it is like may
/// change at any time.
///
///     QuicTestServer server("b.test");
///     server.answer = [](const QuicTestServer::Request& request) { return QuicTestServer::Reply{.body = "hello"}; };
class QuicTestServer {
public:
    struct Request {
        std::string method, path, body;
        std::string all_headers;  // "name: value" lines
    };
    struct Reply {
        std::string status = "200";
        SpdyHeaderBlock headers = {};
        std::string body = "";
        bool resets = false;  // after the body, instead of ending it
    };
    explicit QuicTestServer(const std::string& host, uint16_t port = 443);
    ~QuicTestServer();
    QuicTestServer(const QuicTestServer&) = delete;

    std::function<Reply(const Request&)> answer = [](const Request&) { return Reply{.body = "hello"}; };
    bool answers_at_headers = false;  // without waiting for the body
    bool is_silent = false;
    bool rejects_always = false;
    std::function<void(CryptoHandshakeMessage& message)> spoils;  // sees every message of the handshake before it goes
    TestCertificate certificate;                                  // shown in the proof
    std::shared_ptr<EVP_PKEY> signing_key;                        // else the certificate's
    QuicTagVector demands;                                        // of proofs, by the configuration
    uint32_t max_streams = 100;

    /// Another configuration, so that clients have to ask for it.
    void ChangeConfig();
    void SendConfigUpdate();
    void SendGoAway();
    /// It knows nothing of its connections any more, and says so to whoever goes on with one.
    void Restart();
    /// For what no honest server sends. A connection may be closed meanwhile.
    void OnConnections(const std::function<void(QuicConnection& connection)>& act);

    size_t connection_count() const { return connections_.size(); }
    int rejections = 0, full_hellos = 0;
    std::vector<Request> requests;
    std::string last_client_hello;         // for people
    std::vector<std::string> channel_ids;  // keys with which clients have signed their hellos
    std::vector<QuicErrorCode> close_errors;

private:
    class Writer;
    class CryptoStream;
    class Stream;
    class Session;

    void Read();
    void SendPublicReset(QuicConnectionId id, const dulm::SocketAddress& to);
    void FillProof(CryptoHandshakeMessage& message) const;

    const QuicClock clock_;
    const QuicConnectionHelper helper_;
    std::string server_config_;
    std::unique_ptr<QuicKeyExchange> key_exchange_;
    uint64_t config_count_ = 0;
    std::shared_ptr<dulm::DatagramSocket> socket_;
    std::map<QuicConnectionId, std::unique_ptr<Session>> connections_;
};

}  // namespace net

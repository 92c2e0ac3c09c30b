#include "net/ssl/testing/tls_test_server.h"

#include <openssl/ssl.h>

#include <algorithm>

#include "platform/dispatch/process.h"

namespace net {

struct TLSTestServer::Connection : std::enable_shared_from_this<Connection> {
    Connection(TLSTestServer& server, std::shared_ptr<dulm::NetworkConnection> peer)
        : server(server), peer(std::move(peer)), tls(SSL_new(server.context_.get()), SSL_free), unsaid(server.options_.greeting) {
        SSL_set_bio(tls.get(), incoming, outgoing);
        SSL_set_accept_state(tls.get());
    }

    void Listen() {
        peer->whenReadable([weak = weak_from_this()] {
            const auto self = weak.lock();
            if (self && self->Hear()) self->Listen();
        });
    }

    bool Hear() {
        const auto bytes = peer->read(65536);
        if (!bytes) return false;
        BIO_write(incoming, bytes->bytes(), int(bytes->size()));
        Advance();
        return true;
    }

    void Advance() {
        if (!is_open && SSL_do_handshake(tls.get()) == 1) {
            is_open = true;
            ++server.handshakes_;
            server.resumed_ += SSL_session_reused(tls.get());
        }
        char buffer[16384];
        for (int count; is_open && (count = SSL_read(tls.get(), buffer, sizeof buffer)) > 0;) {
            server.heard_.append(buffer, size_t(count));
            unsaid.append(buffer, size_t(count));
        }
        if (is_open && !unsaid.empty() && SSL_write(tls.get(), unsaid.data(), int(unsaid.size())) > 0) unsaid.clear();
        Send();
    }

    void Send() {
        char* bytes = nullptr;
        const long length = BIO_get_mem_data(outgoing, &bytes);
        unsent.append(bytes, size_t(length));
        (void)BIO_reset(outgoing);
        const auto limit = server.options_.cuts_after;
        const size_t piece = limit ? std::min(unsent.size(), *limit - sent) : unsent.size();
        const auto count = peer->write({unsent.data(), piece});
        if (!count) return;
        unsent.erase(0, *count);
        sent += *count;
        if (sent == limit) return peer->close();
        if (!unsent.empty())
            peer->whenWritable([weak = weak_from_this()] {
                if (const auto self = weak.lock()) self->Send();
            });
    }

    TLSTestServer& server;
    const std::shared_ptr<dulm::NetworkConnection> peer;
    BIO *const incoming = BIO_new(BIO_s_mem()), *const outgoing = BIO_new(BIO_s_mem());  // the session's
    const std::unique_ptr<SSL, void (*)(SSL*)> tls;
    std::string unsaid, unsent;  // before encryption, and after
    size_t sent = 0;
    bool is_open = false;
};

static int ChooseProtocol(SSL*, const unsigned char** chosen, unsigned char* chosen_length, const unsigned char* offered,
                          unsigned offered_length, void* protocols) {
    const std::string_view offer(reinterpret_cast<const char*>(offered), offered_length);
    for (const std::string& name : *static_cast<const std::vector<std::string>*>(protocols)) {
        const size_t position = offer.find(char(name.size()) + name);
        if (position == offer.npos) continue;
        *chosen = offered + position + 1;
        *chosen_length = uint8_t(name.size());
        return SSL_TLSEXT_ERR_OK;
    }
    return SSL_TLSEXT_ERR_NOACK;
}

TLSTestServer::TLSTestServer(Options options) : options_(std::move(options)), context_(SSL_CTX_new(TLS_server_method()), SSL_CTX_free) {
    SSL_CTX* const context = context_.get();
    SSL_CTX_set_min_proto_version(context, options_.min_version);
    SSL_CTX_set_max_proto_version(context, options_.max_version);
    SSL_CTX_set_cipher_list(context, (options_.ciphers + ":@SECLEVEL=0").c_str());  // it does what clients ought to refuse
    SSL_CTX_set_session_id_context(context, reinterpret_cast<const unsigned char*>("test"), 4);
    SSL_CTX_use_certificate(context, options_.chain.front().certificate.get());
    SSL_CTX_use_PrivateKey(context, options_.chain.front().key.get());
    for (size_t i = 1; i < options_.chain.size(); ++i) SSL_CTX_add1_chain_cert(context, options_.chain[i].certificate.get());
    if (options_.asks_for_certificate || options_.demands_certificate)
        SSL_CTX_set_verify(context, SSL_VERIFY_PEER | (options_.demands_certificate ? SSL_VERIFY_FAIL_IF_NO_PEER_CERT : 0), nullptr);
    if (!options_.protocols.empty())
        SSL_CTX_set_alpn_select_cb(context, ChooseProtocol, const_cast<std::vector<std::string>*>(&options_.protocols));

    listener_ = *dulm::Network::current()->listen(0, dulm::mainQueue(), [this](std::shared_ptr<dulm::NetworkConnection> peer) {
        connections_.push_back(std::make_shared<Connection>(*this, std::move(peer)));
        connections_.back()->Listen();
    });
}

TLSTestServer::~TLSTestServer() = default;

void TLSTestServer::Say(const std::string& text) {
    for (const auto& connection : connections_) {
        connection->unsaid += text;
        connection->Advance();
    }
}

void TLSTestServer::HangUp() {
    for (const auto& connection : connections_) {
        SSL_shutdown(connection->tls.get());
        connection->Send();
        connection->peer->close();
    }
}

void TLSTestServer::Renegotiate(const TestCertificate& leaf) {
    for (const auto& connection : connections_) {
        SSL_use_certificate(connection->tls.get(), leaf.certificate.get());
        SSL_use_PrivateKey(connection->tls.get(), leaf.key.get());
        SSL_renegotiate(connection->tls.get());
        SSL_do_handshake(connection->tls.get());
        connection->Send();
    }
}

}  // namespace net

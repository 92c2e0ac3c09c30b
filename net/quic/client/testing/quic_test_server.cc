/*
 * Plays the server's side of QUIC and HTTP over a datagram socket. Read takes in packets, finds or
 * makes the Session for their connection id and passes them on. The session's CryptoStream rejects
 * client hellos, sending the configuration and its proof, until one fits the current
 * configuration; then it derives the keys and says SHLO. After that a Stream for each request
 * gathers headers and body and writes what the answer function returns. All of them read the
 * QuicTestServer's fields through a plain pointer when they need them, so a test can change most
 * behaviour while connections are open.
 */
#include "net/quic/client/testing/quic_test_server.h"

#include <cryptohi.h>
#include <zlib.h>

#include "net/crypto/signature_verifier.h"
#include "net/quic/handshake/testing/test_signature.h"
#include "net/quic/streams/crypto_stream_base.h"
#include "net/quic/wire/frame_bits.h"
#include "net/quic/wire/quic_data_writer.h"
#include "net/runtime/task_runner.h"

namespace net {

using namespace std::literals;

// ---- The handshake

namespace {

/// All of it compressed, without a dictionary.
std::string CompressChain(const std::vector<std::string>& chain) {
    // The result is a byte of 1 for each certificate, a 0 to end them, the length of the plain
    // text in 4 bytes, and the compressed text. In the plain text each certificate follows its own
    // length: one of 500 bytes makes 504, written F8 01 00 00.
    std::string entries, plain;
    for (const std::string& certificate : chain) {
        entries += '\1';
        plain += LittleEndianBytes(certificate.size(), 4) + certificate;
    }
    uLongf size = compressBound(plain.size());
    std::string compressed(size, '\0');
    // compress sets size to the length it really used, which is why only that much of the buffer
    // is kept below.
    compress(reinterpret_cast<Bytef*>(compressed.data()), &size, reinterpret_cast<const Bytef*>(plain.data()), plain.size());
    return entries + '\0' + LittleEndianBytes(plain.size(), 4) + compressed.substr(0, size);
}

/// Whether the key has signed it. Both are as channel ids have them: two numbers of 32 bytes.
bool HasSigned(std::string_view public_key, std::string_view signature, const std::string& text) {
    constexpr std::string_view kEcdsaWithSha256 = "\x30\x0A\x06\x08\x2A\x86\x48\xCE\x3D\x04\x03\x02"sv;
    // The sv suffix keeps the full length; without it the text would end at the zero byte near its
    // end.
    constexpr std::string_view kKeyInfo =
        "\x30\x59\x30\x13\x06\x07\x2A\x86\x48\xCE\x3D\x02\x01\x06\x08\x2A\x86\x48\xCE\x3D\x03\x01\x07\x03\x42\0\x04"sv;
    const SECItem raw = NSSItemOver(signature);
    SECItem der{};
    // The two bare numbers are turned into DER, the form that is passed to the verifier. NSS
    // allocates the result, so it is copied and then freed; PR_FALSE leaves the SECItem itself
    // alone, as it is on the stack.
    if (DSAU_EncodeDerSigWithLen(&der, const_cast<SECItem*>(&raw), unsigned(signature.size())) != SECSuccess) return false;
    const std::string encoded(BytesOfNSSItem(der));
    SECITEM_FreeItem(&der, PR_FALSE);
    SignatureVerifier verifier;
    if (!verifier.Begin(kEcdsaWithSha256, encoded, std::string(kKeyInfo) + std::string(public_key))) return false;
    verifier.Update(text);
    return verifier.Finish();
}

/// Clients go over from one key to the next when they like.
class TwoKeyDecrypter : public QuicDecrypter {
public:
    TwoKeyDecrypter(std::unique_ptr<QuicDecrypter> first, std::unique_ptr<QuicDecrypter> second)
        : first_(std::move(first)), second_(std::move(second)) {}
    // Both decrypters come with their keys already set, so new ones are refused.
    bool SetKey(std::string_view) override { return false; }
    bool SetNoncePrefix(std::string_view) override { return false; }
    bool DecryptPacket(QuicSequenceNumber number, std::string_view associated_data, std::string_view ciphertext, char* output,
                       size_t* output_length, size_t max_output_length) override {
        // The first key is tried on every packet and the second only when that fails, so packets
        // under either may arrive in any order.
        return first_->DecryptPacket(number, associated_data, ciphertext, output, output_length, max_output_length) ||
               second_->DecryptPacket(number, associated_data, ciphertext, output, output_length, max_output_length);
    }
    const char* cipher_name() const override { return second_->cipher_name(); }
    uint32_t cipher_id() const override { return second_->cipher_id(); }
    std::string_view GetKey() const override { return second_->GetKey(); }
    std::string_view GetNoncePrefix() const override { return second_->GetNoncePrefix(); }

private:
    const std::unique_ptr<QuicDecrypter> first_, second_;
};

}  // namespace

class QuicTestServer::Writer : public QuicPacketWriter {
public:
    explicit Writer(std::shared_ptr<dulm::DatagramSocket> socket) : socket_(std::move(socket)) {}
    QuicWriteResult WritePacket(std::string_view packet, const IPAndPort&, const IPAndPort& peer_address) override {
        dulm::SocketAddress to;
        peer_address.FillSockAddr(to);
        (void)socket_->send(packet, to);
        // Reports success whatever the socket said, so a datagram that couldn't be sent looks to
        // the connection like one lost on the way.
        return {QuicWriteResult::kOk, int(packet.size())};
    }
    bool IsWriteBlockedDataBuffered() const override { return false; }
    bool IsWriteBlocked() const override { return false; }
    void SetWritable() override {}

private:
    const std::shared_ptr<dulm::DatagramSocket> socket_;
};

class QuicTestServer::CryptoStream : public QuicCryptoStreamBase {
public:
    CryptoStream(QuicTestServer* server, QuicSession* session) : QuicCryptoStreamBase(session), server_(server) {}

    // Takes a copy, so that spoils changes this one message only. SendConfigUpdate says the same
    // update to several connections, and each starts from the unspoiled one.
    void Say(CryptoHandshakeMessage message) {
        if (server_->spoils) server_->spoils(message);
        message.MarkDirty();
        SendHandshakeMessage(message);
    }

private:
    void OnHandshakeMessage(const CryptoHandshakeMessage& message) override {
        QuicCryptoStreamBase::OnHandshakeMessage(message);
        server_->last_client_hello = message.DebugString();
        const auto config = CryptoFramer::ParseMessage(server_->server_config_);
        std::string_view wanted_id, id, client_nonce, client_value, token;
        config->GetStringPiece("SCID"_tag, &id);
        // A hello is full if it names the current configuration, has a nonce and a public value,
        // and returns the token that FillProof gave out. After ChangeConfig the id no longer
        // matches, so clients with the old configuration are rejected and get the new one.
        const bool is_full = message.GetStringPiece("SCID"_tag, &wanted_id) && wanted_id == id &&
                             message.GetStringPiece("NONC"_tag, &client_nonce) && message.GetStringPiece("PUBS"_tag, &client_value) &&
                             message.GetStringPiece("STK"_tag, &token) && token == "token";
        if (!is_full || server_->rejects_always) return Reject();
        ++server_->full_hellos;

        QuicTagVector aead, versions;
        message.GetTaglist("AEAD"_tag, &aead);
        QuicConnection& connection = session()->connection();
        // Both ends must derive their keys from the same bytes: the connection id, the client's
        // hello as serialized, and the configuration.
        const std::string suffix = LittleEndianBytes(connection.connection_id(), 8) + *message.GetSerialized() + server_->server_config_;
        std::string premaster, error_details, subkey;
        CrypterPair initial, forward_secure;
        QuicTagVector method;
        message.GetTaglist("KEXS"_tag, &method);
        const auto own = server_->key_exchange_->NewKeyPair(connection.random_generator());
        // The first secret comes from the configuration's key, which the client knew before it
        // sent its hello. The fresh pair in own is for the second.
        server_->key_exchange_->ComputeSharedKey(client_value, &premaster);
        // Has to come before premaster is overwritten below, as the client sealed its channel id
        // under the first secret.
        NoteChannelID(message, premaster, aead.front(), client_nonce);
        // The s suffix matters: it keeps the zero byte that ends the label, which is part of what
        // the keys are derived from.
        CryptoUtils::DeriveKeys(premaster, aead.front(), client_nonce, "", "QUIC key expansion\0"s + suffix, Perspective::kServer, &initial,
                                nullptr);
        own->ComputeSharedKey(client_value, &premaster);
        CryptoUtils::DeriveKeys(premaster, aead.front(), client_nonce, "", "QUIC forward secure key expansion\0"s + suffix,
                                Perspective::kServer, &forward_secure, &subkey);

        // The client's wishes are taken in before the configuration is written into the hello.
        session()->config().ProcessPeerHello(message, HelloType::kClient, &error_details);
        session()->OnConfigNegotiated();
        CryptoHandshakeMessage hello("SHLO"_tag);
        session()->config().ToHandshakeMessage(&hello);
        for (const QuicVersion version : connection.supported_versions()) versions.push_back(QuicVersionToTag(version));
        hello.SetTaglist("VER"_tag, versions);
        hello.SetStringPiece("PUBS"_tag, own->PublicValue());
        // The SHLO goes out under the initial keys, because the client needs the public value in
        // it to derive the forward secure ones. Changing the encryption level before Say would
        // make it unreadable to the client.
        connection.InstallEncrypter(ENCRYPTION_INITIAL, std::move(initial.encrypter));
        connection.SetDefaultEncryptionLevel(ENCRYPTION_INITIAL);
        // The client goes on with initial keys until it has read the SHLO, so both must be
        // accepted from here on.
        connection.InstallAlternativeDecrypter(
            ENCRYPTION_FORWARD_SECURE, std::make_unique<TwoKeyDecrypter>(std::move(initial.decrypter), std::move(forward_secure.decrypter)),
            false);
        encryption_established_ = true;
        Say(hello);
        connection.InstallEncrypter(ENCRYPTION_FORWARD_SECURE, std::move(forward_secure.encrypter));
        connection.SetDefaultEncryptionLevel(ENCRYPTION_FORWARD_SECURE);
        handshake_confirmed_ = true;
        session()->OnCryptoHandshakeEvent(CryptoHandshakeEvent::kHandshakeConfirmed);
    }

    void NoteChannelID(const CryptoHandshakeMessage& hello, const std::string& premaster, QuicTag aead, std::string_view client_nonce) {
        std::string_view sealed, key, signature;
        if (!hello.GetStringPiece("CETV"_tag, &sealed)) return;
        // The hello is rebuilt without CETV and PAD, since the signature can't cover the block
        // that contains it. The same text then serves twice: for deriving the keys that open the
        // block, and, behind another label, as what was signed.
        CryptoHandshakeMessage signed_part(hello.tag());
        for (const auto& [tag, value] : hello.tag_value_map())
            if (tag != "CETV"_tag && tag != "PAD"_tag) signed_part.SetStringPiece(tag, value);
        const std::string text = "QUIC CETV block\0"s + LittleEndianBytes(session()->connection().connection_id(), 8) +
                                 *signed_part.GetSerialized() + server_->server_config_;
        CrypterPair crypters;
        CryptoUtils::DeriveKeys(premaster, aead, client_nonce, "", text, Perspective::kServer, &crypters, nullptr);
        std::string opened(sealed.size(), '\0');
        size_t size = 0;
        // The block is sealed as packet 0 with no associated data, under keys used for nothing
        // else here.
        crypters.decrypter->DecryptPacket(0, "", sealed, opened.data(), &size, opened.size());
        const auto proof = CryptoFramer::ParseMessage(std::string_view(opened).substr(0, size));
        // The key is recorded only if its signature holds, so channel_ids has no keys that were
        // merely claimed.
        if (proof && proof->GetStringPiece("CIDK"_tag, &key) && proof->GetStringPiece("CIDS"_tag, &signature) &&
            HasSigned(key, signature, "QUIC ChannelID\0client -> server\0"s + text))
            server_->channel_ids.emplace_back(key);
    }

    void Reject() {
        ++server_->rejections;
        CryptoHandshakeMessage rejection("REJ"_tag);
        // The rejection carries all that the next hello needs in order to be full: configuration,
        // token and proof.
        server_->FillProof(rejection);
        Say(rejection);
    }

    QuicTestServer* const server_;
};

// ---- HTTP

class QuicTestServer::Stream : public QuicDataStream {
public:
    Stream(QuicTestServer* server, QuicStreamId id, QuicHeadersSession* session) : QuicDataStream(id, session), server_(server) {}

private:
    void OnStreamHeadersComplete(bool fin, size_t frame_length) override {
        SpdyHeaderBlock block;
        SpdyFramer(HTTP2).ParseHeaderBlockInBuffer(decompressed_headers(), &block);
        request_.method = block[":method"];
        request_.path = block[":path"];
        for (const auto& [name, value] : block) request_.all_headers += name + ": " + value + "\n";
        // A request answered here is recorded with an empty body, as no data has been processed
        // yet. OnFinRead tests the same flag the other way round, so a request is answered once as
        // long as the flag doesn't change in between.
        if (server_->answers_at_headers) Answer();
        QuicDataStream::OnStreamHeadersComplete(fin, frame_length);
        // Comes last, after the header block has been read from decompressed_headers().
        MarkHeadersConsumed(decompressed_headers().size());
    }
    size_t ProcessData(std::string_view data) override {
        request_.body += data;
        return data.size();
    }
    void OnFinRead() override {
        if (!server_->answers_at_headers) Answer();
        QuicDataStream::OnFinRead();
    }
    void Answer() {
        // Recorded before the test for silence, so a test can see that a request arrived even if
        // it gets no answer.
        server_->requests.push_back(request_);
        if (server_->is_silent) return;
        const Reply reply = server_->answer(request_);
        SpdyHeaderBlock block = reply.headers;
        block[":status"] = reply.status;
        WriteHeaders(block, false);
        // The fin goes with the body, even an empty one, as the headers were sent without it. With
        // resets the body goes without a fin and the stream is reset after it.
        if (!reply.resets) return WriteOrQueueData(reply.body, true);
        if (!reply.body.empty()) WriteOrQueueData(reply.body, false);
        Reset(QUIC_STREAM_CANCELLED);
    }

    QuicTestServer* const server_;
    Request request_;
};

class QuicTestServer::Session : public QuicHeadersSession {
public:
    Session(QuicTestServer* server, std::unique_ptr<QuicConnection> connection, const QuicConfig& config)
        : QuicHeadersSession(std::move(connection), config), crypto_stream(server, this), server_(server) {
        // The crypto stream is a member and so is constructed after the base class, which is why
        // it is registered here, before Initialize.
        AddStaticStream(&crypto_stream);
        Initialize();
    }
    CryptoStream crypto_stream;

private:
    const QuicCryptoStreamBase& GetCryptoStream() const override { return crypto_stream; }
    std::unique_ptr<QuicStreamBase> CreateIncomingDataStream(QuicStreamId id) override {
        return std::make_unique<Stream>(server_, id, this);
    }
    void OnConnectionClosed(QuicErrorCode error, bool from_peer) override {
        // Errors are noted here whichever side closed. The session itself stays in connections_.
        server_->close_errors.push_back(error);
        QuicHeadersSession::OnConnectionClosed(error, from_peer);
    }

    QuicTestServer* const server_;
};

// ---- The server

QuicTestServer::QuicTestServer(const std::string& host, uint16_t port)
    : certificate(MakeTestServerCertificate(host, MakeTestAuthority("QUIC"))),
      helper_(GetCurrentThreadTaskRunner(), &clock_, &DefaultRandomSource::Get()),
      socket_(*dulm::Network::current()->openDatagramSocket(dulm::IPVersion::V4, dulm::mainQueue())) {
    Check(bool(socket_->bind({"0.0.0.0", port})), "bind");
    // The configuration has to exist before Read, which may find a hello waiting and answer it at
    // once.
    ChangeConfig();
    Read();
}

QuicTestServer::~QuicTestServer() { socket_->close(); }

void QuicTestServer::ChangeConfig() {
    // Only this C255 pair is kept for computing secrets. The P256 pair lends its public value to
    // the configuration and is gone when this method returns.
    key_exchange_ = QuicKeyExchange::Create("C255"_tag, &DefaultRandomSource::Get());
    const auto other = QuicKeyExchange::Create("P256"_tag, &DefaultRandomSource::Get());
    CryptoHandshakeMessage config("SCFG"_tag);
    // The count makes every configuration's id new, and this is what makes hellos with an older
    // one fail the test for a full hello.
    config.SetStringPiece("SCID"_tag, LittleEndianBytes(++config_count_, 8));
    config.SetTaglist("AEAD"_tag, {"AESG"_tag, "CC12"_tag});
    config.SetTaglist("KEXS"_tag, {"P256"_tag, "C255"_tag});
    // The values are in the order of KEXS above, each after its length in 3 bytes: the 32 bytes of
    // C255 follow 20 00 00.
    std::string values;
    for (const auto* each : {other.get(), key_exchange_.get()})
        values += LittleEndianBytes(each->PublicValue().size(), 3) + std::string(each->PublicValue());
    config.SetStringPiece("PUBS"_tag, values);
    config.SetStringPiece("OBIT"_tag, "orbit678");
    config.SetStringPiece("EXPY"_tag, LittleEndianBytes(uint64_t(clock_.WallNow() + 3600), 8));
    // Read only here, so a change of demands takes effect with the next ChangeConfig. The same
    // goes for the expiry, which is counted from this moment.
    if (!demands.empty()) config.SetTaglist("PDMD"_tag, demands);
    server_config_ = *config.GetSerialized();
}

void QuicTestServer::FillProof(CryptoHandshakeMessage& message) const {
    message.SetStringPiece("SCFG"_tag, server_config_);
    message.SetStringPiece("STK"_tag, "token");
    const std::string text = "QUIC server config signature\0"s + server_config_;
    // A signing_key other than the certificate's makes a proof that doesn't match the certificate
    // shown with it.
    message.SetStringPiece("PROF"_tag, SignServerConfigForTest(text, (signing_key ? signing_key : certificate.key).get()));
    message.SetStringPiece(kCertificateTag, CompressChain({certificate.DER()}));
}

void QuicTestServer::SendConfigUpdate() {
    CryptoHandshakeMessage update("SCUP"_tag);
    FillProof(update);
    // Sends the configuration as it is now; for clients to get a new one, call ChangeConfig first.
    for (const auto& [id, session] : connections_) session->crypto_stream.Say(update);
}

void QuicTestServer::SendGoAway() {
    OnConnections([](QuicConnection& connection) { connection.SendGoAway(QUIC_PEER_GOING_AWAY, 0, "bye"); });
}

// Sends nothing. A later packet for a forgotten connection gets a public reset from Read, unless
// it has the version flag, which opens a new connection under the same id.
void QuicTestServer::Restart() { connections_.clear(); }

void QuicTestServer::OnConnections(const std::function<void(QuicConnection& connection)>& act) {
    // Closed sessions stay in the map until Restart, so they are skipped here, though
    // connection_count includes them.
    for (const auto& [id, session] : connections_)
        if (session->connection().connected()) act(session->connection());
}

void QuicTestServer::SendPublicReset(QuicConnectionId id, const dulm::SocketAddress& to) {
    CryptoHandshakeMessage message("PRST"_tag);
    message.SetVector("RNON"_tag, std::vector<uint64_t>{1});
    message.SetVector("RSEQ"_tag, std::vector<uint64_t>{1});
    (void)socket_->send("\x0e" + LittleEndianBytes(id, 8) + *message.GetSerialized(), to);
}

void QuicTestServer::Read() {
    for (;;) {
        // Takes all that is waiting, then asks below to be called when there is more.
        auto received = socket_->receive(kMaxPacketSize);
        if (!received || !*received) break;
        const std::string bytes((*received)->bytes.view());
        IPAndPort from, self{{10, 0, 0, 1}, 443};
        from.SetFromSockAddr((*received)->from);
        QuicConnectionId id = 0;
        // The connection id is the 8 bytes after the first. Taking the smaller of 1 and the size
        // keeps substr within an empty datagram; whatever is shorter than 9 bytes fails in
        // ReadU64, so bytes[0] exists further down.
        QuicDataReader reader(std::string_view(bytes).substr(std::min<size_t>(1, bytes.size())));
        if (!reader.ReadU64(&id)) continue;
        if (const bool opens_connection = bytes[0] & kPublicFlagVersion; !opens_connection && !connections_.contains(id)) {
            SendPublicReset(id, (*received)->from);
            continue;
        }
        // This makes an empty entry for an unknown id, which is filled right away. A known id
        // keeps its session, even if the packet came from another address.
        std::unique_ptr<Session>& session = connections_[id];
        if (!session) {
            QuicConfig config;
            // Read when a connection opens, so changing max_streams affects later connections
            // only.
            config.max_streams_per_connection.Set(max_streams, max_streams);
            config.SetInitialStreamFlowControlWindowToSend(1 << 20);
            config.SetInitialSessionFlowControlWindowToSend(2 << 20);
            session =
                std::make_unique<Session>(this,
                                          std::make_unique<QuicConnection>(
                                              id, from, &helper_, [this](QuicConnection*) { return std::make_shared<Writer>(socket_); },
                                              Perspective::kServer, true, SupportedQuicVersions()),
                                          config);
        }
        session->connection().ProcessUdpPacket(self, from, SealedPacket(bytes));
    }
    socket_->whenReadable([this] { Read(); });
}

}  // namespace net

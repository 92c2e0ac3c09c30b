#pragma once
#include "net/quic/testing/simulated_link.h"

namespace net {

/// One end of a connection, with a handshake that only exchanges greetings, and streams whose bytes follow from their place: what arrives
/// is checked by itself.
class TestPeer : public QuicConnectionVisitor {
public:
    struct Options {
        QuicVersionList versions = SupportedQuicVersions();
        QuicTagVector connection_options;
        FecProtection fec_protection = MAY_FEC_PROTECT;
    };
    TestPeer(const QuicConnectionHelper& helper, Perspective perspective, const QuicPacketWriterFactory& writer, const Options& options);
    void Receive(const SealedPacket& packet);

    void Connect();  // the client begins
    void Send(QuicStreamId stream_id, size_t size);

    /// All that the other end was to send has come, and in its place.
    bool HasReceived(QuicStreamId stream_id, size_t size) const;
    bool is_ready() const { return is_ready_; }  // the greetings were exchanged

    const QuicConfig& config() const { return config_; }
    QuicConnection connection;
    bool has_open_streams = false;  // it then keeps the connection alive
    size_t wrong_bytes = 0;
    QuicErrorCode close_error = QUIC_NO_ERROR;
    bool closed_by_peer = false;
    int close_count = 0;
    std::vector<std::string> events;  // what else it was told

    // QuicConnectionVisitor
    void OnStreamFrames(const std::vector<StreamFrameRecord>& frames) override;
    void OnWindowUpdateFrames(const std::vector<WindowUpdateFrameRecord>& frames) override;
    void OnBlockedFrames(const std::vector<BlockedFrameRecord>& frames) override;
    void OnRstStream(const RstStreamFrameRecord& frame) override;
    void OnGoAway(const GoAwayFrameRecord& frame) override;
    void OnConnectionClosed(QuicErrorCode error, bool from_peer) override;
    void OnWriteBlocked() override {}
    void OnVersionNegotiated(QuicVersion version) override { events.push_back("version " + std::to_string(version)); }
    void OnCanWrite() override;
    void OnCongestionWindowChange(QuicTime) override {}
    bool HasDataToWrite() const override;
    bool IsHandshakePending() const override;
    bool HasOpenDataStreams() const override { return has_open_streams; }

private:
    struct Outgoing {
        uint64_t offset = 0, size = 0;
        bool is_done = false;
    };
    struct Incoming {
        std::map<uint64_t, uint64_t> ranges;  // from where to where it has come
        std::optional<uint64_t> final_size;
    };
    void OnGreeting();
    void UseKeys(EncryptionLevel level);
    void ApplyConfig();
    void Write(QuicStreamId stream_id, Outgoing* stream);

    const Options options_;
    QuicConfig config_;
    std::map<QuicStreamId, Outgoing> outgoing_;
    std::map<QuicStreamId, Incoming> incoming_;
    bool is_ready_ = false;
};

/// A client and a server with a line between them.
struct QuicPair : QuicWorld {
    explicit QuicPair(int seed = 0, const SimulatedLink::Conditions& conditions = {}, const TestPeer::Options& client_options = {},
                      const TestPeer::Options& server_options = {})
        : QuicWorld(seed),
          up(this, conditions),
          down(this, conditions),
          client(helper, Perspective::kClient, up.Writer(), client_options),
          server(helper, Perspective::kServer, down.Writer(), server_options) {
        up.set_receiver([this](const SealedPacket& packet) { server.Receive(packet); });
        down.set_receiver([this](const SealedPacket& packet) { client.Receive(packet); });
    }
    bool Connect() {
        client.Connect();
        return runUntil([this] { return client.is_ready(); });
    }

    SimulatedLink up, down;
    TestPeer client, server;
};

}  // namespace net

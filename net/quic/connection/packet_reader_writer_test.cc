/*
 * Drives the packet reader and writer through a scripted socket, then over real UDP sockets on the
 * loopback address. The script decides how long each read is and how a write ends, so turns,
 * closed sockets and pending writes come about at will. In the last test, datagrams go from reader
 * to TestPeer, whose connection answers through a writer on the same socket.
 */
#include <gmock/gmock.h>

#include "net/base/log/net_log.h"
#include "net/quic/connection/quic_packet_reader.h"
#include "net/quic/testing/test_peer.h"
#include "net/socket/udp/udp_client_socket.h"

namespace net {
namespace {

using namespace std::literals;
using testing::ElementsAre;

/// Gives each read the next result, at once.
class ScriptedDatagramSocket : public ConnectedDatagramSocket {
public:
    // Lengths or error codes; the buffer is left unwritten. Once the script runs out, reads stay
    // pending and their callback is dropped, so a test that adds more has to call StartReading
    // again.
    std::deque<int> reads;
    int write_result = OK;
    CompletionCallback on_written;

    int Read(std::shared_ptr<IOBuffer>, int, CompletionCallback) override {
        if (reads.empty()) return ERR_IO_PENDING;
        const int result = reads.front();
        reads.pop_front();
        return result;
    }
    int Write(std::shared_ptr<IOBuffer>, int length, CompletionCallback callback) override {
        on_written = std::move(callback);
        return write_result == OK ? length : write_result;
    }
    int Connect(const IPAndPort&) override { return OK; }
    void Close() override {}
    int GetPeerAddress(IPAndPort&) const override { return OK; }
    int GetLocalAddress(IPAndPort&) const override { return OK; }
    const BoundNetLog& GetNetLog() const override { return net_log_; }
    int SetReceiveBufferSize(int) override { return OK; }
    int SetSendBufferSize(int) override { return OK; }

private:
    BoundNetLog net_log_;
};

struct ReadLog : QuicPacketReaderVisitor {
    void OnReadError(int error) override { errors.push_back(error); }
    bool OnDatagramRead(const SealedPacket& packet, const IPAndPort&, const IPAndPort&) override {
        ++packets;
        // A datagram of one byte asks the reader to stop.
        return packet.length() != 1;
    }
    std::vector<int> errors;
    int packets = 0;
};

TEST(QuicPacketReader, LetsOthersHaveTheirTurn) {
    QuicWorld world;
    ScriptedDatagramSocket socket;
    // A turn ends after 32 packets, which leaves 38 for world.run.
    socket.reads.assign(70, 100);
    // A read of 0 bytes reaches the visitor as ERR_CONNECTION_CLOSED, not as a packet, so the
    // count stops at 70.
    socket.reads.push_back(0);
    ReadLog log;
    QuicPacketReader reader(&socket, &log);
    reader.StartReading();
    EXPECT_EQ(log.packets, 32);
    world.run(1ms);
    EXPECT_EQ(log.packets, 70);
    EXPECT_THAT(log.errors, ElementsAre(ERR_CONNECTION_CLOSED));

    socket.reads = {100, 1, 100};  // enough after the second
    reader.StartReading();
    world.run(1ms);
    // 70 and two more: the third length stays in the script.
    EXPECT_EQ(log.packets, 72);
}

TEST(QuicSocketPacketWriter, TellsTheConnectionHowAPendingWriteEnded) {
    for (const int result : {100, int(ERR_ADDRESS_UNREACHABLE)}) {
        QuicWorld world;
        ScriptedDatagramSocket socket;
        socket.write_result = ERR_IO_PENDING;
        const auto make_writer = [&](QuicConnection* connection) { return std::make_shared<QuicSocketPacketWriter>(&socket, connection); };
        TestPeer peer(world.helper, Perspective::kClient, make_writer, {});
        peer.Connect();
        EXPECT_FALSE(peer.connection.CanSendStreamData() && !peer.IsHandshakePending());
        // Taken out of the socket before it runs: the connection may write again from inside the
        // callback, and that write stores a new one in the same member.
        std::exchange(socket.on_written, nullptr)(result);
        EXPECT_EQ(peer.close_error, result < 0 ? QUIC_PACKET_WRITE_ERROR : QUIC_NO_ERROR);
        EXPECT_EQ(peer.connection.connected(), result > 0);
    }
}

/// One end on a socket of the machine.
struct SocketPeer : QuicPacketReaderVisitor {
    SocketPeer(const QuicConnectionHelper& helper, Perspective perspective, uint16_t port, uint16_t peer_port)
        : socket(ConnectedDatagramSocket::kRandomBind, [port](int, int) { return port; }, nullptr, {}),
          is_connected(socket.Connect({{127, 0, 0, 1}, peer_port}) == OK),
          peer(helper, perspective,
               [this](QuicConnection* connection) { return std::make_shared<QuicSocketPacketWriter>(&socket, connection); }, {}),
          reader(&socket, this) {
        reader.StartReading();
    }
    void OnReadError(int error) override { read_error = error; }
    bool OnDatagramRead(const SealedPacket& packet, const IPAndPort&, const IPAndPort&) override {
        peer.Receive(packet);
        return peer.connection.connected();
    }

    // The order of the members matters: Connect has to come before the peer makes its writer, and
    // writer and reader hold pointers to the socket, which therefore is destroyed last.
    UDPClientSocket socket;
    const bool is_connected;
    int read_error = OK;
    TestPeer peer;
    QuicPacketReader reader;
};

TEST(QuicConnection, RunsOverRealSockets) {
    dulm::RealWorld world;
    MessageLoop loop;
    loop.Attach();
    const QuicClock clock;
    const QuicConnectionHelper helper(loop.task_runner(), &clock, &DefaultRandomSource::Get());
    std::unique_ptr<SocketPeer> server, client;
    // Testing server for null covers client too, since both are made in the same pass.
    for (int tries = 0; tries < 20 && !(server && server->is_connected && client->is_connected); ++tries) {
        // Gives 20000 to 31999, so port + 1 is at most 32000 and fits.
        const uint16_t port = uint16_t(20000 + Random64Bits() % 12000);  // somebody else may have it
        server = std::make_unique<SocketPeer>(helper, Perspective::kServer, port, port + 1);
        client = std::make_unique<SocketPeer>(helper, Perspective::kClient, port + 1, port);
    }
    ASSERT_TRUE(server->is_connected && client->is_connected);
    client->peer.Connect();
    client->peer.Send(5, 1000000);
    server->peer.Send(5, 1000000);
    EXPECT_TRUE(world.runUntil([&] { return client->peer.HasReceived(5, 1000000) && server->peer.HasReceived(5, 1000000); }));
    EXPECT_EQ(client->peer.wrong_bytes + server->peer.wrong_bytes, 0u);
}

}  // namespace
}  // namespace net

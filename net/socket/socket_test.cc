/*
 * Checks the TCP and UDP client sockets from outside, with a small server at the other end. Some
 * tests run in a simulated SocketWorld, whose refusals and window they set themselves, others in a
 * RealWorld on the machine's own network. A pending operation gets on only while the world runs,
 * so the tests start something and then run the world until a condition holds. The world comes
 * first in every socket test, because the servers are opened on whatever network is current at
 * that moment.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "net/base/socket_traffic_counter.h"
#include "net/runtime/testing/recorded_samples.h"
#include "net/socket/tcp/tcp_client_socket.h"
#include "net/socket/testing/socket_world.h"
#include "net/socket/udp/udp_client_socket.h"

namespace net {
namespace {

using namespace std::chrono_literals;
using Texts = std::vector<std::string>;

// Keeps only the newest connection in `peer`, which stays null until the world has run long enough
// to deliver one. The listener's callback holds `this`, so a Server must stay where it was made.
// With port 0 a free port is chosen, and `listener->port` tells which.
struct Server {
    std::shared_ptr<dulm::NetworkConnection> peer;
    const std::shared_ptr<dulm::NetworkListener> listener;
    explicit Server(uint16_t port)
        : listener(*dulm::Network::current()->listen(port, dulm::mainQueue(), [this](auto connection) { peer = connection; })) {}
};

TEST(NextProtocol, HasNames) {
    // Each name must survive the way to its number and back, so both functions have to agree on
    // it.
    for (const char* name : {"http/1.1", "spdy/2", "spdy/3", "spdy/3.1", "h2-14", "h2", "quic/1+spdy/3"})
        EXPECT_STREQ(NextProtocolName(NextProtocolFromName(name)), name);
    // A second spelling is understood but never given back, and the next line shows that case
    // matters.
    EXPECT_STREQ(NextProtocolName(NextProtocolFromName("http1.1")), "http/1.1");
    EXPECT_EQ(NextProtocolFromName("HTTP/1.1"), kProtocolUnknown);
    EXPECT_STREQ(NextProtocolName(NextProtocol(105)), "unknown");
    // An unknown status gives null where an unknown protocol gives a text, so a caller has to
    // check before printing it.
    EXPECT_EQ(NextProtocolStatusName(NextProtocolStatus(-1)), nullptr);
    const auto offer = NextProtocolList(true, true);
    // Vectors compare element by element, so the order of the offer is fixed here as well as its
    // contents.
    EXPECT_EQ(std::vector<int>(offer.begin(), offer.end()), (std::vector{1, 200, 102, 103, 107}));
}

// Takes the world as a template parameter, so that the simulated and the real network must show
// the same behaviour, down to the error codes.
template <class World>
void ConnectsTalksAndSeesTheEnd(World& world) {
    Server server(0);
    TCPClientSocket socket(AddressList::FromTexts({"127.0.0.1"}, server.listener->port), nullptr, {});
    ASSERT_EQ(AwaitConnect(world, socket), OK);
    ASSERT_TRUE(world.runUntil([&] { return server.peer != nullptr; }));
    EXPECT_TRUE(socket.IsConnectedAndIdle());
    EXPECT_TRUE(socket.SetKeepAlive(true, 45));
    EXPECT_FALSE(socket.HasCarriedData());

    ASSERT_TRUE(server.peer->write("hello"));
    // A single waiting byte ends the idle state, while IsConnected() stays true.
    ASSERT_TRUE(world.runUntil([&] { return !socket.IsConnectedAndIdle(); }));
    EXPECT_TRUE(socket.IsConnected());
    EXPECT_EQ(AwaitRead(world, socket, 2), "he");
    EXPECT_EQ(AwaitRead(world, socket), "llo");
    EXPECT_TRUE(socket.HasCarriedData());
    // The two reads brought 2 + 3 bytes. The counter is one shared instance, so the total holds
    // only if nothing was counted before this socket's reads.
    EXPECT_EQ(SocketTrafficCounter::Instance().BytesReceived(), 5u);

    server.peer->close();
    EXPECT_EQ(AwaitRead(world, socket), "");
    EXPECT_FALSE(socket.IsConnected());
    int result = OK;
    // TCP may still accept a write after the peer has closed, as the reset needs time to come
    // back. So writes are repeated until one gives an error.
    world.runUntil([&] { return (result = socket.Write(std::make_shared<StringIOBuffer>("x"), 1, [](int) {})) < 0; });
    EXPECT_EQ(result, ERR_CONNECTION_RESET);
}

TEST(TCPClientSocket, TalksInASimulatedWorld) {
    SocketWorld world;
    ConnectsTalksAndSeesTheEnd(world);
}

TEST(TCPClientSocket, TalksOnThisMachine) {
    dulm::RealWorld world;
    ConnectsTalksAndSeesTheEnd(world);
    // The temporary Server is gone at the end of this statement, which leaves a port that was free
    // a moment ago and has no listener now.
    const uint16_t closed_port = Server(0).listener->port;
    TCPClientSocket refused(AddressList::FromTexts({"127.0.0.1"}, closed_port), nullptr, {});
    EXPECT_EQ(AwaitConnect(world, refused), ERR_CONNECTION_REFUSED);
}

// A caller that loops while reads succeed at once would keep the network thread to itself. So the
// socket must answer ERR_IO_PENDING now and then, even with bytes at hand.
TEST(TCPClientSocket, GivesOthersATurnHoweverMuchComes) {
    SocketWorld world;
    Server server(0);
    TCPClientSocket socket(AddressList::FromTexts({"127.0.0.1"}, server.listener->port), nullptr, {});
    ASSERT_EQ(AwaitConnect(world, socket), OK);
    ASSERT_TRUE(world.runUntil([&] { return server.peer != nullptr; }));
    const std::string much(5'000, 'x');
    ASSERT_TRUE(server.peer->write(much));
    ASSERT_TRUE(world.runUntil([&] { return !socket.IsConnectedAndIdle(); }));
    const auto buffer = std::make_shared<IOBuffer>(1);
    size_t count = 0;
    Outcome read;
    while ((read.result = socket.Read(buffer, 1, read.Callback())) == 1) ++count;
    EXPECT_EQ(read.result, ERR_IO_PENDING);
    // Far fewer than the 5000 bytes sent, so the loop was stopped by the socket and not by a lack
    // of data.
    EXPECT_LT(count, 1'000u);
    ASSERT_TRUE(world.runUntil([&] { return read.result == 1; }));
    // The first ++count is for the byte that the pending read brought. Had the loop above ended
    // after 300 bytes, this one would start at 301 and read the remaining 4699, which shows that
    // none was lost.
    for (++count; count < much.size(); ++count) ASSERT_EQ(AwaitRead(world, socket, 1), "x");
}

// A pending read and a pending write share one descriptor; finishing or failing one must be told
// apart from the other.
TEST(TCPClientSocket, ReadsAndWritesWaitSideBySideOnThisMachine) {
    dulm::RealWorld world;
    Server server(0);
    TCPClientSocket socket(AddressList::FromTexts({"127.0.0.1"}, server.listener->port), nullptr, {});
    ASSERT_EQ(AwaitConnect(world, socket), OK);
    ASSERT_TRUE(world.runUntil([&] { return server.peer != nullptr; }));
    const auto block = std::make_shared<StringIOBuffer>(std::string(50'000, 'x'));
    Outcome write, read;
    // Bytes that the socket took at once and the server hasn't read yet. What a pending write
    // sends later is not counted.
    size_t unread = 0;
    // Writes until the system's buffers are full, which is the only way to get a write that waits.
    const auto write_until_full = [&] {
        while ((write.result = socket.Write(block, 50'000, write.Callback())) > 0) unread += size_t(write.result);
        ASSERT_EQ(write.result, ERR_IO_PENDING);
    };
    write_until_full();
    read = socket.Read(std::make_shared<IOBuffer>(9), 9, read.Callback());
    ASSERT_TRUE(world.runUntil([&] {
        // The server asks for no more than is counted, so the unsigned count can't drop below
        // zero.
        unread -= server.peer->read(unread).valueOr({}).size();
        return unread == 0 && write.result > 0;
    }));
    // Room to write is no news for the reader: its callback must not have run.
    EXPECT_EQ(read.result, ERR_IO_PENDING);

    write_until_full();
    server.peer->close();  // over unread bytes, which resets the connection
    // The reset has to finish both operations. If only one were told, the other's caller would
    // wait forever.
    ASSERT_TRUE(world.runUntil([&] { return read.result != ERR_IO_PENDING && write.result != ERR_IO_PENDING; }));
    EXPECT_EQ(read.result, ERR_CONNECTION_RESET) << "must not look like the stream's proper end";
}

// The system hands out the lowest free descriptor, so a socket opened right after another was
// closed tends to get the same number. An event still under way for the old one must not be taken
// for the new one's connection.
TEST(TCPClientSocket, IsNotConnectedByNewsForTheSocketThatHadItsDescriptorBefore) {
    dulm::RealWorld world;
    Server server(0);
    // A listener with room for one caller, who is there already: all others hear nothing.
    const int busy_listener = ::socket(AF_INET, SOCK_STREAM, 0);
    // The port is left at 0, so the system picks one, and getsockname() below reads it back.
    sockaddr_in busy_address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof busy_address;
    ASSERT_EQ(::bind(busy_listener, reinterpret_cast<sockaddr*>(&busy_address), size), 0);
    ASSERT_EQ(::listen(busy_listener, 0), 0);
    ASSERT_EQ(::getsockname(busy_listener, reinterpret_cast<sockaddr*>(&busy_address), &size), 0);
    const auto busy = AddressList::FromTexts({"127.0.0.1"}, ntohs(busy_address.sin_port));
    TCPClientSocket first_caller(busy, nullptr, {});
    ASSERT_EQ(AwaitConnect(world, first_caller), OK);

    // Whether a late event arrives at the wrong moment is a matter of chance, hence the many
    // rounds; the first failure ends them.
    for (int round = 0; round < dulm::seeds(3000) && !HasFailure(); ++round) {
        TCPClientSocket cancelled(AddressList::FromTexts({"127.0.0.1"}, server.listener->port), nullptr, {});
        TCPClientSocket unheard(busy, nullptr, {});
        EXPECT_EQ(cancelled.Connect([](int) {}), ERR_IO_PENDING);
        cancelled.Disconnect();
        // This connection can't be completed, so any call of the callback is news that belonged to
        // `cancelled`.
        EXPECT_EQ(unheard.Connect([&](int result) { ADD_FAILURE() << "told " << result << " in round " << round; }), ERR_IO_PENDING);
        // Gives a late event time to be delivered while `unheard` still waits; both sockets are
        // destroyed right after.
        world.run(200us);
    }
    ::close(busy_listener);
}

TEST(TCPClientSocket, TriesEachAddressAndFailsAsTheLast) {
    // The last two cases share a system error and differ in the connection type: an unreachable
    // host is reported as a missing network when there is none.
    const std::tuple<int, ConnectionType, int> cases[] = {{EACCES, CONNECTION_WIFI, ERR_NETWORK_ACCESS_DENIED},
                                                          {ETIMEDOUT, CONNECTION_WIFI, ERR_CONNECTION_TIMED_OUT},
                                                          {EPROTO, CONNECTION_WIFI, ERR_CONNECTION_FAILED},
                                                          {EHOSTUNREACH, CONNECTION_WIFI, ERR_ADDRESS_UNREACHABLE},
                                                          {EHOSTUNREACH, CONNECTION_NONE, ERR_INTERNET_DISCONNECTED}};
    for (const auto& [system_error, connection, expected] : cases) {
        SocketWorld world;
        world.notifier.SetConnectionType(connection);
        world.network->refusing = {{"10.0.0.1", ECONNREFUSED}, {"10.0.0.2", system_error}};
        const auto addresses = AddressList::FromTexts({"10.0.0.1", "10.0.0.2"}, 80);
        TCPClientSocket socket(addresses, &world.log, {});
        EXPECT_EQ(AwaitConnect(world, socket), expected);
        // Only the last address is in the list, though both were tried; the first one's failure
        // shows in the log alone, with the system's error number.
        EXPECT_EQ(socket.GetConnectionAttempts(), (ConnectionAttempts{{addresses[1], expected}}));
        EXPECT_EQ(world.Logged(NetLogEventType::TCP_CONNECT_ATTEMPT, NetLogEventPhase::PHASE_END).at(0), R"({"os_error":61})");
        // Has to be checked before the server below opens sockets of its own.
        EXPECT_EQ(world.network->openSockets(), 0u);

        Server server(80);
        world.network->refusing.erase("10.0.0.2");
        EXPECT_EQ(AwaitConnect(world, socket), OK);
        IPAndPort peer;
        EXPECT_EQ(socket.GetPeerAddress(peer), OK);
        EXPECT_EQ(peer, addresses[1]);
        // One sample in all, although Connect() was called twice.
        EXPECT_EQ(RecordedSamples("Net.ConnectionTypeCount3"), (CountsByBucket{{0, 1}}));
    }
}

// When a socket becomes readable and writable together, the write's callback runs first. Here it
// destroys the socket, after which the read's callback must not run.
TEST(TCPClientSocket, TellsTheWriteFirstAndMayBeDestroyedByIt) {
    for (int seed = 0; seed < dulm::seeds(20); ++seed) {
        SocketWorld world(seed);
        // With room for 4 bytes, the write of 6 takes "abcd", and the next write has to wait.
        world.network->window = 4;
        Server server(80);
        auto socket = std::make_unique<TCPClientSocket>(AddressList::FromTexts({"10.0.0.1"}, 80), nullptr, NetLogSource());
        ASSERT_EQ(AwaitConnect(world, *socket), OK);
        socket->MarkSecondSpeculationKind();
        EXPECT_EQ(AwaitWrite(world, *socket, "abcdef"), 4);
        EXPECT_EQ(socket->Read(std::make_shared<IOBuffer>(9), 9, [](int) { FAIL(); }), ERR_IO_PENDING);
        EXPECT_EQ(socket->Write(std::make_shared<StringIOBuffer>("ef"), 2, [&](int) { socket.reset(); }), ERR_IO_PENDING);
        world.run(1s);
        // Both happen before the world runs again, so that the read and the write become ready
        // together.
        ASSERT_TRUE(server.peer->write("x"));
        ASSERT_TRUE(server.peer->read(4));
        world.run(1s);
        EXPECT_FALSE(socket);
        // The sample is looked up once the socket is gone, so destroying it from its own callback
        // must not lose it.
        EXPECT_EQ(RecordedSamples("Net.PreconnectUtilization2"), (CountsByBucket{{5, 1}}));
    }
}

TEST(UDPClientSocket, TriesTenRandomPortsThenExchangesDatagrams) {
    SocketWorld world;
    const auto server = *world.network->openDatagramSocket(dulm::IPVersion::V4, dulm::mainQueue());
    ASSERT_TRUE(server->bind({"0.0.0.0", 5353}));
    std::vector<std::pair<int, int>> draws;
    // The server holds port 5353 already, so each draw leads to a bind that fails. After ten of
    // them Connect() succeeds all the same, on a port that wasn't drawn.
    const auto always_taken = [&](int minimum, int maximum) {
        draws.emplace_back(minimum, maximum);
        return 5353;
    };
    UDPClientSocket socket(UDPClientSocket::kRandomBind, always_taken, &world.log, {});
    IPAndPort local, second_local;
    EXPECT_EQ(socket.GetLocalAddress(local), ERR_SOCKET_NOT_CONNECTED);
    ASSERT_EQ(socket.Connect({{10, 0, 0, 1}, 5353}), OK);
    EXPECT_EQ(draws, std::vector(10, std::pair(1024, 65535)));
    ASSERT_EQ(socket.GetLocalAddress(local), OK);

    // The failed write leaves the socket usable: "ping" goes out on it next.
    EXPECT_EQ(AwaitWrite(world, socket, std::string(2000, 'x')), ERR_MSG_TOO_BIG);
    EXPECT_EQ(AwaitWrite(world, socket, "ping"), 4);
    world.run(1s);
    const auto ping = **server->receive(100);
    EXPECT_EQ(ping.from.port, local.port);
    ASSERT_TRUE(server->send("pong", ping.from));
    EXPECT_EQ(AwaitRead(world, socket), "pong");
    EXPECT_EQ(world.Logged(NetLogEventType::UDP_BYTES_RECEIVED), Texts{R"({"address":"10.0.0.1:5353","byte_count":4})"});

    // Close() must drop this read without calling back, even though the socket is connected anew
    // right after.
    EXPECT_EQ(socket.Read(std::make_shared<IOBuffer>(9), 9, [](int) { FAIL(); }), ERR_IO_PENDING);
    socket.Close();
    ASSERT_EQ(socket.Connect({{10, 0, 0, 1}, 99}), OK);
    ASSERT_EQ(socket.GetLocalAddress(second_local), OK);
    EXPECT_NE(second_local.port, local.port);
    // Sending to a port without a listener succeeds, since UDP learns of the refusal only from the
    // answer; the next read reports it.
    EXPECT_EQ(AwaitWrite(world, socket, "anybody?"), 8);
    EXPECT_EQ(AwaitRead(world, socket), "ERR_CONNECTION_REFUSED");
}

TEST(UDPClientSocket, SurvivesACloseThatFails) {
    dulm::RealWorld world;
    const auto server = *dulm::Network::current()->openDatagramSocket(dulm::IPVersion::V4, dulm::mainQueue());
    ASSERT_TRUE(server->bind({"127.0.0.1", 0}));
    const IPAndPort there{{127, 0, 0, 1}, server->localAddress()->port};
    const auto always_taken = [&](int, int) { return there.port; };
    UDPClientSocket socket(UDPClientSocket::kRandomBind, always_taken, nullptr, {});

    // Finds the number that the next descriptor will get, as the system gives out the lowest free
    // one.
    const int next_descriptor = ::open("/dev/null", O_RDONLY);
    ::close(next_descriptor);
    ASSERT_EQ(socket.Connect(there), OK);
    // Closes the socket's descriptor behind its back. The result 0 also proves that the number was
    // the right one, for a descriptor that isn't open can't be closed.
    ASSERT_EQ(::close(next_descriptor), 0);
    // Must be announced before Close() brings it about. Error 9 is EBADF, a descriptor that is no
    // longer open.
    world.expectComplaint("close() returned an error, errno=9");
    socket.Close();

    // The failed close must not leave the object half open: it has to connect and carry data
    // again.
    ASSERT_EQ(socket.Connect(there), OK);
    server->close();
    EXPECT_EQ(AwaitWrite(world, socket, "anybody?"), 8);
    EXPECT_EQ(AwaitRead(world, socket), "ERR_CONNECTION_REFUSED");
}

}  // namespace
}  // namespace net

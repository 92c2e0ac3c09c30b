/*
 * Plays the streams against an echo server in a simulated network, where the tests decide how long
 * the world runs, and once against a real HTTP server. `Client` records the events and bytes it
 * gets, `Echo` sends back what it reads, and `EchoWorld` offers that echo plainly on port 7 and
 * under TLS on port 8. A test sets up the network's faults and the trusted authorities first, then
 * makes its client, lets the world run and compares events, bytes or error codes.
 */
#include "platform/streams/socket_streams.h"

#include <gmock/gmock.h>
#include <openssl/ssl.h>

#include "platform/dispatch/testing/world.h"
#include "platform/sockets/tcp_socket.h"
#include "platform/sockets/testing/memory_network.h"
#include "platform/streams/tls_connection.h"
#include "platform/system/network_settings.h"
#include "platform/url/server/http_server.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using Security = SocketStreams::Security;

/// Writes all that it has to say, and reads all that comes.
struct Client {
    // `streams` is assigned before `open`, since the handler reads and writes through it.
    Client(const std::string& host, uint16_t port, Security security, std::string toSay = "") : unsaid(std::move(toSay)) {
        streams = make<SocketStreams>(host, port, security, [this](NSStreamEvent event) { handle(event); });
        streams->open();
    }
    void handle(NSStreamEvent event) {
        events.push_back(event);
        // One write for each event. What wasn't taken stays in `unsaid` for the next one, and a
        // failure's -1 counts as no bytes. With nothing left to say no write happens, so no
        // further event for space comes.
        if (event == NSStreamEventHasSpaceAvailable && !unsaid.empty())
            unsaid.erase(0, size_t(std::max<int64_t>(0, streams->write(unsaid.data(), unsaid.size()))));
        // Smaller than what may arrive at once, so that the rest must be announced again after a
        // read.
        char piece[700];
        if (event == NSStreamEventHasBytesAvailable) heard.append(piece, size_t(std::max<int64_t>(0, streams->read(piece, sizeof piece))));
    }
    // Relies on the error and the end having the highest numbers among the events.
    bool isOver() const { return !events.empty() && events.back() >= NSStreamEventErrorOccurred; }

    std::string unsaid, heard;
    std::vector<NSStreamEvent> events;
    std::shared_ptr<SocketStreams> streams;
};

struct Echo : NSObject, TcpSocketDelegate {
    void serve(std::shared_ptr<NetworkConnection> connection) {
        socket = make<TcpSocket>(weak(this), mainQueue());
        socket->begin(std::move(connection));
        socket->readData(5000, never, 0);
    }
    void socketDidReadData(TcpSocket&, const Data& bytes, int64_t) override {
        socket->writeData(bytes, never, 0);
        // A request covers one read only; without a new one the echo would fall silent after the
        // first piece.
        socket->readData(5000, never, 0);
    }
    std::shared_ptr<TcpSocket> socket;
};

struct EchoWorld : SimulatedWorld {
    explicit EchoWorld(uint64_t seed = 1) : SimulatedWorld(seed) {
        Network::setCurrent(network);
        // Two addresses, so that a test can spoil the first and still reach the echo by the
        // second.
        network->hosts["echo.test"] = {"10.0.0.1", "10.0.0.2"};
        plain = *network->listen(7, mainQueue(), [this](auto connection) { echo->serve(connection); });
        secure = *network->listen(8, mainQueue(), [this](auto connection) {
            // `tls` keeps the connection while the handshake runs; the echo starts only once that
            // has succeeded.
            tls = TLSConnection::asServer(context.get(), connection, mainQueue());
            tls->shakeHands([this](const NSError& error) {
                if (!error) echo->serve(tls);
            });
        });
    }
    const std::shared_ptr<MemoryNetwork> network = make<MemoryNetwork>();
    const CertificateAuthority authority;
    // Made from `authority`, which therefore has to be declared before it.
    const std::shared_ptr<SSL_CTX> context = serverTLS(authority);
    const std::shared_ptr<Echo> echo = make<Echo>();
    std::shared_ptr<TLSConnection> tls;
    std::shared_ptr<NetworkListener> plain, secure;
};

TEST(SocketStreams, TellsEachEventOnceAndTriesTheNextAddress) {
    EchoWorld world;
    // The first address refuses at once, and none of the events below may show it.
    world.network->refusing["10.0.0.1"] = ECONNREFUSED;
    Client client("echo.test", 7, Security::None, "hello");
    world.run(1s);
    world.echo->socket->disconnect();
    world.run(1s);
    EXPECT_EQ(client.heard, "hello");
    // Space is told twice: once after opening, and once more after "hello" was written. As nothing
    // is left to write then, there is no third time.
    EXPECT_THAT(client.events, ElementsAre(NSStreamEventOpenCompleted, NSStreamEventHasSpaceAvailable, NSStreamEventHasSpaceAvailable,
                                           NSStreamEventHasBytesAvailable, NSStreamEventEndEncountered));
}

TEST(SocketStreams, WaitsForNoSilentAddressWhileThereIsAnother) {
    EchoWorld world;
    world.network->unreachable = {"10.0.0.1"};
    Client client("echo.test", 7, Security::None, "hello");
    // Five seconds are enough for the three that the silent address is given, and for the echo by
    // the second one.
    world.run(5s);
    EXPECT_EQ(client.heard, "hello");
    // A timer left over from connecting would end the stream within this hour.
    world.run(1h);
    EXPECT_FALSE(client.isOver());
}

TEST(SocketStreams, CarriesEveryByteThroughANarrowNetwork) {
    for (int seed = 0; seed < seeds(12); ++seed) {
        EchoWorld world(seed);
        // Has to come before the client, as the authorities are read when its TLS connection is
        // made.
        NetworkSettings::current().trustAuthority(world.authority.certificate());
        world.network->window = 300 + randomBelow(4000);
        world.network->segmentSize = 100 + randomBelow(1000);
        // More than the window and more than one TLS record: at 16384 bytes a write, 50000 take at
        // least four writes.
        std::string said(50000, '\0');
        for (char& byte : said) byte = char(randomBelow(256));

        // Odd seeds go plainly to port 7, even ones under TLS to port 8.
        Client client("echo.test", seed % 2 ? 7 : 8, seed % 2 ? Security::None : Security::TLSv1_2, said);
        ASSERT_TRUE(world.runUntil([&] { return client.heard.size() >= said.size(); }, 1min));
        // Compared this way, a failure doesn't print 50000 random bytes.
        EXPECT_TRUE(client.heard == said);
        world.echo->socket->disconnect();
        world.run(1s);
        EXPECT_EQ(client.events.back(), NSStreamEventEndEncountered);
    }
}

TEST(SocketStreams, RefusesServersThatCannotProveWhoTheyAre) {
    const auto codeWith = [](const std::function<void(EchoWorld&)>& prepare, uint16_t port = 8) {
        EchoWorld world;
        prepare(world);
        Client client("echo.test", port, Security::TLSv1_2, "secret");
        world.run(5s);
        // No event but the error: the stream hasn't opened, so the client was never asked to write
        // its "secret".
        EXPECT_THAT(client.events, ElementsAre(NSStreamEventErrorOccurred));
        return client.streams->streamError().code();
    };
    // Trusts an authority made on the spot, which has not signed the server's certificate.
    const auto ofAStranger = [](EchoWorld&) { NetworkSettings::current().trustAuthority(CertificateAuthority().certificate()); };
    const auto forAnotherName = [](EchoWorld& world) {
        NetworkSettings::current().trustAuthority(world.authority.certificate());
        // Chooses the certificate during the handshake. The authority is the trusted one, so only
        // the name "other.test" is wrong; returning 1 lets the handshake go on.
        const auto show = [](SSL* connection, void* authority) {
            static_cast<const CertificateAuthority*>(authority)->vouchFor("other.test", connection);
            return 1;
        };
        SSL_CTX_set_cert_cb(world.context.get(), show, const_cast<CertificateAuthority*>(&world.authority));
    };
    EXPECT_EQ(codeWith(ofAStranger), kCFURLErrorServerCertificateUntrusted);
    EXPECT_EQ(codeWith(forAnotherName), kCFURLErrorServerCertificateUntrusted);
    // Port 7 echoes the client's own greeting, which is no server's answer. No certificate was
    // seen, hence the more general code.
    EXPECT_EQ(codeWith([](EchoWorld&) {}, 7), kCFURLErrorSecureConnectionFailed);
}

TEST(SocketStreams, FailsInThePhonesNumbers) {
    EchoWorld world;
    world.network->hosts["offline.test"] = {"10.0.0.3"};
    world.network->refusing["10.0.0.3"] = ENETUNREACH;
    Client unknown("nobody.test", 7, Security::None), refused("echo.test", 9, Security::None), offline("offline.test", 7, Security::None);
    Client lost("echo.test", 7, Security::None);
    // Gives `lost` the time to open, as a reset while opening would have another code.
    world.run(1s);
    world.network->resetConnections();
    world.run(1s);

    EXPECT_EQ(unknown.streams->streamError().code(), kCFHostErrorUnknown);
    // 8 is `kCFResolverNoSuchName`, translated from this machine's own code.
    EXPECT_EQ(Value(unknown.streams->streamError().userInfo())[kCFGetAddrInfoFailureKey].int64(), 8);
    EXPECT_EQ(refused.streams->streamError().code(), -1004);
    EXPECT_EQ(offline.streams->streamError().code(), -1009);
    EXPECT_EQ(lost.streams->streamError().code(), -1005);
    // A failed stream answers -1, where one that ended plainly would answer 0.
    EXPECT_EQ(lost.streams->write("x", 1), -1);
}

TEST(SocketStreams, ReachesARealServerWhereTheSettingsLead) {
    RealWorld world;
    const CertificateAuthority authority;
    const HTTPServer server([](const ServerRequest& request) { return ServerAnswer{.body = request.target}; }, {.authority = authority});
    NetworkSettings::current().trustAuthority(authority.certificate());
    // Only the way changes: the certificate must still be for "far.test", not for 127.0.0.1.
    NetworkSettings::current().lead("far.test", 443, {"127.0.0.1", server.port()});
    Client client("far.test", 443, Security::TLSv1_2, "GET /there HTTP/1.1\r\n\r\n");
    // The server answers with the request's target, so "/there" comes last. Asking for `isOver`
    // too ends the wait early if the stream fails.
    EXPECT_TRUE(world.runUntil([&] { return client.heard.ends_with("/there") || client.isOver(); }));
    EXPECT_FALSE(client.isOver());
}

}  // namespace
}  // namespace dulm

/*
 * Tests TcpSocket through its delegate, over the simulated network and over the machine's. An
 * `End` is one side of a connection: it connects or listens, reads without pause and notes what it
 * is told, and the tests compare those notes once the world has run far enough. The template
 * functions run one conversation in both worlds; further tests cover ports that only this user can
 * reach, refused addresses, read timeouts and look-ups. `Network::setCurrent` has to come before
 * `connect`, as an `End` passes no network to its socket.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "platform/dispatch/testing/world.h"
#include "platform/sockets/machine_network.h"
#include "platform/sockets/tcp_socket.h"
#include "platform/sockets/testing/memory_network.h"
#include "platform/storage/testing/folder.h"
#include "platform/system/air.h"

namespace dulm {
namespace {

/// One end of a connection: keeps what it reads, and notes what happens. The server's sends back what it gets.
struct End : NSObject, TcpSocketDelegate {
    std::shared_ptr<TcpSocket> socket;
    std::string got, log;
    NSError error;
    bool echoes = false, ended = false;
    int extensions = 0;

    // Keeps one connection at a time; a second would take the place of `socket`. Listening also
    // turns this end into the one that echoes.
    void listen(Network& network, uint16_t port = 0) {
        auto taken = network.listen(port, mainQueue(), [this](const std::shared_ptr<NetworkConnection>& connection) {
            // The end owns the socket, so the socket gets only a weak reference back; two strong
            // ones would keep each other alive.
            socket = make<TcpSocket>(weak(this), mainQueue());
            socket->begin(connection);
        });
        ASSERT_TRUE(taken);
        listener = *taken;
        echoes = true;
    }
    Result<> connect(const std::string& address, uint16_t port) {
        socket = make<TcpSocket>(weak(this), mainQueue());
        return socket->connectToHost(address, port);
    }
    // Starts the chain of reads that `socketDidReadData` carries on. The echoing side waits
    // without limit, the other 10 s, so a silent server ends the test instead of hanging it.
    void socketDidConnect(TcpSocket& self) override {
        log += "connected ";
        self.readData(10000, echoes ? never : 10s, 7);
    }
    void socketDidReadData(TcpSocket& self, const Data& data, int64_t tag) override {
        EXPECT_LE(data.size(), 10000u);
        // The tag given to `readData` has to come back unchanged.
        EXPECT_EQ(tag, 7);
        got += data.view();
        if (echoes) self.writeData(data, never, 0);
        self.readData(10000, echoes ? never : 10s, 7);
    }
    void socketDidWriteData(TcpSocket&, int64_t tag) override {
        if (!echoes) log += "wrote" + std::to_string(tag) + " ";
    }
    void socketDidDisconnect(TcpSocket&, const NSError& reason) override {
        // The end may be told only once.
        EXPECT_FALSE(ended);
        ended = true;
        error = reason;
    }
    // Grants 5 s for each extension left, then 0, which lets the read time out. With the default
    // of none, the first question already gets 0.
    Duration socketShouldExtendRead(TcpSocket&, int64_t, Duration elapsed, size_t) override {
        log += std::to_string(int(seconds(elapsed))) + "s ";
        return extensions-- > 0 ? Duration(5s) : Duration(0);
    }
    std::shared_ptr<NetworkListener> listener;
};

template <class W>
void carryBothWays(W& world, std::shared_ptr<Network> network, const char* address = "127.0.0.1") {
    Network::setCurrent(network);
    const auto server = make<End>(), client = make<End>();
    server->listen(*network);
    ASSERT_TRUE(client->connect(address, server->listener->port));
    std::string all;
    for (int i = 0; i < 40; ++i) {
        // 40 parts of 50000 bytes make 2,000,000, each part in the next letter, so lost or swapped
        // parts show up in the comparison.
        const std::string part(50000, char('a' + i % 26));
        client->socket->writeData(Data(part), 10s, i);
        all += part;
    }
    // Nothing has run since `connect`, so all parts are still queued; writing before the
    // connection stands is allowed.
    EXPECT_EQ(client->socket->unwrittenBytes(), all.size());
    EXPECT_TRUE(world.runUntil([&] { return client->got.size() == all.size(); }, 60s));
    EXPECT_EQ(client->got, all);
    EXPECT_TRUE(client->log.starts_with("connected wrote0 wrote1 ")) << client->log;
    client->socket->disconnect();
    // A read asked for after the client has hung up must not turn its clean end into an error.
    // Only the server sees ClosedByOther.
    client->socket->readData(10, 1s, 7);
    EXPECT_TRUE(world.runUntil([&] { return server->ended && client->ended; }));
    EXPECT_FALSE(client->error);
    EXPECT_EQ(server->error.code(), Network::ClosedByOther);
}

TEST(Sockets, CarryBytesBothWaysAndTellTheEnd) {
    {
        // Ends with its block, before the real world is made.
        SimulatedWorld world;
        carryBothWays(world, make<MemoryNetwork>());
    }
    RealWorld world;
    carryBothWays(world, make<MachineNetwork>());
}

template <class W>
void stopTalkingOneAfterTheOther(W& world, std::shared_ptr<Network> network) {
    struct Server : End {
        // Asked when the other side has stopped writing, so `got` holds the whole question by
        // then. Returning true keeps the connection open for the answer.
        bool socketShouldGoOnWriting(TcpSocket& self) override {
            self.writeData(Data("answer to " + got), 10s, 0);
            self.endWriting();
            return true;
        }
    };
    Network::setCurrent(network);
    const auto server = make<Server>(), client = make<Server>();
    server->listen(*network);
    // Undoes what `listen` has set, or the question would be echoed piece by piece before the
    // answer.
    server->echoes = false;
    ASSERT_TRUE(client->connect("127.0.0.1", server->listener->port));
    const std::string question(1'000'000, '?');
    client->socket->writeData(Data(question), 10s, 0);
    // Called while the million bytes are still queued: the end must follow them, not overtake
    // them.
    client->socket->endWriting();
    EXPECT_TRUE(world.runUntil([&] { return server->ended && client->ended; }));
    EXPECT_EQ(server->got, question);
    EXPECT_EQ(client->got, "answer to " + question);
}

TEST(Sockets, WhoStopsTalkingStillHears) {
    {
        SimulatedWorld world;
        stopTalkingOneAfterTheOther(world, make<MemoryNetwork>());
    }
    RealWorld world;
    stopTalkingOneAfterTheOther(world, make<MachineNetwork>());
}

// The server says 60,000 bytes and hangs up, while the client reads nothing until one of its
// writes has failed. The bytes must still be there then.
template <class W>
void writeToWhoHasGone(W& world, std::shared_ptr<Network> network) {
    struct Server : End {
        void socketDidConnect(TcpSocket& self) override {
            self.writeData(Data(std::string(60'000, 'x')), 10s, 0);
            self.disconnectAfterWriting();
        }
    };
    struct Client : End {
        // Leaves out the first read of `End`, so that what the server said stays unread.
        void socketDidConnect(TcpSocket&) override {}
        // Only here does reading begin; `End` then carries it on, at most 10000 bytes at a time.
        // Returning true keeps the socket until all has been read.
        bool socketShouldGoOnReading(TcpSocket& self) override {
            self.readData(10000, 10s, 7);
            return isRefused = true;
        }
        bool isRefused = false;
    };
    Network::setCurrent(network);
    const auto server = make<Server>();
    const auto client = make<Client>();
    server->listen(*network);
    ASSERT_TRUE(client->connect("127.0.0.1", server->listener->port));
    ASSERT_TRUE(world.runUntil([&] { return server->ended; }));
    EXPECT_TRUE(world.runUntil([&] {
        // Writes on each turn, as the first writes may still succeed, and stops once a failure has
        // been noticed.
        if (!client->isRefused) client->socket->writeData(Data("hello?"), 10s, 0);
        return client->ended;
    }));
    EXPECT_EQ(client->got.size(), 60'000u);
}

TEST(Sockets, WhatSomebodySaidBeforeHeWentIsStillHeard) {
    {
        SimulatedWorld world;
        writeToWhoHasGone(world, make<MemoryNetwork>());
    }
    RealWorld world;
    writeToWhoHasGone(world, make<MachineNetwork>());
}

/// The folder where this user's programs meet, while it lives.
struct OwnAir {
    const TemporaryFolder folder;
    OwnAir() { setenv("DULM_AIR", folder.path.c_str(), 1); }
    ~OwnAir() { unsetenv("DULM_AIR"); }
};

TEST(Sockets, OwnPortsAreForTheirUserAlone) {
    // Made before the world and so destroyed after it: the folder and the variable stay as long as
    // the world does.
    const OwnAir air;
    RealWorld world;
    const auto own = make<OwnNetwork>();
    carryBothWays(world, own, ownAddress);

    const auto server = make<End>(), refused = make<End>();
    server->listen(*own, 80);
    EXPECT_EQ(own->listen(80, mainQueue(), {}).error().code(), EADDRINUSE);
    struct stat door {};
    ASSERT_EQ(::stat((air.folder.path + "/80.port").c_str(), &door), 0);
    // Only the owner may read or write the socket's file, and on Linux connecting to it needs the
    // right to write.
    EXPECT_EQ(door.st_mode & 0777, 0600u);
    server->listener = nullptr;
    // Starting to connect succeeds; that nobody listens any more is told through the delegate.
    ASSERT_TRUE(refused->connect(ownAddress, 80));
    EXPECT_TRUE(world.runUntil([&] { return refused->ended; }));
    EXPECT_EQ(refused->error.code(), ECONNREFUSED);
}

/// As at a log-out, when the user's runtime folder goes while programs go on.
TEST(Sockets, OwnPortsComeBackWhenTheirFolderHasVanished) {
    const TemporaryFolder runtime;
    const OwnAir air;
    // Replaces the path that `air` has set, whose destructor still unsets the variable. The last
    // two folders of this one do not exist yet.
    setenv("DULM_AIR", (runtime.path + "/dulm/home").c_str(), 1);
    RealWorld world;
    ASSERT_TRUE(airOfThisUser());
    keepAir();
    const auto own = make<OwnNetwork>();
    const auto server = make<End>(), client = make<End>();
    server->listen(*own, 80);
    std::filesystem::remove_all(runtime.path);
    // Time enough for the folder to be made again, which must not happen while the one above it is
    // missing.
    world.run(1500ms);
    EXPECT_FALSE(std::filesystem::exists(runtime.path)) << "that one isn't ours to make";
    std::filesystem::create_directory(runtime.path);
    const std::string door = runtime.path + "/dulm/home/80.port";
    // `listen` is not called again: the port has to come back by itself once the runtime folder is
    // there.
    ASSERT_TRUE(world.runUntil([&] { return std::filesystem::exists(door); }, 60s));
    ASSERT_TRUE(client->connect(ownAddress, 80));
    EXPECT_TRUE(world.runUntil([&] { return client->log == "connected "; }, 60s));
}

TEST(Sockets, AFolderThatOthersCanEnterIsNoPlaceToMeet) {
    const OwnAir air;
    const std::string path = air.folder.path;
    EXPECT_TRUE(airOfThisUser());
    ::chmod(path.c_str(), 0750);
    // With 0750 the group can enter, which is enough to refuse the folder.
    EXPECT_FALSE(airOfThisUser());
    // Also refused: a path with several folders missing, one with a very long name, and one that
    // is no folder at all.
    for (const std::string& named : {path + "/both/missing/air", path + "/" + std::string(60, 'a'), std::string("/dev/null")}) {
        setenv("DULM_AIR", named.c_str(), 1);
        EXPECT_FALSE(airOfThisUser()) << named;
    }
}

TEST(Sockets, TellWhyNothingCameOfIt) {
    RealWorld world;
    const auto server = make<End>();
    server->listen(*Network::current());
    const uint16_t port = server->listener->port;
    // These fail at once, by the result and not through the delegate. "localhost" is among them
    // because only numeric addresses are taken.
    for (auto address : {"1.2.3", "1.2.3.4.5", "", "localhost", "::1::"}) EXPECT_FALSE(make<End>()->connect(address, port)) << address;
    EXPECT_FALSE(make<End>()->connect("127.0.0.1", 0));
    const auto nobody = make<End>(), refused = make<End>();
    ASSERT_TRUE(nobody->connect("0.0.0.0", port));
    server->listener = nullptr;
    ASSERT_TRUE(refused->connect("127.0.0.1", port));
    EXPECT_TRUE(world.runUntil([&] { return nobody->ended && refused->ended; }));
    EXPECT_EQ(nobody->error.code(), EHOSTUNREACH);
    EXPECT_EQ(refused->error.code(), ECONNREFUSED);
    // Neither was ever told that it had connected.
    EXPECT_EQ(nobody->log + refused->log, "");
}

TEST(Sockets, AReadGetsMoreTimeAsLongAsItsOwnerSaysSo) {
    SimulatedWorld world;
    const auto network = make<MemoryNetwork>();
    Network::setCurrent(network);
    const auto server = make<End>(), client = make<End>();
    server->listen(*network, 80);
    // The read's 10 s and two extensions of 5 s make 20 s. At 19 s it must still wait; by 21 s the
    // third question, at 20 s, has been answered with 0 and the read has failed.
    client->extensions = 2;
    ASSERT_TRUE(client->connect("10.0.0.1", 80));
    world.run(19s);
    EXPECT_FALSE(client->ended);
    world.run(2s);
    EXPECT_EQ(client->log, "connected 10s 15s 20s ");
    EXPECT_EQ(client->error.code(), TcpSocket::ReadTimedOut);
}

TEST(Sockets, LookUpHosts) {
    RealWorld world;
    // Optional, to tell an answer without addresses from one that has not come yet.
    std::optional<std::vector<std::string>> here, nowhere;
    Network::current()->resolve("localhost", mainQueue(), [&](auto& addresses) { here = addresses; });
    Network::current()->resolve("a name that is none", mainQueue(), [&](auto& addresses) { nowhere = addresses; });
    EXPECT_TRUE(world.runUntil([&] { return here && nowhere; }, 60s));
    // Exactly one, as a look-up may not give the same address twice.
    EXPECT_EQ(std::count(here->begin(), here->end(), "127.0.0.1"), 1);
    EXPECT_TRUE(nowhere->empty());
}

}  // namespace
}  // namespace dulm

/*
 * Tests how the phone carries the watch's internet traffic: byte streams to TCP servers and
 * lookups of host names. Most cases run in a ProxyWorld, where a simulated watch opens connections
 * through Internet, the phone forwards them over a memory network, and a scripted Server answers
 * at the far end. Bytes and ends come back into an Opened, which the test compares with what was
 * sent. Tests move the world on with run() or runUntil(), so the durations they pass are part of
 * what they check.
 */
#include <gmock/gmock.h>

#include "platform/sockets/testing/memory_network.h"
#include "simulator/watch/bundle.h"
#include "simulator/watch/internet.h"
#include "watch_link/rpc/proxy_dns.h"
#include "watch_link/rpc/proxy_tcp.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/link_world.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/util.h"

namespace dulm {
namespace {

using watch::Bundle;
using watch::Internet;

/// Does with each connection what the test says.
struct Server : NSObject, TcpSocketDelegate {
    std::function<void(TcpSocket&)> onConnect;
    // Runs after each read with at most 10000 bytes, so a long upload comes in pieces. If empty,
    // the server reads but gives no answer.
    std::function<void(TcpSocket&, const Data&)> onData;
    // In order of arrival, and kept after they have ended, so tests can pick a connection by its
    // index and refer to its socket later.
    std::vector<std::shared_ptr<TcpSocket>> sockets;
    std::shared_ptr<NetworkListener> listener;
    int ended = 0;

    void listen(uint16_t port) {
        listener = *Network::current()->listen(port, mainQueue(), [this](const std::shared_ptr<NetworkConnection>& connection) {
            // The socket gets a weak reference to the server, which already owns it: a strong one
            // would keep both alive for good.
            sockets.push_back(make<TcpSocket>(weak(this), mainQueue()));
            sockets.back()->begin(connection);
        });
    }
    // What was read on all connections together, in order of reading.
    std::string got;
    Duration pause{};  // before it reads on

    void socketDidConnect(TcpSocket& socket) override {
        socket.readData(10000, never, 0);
        if (onConnect) onConnect(socket);
    }
    void socketDidReadData(TcpSocket& socket, const Data& data, int64_t) override {
        got += data.view();
        // Asking for the next read only after the pause bounds the reading speed: at 100ms and
        // 10000 bytes a read, a million bytes take about ten seconds. The closure holds the socket
        // strongly so that it still exists by then.
        mainQueue()->after(pause, [socket = strong(&socket)] { socket->readData(10000, never, 0); });
        if (onData) onData(socket, data);
    }
    void socketDidDisconnect(TcpSocket&, const NSError&) override { ++ended; }
};

/// One of the watch's connections, and what came of it.
struct Opened {
    int32_t number = 0;
    std::string got;
    int closed = 0;
    // The callbacks point at this object, so it must stay at its address once connected. Tests
    // with many connections therefore size their vector first or use a map, whose elements don't
    // move.
    Internet::Connection connection() {
        return {.onData = [this](const Data& data) { got += data.view(); }, .onClosed = [this] { ++closed; }};
    }
};

struct ProxyWorld : LinkWorld {
    static constexpr Internet::Address address{10, 0, 0, 1};
    std::shared_ptr<MemoryNetwork> network = make<MemoryNetwork>();
    std::shared_ptr<Server> server = make<Server>();
    // Not owned: watchParts holds the object.
    Internet* internet = nullptr;

    explicit ProxyWorld(uint64_t seed = 1) : LinkWorld(seed) {
        // Both hooks must be set before open() brings up the two sides. The server listens after
        // that, for it takes Network::current(), which the first hook sets.
        onPhone = [this](auto&) { Network::setCurrent(network); };
        onWatch = [this](auto& watch) {
            const auto store = make<watch::DataStore>(strong(&watch));
            const auto internet = make<Internet>(store);
            this->internet = internet.get();
            watchParts = {internet, store};
        };
        open();
        server->listen(80);
        EXPECT_TRUE(runUntil([&] { return isConnected(); }));
    }
    void connect(Opened& opened) {
        atWatch([&, this] { opened.number = internet->open(address, 80, opened.connection()); });
    }
    void send(const Opened& opened, const std::string& text) {
        // The text is copied into the closure, but opened is only referred to, and its number is
        // read when the closure runs, after connect() has stored it. The Opened must exist until
        // then.
        atWatch([&, text, this] { internet->write(opened.number, Data(text)); });
    }
};

std::string noise(size_t size, uint64_t seed) {
    std::string bytes(size, '\0');
    // A linear congruential step modulo 2^64, of which the highest byte is taken because the low
    // bits of such a sequence repeat after short periods. The same seed gives the same bytes, so a
    // shorter string is the beginning of a longer one. Lost, doubled or reordered bytes show,
    // which a run of one letter would hide.
    for (auto& byte : bytes) byte = char((seed = seed * 6364136223846793005 + 1442695040888963407) >> 56);
    return bytes;
}

TEST(Proxy, AFiveMegabyteDownloadArrivesWhole) {
    ProxyWorld world;
    const std::string page = noise(5'000'000, 1);
    world.server->onData = [&](TcpSocket& socket, const Data& request) {
        EXPECT_EQ(request.view(), "GET");
        socket.writeData(Data(page), never, 0);
        // Disconnects once the page is written, so the end has to reach the watch behind the last
        // byte.
        socket.disconnectAfterWriting();
    };
    Opened download;
    world.connect(download);
    world.send(download, "GET");
    ASSERT_TRUE(world.runUntil([&] { return download.closed; }, 600s));
    EXPECT_EQ(world.network->connected, std::vector<std::string>{"10.0.0.1:80"});
    EXPECT_EQ(download.got.size(), page.size());
    // Compared as a bool, for EXPECT_EQ would print both five-megabyte strings when it fails.
    EXPECT_TRUE(download.got == page);
    EXPECT_EQ(BXRProxyTcpHandler::sharedInstance().openStreams(), 0u);
}

/// However fast its server is: little of it waits for the watch, whose other connections go on beside it.
TEST(Proxy, AnEndlessDownloadHoldsUpNobody) {
    ProxyWorld world;
    world.network->latency = Duration(0);
    world.server->onData = [](TcpSocket& socket, const Data& request) {
        if (request.view() == "ping") return socket.writeData(Data("pong"), never, 0);
        // 300 pieces of 100,000 make 30,000,000 bytes, queued at once, so what the socket still
        // holds tells how far the server has got.
        for (int i = 0; i < 300; ++i) socket.writeData(Data(std::string(100'000, 'x')), never, 0);
    };
    Opened download, talk;
    world.connect(download);
    world.send(download, "GET");
    world.run(30s);
    // What has left the server. With 26,000,000 bytes unwritten, 4,000,000 were sent, and the
    // watch must have more than 3,900,000 of them; the rest is under way or held by the phone.
    const size_t sent = 30'000'000 - world.server->sockets.at(0)->unwrittenBytes();
    EXPECT_GT(download.got.size(), 3'000'000u);
    EXPECT_LT(sent - download.got.size(), 100'000u);  // most of it on the network
    world.connect(talk);
    world.send(talk, "ping");
    EXPECT_TRUE(world.runUntil([&] { return talk.got == "pong"; }, 500ms));
    // The watch ends a download whose server still has bytes to write. It must hear of the end
    // once, and the server's connection must go too.
    world.atWatch([&] { world.internet->close(download.number); });
    world.run(2s);
    EXPECT_EQ(download.closed, 1);
    EXPECT_EQ(world.network->openSockets(), 2u);  // those of the talk
}

/// Over a radio that they fill: the watch still gets its pictures, and its calls are answered as fast as before.
TEST(Proxy, TwoEndlessDownloadsHoldUpNoPicture) {
    ProxyWorld world;
    // At this rate the two answers of 10,000,000 bytes would take over five minutes, so the
    // downloads fill the radio throughout the test. The picture alone needs a second.
    world.watch->bytesPerSecond = 60'000;
    world.server->onData = [](TcpSocket& socket, const Data& request) {
        socket.writeData(request.view() == "ping" ? Data("pong") : Data(std::string(10'000'000, 'x')), never, 0);
    };
    Opened downloads[2], talk;
    for (auto& download : downloads) {
        world.connect(download);
        world.send(download, "GET");
    }
    world.run(5s);
    const auto& assets = BXRWearableService::sharedInstance().assetTransport();
    const Data picture(noise(60'000, 1));
    const std::string digest = BXRUtil::computeDigest(picture);
    assets->onAssetAdded(make<BXRAsset>(picture, digest), *appKeyProtoForHomeApp());
    world.connect(talk);
    world.send(talk, "ping");
    EXPECT_TRUE(world.runUntil([&] { return talk.got == "pong"; }, 500ms));
    // Fifteen seconds carry 900,000 bytes, fifteen times the picture: it may share the radio with
    // the downloads, but not wait behind them.
    EXPECT_TRUE(world.runUntil([&] { return !assets->hasOutstandingAssetTransferWithDigest(digest); }, 15s));
}

/// The server has gone when the watch writes again, and most of its answer still waits for the watch.
TEST(Proxy, AnAnswerArrivesWholeThoughItsServerHearsNothingMore) {
    ProxyWorld world;
    const std::string page = noise(60'000, 1);
    world.server->onData = [&](TcpSocket& socket, const Data&) {
        socket.writeData(Data(page), never, 0);
        socket.disconnectAfterWriting();
    };
    Opened download;
    world.connect(download);
    world.send(download, "GET");
    // The first bytes show that the answer is under way. The server disconnects behind it, so the
    // writes that follow find nobody to read them, and that must not discard the rest of the page.
    ASSERT_TRUE(world.runUntil([&] { return !download.got.empty(); }));
    for (int i = 0; i < 3; ++i) world.send(download, "more");
    ASSERT_TRUE(world.runUntil([&] { return download.closed; }, 60s));
    EXPECT_TRUE(download.got == page) << download.got.size();
}

/// Under way to the watch, it is larger than what may wait for the watch's own connections.
TEST(Proxy, ALargePackageLeavesTheWatchItsInternet) {
    ProxyWorld world;
    world.server->onData = [&](TcpSocket& socket, const Data&) { socket.writeData(Data("pong"), never, 0); };
    NSUserDefaults::standardUserDefaults().setObject(3, "TessalineProxyPriority");
    // The time goes with the priority because a stored one gives way to the default after a day.
    // Stamped with the present, the 3 holds for this test.
    NSUserDefaults::standardUserDefaults().setObject(Date::now().since1970(), "TessalineProxyPriorityLastUpdateTime");
    const auto& assets = BXRWearableService::sharedInstance().assetTransport();
    assets->onAssetAdded(make<BXRAsset>(Data(noise(11'000'000, 1)), "package"), *appKeyProtoForHomeApp());
    Opened talk;
    world.connect(talk);
    world.send(talk, "ping");
    EXPECT_TRUE(world.runUntil([&] { return talk.got == "pong"; }, 10s)) << talk.closed;
    // Shows that the answer came during the transfer and not after it.
    EXPECT_TRUE(assets->hasOutstandingAssetTransferWithDigest("package"));
}

/// The server reads more slowly than the watch writes, and has something to say in between, which nobody hears any more.
TEST(Proxy, WhatTheWatchWroteBeforeItClosedArrives) {
    ProxyWorld world;
    world.server->pause = 100ms;
    world.server->onData = [](TcpSocket& socket, const Data&) { socket.writeData(Data(std::string("thanks")), never, 0); };
    const std::string upload = noise(1'000'000, 1);
    Opened opened;
    world.connect(opened);
    // Twenty pieces of 50,000 bytes, with the close right behind them: it must not cut off what
    // was written before.
    for (size_t at = 0; at < upload.size(); at += 50000) world.send(opened, upload.substr(at, 50000));
    world.atWatch([&] { world.internet->close(opened.number); });
    ASSERT_TRUE(world.runUntil([&] { return opened.closed; }, 600s));
    // The watch hears of the end while the server is still reading, so the phone confirms the
    // close before the upload is delivered and has to finish that by itself.
    EXPECT_LT(world.server->got.size(), upload.size());
    world.air->setReachable("watch-radio", false);  // it has done its part
    ASSERT_TRUE(world.runUntil([&] { return world.server->ended; }, 60s));
    EXPECT_TRUE(world.server->got == upload) << world.server->got.size();
    // Losing the link afterwards must not report the end a second time.
    EXPECT_EQ(opened.closed, 1);
}

/// Over real sockets: only there, who ends a connection with something unread takes back what the server hasn't read yet.
TEST(Proxy, AServerThatNeverStopsTalkingGetsTheWholeUpload) {
    const auto air = make<MemoryAir>();
    const RealWorld world;
    RecordedLog::install();
    BluetoothRadio::setCurrent(air->radio("phone-radio"));
    BXRWearableService::sharedInstance().initializeIfNecessary();
    const auto server = make<Server>();
    server->pause = 1ms;
    // The watch closes at once, so nobody wants these bytes, yet they keep arriving at the phone's
    // socket while the upload goes out.
    server->onConnect = [](TcpSocket& socket) { socket.writeData(Data(std::string(50'000'000, 'x')), never, 0); };
    // Port 0 lets the system pick a free one, which the opening request below reads from the
    // listener.
    server->listen(0);

    auto& proxy = BXRProxyTcpHandler::sharedInstance();
    // Gives each request the same stream number and passes it through its serialized form, since
    // the proxy takes parsed bundles.
    const auto ask = [](Bundle request) { return dataBundleFromData(request.add("streamid", 1).payload()); };
    // The address is four raw bytes, 127.0.0.1. Their number is given because the string would
    // otherwise end at the first zero.
    proxy.openConnection(*ask(Bundle().add("dstaddr", Data(std::string("\x7f\0\0\1", 4))).add("dstport", server->listener->port)));
    const std::string upload = noise(1'000'000, 1);
    proxy.write(*ask(Bundle().add("data", Data(upload))));
    proxy.closeConnection(*ask(Bundle()));
    Process::current().run(8s, [&] { return server->ended || server->got.size() == upload.size(); });
    EXPECT_TRUE(server->got == upload) << server->got.size();
}

/// The watch hears at once that nothing more comes; what it still writes arrives.
TEST(Proxy, AServerThatOnlyStopsTalkingGetsTheRestOfAnUpload) {
    ProxyWorld world;
    world.server->onConnect = [](TcpSocket& socket) {
        socket.writeData(Data(std::string("go on")), never, 0);
        // Ends the server's sending direction alone; it goes on reading.
        socket.endWriting();
    };
    Opened opened;
    world.connect(opened);
    ASSERT_TRUE(world.runUntil([&] { return opened.closed; }, 1s));
    EXPECT_EQ(opened.got, "go on");
    // Forty seconds of writing with gaps of eight, each shorter than the silence that ends a
    // connection. The stream must outlive the end that the watch has already heard of.
    for (int i = 0; i < 5; ++i) {
        world.send(opened, "part ");
        world.run(8s);
    }
    EXPECT_EQ(world.server->ended, 0);
    EXPECT_TRUE(world.runUntil([&] { return world.server->ended; }));
    EXPECT_EQ(world.server->got, "part part part part part ");
    EXPECT_EQ(opened.closed, 1);
}

/// Whoever misses bytes is told of the end: also for a connection that the server has ended before, with its last bytes still under way.
TEST(Proxy, ALinkThatOpensAnewLeavesNoHoles) {
    const std::string page = noise(300'000, 1);
    for (uint64_t seed = 1; seed <= uint64_t(seeds(20)); ++seed) {
        ProxyWorld world(seed);
        // Four ways to be caught by the reconnection: an upload that gets no answer, a long answer
        // on a connection that stays open, the same with an end behind it, and 2000 bytes with an
        // end.
        world.server->onData = [&](TcpSocket& socket, const Data& request) {
            if (request.view() == "upload") return;
            socket.writeData(Data(page.substr(0, request.view() == "short" ? 2000 : page.size())), never, 0);
            if (request.view() != "stay") socket.disconnectAfterWriting();
        };
        std::map<std::string, Opened> all = {{"upload", {}}, {"stay", {}}, {"page", {}}, {"short", {}}};
        for (auto& [request, opened] : all) {
            world.connect(opened);
            world.send(opened, request);
        }
        // The seed picks the moment of the break, so that it falls into different stages of the
        // transfers.
        world.run(Duration(world.engine.random() % 3000) * 1000000);
        // The phone can't end one of which it has never heard, for its opening was lost with the link.
        ASSERT_TRUE(world.runUntil([&] { return world.network->connected.size() == all.size(); }));
        BXRWearableService::sharedInstance().requestReconnection();
        EXPECT_TRUE(world.runUntil([&] { return std::all_of(all.begin(), all.end(), [](auto& one) { return one.second.closed; }); }, 60s));
        // Bytes may be missing at the end but not in the middle: what arrived must be a beginning
        // of the page, if only an empty one.
        for (auto& [request, opened] : all) EXPECT_TRUE(page.starts_with(opened.got)) << seed << " " << request;
        EXPECT_EQ(BXRProxyTcpHandler::sharedInstance().openStreams(), 0u);
        Opened again;
        world.connect(again);
        world.send(again, "short");
        EXPECT_TRUE(world.runUntil([&] { return again.closed; }, 60s));
        EXPECT_EQ(again.got.size(), 2000u);
    }
}

TEST(Proxy, RefusesAWatchThatOpensStreamsWithoutEnd) {
    ProxyWorld world;
    // Three more than may be open at once: indexes 0 to 199 stay, the last three are closed. Nine
    // seconds are too short for silence to be what closed them.
    std::vector<Opened> all(203);
    for (auto& one : all) world.connect(one);
    ASSERT_TRUE(world.runUntil([&] { return all.back().closed; }, 9s));
    EXPECT_EQ(BXRProxyTcpHandler::sharedInstance().openStreams(), 200u);
    EXPECT_EQ(all[199].closed, 0);
}

/// Fifty at a time, each with its own bytes both ways; some servers are slow, some silent, some gone.
TEST(Proxy, CarriesFiftyConnectionsAtOnce) {
    for (uint64_t seed = 1; seed <= 10; ++seed) {
        ProxyWorld world(seed);
        world.server->onData = [&](TcpSocket& socket, const Data& data) {
            // The last byte tells the server how to behave. That needs the whole message in one
            // read: the longest has 50 * 49 + 2 = 2452 bytes, well below 10000.
            const char kind = data.string().back();
            if (kind == 's') return;  // silent
            // The data is copied but the socket only referred to; the server's list keeps it until
            // a late answer runs.
            const auto answer = [&socket, data] {
                socket.writeData(data, never, 0);
                socket.disconnectAfterWriting();
            };
            mainQueue()->after(kind == 'l' ? 8s : 0s, answer);  // late
        };
        std::vector<Opened> all(50);
        std::vector<std::string> sent(50);
        for (size_t i = 0; i < all.size(); ++i) {
            // By i % 5: 0 gets no answer, 1 gets it after eight seconds, 2 and 3 at once, and 4
            // goes to port 81, where nobody listens. That makes 10 silent, 10 late, 20 prompt and
            // 10 gone.
            const bool gone = i % 5 == 4;
            sent[i] = noise(50 * i + 1, seed + i) + (i % 5 == 0 ? 's' : i % 5 == 1 ? 'l' : 'e');
            world.atWatch([&, i, gone] {
                all[i].number = world.internet->open(ProxyWorld::address, gone ? 81 : 80, all[i].connection());
                world.internet->write(all[i].number, Data(sent[i]));
            });
        }
        ASSERT_TRUE(world.runUntil([&] { return std::all_of(all.begin(), all.end(), [](auto& one) { return one.closed == 1; }); }, 120s));
        for (size_t i = 0; i < all.size(); ++i) EXPECT_EQ(all[i].got, i % 5 == 0 || i % 5 == 4 ? "" : sent[i]) << seed << " " << i;
    }
}

TEST(Proxy, ANumberOpenedAnewBelongsToTheNewConnectionAlone) {
    ProxyWorld world;
    Opened first, second;
    world.connect(first);
    world.run(2s);
    ASSERT_EQ(world.server->sockets.size(), 1u);
    // Takes the same number without closing it first. The phone has to end the old server
    // connection and must not pass on what that server still says.
    world.atWatch([&] { world.internet->open(first.number, ProxyWorld::address, 80, second.connection()); });
    world.server->sockets[0]->writeData(Data(std::string("late")), never, 0);
    world.run(2s);
    EXPECT_EQ(world.server->ended, 1);
    world.server->sockets.at(1)->writeData(Data(std::string("new")), never, 0);
    world.run(2s);
    EXPECT_EQ(second.got, "new");
    EXPECT_EQ(second.closed, 0);
    // The number now stands for the second connection, so this closes that one.
    world.atWatch([&] { world.internet->close(first.number); });  // the phone confirms it
    world.run(2s);
    EXPECT_EQ(second.closed, 1);
    EXPECT_EQ(world.server->ended, 2);
}

/// What is malformed or names nobody's stream changes nothing for the stream that is open, and opens nothing else.
TEST(Proxy, OddRequestsTouchNobodyElse) {
    ProxyWorld world;
    world.server->onData = [](TcpSocket& socket, const Data& data) { socket.writeData(data, never, 0); };
    Opened open;
    world.connect(open);
    world.run(1s);
    const Data address(std::string("\x0a\0\0\1", 4)), text(std::string("x"));
    // The address and port are the server's own, so an opening accepted without a usable stream
    // number would show as a second socket. No stream has the numbers 90 or 99, while the row of
    // type 7 names the open one and must leave it alone.
    const std::vector<Data> odd = {
        Data(std::string("no bundle")),
        Data(),
        Bundle().add("type", 7).add("streamid", open.number).payload(),
        Bundle().add("type", 3).add("dstaddr", address).add("dstport", 80).payload(),
        Bundle().add("type", 3).add("dstaddr", address).add("dstport", 80).add("streamid", text).payload(),
        Bundle().add("type", 3).add("dstport", 80).add("streamid", 90).payload(),
        Bundle().add("type", 4).payload(),
        Bundle().add("type", 4).add("streamid", 99).payload(),
        Bundle().add("type", 5).add("data", text).payload(),
        Bundle().add("type", 5).add("data", text).add("streamid", 99).payload(),
        Bundle().add("type", 5).add("streamid", 99).payload(),
        Bundle().add("type", 6).payload(),
    };
    for (auto& payload : odd) world.atWatch([&] { world.internet->send(payload); });
    world.send(open, "still here");
    world.run(5s);
    EXPECT_EQ(open.got, "still here");
    EXPECT_EQ(open.closed, 0);
    EXPECT_EQ(world.server->sockets.size(), 1u);
    const auto lines = world.log->lines();
    EXPECT_EQ(std::count(lines.begin(), lines.end(), "E Unrecognized proxy action type: 7"), 1);
}

TEST(Proxy, ASilentServerIsWaitedForWhileTheWatchTalks) {
    ProxyWorld world;
    Opened silent, talking;
    world.connect(silent);
    world.connect(talking);
    // In rounds of five seconds, the silent connection is still there after ten and gone after
    // fifteen. A word in each round keeps the other open, although the server answers neither.
    for (int i = 0; i < 5; ++i) {
        world.send(talking, "…");
        world.run(5s);
        EXPECT_EQ(silent.closed, i >= 2) << i;
        EXPECT_EQ(talking.closed, 0) << i;
    }
    world.run(16s);  // ten after the last word, and what is left of an extension
    EXPECT_EQ(talking.closed, 1);
}

TEST(Proxy, ALostLinkClosesEverything) {
    ProxyWorld world;
    Opened open;
    world.connect(open);
    world.run(2s);
    world.air->setReachable("watch-radio", false);
    world.run(2s);
    EXPECT_EQ(world.server->ended, 1);
    EXPECT_EQ(BXRProxyTcpHandler::sharedInstance().openStreams(), 0u);
}

TEST(Proxy, ItsPriorityFollowsTheWatchAndLastsADay) {
    SimulatedWorld world;
    auto& proxy = BXRProxyTcpHandler::sharedInstance();
    auto& settings = BXRSettingsManager::sharedInstance();
    auto& defaults = NSUserDefaults::standardUserDefaults();
    EXPECT_EQ(proxy.maybeSetDefaultProxyPriority(), 1);
    auto home = make<BFZDataBundle>();
    home->fieldArray().add(BXRDataBundleUtil::buildStringFieldWithName("HOME_VERSION_NAME", "1.4.0"));
    // Until now nothing was known of the watch and the default was 1; this home version raises it
    // to 3.
    settings.setHomeInfoFromBundle(*home);
    EXPECT_EQ(defaults.integerForKey("TessalineProxyPriority"), 3);
    const auto status = [&](int32_t value) {
        auto bundle = make<BFZDataBundle>();
        bundle->fieldArray().add(BXRDataBundleUtil::buildIntFieldWithName("status", value));
        proxy.handleSystemUpdateStatusChange(*bundle);
        return proxy.maybeSetDefaultProxyPriority();
    };
    EXPECT_EQ(status(3), 3);
    EXPECT_EQ(status(2), 1);
    // The 1 that came with the last status holds for 86400 seconds: it is still there one second
    // before that, and one second after it the 3 is back.
    world.run(std::chrono::seconds(86399));
    EXPECT_EQ(proxy.maybeSetDefaultProxyPriority(), 1);
    world.run(2s);
    EXPECT_EQ(proxy.maybeSetDefaultProxyPriority(), 3);
}

// Names

constexpr std::string_view header("\x12\x34\1\0\0\1\0\0\0\0\0\0", 12);

TEST(ProxyNames, AnswersHaveTheirLayout) {
    // Each label follows its length and a zero ends the name: 1 + 1 + 1 + 2 + 1 = 6 bytes.
    const std::string name("\1a\2bc\0", 6);
    const std::string question = name + std::string("\0\x1c\0\1", 4);  // of type 28: an IPv6 address, and still gets four bytes
    const Data request(std::string(header) + question + "more");
    EXPECT_EQ(BXRUDPHijacker::extractDomainFromDnsRequest(request), "a.bc");
    // The identifier 12 34 comes back, 81 80 marks a reply without error, and the counts say one
    // question and one answer. The answer repeats name, type and class instead of pointing to
    // them, hence the question twice. The request's trailing bytes are left out.
    const std::string expected = std::string("\x12\x34\x81\x80\0\1\0\1\0\0\0\0", 12) + question + question;
    // 0e 10 is a lifetime of 3600 seconds, and 0 4 the length of the address.
    EXPECT_EQ(BXRUDPHijacker::buildDnsResponse(request, "10.1.2.3"), Data(expected + std::string("\0\0\x0e\x10\0\4\x0a\1\2\3", 10)));
    EXPECT_EQ(BXRUDPHijacker::buildDnsResponse(request, {}), Data(expected + std::string("\0\0\0\0\0\4\0\0\0\0", 10)))
        << "to be asked for again at once";
}

TEST(ProxyNames, MalformedQuestionsAreNone) {
    SimulatedWorld world;
    RecordedLog::install();
    using namespace std::string_literals;
    // In order: no terminator, no type and class, one byte of these missing, a label of five bytes
    // that swallows the terminator, a label with a zero inside, and a compression pointer to
    // offset 12, where it stands itself. The s suffix keeps the zeros in the strings.
    for (const std::string& question : {"\1a"s, "\1a\0"s, "\1a\0\0\1\0"s, "\5a\0\0\1\0\1"s, "\4a\0bc\0\0\1\0\1"s, "\xc0\x0c\0\0\1\0\1"s})
        EXPECT_FALSE(BXRUDPHijacker::extractDomainFromDnsRequest(Data(std::string(header) + question)))
            << Value(Data(question)).description();
    // Even a whole header gets no reply if no question follows it.
    for (size_t size = 0; size <= header.size(); ++size)
        EXPECT_EQ(BXRUDPHijacker::buildDnsResponse(Data(std::string(header.substr(0, size))), "1.2.3.4"), Data());
    // Label bytes are read as Latin-1, so e9 becomes é, and a newline is kept.
    EXPECT_EQ(BXRUDPHijacker::extractDomainFromDnsRequest(Data(std::string(header) + "\2\xe9\n\0\0\1\0\1"s)), "é\n");
}

TEST(ProxyNames, ThatAreSlowHoldUpNoOthersWhateverComesBetween) {
    ProxyWorld world;
    // The slow name lists an IPv6 address first, so the IPv4 one has to be picked out. The name
    // six.test has none and nowhere.test isn't listed; both are answered with zeros.
    world.network->hosts = {{"slow.test", {"::1", "10.1.2.3"}}, {"fast.test", {"10.9.8.7"}}, {"six.test", {"::1"}}};
    world.network->slowHosts = {"slow.test"};
    std::string answers;
    auto ask = [&](const std::string& host) {
        world.atWatch([&, host] {
            world.internet->resolve(host, [&, host](auto& a) { answers += host + format("=%d.%d.%d.%d ", a[0], a[1], a[2], a[3]); });
        });
    };
    for (int i = 0; i < 10; ++i) ask("slow.test");  // a watch repeats what isn't answered
    world.atWatch([&] {
        for (auto& bad : {std::string("short"), format("%@%@", header, "\x09torn")})
            world.internet->send(Bundle().add("type", 6).add("data", Data(bad)).payload());
    });
    ask("fast.test");
    ask("six.test");
    ask("nowhere.test");
    world.run(4s);
    // The space after the last answer leaves an empty piece. The malformed requests get no answer,
    // and the slow name has none yet.
    EXPECT_THAT(split(answers, " "), testing::UnorderedElementsAre("fast.test=10.9.8.7", "six.test=0.0.0.0", "nowhere.test=0.0.0.0", ""));
    world.run(4s);
    EXPECT_EQ(std::ranges::count(split(answers, " "), "slow.test=10.1.2.3"), 10);

    answers.clear();
    for (int i = 0; i < 5000; ++i) ask("slow.test");
    world.run(10min);
    EXPECT_LT(split(answers, " ").size(), 500U) << "who asks without end must not fill the phone's memory";
    answers.clear();
    // The flood must leave nothing behind that delays a later question.
    ask("fast.test");
    world.run(1s);
    EXPECT_EQ(answers, "fast.test=10.9.8.7 ");
}

}  // namespace
}  // namespace dulm

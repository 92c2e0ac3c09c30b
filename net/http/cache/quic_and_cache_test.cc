/*
 * Sends requests through cache, session and scripted network to a QUIC or HTTP/2 peer and compares
 * each outcome as one short text. QuicStackWorld owns what has to last longer than a cache: files,
 * cache thread, settings and server. Restart builds cache and session anew from the current
 * settings and make_backend, so a test that changes those calls it before its next Fetch. TCP is
 * held back by tcp_delay, which decides whether the fallback gets a chance.
 */
#include <gtest/gtest.h>

#include "net/disk_cache/blockfile/block_file_backend.h"
#include "net/disk_cache/testing/scripted_cache.h"
#include "net/http/cache/disk_cache_based_quic_server_info.h"
#include "net/http/session/network_transaction_factory.h"
#include "net/http/session/testing/session_world.h"
#include "net/quic/client/testing/quic_test_server.h"
#include "net/runtime/testing/sample_files.h"
#include "net/runtime/threading/thread.h"
#include "net/spdy/session/testing/spdy_peer.h"

// Requests of the whole stack, with its cache, to a server that speaks more than HTTP/1.1.

namespace net {
namespace {

using namespace std::literals;

/// The phone's stack, over and over again, with a cache that outlives it.
struct QuicStackWorld : SessionWorld {
    QuicStackWorld() {
        resolver.hosts["b.test"] = {"10.0.0.1"};
        cert_verifier.is_synchronous = true;
        settings.quic_enabled = settings.use_alternate_protocols = true;
        settings.next_protocols = {kProtocolHTTP11, kProtocolQUIC1SPDY3};
        // Entered beforehand, so that the first request can try QUIC without a response having
        // announced it. The properties hang on settings by pointer and so outlast a Restart.
        settings.http_server_properties->SetOneAlternativeService({"b.test", 443}, service, 1);
        // The usual way is only for when the other fails.
        sockets.prepare = [this](SocketScript& script) { script.connect_delay = tcp_delay; };
        cache_thread.Start();
        Restart();
    }
    void Restart() {
        // Gives work that is still under way, such as writes to the cache, a second to end before
        // its owner goes.
        run(1s);
        // The old cache goes first, so that no two of them work in the same directory at once.
        cache = nullptr;
        const CacheBackendSettings place{CacheType::kHttp, files.Path("cache"), 50 << 20, cache_thread.task_runner()};
        cache = std::make_unique<HttpCache>(std::make_unique<NetworkTransactionFactory>(std::make_shared<HttpNetworkSession>(settings)),
                                            std::make_unique<DefaultCacheBackendFactory>(place, make_backend));
    }
    /// "200 hello", or the name of an error.
    std::string Fetch(std::string_view path = "/", const char* method = "GET", const char* range = "") {
        HttpRequestInfo request = GetRequest("https://b.test" + std::string(path), method);
        if (*range) request.extra_headers.PutHeader("Range", range);
        // Declared after the request, whose address it is given, and therefore destroyed before
        // it.
        std::unique_ptr<HttpTransactionBase> transaction;
        cache->CreateTransaction(LOW, transaction);
        int result = Await(*this, [&](CompletionCallback callback) { return transaction->Start(&request, callback, {}); });
        if (result < 0) return NetErrorShortName(result);
        std::string text = std::to_string(transaction->Response()->headers->response_code()) + " ";
        const auto buffer = std::make_shared<IOBuffer>(size_t(1000));
        while ((result = Await(*this, [&](CompletionCallback callback) { return transaction->Read(buffer, 1000, callback); })) > 0)
            text.append(buffer->data(), size_t(result));
        // An error in the middle of the body keeps what came before it: "200 hel", a space, then
        // the error's name.
        return result < 0 ? text + " " + NetErrorShortName(result) : text;
    }

    const AlternativeService service{AlternateProtocol::kQUIC, "b.test", 443};
    // An hour keeps TCP out of the tests that don't shorten it. The hook in the constructor reads
    // this through the world, so a change counts for sockets prepared afterwards.
    Duration tcp_delay = 1h;
    const SampleFiles files;
    Thread cache_thread{"Cache"};
    FileCacheBackendMaker make_backend = BlockFileCacheMaker();
    std::unique_ptr<QuicTestServer> server = std::make_unique<QuicTestServer>("b.test");
    // Stands last, so that it is destroyed before the server, the thread and the files that it
    // works with.
    std::unique_ptr<HttpCache> cache;
};

// A client that knows nothing of the server sends a first hello that is rejected, and learns from
// the rejection how to send a full one. What it learned is in the disk cache, so after each
// restart one more full hello is counted while the rejections stay at 1. The paths differ, so that
// no stored response answers instead of the server.
TEST(QuicAndCache, WhatAServerHasToldOutlivesTheProcess) {
    QuicStackWorld world;
    for (const int hellos : {1, 2, 3}) {
        EXPECT_EQ(world.Fetch("/" + std::to_string(hellos)), "200 hello");
        EXPECT_EQ(world.server->rejections, 1);
        EXPECT_EQ(world.server->full_hellos, hellos);
        world.Restart();
    }
}

TEST(QuicAndCache, WhoWaitsForAServerThatGoesAwayIsSentAgain) {
    QuicStackWorld world;
    world.server->max_streams = 1;
    EXPECT_EQ(world.Fetch("/1"), "200 hello");
    // Raised after the first request, so that the handshake is over quickly. The 10 ms below are a
    // tenth of it: the second request is still on its way when the server says that it goes away.
    world.network->latency = 100ms;
    const HttpRequestInfo request = GetRequest("https://b.test/2");
    std::unique_ptr<HttpTransactionBase> served;
    world.cache->CreateTransaction(LOW, served);
    int result = served->Start(&request, [&](int later) { result = later; }, {});
    world.run(10ms);
    world.server->SendGoAway();
    // The second request holds the one stream allowed, so this one has to wait. It is served over
    // a second connection, while the second request still gets its answer.
    EXPECT_EQ(world.Fetch("/3"), "200 hello");
    EXPECT_EQ(result, OK);
    EXPECT_EQ(world.server->connection_count(), 2u);
}

// After a restart the server no longer knows the client's session. A GET is repeated on a new one
// unnoticed, but a POST may already have been acted on, so its error reaches the caller. The next
// POST finds the old session gone and succeeds, and QUIC doesn't count as broken for any of this.
TEST(QuicAndCache, AServerThatHasRestartedIsAskedAgainUnlessThatCouldDoHarm) {
    QuicStackWorld world;
    EXPECT_EQ(world.Fetch("/1"), "200 hello");
    world.server->Restart();
    EXPECT_EQ(world.Fetch("/2"), "200 hello");
    world.server->Restart();
    EXPECT_EQ(world.Fetch("/3", "POST"), "ERR_QUIC_PROTOCOL_ERROR");
    EXPECT_EQ(world.Fetch("/4", "POST"), "200 hello");
    EXPECT_FALSE(world.settings.http_server_properties->IsAlternativeBroken(world.service));
}

TEST(QuicAndCache, RequestsDontMindAFailingCache) {
    for (const char* operation : {"init", "open", "read 0", "create", "write 0"}) {
        QuicStackWorld world;
        CacheScript script;
        script.failures = {{operation, ERR_FAILED}};
        // Takes effect with the Restart below; the constructor has already built a cache with the
        // usual backend.
        world.make_backend = ScriptedCache::Maker(script);
        for (const char* path : {"/1", "/2"}) {
            world.Restart();
            EXPECT_EQ(world.Fetch(path), "200 hello") << operation;
        }
        // The script is declared after the world and so is destroyed before it. The cache that was
        // made from it goes while it still exists.
        world.cache = nullptr;
    }
}

TEST(QuicAndCache, AServerThatBreaksEveryRequestOffIsAskedTheUsualWay) {
    QuicStackWorld world;
    // Long enough for QUIC to be tried and to fail first, short enough for TCP to answer
    // afterwards.
    world.tcp_delay = 2s;
    world.server->answer = [&](const auto&) {
        world.server->OnConnections([](QuicConnection& connection) { connection.SendConnectionClose(QUIC_INTERNAL_ERROR); });
        return QuicTestServer::Reply{};
    };
    world.sockets.NextSSL();
    world.sockets.Next()
        .Expects("GET / HTTP/1.1\r\nHost: b.test\r\nConnection: keep-alive\r\n\r\n")
        .Sends("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nusual");
    EXPECT_EQ(world.Fetch(), "200 usual");
    // The request itself and one repetition over QUIC; after that the alternative is marked as
    // broken and TCP takes over.
    EXPECT_EQ(world.server->requests.size(), 2u);
    EXPECT_TRUE(world.settings.http_server_properties->IsAlternativeBroken(world.service));
}

TEST(QuicAndCache, ASessionWhosePortIsClosedMakesRoomForTheUsualWay) {
    QuicStackWorld world;
    EXPECT_EQ(world.Fetch("/1"), "200 hello");
    // The session from the first request is still open on the client's side, so the next request
    // starts on it and finds nobody there.
    world.server = nullptr;
    world.tcp_delay = 2s;
    world.sockets.NextSSL();
    world.sockets.Next()
        .Expects("GET / HTTP/1.1\r\nHost: b.test\r\nConnection: keep-alive\r\n\r\n")
        .Sends("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nusual");
    EXPECT_EQ(world.Fetch(), "200 usual");
}

// In the third case the certificate's name is right but the key that signs is another one's, so
// the handshake has to fail before a request is sent. That is why a server that exists must have
// seen none.
TEST(QuicAndCache, RequestsTakeTheUsualWayWhenQuicFails) {
    const struct {
        const char* what;
        std::function<void(QuicStackWorld& world)> spoil;
    } cases[] = {
        {"nobody is there", [](auto& world) { world.server = nullptr; }},
        {"nothing comes through", [](auto& world) { world.network->loss = 1; }},
        {"somebody else is there", [](auto& world) { world.server->signing_key = MakeTestCertificate({.common_name = "b.test"}).key; }},
    };
    for (const auto& [what, spoil] : cases) {
        QuicStackWorld world;
        world.tcp_delay = 2s;
        spoil(world);
        world.sockets.NextSSL();
        world.sockets.Next()
            .Expects("GET / HTTP/1.1\r\nHost: b.test\r\nConnection: keep-alive\r\n\r\n")
            .Sends("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nusual");
        EXPECT_EQ(world.Fetch(), "200 usual") << what;
        // TCP has answered by now, but QUIC may still be trying. The alternative is marked as
        // broken when that attempt has ended too.
        world.run(30s);
        EXPECT_TRUE(world.settings.http_server_properties->IsAlternativeBroken(world.service)) << what;
        EXPECT_TRUE(!world.server || world.server->requests.empty()) << what;
    }
}

/// The cache stores a part under the length of the whole.
TEST(QuicAndCache, APartOverHttp2IsWholeWhenItIsAsLongAsItsServerSaid) {
    QuicStackWorld world;
    world.settings.use_alternate_protocols = false;
    world.settings.next_protocols = {kProtocolHTTP11, kProtocolHTTP2};
    // The session made in the constructor still has QUIC turned on; this one is built from the
    // settings just changed.
    world.Restart();
    AgreeOn(world.sockets.NextSSL(), kProtocolHTTP2, "DNS:b.test");
    world.tcp_delay = {};
    SpdyPeer server(world.sockets.Next());
    // Fetch below doesn't return before the response is there, so the answer is posted to run
    // while it waits.
    GetCurrentThreadTaskRunner()->PostDelayedTask(
        [&] {
            server.Send(
                "HEADERS stream=1\n    :status: 206\n    content-length: 5\n    content-range: bytes 0-4/100\n    etag: \"1\"\n"
                "DATA stream=1 fin data=hello\n");
        },
        1s);
    // Five bytes of 100 arrive. The cache rewrites the length to 100 for its entry, and the end of
    // the stream after five must not be taken for a response broken off.
    EXPECT_EQ(world.Fetch("/", "GET", "bytes=0-4"), "206 hello");
}

}  // namespace
}  // namespace net

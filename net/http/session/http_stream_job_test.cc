#include <gtest/gtest.h>

#include "net/http/session/testing/session_world.h"
#include "net/runtime/testing/recorded_samples.h"
#include "net/spdy/session/testing/spdy_peer.h"

namespace net {
namespace {

using namespace std::literals;

/// A response that needs no connection.
struct ReadyStream : HttpStreamBase {
    explicit ReadyStream(std::string body) : body(std::move(body)) {}
    int InitializeStream(const HttpRequestInfo*, PriorityLevel, const BoundNetLog&, CompletionCallback) override { return OK; }
    int SendRequest(const HttpRequestHeaders&, HttpResponseInfo* response, CompletionCallback) override {
        response->headers = std::make_shared<HttpResponseHeaders>("HTTP/1.1 200 OK\0\0"s);
        return OK;
    }
    int ReadResponseHeaders(CompletionCallback) override { return OK; }
    int ReadResponseBody(std::shared_ptr<IOBuffer> buffer, int, CompletionCallback) override {
        return int(std::exchange(body, "").copy(buffer->data(), 100));
    }
    void Close(bool) override {}
    bool IsResponseBodyComplete() const override { return body.empty(); }
    bool CanFindEndOfResponse() const override { return true; }
    bool IsConnectionReused() const override { return false; }
    void SetConnectionReused() override {}
    bool IsConnectionReusable() const override { return false; }
    bool IsSpdyHttpStream() const override { return true; }
    int64_t GetTotalReceivedBytes() const override { return 0; }
    UploadProgress GetUploadProgress() const override { return {}; }
    bool GetLoadTimingInfo(LoadTimingInfo&) const override { return false; }
    void GetSSLInfo(SSLInfo&) override {}
    void GetSSLCertRequestInfo(SSLCertRequestInfo&) override {}
    void Drain(std::unique_ptr<HttpStreamBase>, ResponseBodyDrainers&) override {}
    void SetPriority(PriorityLevel) override {}
    std::unique_ptr<HttpStreamBase> RenewStreamForAuth() override { return nullptr; }
    std::string body;
};

// ---- An alternative service races the usual way

struct QuicScript {
    int result = OK;
    Duration delay;  // none: at once
};

struct ScriptedQuic : QuicStreamSource {
    explicit ScriptedQuic(QuicScript script) : script(script) {}
    struct OneRequest : QuicStreamRequest {
        explicit OneRequest(QuicScript script) : script(script) {}
        int Request(const QuicDestination&, const std::string&, const BoundNetLog&, CompletionCallback callback) override {
            if (script.delay == Duration()) return script.result;
            timer.Start(script.delay, [this, callback] { callback(script.result); });
            return ERR_IO_PENDING;
        }
        std::unique_ptr<HttpStreamBase> ReleaseStream() override { return std::make_unique<ReadyStream>("quick"); }
        const QuicScript script;
        OneShotTimer timer;
    };
    std::unique_ptr<QuicStreamRequest> CreateRequest() override { return std::make_unique<OneRequest>(script); }
    bool QuicSwitchedOffForPort(uint16_t) const override { return false; }
    std::string DisabledReason() const override { return ""; }
    Value SessionsInfoToValue() const override { return ArrayValue(); }
    void OfferServerInfoProvider(QuicServerInfoProvider) override {}
    const QuicScript script;
};

TEST(HttpStreamJob, TheFirstOfTwoWaysWins) {
    const struct {
        QuicScript quic;
        int usual_result;
        std::string outcome;
        bool is_broken;
        int usage;  // -1: there was no race
        size_t connections;
    } cases[] = {
        {{OK}, OK, "200 quick", false, 0, 0},
        {{OK, 10ms}, OK, "200 quick", false, 1, 1},
        {{OK, 900ms}, OK, "200 hello", false, 2, 1},
        {{ERR_QUIC_PROTOCOL_ERROR}, OK, "200 hello", true, -1, 1},
        {{ERR_QUIC_PROTOCOL_ERROR, 10ms}, OK, "200 hello", true, -1, 1},
        {{ERR_QUIC_PROTOCOL_ERROR, 900ms}, OK, "200 hello", true, 2, 1},
        {{OK, 900ms}, ERR_CONNECTION_REFUSED, "200 quick", false, -1, 1},
        {{ERR_QUIC_PROTOCOL_ERROR, 900ms}, ERR_CONNECTION_REFUSED, "ERR_QUIC_PROTOCOL_ERROR", false, -1, 1},
        {{ERR_QUIC_PROTOCOL_ERROR}, ERR_CONNECTION_REFUSED, "ERR_CONNECTION_REFUSED", false, -1, 1},
    };
    for (const auto& one : cases) {
        SessionWorld world;
        world.settings.use_alternate_protocols = world.settings.quic_enabled = true;
        world.settings.make_quic_stream_source = [&] { return std::make_unique<ScriptedQuic>(one.quic); };
        const AlternativeService service{AlternateProtocol::kQUIC, "b", 80};
        world.settings.http_server_properties->SetOneAlternativeService({"b", 80}, service, 1);
        world.resolver.hosts["b"] = {"10.0.0.1"};
        SocketScript& usual = world.sockets.Next();
        usual.connect_delay = 200ms;  // sooner than the pool would try a second one
        usual.connect_result = one.usual_result;
        usual.Expects(kGetB).Sends(kHello);
        if (one.outcome == "200 quick") usual.Expects("");
        const std::string label = one.outcome + " " + std::to_string(one.quic.result);
        EXPECT_EQ(Fetch(world, GetRequest("http://b/")).Outcome(), one.outcome) << label;
        world.run(2s);  // the loser comes in
        EXPECT_EQ(world.settings.http_server_properties->IsAlternativeBroken(service), one.is_broken) << label;
        EXPECT_EQ(world.sockets.made(), one.connections) << label;
        EXPECT_EQ(world.session().http_stream_factory().orphaned(), 0u) << label;
        CountsByBucket usage = RecordedSamples("Net.AlternateProtocolUsage");
        std::erase_if(usage, [](const auto& bucket) { return bucket.first == int(AlternateProtocolUsage::kNewlyKnown); });
        EXPECT_EQ(usage, one.usage < 0 ? CountsByBucket() : (CountsByBucket{{one.usage, 1}})) << label;
    }
}

// ---- Requests that share a session

TEST(HttpStreamJob, ANewSessionServesAllThatWaitForIt) {
    SessionWorld world;
    world.settings.next_protocols = {kProtocolHTTP11, kProtocolHTTP2};
    world.resolver.hosts["b"] = {"10.0.0.1"};
    world.resolver.hosts["c"] = {"10.0.0.2"};
    AgreeOn(world.sockets.NextSSL(), kProtocolHTTP2);
    world.sockets.Next();
    SpdyPeer server(world.sockets.Next());
    world.sockets.prepare = [count = 0](SocketScript& script) mutable { script.connect_delay = count++ == 1 ? 100ms : 5s; };
    std::list<Fetch> fetches;
    for (const char* url : {"https://b/", "https://b/1", "https://b/2", "https://c/"}) {
        Fetch& fetch = fetches.emplace_back(world);
        fetch.request = GetRequest(url);
        fetch.result = fetch.transaction->Start(&fetch.request, [&](int result) { fetch.result = result; }, {});
    }
    world.run(1s);
    EXPECT_EQ(fetches.back().result, ERR_IO_PENDING);  // it is another server's
    fetches.pop_back();
    for (const int stream : {1, 3, 5}) server.Answer(stream, "shared");
    world.run(1s);
    for (Fetch& fetch : fetches) {
        EXPECT_EQ(fetch.Outcome(), "200 shared");
        EXPECT_TRUE(fetch.response().over_spdy);
    }
    const size_t made = world.sockets.made();
    Fetch next(world);
    next.request = GetRequest("https://b/3");
    next.result = next.transaction->Start(&next.request, [&](int result) { next.result = result; }, {});
    world.run(1s);
    EXPECT_EQ(server.Count(":path: /3\n"), 1);
    EXPECT_EQ(world.sockets.made(), made);
}

TEST(HttpStreamJob, ConnectsAheadOfNeed) {
    SessionWorld world;
    const HttpRequestInfo request = GetRequest("http://10.0.0.1/");
    world.session().http_stream_factory().Preconnect(2, request, LOW, {}, {});
    world.run(1s);
    EXPECT_EQ(world.sockets.made(), 2u);
    EXPECT_EQ(world.session().pool_manager(SocketPoolKind::kNormal).TransportPool()->IdleSocketCount(), 2);
    EXPECT_EQ(world.session().http_stream_factory().preconnecting(), 0u);
}

TEST(HttpStreamJob, RefusesPortsOfOtherServices) {
    SessionWorld world;
    EXPECT_EQ(Fetch(world, GetRequest("http://10.0.0.1:25/")).result, ERR_UNSAFE_PORT);
}

// ---- Which connections stand in for each other, and how long each may take

TEST(ClientSocketPoolManager, GroupsConnectionsByAllThatMakesThemDiffer) {
    const struct {
        const char *url, *proxies;
        std::function<void(SessionWorld&, HttpRequestInfo&)> change;
        std::string group;
    } cases[] = {
        {"http://b/", "", nullptr, "b:80"},
        {"https://b/", "", nullptr, "ssl/b:443"},
        {"http://b/", "", [](auto&, auto& request) { request.privacy_mode = PrivacyMode::kEnabled; }, "pm/b:80"},
        {"https://b/", "socks5://10.0.0.9", [](auto&, auto& request) { request.privacy_mode = PrivacyMode::kEnabled; },
         "pm/socks5/ssl/b:443"},
        {"http://b/", "socks4://10.0.0.9", nullptr, "socks4/b:80"},
        {"https://b/", "", [](auto& world, auto&) { world.settings.fixed_https_port = 8443; }, "ssl/b:8443"},
        {"https://b/", "",
         [](auto& world, auto&) {
             SSLSettings settings;
             settings.max_version = kTLS11;
             world.settings.ssl_config_service = std::make_shared<DefaultSSLSettingsService>(settings);
         },
         "ssl(max:3.2)/b:443"},
    };
    for (const auto& one : cases) {
        SessionWorld world(one.proxies);
        HttpRequestInfo request = GetRequest(one.url);
        if (one.change) one.change(world, request);
        world.session().http_stream_factory().Preconnect(1, request, LOW, world.settings.ssl_config_service->GetSSLSettings(), {});
        const auto logged = world.Logged(NetLogEventType::SOCKET_POOL_CONNECT_JOB, NetLogEventPhase::PHASE_BEGIN);
        ASSERT_FALSE(logged.empty());
        std::string text = logged.front();
        std::erase(text, '\\');
        EXPECT_NE(text.find("\"" + one.group + "\""), std::string::npos) << text;
    }
}

TEST(HttpProxyClientSocketPool, GivesEachPhaseItsOwnTime) {
    const struct {
        std::chrono::seconds connect, answer;
        int result;
    } cases[] = {{9s, 9s, OK}, {11s, 0s, ERR_TIMED_OUT}, {1s, 11s, ERR_TIMED_OUT}};
    for (const auto& one : cases) {
        SessionWorld world("10.0.0.9:3128");
        SocketScript& proxy = world.sockets.Next();
        world.sockets.prepare = [&](SocketScript& script) { script.connect_delay = one.connect; };  // also of a second try
        proxy.Expects("CONNECT b:443 HTTP/1.1\r\nHost: b\r\nProxy-Connection: keep-alive\r\n\r\n");
        Fetch fetch(world);
        fetch.request = GetRequest("https://b/");
        fetch.result = fetch.transaction->Start(&fetch.request, [&](int result) { fetch.result = result; }, {});
        world.run(one.connect + one.answer);
        proxy.Sends("HTTP/1.1 200 Go on\r\n\r\n").Expects(kGetB).Sends(kHello);
        world.run(1s);
        EXPECT_EQ(fetch.result, one.result);
    }
}

TEST(SSLClientSocketPool, GivesTheHandshakeItsOwnTime) {
    SessionWorld world;
    world.resolver.hosts["b"] = {"10.0.0.1"};
    world.sockets.prepare = [](SocketScript& script) { script.connect_delay = 200s; };
    world.sockets.NextSSL().connect_result = ERR_IO_PENDING;
    ClientSocketPoolManager& pools = world.session().pool_manager(SocketPoolKind::kNormal);
    EXPECT_EQ(pools.SslPool()->ConnectionTimeout(), 270s);
    PoolClient client;
    SSLSocketParams params(std::make_shared<TransportSocketParams>(HostPortPair{"b", 443}), {"b", 443}, {});
    params.privacy_mode = PrivacyMode::kEnabled;
    client.Ask(*pools.SslPool(), "ssl/b", params);
    world.run(225s);
    EXPECT_EQ(client.handle.GetLoadState(), LoadState::SSL_HANDSHAKE);
    world.run(6s);
    EXPECT_EQ(client.result(), ERR_TIMED_OUT);
    EXPECT_TRUE(client.handle.error_state().is_ssl_error);
    // Nothing that was agreed on here may identify the user elsewhere.
    EXPECT_EQ(world.sockets.ssl(0).context.ssl_session_cache_shard, "pm/");
}

TEST(HttpNetworkSession, OffersWhatItCanSpeak) {
    const std::vector<NextProtocol> all = {kProtocolHTTP11, kProtocolQUIC1SPDY3, kProtocolSPDY31, kProtocolHTTP2};
    SessionWorld world;
    world.settings.next_protocols = all;
    EXPECT_EQ(world.session().GetNextProtocols(), (std::vector{kProtocolHTTP11, kProtocolSPDY31, kProtocolHTTP2}));
    EXPECT_TRUE(world.session().ProtocolFlag(AlternateProtocol::kQUIC));
    EXPECT_FALSE(world.session().ProtocolFlag(AlternateProtocol::kSPDY3));
}

}  // namespace
}  // namespace net

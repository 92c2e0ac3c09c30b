#include "net/spdy/session/spdy_session_pool.h"

#include <gtest/gtest.h>

#include "net/runtime/testing/recorded_samples.h"
#include "net/socket/tcp/transport_client_socket_pool.h"
#include "net/spdy/session/testing/spdy_world.h"

namespace net {
namespace {

using namespace std::literals;

TEST(SpdySessionPool, ServesAnotherHostOfTheSameServerOnlyIfItProvesToBeOne) {
    const SpdySessionKey b{{"b.test", 80}, ProxyServer::MakeDirect()};
    const auto with = [&](auto change) {
        SpdySessionKey key = b;
        change(key);
        return key;
    };
    const struct {
        std::function<void(SSLInfo&)> change;
        std::string hosts = "DNS:a.test,DNS:b.test";
        SpdySessionKey key;
        bool is_shared = false;
    } cases[] = {
        {nullptr, "DNS:a.test,DNS:b.test", b, true},
        {nullptr, "DNS:a.test", b},
        {[](SSLInfo& info) { info.cert_status = CERT_STATUS_DATE_INVALID; }, "DNS:a.test,DNS:b.test", b},
        {[](SSLInfo& info) { info.client_cert_sent = true; }, "DNS:a.test,DNS:b.test", b},
        {[](SSLInfo& info) { info.channel_id_sent = true; }, "DNS:a.test,DNS:b.test", b},
        {nullptr, "DNS:a.test,DNS:b.test", with([](auto& key) { key.privacy_mode = PrivacyMode::kEnabled; })},
        {nullptr, "DNS:a.test,DNS:b.test", with([](auto& key) { key.accepted_bad_certs = "anycert/"; })},
        {nullptr, "DNS:a.test,DNS:b.test", with([](auto& key) { key.proxy = ProxyServer::FromURI("https://p:1"); })},
        {nullptr, "DNS:a.test,DNS:b.test", with([](auto& key) { key.host_port_pair.host = "c.test"; })},  // it is elsewhere
    };
    for (const auto& one : cases) {
        SpdyWorld world;
        AgreeOn(world.tls, kProtocolHTTP2, one.hosts);
        if (one.change) one.change(world.tls.info);
        world.resolver.hosts["b.test"] = {"10.0.0.7", "10.0.0.1"};
        world.resolver.hosts["c.test"] = {"10.0.0.7"};
        const auto session = world.Open({{"a.test", 80}, ProxyServer::MakeDirect()});
        EXPECT_EQ(world.sessions().FindAvailableSession(one.key, {}).get(), one.is_shared ? session.get() : nullptr) << one.hosts;
        if (!one.is_shared) continue;
        EXPECT_EQ(world.sessions().SessionPoolInfoToValue().size(), 1u);
        session->CloseSessionOnError(ERR_ABORTED, "");
        EXPECT_FALSE(world.sessions().FindAvailableSession(one.key, {}));
    }
}

TEST(SpdySessionPool, LetsGoOfConnectionsThatAreOfNoMoreUse) {
    const struct {
        std::function<void(SpdyWorld&)> happens;
        std::string outcome;
    } cases[] = {
        {[](SpdyWorld& world) { world.sessions().CloseCurrentIdleSessions(); }, ""},
        {[](SpdyWorld& world) { world.sessions().CloseAllSessions(); }, "ERR_ABORTED"},
        {[](SpdyWorld& world) { world.notifier.ChangeIPAddress(); }, ""},
        {[](SpdyWorld&) { CertificateDatabase::Get().NotifyObservers(&CertificateDatabase::Observer::OnCACertChanged); },
         "ERR_CERT_DATABASE_CHANGED"},
    };
    for (const auto& one : cases) {
        SpdyWorld world;
        world.sockets.Next();
        const auto busy = world.Open(), idle = world.Open({{"idle.test", 443}, ProxyServer::MakeDirect()});
        SpdyFetch fetch(busy);
        world.run(1s);
        one.happens(world);
        world.run(1s);
        EXPECT_FALSE(idle);
        EXPECT_EQ(fetch.outcome, one.outcome);
        if (!one.outcome.empty()) continue;
        world.server.Answer(1, "late");
        world.run(1s);
        EXPECT_EQ(fetch.outcome, "200 late");
    }
}

TEST(SpdySessionPool, FindsOutWhetherTheOldNetworkIsGone) {
    SpdyWorld world;
    const auto session = world.Open();
    SpdyFetch fetch(session);
    world.run(1s);
    world.notifier.ChangeIPAddress();
    world.run(30s);
    EXPECT_EQ(fetch.outcome, "ERR_SPDY_PING_FAILED");
}

TEST(SpdySessionPool, ASessionGivesUpItsSocketToOthersOnlyWhenNobodyNeedsIt) {
    SpdyWorld world(kProtocolSPDY31);
    TransportClientSocketPool sockets(1, 1, world.Scripted());
    const auto connect = [&](ClientSocketHandle& handle, const std::string& group) {
        return handle.Init(group, std::make_shared<TransportSocketParams>(HostPortPair{"10.0.0.1", 80}), LOW, [](int) {}, &sockets, {});
    };
    auto connection = std::make_unique<ClientSocketHandle>();
    connect(*connection, "a");
    world.run(1s);
    const auto session =
        world.sessions().CreateSessionFromSocket({{"a.test", 80}, ProxyServer::MakeDirect()}, std::move(connection), {}, OK, false);
    SpdyFetch fetch(session);  // which has sent nothing yet
    ClientSocketHandle other;
    EXPECT_EQ(connect(other, "b"), ERR_IO_PENDING);
    world.run(1s);
    EXPECT_FALSE(other.is_initialized());
    world.Send("SYN_REPLY stream=1 fin\n    :status: 200\n    :version: HTTP/1.1\n");
    world.run(1s);
    EXPECT_EQ(fetch.outcome, "200 ");
    EXPECT_TRUE(other.is_initialized());
    other.Reset();
    world.made_sessions = nullptr;
}

// An unsafe page may come over such a connection; then it must not serve what has to be safe.
TEST(SpdySessionPool, ASessionOverABadCertificateServesNothingSecure) {
    SpdyWorld world;
    const auto session = world.Open({{"a.test", 443}, ProxyServer::MakeDirect()}, ERR_CERT_DATE_INVALID);
    WeakPtr<SpdyStream> stream;
    EXPECT_EQ(session->CreateStream(SPDY_REQUEST_RESPONSE_STREAM, QURL::FromText("http://a.test/"), LOW, {}, stream), OK);
    stream->Cancel();
    SpdyFetch fetch(session);
    EXPECT_EQ(fetch.outcome, "ERR_SPDY_PROTOCOL_ERROR");
    EXPECT_FALSE(session->IsAvailable());
}

}  // namespace
}  // namespace net

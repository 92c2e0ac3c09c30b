/*
 * Tests SOCKS 4 and 5 connections through the pools against scripted proxy sockets. ProxyWorld
 * stacks a SOCKS pool on a transport pool limited to one socket. ProxyThatAnswers scripts the
 * bytes expected and sent, and has to come before Connect, which runs the world until the request
 * is settled.
 */
#include <gtest/gtest.h>

#include "net/socket/socks/socks_client_socket_pool.h"
#include "net/socket/testing/socket_world.h"

namespace net {
namespace {

using namespace std::literals;

const auto kRequest4 = "\x04\x01\x01\xBB\x0A\x00\x00\x07\x00"s;
const auto kGreeting5 = "\x05\x01\x00"s, kNoPassword5 = "\x05\x00"s;
// The literal is split because the letter a is a hex digit and would be read as part of the escape
// before it. The name is sent unresolved, after its length of 6.
const auto kRequest5 =
    "\x05\x01\x00\x03\x06"
    "a.test\x01\xBB"s;

struct ProxyWorld : SocketWorld {
    explicit ProxyWorld(int seed = 0) : SocketWorld(seed) { resolver.hosts["a.test"] = {"2001:db8::7", "10.0.0.7"}; }
    static SOCKSSocketParams To(int version, const std::string& host = "a.test") {
        return {std::make_shared<TransportSocketParams>(HostPortPair{"10.0.0.1", 1080}), version == 5, {host, 443}};
    }
    int Connect(const SOCKSSocketParams& params) {
        client.Ask(pool, "a", params);
        runUntil([&] { return !client.IsPending(); });
        return client.result();
    }
    SocketScript& ProxyThatAnswers(int version, const std::string& reply) {
        SocketScript& proxy = sockets.Next();
        proxy.pace = SocketScript::kBySeed;
        if (version == 5) proxy.Expects(kGreeting5).Sends(kNoPassword5);
        return proxy.Expects(version == 5 ? kRequest5 : kRequest4).Sends(reply);
    }

    TransportClientSocketPool transport{1, 1, Scripted()};
    SOCKSClientSocketPool pool{4, 4, &resolver, &transport, &log};
    PoolClient client;
};

TEST(SOCKS, LeavesWhatFollowsTheReplyToTheApplication) {
    // Each reply is exactly as long as its kind asks: 8 bytes for version 4, then 10, 22, 7 and
    // 262 for version 5, the last two with names of 0 and 255 bytes.
    const std::pair<int, std::string> replies[] = {{4, "\x00\x5A......"s},
                                                   {5, "\x05\x00\x00\x01....pp"s},
                                                   {5, "\x05\x00\x00\x04"s + std::string(16, '.') + "pp"},
                                                   {5, "\x05\x00\x00\x03\x00pp"s},
                                                   {5, "\x05\x00\x00\x03\xFF"s + std::string(255, '.') + "pp"}};
    for (int seed = 0; seed < dulm::seeds(30); ++seed) {
        for (const auto& [version, reply] : replies) {
            ProxyWorld world(seed);
            // The greeting follows the reply directly, so a handshake that read one byte too many
            // would take its start from the application.
            SocketScript& proxy = world.ProxyThatAnswers(version, reply + "hello");
            ASSERT_EQ(world.Connect(world.To(version)), OK);
            ByteStreamSocket& socket = *world.client.handle.socket();
            EXPECT_FALSE(socket.HasCarriedData());
            proxy.pace = SocketScript::kLater;
            EXPECT_EQ(AwaitRead(world, socket), "hello");
            EXPECT_TRUE(socket.HasCarriedData());
            EXPECT_TRUE(proxy.IsDone());
        }
    }
}

TEST(SOCKS, FailsOnBadRepliesAndKeepsNoConnection) {
    // In the version 5 rows the third byte is 1 where 0 is due, then the reply code is 0xF0,
    // logged as 240, then the address type 2 is unknown, and last the reply has 9 bytes instead of
    // 10.
    const struct {
        int version;
        std::string reply;
        int error = ERR_SOCKS_CONNECTION_FAILED;
        NetLogEventType event = NetLogEventType::CANCELLED;
        std::string parameters;
    } cases[] = {
        {4, "\x01\x5A......"s},
        {4, "\x00\x5B......"s},
        {4, "\x00\x5C......"s, ERR_SOCKS_CONNECTION_HOST_UNREACHABLE},
        {4, "\x00\x5A....."s, ERR_CONNECTION_CLOSED},
        {5, "\x05\x00\x01\x01....pp"s, ERR_SOCKS_CONNECTION_FAILED, NetLogEventType::SOCKS_UNEXPECTED_VERSION, R"({"version":5})"},
        {5, "\x05\xF0\x00\x01....pp"s, ERR_SOCKS_CONNECTION_FAILED, NetLogEventType::SOCKS_SERVER_ERROR, R"({"error_code":240})"},
        {5, "\x05\x00\x00\x02....pp"s, ERR_SOCKS_CONNECTION_FAILED, NetLogEventType::SOCKS_UNKNOWN_ADDRESS_TYPE, R"({"address_type":2})"},
        {5, "\x05\x00\x00\x01....p"s, ERR_SOCKS_CONNECTION_FAILED, NetLogEventType::SOCKS_UNEXPECTEDLY_CLOSED_DURING_HANDSHAKE},
    };
    int seed = 0;
    for (const auto& one : cases) {
        ProxyWorld world(++seed);
        SocketScript& proxy = world.ProxyThatAnswers(one.version, one.reply).Closes();
        EXPECT_EQ(world.Connect(world.To(one.version)), one.error);
        EXPECT_FALSE(proxy.HasSocket());
        if (one.version == 5) { EXPECT_EQ(world.Logged(one.event), std::vector{one.parameters}); }
    }
}

TEST(SOCKS, FailsBeforeTheRequest) {
    ProxyWorld world;
    world.sockets.Next().connect_result = ERR_CONNECTION_REFUSED;
    EXPECT_EQ(world.Connect(world.To(5)), ERR_PROXY_CONNECTION_FAILED);
    // A length of 256 doesn't fit in the single length byte, so this fails with nothing written to
    // the proxy.
    EXPECT_EQ(world.Connect(world.To(5, std::string(256, 'a'))), ERR_SOCKS_CONNECTION_FAILED);
    EXPECT_EQ(world.sockets[1].written, "");
    EXPECT_EQ(world.Connect(world.To(4, "nobody.test")), ERR_NAME_NOT_RESOLVED);
    world.sockets.Next().Expects(kGreeting5).Sends("\x05\x02");
    EXPECT_EQ(world.Connect(world.To(5)), ERR_SOCKS_CONNECTION_FAILED);
    EXPECT_TRUE(world.sockets[3].IsDone());
}

TEST(SOCKS, GivesTheHandshakeThirtySecondsOfItsOwn) {
    ProxyWorld world;
    world.sockets.Next().connect_delay = 100s;
    world.client.Ask(world.pool, "a", world.To(5));
    // 100 s to connect plus 30 s for a handshake that gets no answer end at 130 s: still pending
    // at 129, timed out at 131.
    world.run(129s);
    EXPECT_EQ(world.client.handle.GetLoadState(), LoadState::CONNECTING);
    world.run(2s);
    EXPECT_EQ(world.client.result(), ERR_TIMED_OUT);
}

TEST(SOCKS, GivesUpAnIdleConnectionWhenThePoolBelowIsStalled) {
    for (const bool is_idle_before : {true, false}) {
        ProxyWorld world;
        SocketScript& proxy = world.ProxyThatAnswers(4, "\x00\x5A......"s);
        ASSERT_EQ(world.Connect(world.To(4)), OK);
        if (is_idle_before) world.client.handle.Reset();
        PoolClient direct;
        // The SOCKS connection holds the only socket that the transport pool allows, so this
        // request has to wait for it.
        direct.Ask(world.transport, "b", TransportSocketParams({"10.0.0.9", 80}));
        EXPECT_TRUE(proxy.HasSocket());  // never from inside the request
        EXPECT_TRUE(world.pool.IsStalled());
        world.run(1s);
        // In the second round the connection is in use until here, so only this release lets the
        // direct request go on.
        world.client.handle.Reset();
        world.run(1s);
        EXPECT_EQ(direct.result(), OK);
        EXPECT_FALSE(proxy.HasSocket());
    }
}

}  // namespace
}  // namespace net

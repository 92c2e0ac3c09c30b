/*
 * Plays a scripted proxy against the tunnel socket. Each script lists the bytes it expects and
 * what it answers, so a test fixes both the exact request and the reaction to the reply. The tests
 * go from a plain tunnel over refusals and redirects to signing in, reconnecting and being
 * destroyed inside a callback. Sockets of one TunnelWorld share its credential cache, which is how
 * a later tunnel knows what an earlier one was told.
 */
#include <gtest/gtest.h>

#include "net/http/auth/auth_scheme_registry.h"
#include "net/http/http_proxy_client_socket.h"
#include "net/http/redirect_only_http_stream.h"
#include "net/http/testing/http_world.h"
#include "net/runtime/testing/recorded_samples.h"

namespace net {
namespace {

using namespace std::literals;

// Ends without the empty line, so that a test can add "Proxy-Authorization" before it closes the
// head. kWantsPassword is left open in the same way.
const std::string kConnect = "CONNECT b:8443 HTTP/1.1\r\nHost: b:8443\r\nProxy-Connection: keep-alive\r\n";
const std::string kEstablished = "HTTP/1.1 200 Go on\r\n\r\n";
const std::string kWantsPassword = "HTTP/1.1 407 Who\r\nProxy-Authenticate: Basic realm=p\r\nSet-Cookie: a=b\r\n";

// The sockets keep pointers to the cache and the registry, so they have to be gone before their
// world is.
struct TunnelWorld : HttpWorld {
    HttpAuthCache cache;
    const std::unique_ptr<AuthSchemeRegistry> registry = AuthSchemeRegistry::CreateDefault();

    std::unique_ptr<HttpProxyClientSocket> Socket(HttpProxyClientSocket::Options options = {}) {
        // An empty host means that the test didn't name an endpoint. The default is the one that
        // kConnect spells out.
        options.endpoint = options.endpoint.host.empty() ? HostPortPair{"b", 8443} : options.endpoint;
        options.proxy_server = {"proxy", 3128};
        return std::make_unique<HttpProxyClientSocket>(ConnectedHandle(), options, &cache, registry.get(), nullptr);
    }
};

TEST(HttpProxyClientSocket, CarriesBytesOnceTheProxyAgrees) {
    TunnelWorld world;
    // The CONNECT line carries the port even when it is 443, while "Host" leaves it out. The IPv6
    // address gets brackets in both.
    world.sockets.Next()
        .Expects("CONNECT [::1]:443 HTTP/1.1\r\nHost: [::1]\r\nProxy-Connection: keep-alive\r\nUser-Agent: me\r\n\r\n")
        .Sends(kEstablished)
        .Expects("ping")
        .Sends("pong");
    const auto socket = world.Socket({.user_agent = "me", .endpoint = {"::1", 443}});
    EXPECT_FALSE(socket->IsConnected());
    // Before Connect there is no tunnel yet, and a read fails instead of reaching the proxy's
    // connection.
    EXPECT_EQ(AwaitRead(world, *socket), "ERR_TUNNEL_CONNECTION_FAILED");
    EXPECT_EQ(AwaitConnect(world, *socket), OK);
    EXPECT_TRUE(socket->IsConnected());
    EXPECT_EQ(AwaitWrite(world, *socket, "ping"), 4);
    EXPECT_EQ(AwaitRead(world, *socket), "pong");
    socket->Disconnect();
    EXPECT_FALSE(socket->IsConnected());
}

TEST(HttpProxyClientSocket, AsksForNothingWithoutATunnel) {
    TunnelWorld world;
    world.sockets.Next().Expects("x");
    const auto socket = world.Socket({.tunnel = false});
    // No callback is needed, since the result comes back directly and nothing is sent.
    EXPECT_EQ(socket->Connect(nullptr), OK);
    EXPECT_EQ(AwaitWrite(world, *socket, "x"), 1);
    EXPECT_EQ(socket->AuthController(), nullptr);
}

TEST(HttpProxyClientSocket, TakesNothingElseForATunnel) {
    // Cases without a shown text check only the result. A 302 counts as a redirect only from a
    // proxy over TLS and with a "Location", and even then its cookie and body are left out.
    const struct {
        std::string answer;
        bool https_proxy;
        int result;
        std::string shown;  // of the proxy's answer
    } cases[] = {
        {kEstablished + "too early", false, ERR_TUNNEL_CONNECTION_FAILED},
        {"nonsense at all", false, ERR_TUNNEL_CONNECTION_FAILED},
        {"HTTP/1.1 502 Bad\r\nContent-Length: 3\r\n\r\nbad", false, ERR_TUNNEL_CONNECTION_FAILED},
        {"HTTP/1.1 302 Go\r\nLocation: http://c/\r\n\r\n", false, ERR_TUNNEL_CONNECTION_FAILED},
        {"HTTP/1.1 302 Go\r\n\r\n", true, ERR_TUNNEL_CONNECTION_FAILED},
        {"HTTP/1.1 302 Go\r\nLocation: http://c/\r\nSet-Cookie: a=b\r\n\r\nbody", true, ERR_HTTPS_PROXY_TUNNEL_RESPONSE,
         "HTTP/1.0 302 Found|Location: http://c/|Content-Length: 0|Connection: close||"},
        {kWantsPassword + "Content-Length: 2\r\n\r\n", false, ERR_PROXY_AUTH_REQUESTED,
         "HTTP/1.1 407 Who|content-length: 2|proxy-authenticate: Basic realm=p||"},
        {"HTTP/1.1 407 Who\r\nProxy-Authenticate: Unknown\r\n\r\n", false, ERR_PROXY_AUTH_UNSUPPORTED},
    };
    for (const auto& one : cases) {
        TunnelWorld world;
        world.sockets.Next().Expects(kConnect + "\r\n").Sends(one.answer);
        const auto socket = world.Socket({.https_proxy = one.https_proxy});
        EXPECT_EQ(AwaitConnect(world, *socket), one.result) << one.answer;
        EXPECT_FALSE(socket->IsConnected());
        EXPECT_EQ(AwaitRead(world, *socket), "ERR_TUNNEL_CONNECTION_FAILED");
        if (one.shown.empty()) continue;
        std::string shown = socket->ConnectResponseInfo()->headers->raw_text();
        // The raw text ends its lines with null characters, which are made visible here for the
        // comparison.
        std::replace(shown.begin(), shown.end(), '\0', '|');
        EXPECT_EQ(shown, one.shown);
        LoadTimingInfo timing;
        // Only a redirect stores a timing, so after a 407 the stream has none to give.
        EXPECT_EQ(socket->MakeRedirectStream()->GetLoadTimingInfo(timing), one.result == ERR_HTTPS_PROXY_TUNNEL_RESPONSE);
    }
}

/// Each value becomes a line of its own. A time that grows with their square would be minutes.
TEST(HttpProxyClientSocket, ReadsALongRefusal) {
    // Two characters for each value, so 250000 of them make 125000 values.
    std::string values;
    while (values.size() < 250'000) values += "a,";
    TunnelWorld world;
    world.sockets.Next().Expects(kConnect + "\r\n").Sends(kWantsPassword + "Connection: " + values + "\r\n\r\n");
    EXPECT_EQ(AwaitConnect(world, *world.Socket()), ERR_PROXY_AUTH_REQUESTED);
}

TEST(HttpProxyClientSocket, CountsBlockedAnswers) {
    TunnelWorld world;
    world.sockets.Next().Expects(kConnect + "\r\n").Sends("HTTP/1.1 502 Bad\r\n\r\n");
    AwaitConnect(world, *world.Socket());
    // The refused connect counts the code once. A read after it would add another sample.
    EXPECT_EQ(RecordedSamples("Net.BlockedTunnelResponse.HttpProxy"), (CountsByBucket{{502, 1}}));
}

TEST(HttpProxyClientSocket, SignsInOnTheSameConnectionIfItCan) {
    const std::string body(3000, 'x');
    // The headers after the challenge, what follows them, and whether a new connection is
    // expected. The last case stops after 16 of 3000 bytes, so only the drain timer gets it any
    // further.
    const std::tuple<std::string, std::string, bool> cases[] = {
        {"Content-Length: 3000\r\n\r\n", body, false},  // read to its end first
        {"Content-Length: 3000\r\nConnection: close\r\n\r\n", "", true},
        {"Content-Length: 0\r\n\r\n", "HTTP/1.1 200 Go on\r\n\r\n", true},  // an answer that nobody has asked for
        {"\r\n", "", true},                                                 // it has no end
        {"Content-Length: 3000\r\n\r\n", "and then nothing", true},
    };
    for (const auto& [headers, rest, reconnects] : cases) {
        for (const int second_connect : {OK, ERR_CONNECTION_REFUSED}) {
            TunnelWorld world;
            SocketScript& proxy = world.sockets.Next();
            proxy.Expects(kConnect + "\r\n").Sends(kWantsPassword + headers + rest);
            proxy.Expects(kConnect + "Proxy-Authorization: Basic YTpi\r\n\r\n").Sends(kEstablished);
            const auto socket = world.Socket();
            EXPECT_EQ(AwaitConnect(world, *socket), ERR_PROXY_AUTH_REQUESTED);
            EXPECT_EQ(socket->ConnectResponseInfo()->auth_challenge->challenger.Text(), "proxy:3128");
            // Set after the first connect, so it only affects a second one. A refused connection
            // therefore shows whether the socket reconnected: if it stayed on the old one, the
            // result is OK all the same.
            proxy.connect_result = second_connect;
            socket->AuthController()->SupplyCredentials({u"a", u"b"});
            const int result = Await(world, [&](CompletionCallback callback) { return socket->RestartWithCredentials(callback); });
            EXPECT_EQ(result, reconnects ? second_connect : OK) << headers;
            EXPECT_EQ(socket->IsConnected(), result == OK);
        }
    }
}

TEST(HttpProxyClientSocket, ConnectsOnceMoreWhenTheProxyLeaves) {
    const std::string signed_in = kConnect + "Proxy-Authorization: Basic YTpi\r\n\r\n";
    // The proxy leaves either after it has received the request with credentials, or while the
    // socket still waits for the 9 bytes of its page.
    for (const auto& [headers, leaves_with] :
         {std::pair("Content-Length: 0\r\n\r\n", signed_in), {"Content-Length: 9\r\n\r\n", ""}}) {  // in the middle of its page
        for (const int error : {int(OK), int(ERR_CONNECTION_RESET)}) {
            for (const bool leaves_again : {false, true}) {
                TunnelWorld world;
                SocketScript& proxy = world.sockets.Next();
                // The request with credentials at the end is the one that comes over the new
                // connection.
                proxy.Expects(kConnect + "\r\n").Sends(kWantsPassword + headers).Expects(leaves_with).Fails(error).Expects(signed_in);
                leaves_again ? proxy.Closes() : proxy.Sends(kEstablished);
                const auto socket = world.Socket();
                EXPECT_EQ(AwaitConnect(world, *socket), ERR_PROXY_AUTH_REQUESTED);
                socket->AuthController()->SupplyCredentials({u"a", u"b"});
                const int result = Await(world, [&](CompletionCallback callback) { return socket->RestartWithCredentials(callback); });
                // The second connection is new, so when the proxy leaves that one too there is no
                // third, and the caller gets the error.
                EXPECT_EQ(result, leaves_again ? ERR_EMPTY_RESPONSE : OK) << headers;
            }
        }
    }
}

// The socket is destroyed inside the callback of Connect, or inside that of the restart which
// Connect's callback began. Neither may touch the socket once the caller's function has returned.
TEST(HttpProxyClientSocket, MayBeDestroyedByWhomeverItCalls) {
    for (const bool is_signed_in : {false, true}) {
        TunnelWorld world;
        SocketScript& proxy = world.sockets.Next();
        proxy.Expects(kConnect + "\r\n").Sends(kWantsPassword + "Content-Length: 2\r\n\r\n").Sends("no");
        proxy.Expects(kConnect + "Proxy-Authorization: Basic YTpi\r\n\r\n").Sends(kEstablished);
        auto socket = world.Socket();
        const CompletionCallback drop = [&](int) { socket.reset(); };
        socket->Connect([&](int result) {
            EXPECT_EQ(result, ERR_PROXY_AUTH_REQUESTED);
            socket->AuthController()->SupplyCredentials({u"a", u"b"});
            // A restart that ends without waiting never calls its callback, so the socket is
            // dropped here in that case too.
            if (!is_signed_in || socket->RestartWithCredentials(drop) != ERR_IO_PENDING) drop(result);
        });
        world.run(1s);
        // Also proves that the callback ran, as nothing else resets the pointer.
        EXPECT_EQ(socket, nullptr);
    }
}

TEST(HttpProxyClientSocket, TheNextTunnelIsSignedInFromTheStart) {
    TunnelWorld world;
    const std::string signed_in = kConnect + "Proxy-Authorization: Basic YTpi\r\n\r\n";
    world.sockets.Next().Expects(kConnect + "\r\n").Sends(kWantsPassword + "Content-Length: 0\r\n\r\n");
    // The second proxy expects credentials in the very first request and sends no challenge, so
    // they can only come from the shared cache.
    world.sockets.Next().Expects(signed_in).Sends(kEstablished);
    const auto first = world.Socket();
    EXPECT_EQ(AwaitConnect(world, *first), ERR_PROXY_AUTH_REQUESTED);
    first->AuthController()->SupplyCredentials({u"a", u"b"});
    EXPECT_EQ(AwaitConnect(world, *world.Socket()), OK);
    EXPECT_EQ(world.cache.LookupByPath(QURL::FromText("http://proxy:3128/"), "/"), nullptr);  // a site there isn't the proxy
    // The event log never tells them.
    for (const auto& entry : world.log.Entries()) EXPECT_EQ(entry.parameters.find("YTpi"), std::string::npos);
    // Both requests were logged, so the search above had something to look through.
    EXPECT_EQ(world.Logged(NetLogEventType::HTTP_TRANSACTION_SEND_TUNNEL_HEADERS).size(), 2u);
}

TEST(RedirectOnlyHttpStream, TellsTheTimingThatItWasGiven) {
    LoadTimingInfo timing;
    // Without a timing the stream says so by returning false.
    EXPECT_FALSE(RedirectOnlyHttpStream(std::nullopt).GetLoadTimingInfo(timing));
    EXPECT_TRUE(RedirectOnlyHttpStream(LoadTimingInfo{.socket_log_id = 7}).GetLoadTimingInfo(timing));
    EXPECT_EQ(timing.socket_log_id, 7u);
}

}  // namespace
}  // namespace net

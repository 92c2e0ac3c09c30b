/*
 * Runs whole transactions against scripted connections and checks what their user would see. A
 * SessionWorld holds the session and its network: sockets.Next() and NextSSL() add scripts for
 * connections and handshakes in the order in which they will be made, so a script has to be in
 * place before the Fetch that needs it. A Fetch drives one transaction, and Outcome() joins
 * status, body and error in one string. A second Fetch in the same world shows what the session
 * has kept, such as connections, passwords, bad proxies and chosen certificates, and
 * sockets.made() tells whether a connection was used again.
 */
#include <gtest/gtest.h>

#include "net/base/load_flags.h"
#include "net/cert/testing/test_certificates.h"
#include "net/http/session/testing/session_world.h"

namespace net {
namespace {

using namespace std::literals;

// The exact bytes that a plain request must put on the wire; a change in the order or spelling of
// the headers breaks nearly every script below.
const std::string kGet = "GET / HTTP/1.1\r\nHost: 10.0.0.1\r\nConnection: keep-alive\r\n\r\n";
const HttpRequestInfo kRequest = GetRequest("http://10.0.0.1/");

// A 407 carries Proxy-Authenticate, another code WWW-Authenticate. What is passed as more has to
// consist of whole lines with their line ends, because the empty line follows at once, and no
// Content-Length is added for the body.
std::string Refusal(int code, const std::string& more, const std::string& body = "") {
    return "HTTP/1.1 " + std::to_string(code) + " No\r\n" + (code == 407 ? "Proxy" : "WWW") + "-Authenticate: Basic realm=r\r\n" + more +
           "\r\n" + body;
}

TEST(HttpNetworkTransaction, UsesAConnectionAgain) {
    SessionWorld world;
    // Both exchanges are in one script, so the second request has to come over the first
    // connection. The interim 100 must be skipped and not be taken for the answer.
    world.sockets.Next().Expects(kGet).Sends(kHello).Expects(kGet).Sends("HTTP/1.1 100 Go on\r\n\r\n").Sends(kHello);
    for (int i = 0; i < 2; ++i) {
        Fetch fetch(world, kRequest);
        EXPECT_EQ(fetch.Outcome(), "200 hello");
        EXPECT_EQ(fetch.Body(), "");  // also after the end
        // The body has just five bytes, so the count must include the headers.
        EXPECT_GT(fetch.transaction->ReceivedByteCount(), 40);
    }
    EXPECT_EQ(world.sockets.made(), 1u);
}

TEST(HttpNetworkTransaction, LeavesTheConnectionInOrderWhenItIsDropped) {
    // Only an answer whose end is known and soon reached leaves a usable connection. The others
    // are a body of 99999 bytes that stops after five, a server that closes, bytes beyond the
    // stated length, which mustn't become the answer to the next request, and a body that ends
    // only with the connection.
    const struct {
        std::string answer;
        size_t connections;  // of this and the next request
    } cases[] = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", 1},
        {"HTTP/1.1 200 OK\r\nContent-Length: 99999\r\n\r\nhello", 2},
        {"HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 5\r\n\r\nhello", 2},
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhelloHTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nevil", 2},
        {"HTTP/1.1 200 OK\r\n\r\nhello", 2},
    };
    for (const auto& one : cases) {
        SessionWorld world;
        SocketScript& first = world.sockets.Next();
        first.Expects(kGet).Sends(one.answer);
        (one.connections == 1 ? first : world.sockets.Next()).Expects(kGet).Sends(kHello);
        // The Fetch is a temporary, so its transaction is destroyed at the end of this statement,
        // with the body still unread.
        EXPECT_EQ(Fetch(world, kRequest).code(), 200);
        // Gives the dropped transaction's connection time to read the rest of the body before the
        // next request asks for one.
        world.run(1s);
        EXPECT_EQ(Fetch(world, kRequest).Outcome(), "200 hello") << one.answer;
        EXPECT_EQ(world.sockets.made(), one.connections) << one.answer;
    }
}

TEST(HttpNetworkTransaction, SendsHeadersInTheirOrder) {
    // The cases cover, in turn: a fragment that isn't sent, a port that isn't the default and a
    // POST without a body; a caller's own header, which replaces the default one in its place
    // whatever its case; a plain proxy, which gets the whole URL and Proxy-Connection; and a name
    // and password in the URL, which don't go out unasked.
    const struct {
        const char *method, *url;
        int load_flags;
        HttpRequestHeaders::HeaderVector extra;
        const char* proxy;
        std::string sent;
    } cases[] = {
        {"POST", "http://10.0.0.1:81/a?b#c", 0, {}, "", "POST /a?b HTTP/1.1|Host: 10.0.0.1:81|Connection: keep-alive|Content-Length: 0||"},
        {"GET",
         "http://10.0.0.1/",
         LOAD_BYPASS_CACHE,
         {{"connection", "close"}, {"X", "y"}},
         "",
         "GET / HTTP/1.1|Host: 10.0.0.1|Connection: close|Pragma: no-cache|Cache-Control: no-cache|X: y||"},
        {"GET",
         "http://10.0.0.1/",
         LOAD_VALIDATE_CACHE,
         {},
         "10.0.0.9:3128",
         "GET http://10.0.0.1/ HTTP/1.1|Host: 10.0.0.1|Proxy-Connection: keep-alive|Cache-Control: max-age=0||"},
        {"GET", "http://u:p@10.0.0.1/", 0, {}, "", "GET / HTTP/1.1|Host: 10.0.0.1|Connection: keep-alive||"},
    };
    for (const auto& one : cases) {
        SessionWorld world(one.proxy);
        std::string expected;
        // Each | in the table stands for a line end, so || at the end gives the empty line that
        // closes the headers.
        for (const char c : one.sent) expected += c == '|' ? "\r\n" : std::string(1, c);
        world.sockets.Next().Expects(expected).Sends(kHello);
        HttpRequestInfo request = GetRequest(one.url, one.method);
        request.load_flags = one.load_flags;
        for (const auto& [name, value] : one.extra) request.extra_headers.PutHeader(name, value);
        EXPECT_EQ(Fetch(world, request).Outcome(), "200 hello");
    }
}

TEST(HttpNetworkTransaction, SendsAgainWhatMetAClosedConnection) {
    const auto closed = [](SocketScript& script) { script.Closes(); };
    const auto reset = [](SocketScript& script) { script.Fails(ERR_CONNECTION_RESET); };
    // On a connection that was idle a 408 means much the same as a close, so it is met with a
    // resend; on a fresh one it is the answer.
    const auto timed_out = [](SocketScript& script) { script.Sends("HTTP/1.1 408 Late\r\nContent-Length: 0\r\n\r\n"); };
    // Here the headers have reached the caller, so even a reused connection brings no second
    // attempt, and the partial body is followed by the error.
    const auto half = [](SocketScript& script) {
        script.Sends("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhe").Fails(ERR_CONNECTION_RESET);
    };
    const struct {
        std::function<void(SocketScript&)> end;
        std::string on_fresh, on_reused;
    } cases[] = {
        {closed, "ERR_EMPTY_RESPONSE", "200 hello"},
        {reset, "ERR_CONNECTION_RESET", "200 hello"},
        {timed_out, "408 ", "200 hello"},
        {half, "200 he ERR_CONNECTION_RESET", "200 he ERR_CONNECTION_RESET"},
    };
    for (const auto& one : cases)
        for (const bool is_reused : {false, true}) {
            SessionWorld world;
            SocketScript& first = world.sockets.Next();
            // One request that is read to its end puts the connection back into the pool, and the
            // next one then finds it reused.
            if (is_reused) {
                first.Expects(kGet).Sends(kHello);
                Fetch(world, kRequest).Body();
            }
            one.end(first.Expects(kGet));
            // This script is there in each case but stays untouched where no resend is expected; a
            // wrong resend would show as "200 hello".
            world.sockets.Next().Expects(kGet).Sends(kHello);
            EXPECT_EQ(Fetch(world, kRequest).Outcome(), is_reused ? one.on_reused : one.on_fresh);
        }
}

TEST(HttpNetworkTransaction, ConnectsAgainWhenTheNetworkHasChangedMeanwhile) {
    SessionWorld world;
    // Neither of these connects ever finishes, so it takes the address change after one second to
    // bring the request to the third socket.
    for (int i = 0; i < 2; ++i) world.sockets.Next().connect_result = ERR_IO_PENDING;  // the second is tried beside the first
    world.sockets.Next().Expects(kGet).Sends(kHello);
    GetCurrentThreadTaskRunner()->PostDelayedTask([&] { world.notifier.ChangeIPAddress(); }, 1s);
    EXPECT_EQ(Fetch(world, kRequest).Outcome(), "200 hello");
}

// An upload of 40000 bytes that can run a closure while it is being sent, which lets a connection
// break in the middle of the body.
struct WatchedUpload : UploadDataStream {
    WatchedUpload() : UploadDataStream(false, 0) {}
    Closure at_half;

private:
    int DoInitialize() override {
        SetTotalSize(40000);
        return OK;
    }
    int DoRead(std::shared_ptr<IOBuffer> buffer, int length) override {
        // The position is above zero from the second read on, so the closure runs when some of the
        // body has been read, not exactly at the half. The exchange empties it first, and a resend
        // doesn't trigger it again.
        if (Position() > 0 && at_half) std::exchange(at_half, nullptr)();
        length = std::min(length, int(TotalSize() - Position()));
        std::fill_n(buffer->data(), length, 'x');
        return length;
    }
    // There is nothing to rewind here: the bytes are all alike, and the position is kept by the
    // base class.
    void DoReset() override {}
};

TEST(HttpNetworkTransaction, AnOrderNeverArrivesTwice) {
    // POST and PUT differ just where the server may have got the request, wholly or in part: PUT
    // can be repeated and POST can't. If nothing was sent, or a 408 says that the request wasn't
    // handled, both go out again. After an interim 100 neither does, since the server has begun to
    // answer.
    const struct {
        const char* when;
        std::function<void(SocketScript&, WatchedUpload&, const std::string& all)> die;
        std::string of_post, of_put;
    } cases[] = {
        {"before it", [](auto& script, auto&, auto&) { script.Closes(); }, "200 hello", "200 hello"},
        {"at its first byte", [](auto& script, auto&, auto&) { script.write_error = ERR_CONNECTION_RESET; }, "200 hello", "200 hello"},
        {"within it", [](auto& script, auto& upload, auto&) { upload.at_half = [&] { script.write_error = ERR_CONNECTION_ABORTED; }; },
         "ERR_CONNECTION_ABORTED", "200 hello"},
        {"after it", [](auto& script, auto&, auto& all) { script.Expects(all).Closes(); }, "ERR_CONNECTION_CLOSED", "200 hello"},
        {"after a first sign", [](auto& script, auto&, auto& all) { script.Expects(all).Sends("HTTP/1.1 100 Go on\r\n\r\n").Closes(); },
         "ERR_EMPTY_RESPONSE", "ERR_EMPTY_RESPONSE"},
        {"after it was refused", [](auto& script, auto&, auto& all) { script.Expects(all).Sends("HTTP/1.1 408 Late\r\n\r\n").Closes(); },
         "200 hello", "200 hello"},
    };
    for (const auto& one : cases)
        for (const std::string method : {"POST", "PUT"}) {
            SessionWorld world;
            SocketScript& first = world.sockets.Next();
            first.Expects(kGet).Sends(kHello);
            // The connection must have served before, because a close on a fresh one is no reason
            // for a resend.
            Fetch(world, kRequest).Body();
            const std::string all = method + " / HTTP/1.1\r\nHost: 10.0.0.1\r\nConnection: keep-alive\r\nContent-Length: 40000\r\n\r\n" +
                                    std::string(40000, 'x');
            // Lives longer than the Fetch below, since the request holds a mere pointer to it.
            WatchedUpload upload;
            one.die(first, upload, all);
            // Expects the body from its first byte, so a resend has to rewind the upload, also
            // when it broke off in the middle.
            world.sockets.Next().Expects(all).Sends(kHello);
            HttpRequestInfo request = GetRequest("http://10.0.0.1/", method);
            request.upload_data_stream = &upload;
            EXPECT_EQ(Fetch(world, request).Outcome(), method == "POST" ? one.of_post : one.of_put) << one.when;
        }
}

/// Its server may end it in this very moment.
TEST(HttpNetworkTransaction, AnOrderTakesNoConnectionThatWasIdleForLong) {
    // After 100ms a POST still takes the idle connection, after 2s it makes a new one. The GET
    // takes it even after 2s, because it could be sent again if the server had just closed.
    const struct {
        std::string method;
        dulm::Duration idle;
        size_t connections;
    } cases[] = {{"POST", 100ms, 1}, {"POST", 2s, 2}, {"GET", 2s, 1}};
    for (const auto& one : cases) {
        SessionWorld world;
        const std::string asked = one.method == "GET" ? kGet
                                                      : "POST / HTTP/1.1\r\nHost: 10.0.0.1\r\nConnection: keep-alive\r\n"
                                                        "Content-Length: 0\r\n\r\n";
        SocketScript& first = world.sockets.Next().Expects(kGet).Sends(kHello);
        (one.connections == 1 ? first : world.sockets.Next()).Expects(asked).Sends(kHello);
        Fetch(world, kRequest).Body();
        world.run(one.idle);
        EXPECT_EQ(Fetch(world, GetRequest("http://10.0.0.1/", one.method)).Outcome(), "200 hello");
        EXPECT_EQ(world.sockets.made(), one.connections) << one.method;
    }
}

TEST(HttpNetworkTransaction, SignsInOnTheSameConnectionIfItCan) {
    const std::string signed_in = "GET / HTTP/1.1\r\nHost: 10.0.0.1\r\nConnection: keep-alive\r\nAuthorization: Basic YTpi\r\n\r\n";
    std::string endless;
    // Each chunk is 0x400, that is 1024 bytes, and 300 of them make 307200. The final chunk of
    // size zero is left out, so the body never comes to its end.
    for (int i = 0; i < 300; ++i) endless += "400\r\n" + std::string(1024, 'x') + "\r\n";
    // The same connection serves only if the whole refusal can be read within reason, as with the
    // 3000 bytes of the first case. In the last one just 16 of 3000 bytes arrive, so the
    // transaction has to stop waiting and connect anew.
    const struct {
        std::string refusal;
        size_t connections;
    } cases[] = {
        {Refusal(401, "Content-Length: 3000\r\n", std::string(3000, 'x')), 1},
        {Refusal(401, "Content-Length: 3\r\nConnection: close\r\n", "abc"), 2},
        {Refusal(401, "", "abc"), 2},
        {Refusal(401, "Transfer-Encoding: chunked\r\n", endless), 2},
        {Refusal(401, "Content-Length: 3000\r\n", "and then nothing"), 2},
    };
    for (const auto& one : cases) {
        SessionWorld world;
        SocketScript& first = world.sockets.Next();
        first.Expects(kGet).Sends(one.refusal);
        (one.connections == 1 ? first : world.sockets.Next()).Expects(signed_in).Sends(kHello);
        Fetch fetch(world, kRequest);
        EXPECT_EQ(fetch.code(), 401);
        EXPECT_EQ(fetch.response().auth_challenge->realm, "r");
        // The transaction is the same as before: signing in restarts it, with or without the old
        // connection.
        EXPECT_EQ(fetch.SignIn(u"a", u"b"), OK);
        EXPECT_EQ(fetch.Outcome(), "200 hello") << one.refusal.substr(0, 100);
        EXPECT_TRUE(fetch.response().sent_http_auth);
        EXPECT_TRUE(fetch.response().network_used);
        EXPECT_EQ(world.sockets.made(), one.connections) << one.refusal.substr(0, 100);
        // The next request signs in from the start.
        world.sockets[one.connections - 1].Expects(signed_in).Sends(kHello);
        // The script of the connection that served last was extended just before, so this request
        // needs neither a new socket nor a first refusal.
        EXPECT_EQ(Fetch(world, kRequest).Outcome(), "200 hello");
        // What goes into the log may be stored or passed on, so the credentials mustn't turn up in
        // any entry.
        for (const auto& entry : world.log.Entries()) EXPECT_EQ(entry.parameters.find("YTpi"), std::string::npos);
    }
}

TEST(HttpNetworkTransaction, AnOrderIsntSignedInWhereItsBodyWasRefused) {
    SessionWorld world;
    // The head stops before the empty line, so that Authorization can be added behind it in the
    // second script.
    const std::string head = "POST / HTTP/1.1\r\nHost: 10.0.0.1\r\nConnection: keep-alive\r\nContent-Length: 40000\r\n", body(40000, 'x');
    world.sockets.Next().Expects(head + "\r\n" + body).Sends(Refusal(401, "Content-Length: 4\r\n", "page"));  // and closes when it likes
    // A GET with such a short refusal would stay on its connection. For a POST with a body a
    // second one is expected, and the upload starts from its beginning there.
    world.sockets.Next().Expects(head + "Authorization: Basic YTpi\r\n\r\n" + body).Sends(kHello);
    WatchedUpload upload;
    HttpRequestInfo request = GetRequest("http://10.0.0.1/", "POST");
    request.upload_data_stream = &upload;
    Fetch fetch(world, request);
    EXPECT_EQ(fetch.code(), 401);
    EXPECT_EQ(fetch.SignIn(u"a", u"b"), OK);
    EXPECT_EQ(fetch.Outcome(), "200 hello");
}

TEST(HttpNetworkTransaction, TakesNoChallengeForAProxyWithoutOne) {
    SessionWorld world;
    // Without a proxy a 407 comes from the server itself. Were it taken as a challenge, the user
    // would be asked for a proxy's password on behalf of a server.
    world.sockets.Next().Expects(kGet).Sends(Refusal(407, "Content-Length: 0\r\n"));
    EXPECT_EQ(Fetch(world, kRequest).result, ERR_UNEXPECTED_PROXY_AUTH);
}

// ---- Through proxies

const std::string kConnect = "CONNECT b:443 HTTP/1.1\r\nHost: b\r\nProxy-Connection: keep-alive\r\n";

TEST(HttpNetworkTransaction, GetsThroughATunnelThatWantsAPassword) {
    // Whether the proxy keeps the connection or announces its end, the second CONNECT goes on in
    // the same script.
    for (const bool keeps_alive : {true, false}) {
        SessionWorld world("10.0.0.9:3128");
        world.sockets.Next()
            .Expects(kConnect + "\r\n")
            .Sends(Refusal(407, keeps_alive ? "Content-Length: 4\r\n" : "Connection: close\r\n", "page"))
            .Expects(kConnect + "Proxy-Authorization: Basic YTpi\r\n\r\n")
            .Sends("HTTP/1.1 200 Go on\r\n\r\n")
            .Expects(kGetB)
            .Sends(kHello);
        Fetch fetch(world, GetRequest("https://b/"));
        EXPECT_EQ(fetch.code(), 407);
        // The user has to be told that the proxy asks and not the server b.
        EXPECT_EQ(fetch.response().auth_challenge->challenger.Text(), "10.0.0.9:3128");
        EXPECT_EQ(fetch.SignIn(u"a", u"b"), OK);
        EXPECT_EQ(fetch.Outcome(), "200 hello");
        EXPECT_TRUE(fetch.response().through_proxy);
        // TLS runs inside the tunnel and must check the server's name, not the proxy's.
        EXPECT_EQ(world.sockets.ssl(0).host_and_port.Text(), "b:443");
    }
}

TEST(HttpNetworkTransaction, NeverShowsAProxysPageAsTheServers) {
    SessionWorld world("10.0.0.9:3128");
    world.sockets.Next().Expects(kConnect + "\r\n").Sends(Refusal(407, "Content-Length: 4\r\n", "evil"));
    Fetch fetch(world, GetRequest("https://b/"));
    // The two spaces enclose an empty body: status and challenge are shown, but reading gives an
    // error instead of the page. Under an https URL the proxy's text would pass for the server's.
    EXPECT_EQ(fetch.Outcome(), "407  ERR_TUNNEL_CONNECTION_FAILED");
}

TEST(HttpNetworkTransaction, ShowsWhereASecureProxySendsTheUser) {
    SessionWorld world("https://10.0.0.9:3128");
    world.sockets.Next().Expects(kConnect + "\r\n").Sends("HTTP/1.1 302 Go\r\nLocation: http://login/\r\nContent-Length: 4\r\n\r\npage");
    Fetch fetch(world, GetRequest("https://b/"));
    // The redirect gets through with its Location, but the body stays empty, so the proxy's "page"
    // isn't shown as content of b.
    EXPECT_EQ(fetch.Outcome(), "302 ");
    std::string location;
    EXPECT_TRUE(fetch.response().headers->IsRedirect(&location));
    EXPECT_EQ(location, "http://login/");
}

TEST(HttpNetworkTransaction, TellsTheProxysWishesAndFaultsFromTheServers) {
    // With http the proxy sees the request itself, with https it has to make a tunnel; what goes
    // wrong in the proxy's own handshake must look the same in both.
    for (const char* url : {"http://b/", "https://b/"}) {
        SessionWorld world("https://10.0.0.9:3128");
        SSLScript& tls = world.sockets.NextSSL();
        tls.connect_result = ERR_SSL_CLIENT_AUTH_CERT_NEEDED;
        tls.cert_request.host_and_port = {"10.0.0.9", 3128};
        // Belongs to the second handshake with the proxy, the one that follows the answer about
        // the client certificate.
        world.sockets.NextSSL().connect_result = ERR_CERT_DATE_INVALID;
        Fetch fetch(world, GetRequest(url));
        EXPECT_EQ(fetch.result, ERR_SSL_CLIENT_AUTH_CERT_NEEDED);
        EXPECT_TRUE(fetch.response().client_cert_request->is_proxy);
        // Null stands for going on without a certificate, which still sets send_client_cert for
        // the next handshake.
        fetch.Go([&](CompletionCallback callback) { return fetch.transaction->RetryWithClientCert(nullptr, callback); });
        EXPECT_TRUE(world.sockets.ssl(1).settings.send_client_cert);
        // The error isn't ERR_CERT_DATE_INVALID, as it would be for a server, so a caller can tell
        // whose certificate is bad.
        EXPECT_EQ(fetch.result, ERR_PROXY_CERTIFICATE_INVALID);
    }
}

// Makes a plain HTTP stream, which is enough to send the handshake and read its answer.
struct BasicCreator : WebSocketStreamCreator {
    std::unique_ptr<HttpStreamBase> CreateBasicStream(std::unique_ptr<ClientSocketHandle> connection, bool using_proxy) override {
        return std::make_unique<BasicHttpStream>(std::move(connection), using_proxy);
    }
};

TEST(HttpNetworkTransaction, WebSocketsSignInToProxiesToo) {
    SessionWorld world("10.0.0.9:3128");
    // Although the URL isn't secure, a tunnel is made for it, unlike for http. Port 80 is named in
    // Host here, while kConnect leaves out 443.
    const std::string connect = "CONNECT b:80 HTTP/1.1\r\nHost: b:80\r\nProxy-Connection: keep-alive\r\n";
    world.sockets.Next()
        .Expects(connect + "\r\n")
        .Sends(Refusal(407, "Content-Length: 0\r\n"))
        .Expects(connect + "Proxy-Authorization: Basic YTpi\r\n\r\n")
        .Sends("HTTP/1.1 200 Go on\r\n\r\n")
        .Expects(kGetB)
        .Sends("HTTP/1.1 101 Switch\r\n\r\n");
    // Declared before the Fetch, because the transaction keeps only a pointer to it.
    BasicCreator creator;
    // Made without a request, so that the stream maker can be set before Start.
    Fetch fetch(world);
    fetch.request = GetRequest("ws://b/");
    fetch.transaction->SetWebSocketStreamMaker(&creator);
    // A challenge counts as a response and not as a failure, hence OK along with code 407.
    EXPECT_EQ(fetch.Start(), OK);
    EXPECT_EQ(fetch.code(), 407);
    EXPECT_EQ(fetch.SignIn(u"a", u"b"), OK);
    EXPECT_EQ(fetch.code(), 101);
}

TEST(HttpNetworkTransaction, GoesOnToTheNextProxy) {
    // The first two sockets stand for the two proxies that refuse, the third for the direct
    // connection.
    SessionWorld world("10.0.0.8:1;socks5://10.0.0.9:1080;direct://");
    world.sockets.Next().connect_result = ERR_CONNECTION_REFUSED;
    world.sockets.Next().connect_result = ERR_CONNECTION_REFUSED;
    world.sockets.Next().Expects(kGet).Sends(kHello).Expects(kGet).Sends(kHello);
    EXPECT_EQ(Fetch(world, kRequest).Outcome(), "200 hello");
    EXPECT_EQ(Fetch(world, kRequest).Outcome(), "200 hello");  // they are known to be bad now
    // One socket for each entry of the proxy list: if the second request had tried the bad proxies
    // again, there would be more.
    EXPECT_EQ(world.sockets.made(), 3u);
}

// ---- With TLS

TEST(HttpNetworkTransaction, AsksWhetherToTrustABadCertificate) {
    const TestCertificate authority = MakeTestAuthority("Authority");
    SessionWorld world;
    for (int i = 0; i < 2; ++i) {
        SSLScript& tls = world.sockets.NextSSL();
        tls.connect_result = ERR_CERT_DATE_INVALID;
        tls.info.cert = MakeTestChain({MakeTestServerCertificate("b", authority)});
        tls.info.cert_status = CERT_STATUS_DATE_INVALID;
    }
    // The certificate and its bad status stay the same, but this handshake succeeds, as it does
    // once the certificate has been allowed.
    world.sockets.ssl(1).connect_result = OK;
    world.resolver.hosts["b"] = {"10.0.0.1"};
    // Has no script, because the first handshake fails before a request can be sent.
    world.sockets.Next();
    world.sockets.Next().Expects(kGetB).Sends(kHello);
    Fetch fetch(world, GetRequest("https://b/"));
    EXPECT_EQ(fetch.result, ERR_CERT_DATE_INVALID);
    EXPECT_EQ(fetch.response().ssl_info.cert_status, unsigned(CERT_STATUS_DATE_INVALID));
    fetch.Go([&](CompletionCallback callback) { return fetch.transaction->RetryIgnoringError(callback); });
    EXPECT_EQ(fetch.Outcome(), "200 hello");
    // What was accepted for this transaction counts for no other, though its connection could serve again.
    world.sockets.NextSSL().connect_result = ERR_CERT_DATE_INVALID;
    // Reads to the end, so that the connection is free before the next transaction looks for one.
    EXPECT_EQ(fetch.Body(), "");
    EXPECT_EQ(Fetch(world, GetRequest("https://b/")).result, ERR_CERT_DATE_INVALID);
    // The exception is kept in the settings of the one transaction: one certificate in its second
    // handshake, none in the handshake of the next.
    EXPECT_EQ(world.sockets.ssl(1).settings.allowed_bad_certs.size(), 1u);
    EXPECT_EQ(world.sockets.ssl(2).settings.allowed_bad_certs.size(), 0u);
}

TEST(HttpNetworkTransaction, SharesNoConnectionWithWhoTakesAnyCertificate) {
    for (const char* proxy : {"", "https://10.0.0.9:3128"}) {
        SessionWorld world(proxy);
        world.resolver.hosts["b"] = {"10.0.0.1"};
        const bool is_direct = !*proxy;
        const std::string target = is_direct ? "/" : "http://b/";
        // Two sets of scripts are ready, but the second request must fail in its handshake. If it
        // shared the first connection, it would succeed without noticing the bad certificate.
        for (int i = 0; i < 2; ++i) {
            world.sockets.NextSSL().connect_result = ERR_CERT_DATE_INVALID;
            world.sockets.Next()
                .Expects("GET " + target + " HTTP/1.1\r\nHost: b\r\n" + (is_direct ? "" : "Proxy-") + "Connection: keep-alive\r\n\r\n")
                .Sends(kHello);
        }
        HttpRequestInfo careless = GetRequest(is_direct ? "https://b/" : "http://b/");
        careless.load_flags = LOAD_IGNORE_ALL_CERT_ERRORS;
        EXPECT_EQ(Fetch(world, careless).Outcome(), "200 hello");
        // The same URL, but without the flag that ignores certificate errors.
        EXPECT_EQ(Fetch(world, GetRequest(careless.url.SpecOrEmpty())).result,
                  is_direct ? ERR_CERT_DATE_INVALID : ERR_PROXY_CERTIFICATE_INVALID);
    }
}

TEST(HttpNetworkTransaction, TriesOlderTLSAsFarAsItMay) {
    // A reset with kTLS10 as the minimum runs through the whole ladder: 303, once more 303 as the
    // free attempt, then 302 and 301, where the minimum stops it. A protocol error gets no free
    // attempt and goes straight to 302. If the server then calls the fallback inappropriate, the
    // first error is reported.
    const struct {
        uint16_t min_version;
        std::vector<int> errors;  // of the handshakes, the last one again and again
        std::string tried;        // the highest version, in turn
        int result;
    } cases[] = {
        {kTLS10, {ERR_CONNECTION_RESET}, "303 303 302 301", ERR_CONNECTION_RESET},
        {kTLS12, {ERR_CONNECTION_RESET}, "303 303", ERR_CONNECTION_RESET},
        {kTLS12, {ERR_CONNECTION_CLOSED, OK}, "303 303", OK},
        {kTLS10, {ERR_SSL_PROTOCOL_ERROR, ERR_SSL_INAPPROPRIATE_FALLBACK}, "303 302", ERR_SSL_PROTOCOL_ERROR},
        {kTLS10, {ERR_CONNECTION_REFUSED}, "303", ERR_CONNECTION_REFUSED},
        {kTLS10, {ERR_SSL_PROTOCOL_ERROR, OK}, "303 302", OK},
    };
    for (const auto& one : cases) {
        SessionWorld world;
        SSLSettings settings;
        settings.min_version = one.min_version;
        world.settings.ssl_config_service = std::make_shared<DefaultSSLSettingsService>(settings);
        world.resolver.hosts["b"] = {"10.0.0.1"};
        // Six are more than the longest case needs, which makes four handshakes.
        for (size_t i = 0; i < 6; ++i) {
            world.sockets.Next().Expects(kGetB).Sends(kHello);
            // The index stops at the last entry: {ERR_CONNECTION_CLOSED, OK} gives the error to
            // handshake 0 and OK to all later ones.
            world.sockets.NextSSL().connect_result = one.errors[std::min(i, one.errors.size() - 1)];
        }
        EXPECT_EQ(Fetch(world, GetRequest("https://b/")).result, one.result);
        std::string tried;
        for (size_t i = 0; i < world.sockets.ssl_made(); ++i) {
            const SSLSettings& used = world.sockets.ssl(i).settings;
            char text[8];
            // In hex the versions read as in the table, such as 303 for TLS 1.2.
            std::snprintf(text, sizeof text, "%x", used.max_version);
            tried += (i ? " " : "") + std::string(text);
        }
        EXPECT_EQ(tried, one.tried);
    }
}

TEST(HttpNetworkTransaction, RemembersWhoTheUserWantsToBe) {
    SessionWorld world;
    world.resolver.hosts["b"] = {"10.0.0.1"};
    for (int i = 0; i < 4; ++i) {
        SSLScript& tls = world.sockets.NextSSL();
        // Handshakes 0 and 2 ask for a certificate and fail; 1 and 3 follow them with the answer
        // and carry the requests.
        if (i == 0 || i == 2) tls.connect_result = ERR_SSL_CLIENT_AUTH_CERT_NEEDED;
        tls.cert_request.host_and_port = {"b", 443};
        SocketScript& server = world.sockets.Next();
        if (i % 2) server.Expects(kGetB).Sends(kHello);
    }
    Fetch first(world, GetRequest("https://b/"));
    EXPECT_EQ(first.result, ERR_SSL_CLIENT_AUTH_CERT_NEEDED);
    EXPECT_EQ(first.response().client_cert_request->host_and_port.Text(), "b:443");
    first.Go([&](CompletionCallback callback) { return first.transaction->RetryWithClientCert(nullptr, callback); });
    EXPECT_EQ(first.Outcome(), "200 hello");
    // Otherwise the second request would go over the open connection, without a handshake in which
    // the server could ask.
    world.session().CloseIdleConnections();
    EXPECT_EQ(Fetch(world, GetRequest("https://b/")).Outcome(), "200 hello");  // nobody is asked again
    // Handshake 2 asked again and was answered from the session's cache: the choice to send no
    // certificate is remembered like a certificate.
    EXPECT_TRUE(world.sockets.ssl(3).settings.send_client_cert);
}

}  // namespace
}  // namespace net

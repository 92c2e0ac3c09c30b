/*
 * Runs whole fetches through a session against scripted sockets, where AnsweringPeer plays the
 * server or the proxy. Scripts are queued before the fetch that needs them: NextHttp2 for the TLS
 * side of a connection, sockets.Next or sockets.prepare for its bytes. The peer looks for new
 * frames on a timer, so answers come only while the world runs. Most of the cases are about
 * connections that end early: which requests may go out again, on which connection, and when to
 * give up.
 */
#include <gtest/gtest.h>

#include "net/base/load_flags.h"
#include "net/http/session/testing/session_world.h"
#include "net/spdy/session/testing/spdy_peer.h"

// Transactions whose server, or proxy, speaks HTTP/2.

namespace net {
namespace {

using namespace std::literals;

/// Answers each request, by its stream and its headers as text, with the frames that it is told.
class AnsweringPeer {
public:
    using Answer = std::function<std::string(const std::string& stream, const std::string& frame)>;
    AnsweringPeer(SocketScript& socket, Answer answer) : peer_(socket), answer_(std::move(answer)) {
        // The timer holds the address of this object, so a peer must not move. That is why the
        // tests keep peers as locals, in a std::list or in an optional that is filled in place.
        timer_.Start(1ms, [this] { AnswerAll(); });
    }
    std::string all;  // that has come

private:
    void AnswerAll() {
        const std::string received = peer_.Received();
        all += received;
        std::istringstream lines(received);
        std::string frame;
        for (std::string line; std::getline(lines, line);) {
            // A frame is a line without indentation and the indented header lines after it. A new
            // frame therefore ends the one before. The first time there is none, and AnswerOne
            // drops the empty text.
            if (!line.starts_with(' ')) AnswerOne(std::exchange(frame, ""));
            frame += line + "\n";
        }
        // No further line ends the last frame.
        AnswerOne(frame);
    }
    void AnswerOne(const std::string& frame) {
        const size_t stream = frame.find(" stream=");
        if (stream == frame.npos || !(frame.starts_with("HEADERS") || frame.starts_with("DATA"))) return;
        // The space before the word stays in the text, so that it can be put right behind a
        // frame's name. From "HEADERS stream=3 fin" the answer gets " stream=3": the search for
        // the end begins one further on, past that space.
        const std::string answer = answer_(frame.substr(stream, frame.find_first_of(" \n", stream + 1) - stream), frame);
        if (!answer.empty()) peer_.Send(answer);
    }
    SpdyPeer peer_;
    const Answer answer_;
    RepeatingTimer timer_;
};

// The fin on the DATA frame ends the stream. For " stream=1" and "x" this gives HEADERS with
// status 200 on stream 1 and then DATA with x, so a fetch reads "200 x".
std::string Page(const std::string& stream, const std::string& text) {
    return "HEADERS" + stream + "\n    :status: 200\nDATA" + stream + " fin data=" + text + "\n";
}

struct Http2World : SessionWorld {
    explicit Http2World(std::string_view proxies = "", int seed = 0) : SessionWorld(proxies, seed) {
        // Both protocols are offered, so it is the script of each connection that decides. One
        // without NextHttp2 can still come out as HTTP/1.1.
        settings.next_protocols = {kProtocolHTTP11, kProtocolHTTP2};
        resolver.hosts["b"] = {"10.0.0.1"};
    }
    SSLScript& NextHttp2() {
        SSLScript& script = sockets.NextSSL();
        AgreeOn(script, kProtocolHTTP2, "DNS:b");
        return script;
    }
};

TEST(Http2, AsksAgainWhatAServerThatGoesAwayHasNotTaken) {
    Http2World world;
    world.NextHttp2();
    world.NextHttp2();
    AnsweringPeer first(world.sockets.Next(), [](const std::string& stream, const std::string&) {
        // The requests of a client have odd streams: 1, 3 and 5. The server keeps still until the
        // third has come, then answers the first and says that it took nothing above 1. Streams 3
        // and 5 must go to the second server.
        return stream == " stream=5" ? Page(" stream=1", "first") + "GOAWAY last=1 status=NO_ERROR\n" : "";
    });
    AnsweringPeer second(world.sockets.Next(), [](const std::string& stream, const std::string&) { return Page(stream, "second"); });
    // The callbacks write into their Fetch by reference, and a list never moves what it holds.
    std::list<Fetch> fetches;
    for (const char* url : {"https://b/1", "https://b/2", "https://b/3"}) {
        Fetch& fetch = fetches.emplace_back(world);
        fetch.request = GetRequest(url);
        fetch.result = fetch.transaction->Start(&fetch.request, [&](int result) { fetch.result = result; }, {});
        // Gives the first connection time to stand, so that the later requests join it instead of
        // opening their own.
        world.run(100ms);
    }
    std::string outcomes;
    for (Fetch& fetch : fetches) outcomes += fetch.Outcome() + "\n";
    EXPECT_EQ(outcomes, "200 first\n200 second\n200 second\n");
}

// A POST may be sent again only if the server surely did not act on it. That holds when its stream
// 3 lies above the last one taken, or is itself refused. With last=3, a closed connection or an
// unanswered ping nobody can tell, so the POST fails with the error while a GET is simply
// repeated.
TEST(Http2, AnOrderNeverArrivesTwice) {
    const struct {
        std::string answer;  // to the request
        std::function<void(Http2World&)> happens;
        std::string of_post;  // a GET goes out again each time
    } cases[] = {
        {"GOAWAY last=1 status=NO_ERROR\n", nullptr, "200 again"},
        {"GOAWAY last=1 status=PROTOCOL_ERROR\n", nullptr, "200 again"},
        {"RST_STREAM stream=3 status=REFUSED_STREAM\n", nullptr, "200 again"},
        {"RST_STREAM stream=3 status=HTTP_1_1_REQUIRED\n", nullptr, "200 again"},
        {"GOAWAY last=3 status=HTTP_1_1_REQUIRED\n", nullptr, "ERR_HTTP_1_1_REQUIRED"},
        {"", [](Http2World& world) { world.sockets[0].Closes(); }, "ERR_CONNECTION_CLOSED"},
        {"", [](Http2World& world) { world.notifier.ChangeIPAddress(); }, "ERR_SPDY_PING_FAILED"},
        {"", [](Http2World&) {}, "ERR_SPDY_PING_FAILED"},  // after a silence, the request asks whether anybody is there
    };
    for (const auto& one : cases)
        for (const std::string method : {"GET", "POST"}) {
            Http2World world;
            world.NextHttp2();
            // After such an answer the next connection has to speak HTTP/1.1, so it gets no HTTP/2
            // script and its socket holds a plain response.
            const bool wants_http11 = one.answer.find("HTTP_1_1") != one.answer.npos;
            if (!wants_http11) world.NextHttp2();
            AnsweringPeer first(world.sockets.Next(), [&](const std::string& stream, const std::string&) {
                // Stream 1 is the fetch that sets up the session, 3 is the one under test. A
                // refused stream need not end the session, so the second try may also come here,
                // as stream 5.
                return stream == " stream=1" ? Page(stream, "first") : stream == " stream=3" ? one.answer : Page(stream, "again");
            });
            SocketScript& other = world.sockets.Next();
            std::optional<AnsweringPeer> second;
            if (wants_http11)
                other.Sends("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nagain");
            else
                second.emplace(other, [](const std::string& stream, const std::string&) { return Page(stream, "again"); });
            EXPECT_EQ(Fetch(world, GetRequest("https://b/")).Outcome(), "200 first");
            // So long a silence puts the connection in doubt. The last cases count on it: the next
            // request sends a ping, and none of them answers it.
            world.run(11s);
            Fetch fetch(world);
            fetch.request = GetRequest("https://b/", method);
            fetch.result = fetch.transaction->Start(&fetch.request, [&](int result) { fetch.result = result; }, {});
            world.run(100ms);
            // By now the request is on its way, so the server may have seen it before the trouble
            // starts.
            if (one.happens) one.happens(world);
            world.run(30s);
            EXPECT_EQ(fetch.Outcome(), method == "GET" ? "200 again" : one.of_post) << one.answer;
        }
}

// Each server serves two requests and sends the others away, so 30 requests need 15 connections
// and the last ones are turned back many times. If each of those counted as a failed try, they
// would run into the limit that AServerThatTakesNothingIsSoonLeftAlone checks.
TEST(Http2, WaitingForATurnIsNoFailedTry) {
    Http2World world;
    for (int i = 0; i < 200; ++i) world.NextHttp2();
    std::list<AnsweringPeer> servers;  // that take two requests each
    world.sockets.prepare = [&](SocketScript& socket) {
        servers.emplace_back(socket, [](const std::string& stream, const std::string&) {
            // The GOAWAY comes first, so no new request joins this session, while streams 1 and 3
            // are within last=3 and still get their pages.
            return stream == " stream=3" ? "GOAWAY last=3 status=NO_ERROR\n" + Page(" stream=1", "x") + Page(stream, "x") : "";
        });
    };
    std::list<Fetch> fetches;
    for (int i = 0; i < 30; ++i) {
        Fetch& fetch = fetches.emplace_back(world);
        fetch.request = GetRequest("https://b/");
        fetch.result = fetch.transaction->Start(&fetch.request, [&](int result) { fetch.result = result; }, {});
    }
    world.run(10s);
    for (Fetch& fetch : fetches) EXPECT_EQ(fetch.Outcome(), "200 x");
}

/// Such as those that a server accepted before it was started anew.
TEST(Http2, ASpareConnectionThatTheServerGivesUpIsNoFailedTry) {
    Http2World world;
    for (int i = 0; i < 6; ++i) world.NextHttp2();
    // The first five servers leave before any request has come. The sixth script and the sixth
    // socket are for the connection that finally serves one.
    for (int i = 0; i < 5; ++i) SpdyPeer(world.sockets.Next()).Send("GOAWAY last=0 status=NO_ERROR\n");
    AnsweringPeer anew(world.sockets.Next(), [](const std::string& stream, const std::string&) { return Page(stream, "x"); });
    world.session().http_stream_factory().Preconnect(5, GetRequest("https://b/"), LOW, world.settings.ssl_config_service->GetSSLSettings(),
                                                     {});
    world.run(1s);
    // All five spare connections were really made, so the fetch below starts with nothing but lost
    // ones behind it.
    EXPECT_EQ(world.sockets.made(), 5u);
    EXPECT_EQ(Fetch(world, GetRequest("https://b/")).Outcome(), "200 x");
}

/// Such as those to a server that ends them after a second.
TEST(Http2, SpareConnectionsThatHaveEndedMeanwhileStopNobody) {
    // The seed sets the pace at which the farewell and the end arrive, so each run lets the
    // requests meet the dying connections at other moments.
    for (const int seed : {1, 2, 3, 4, 5}) {
        Http2World world("", seed);
        for (int i = 0; i < 12; ++i) world.NextHttp2();
        for (int i = 0; i < 6; ++i) {
            SocketScript& socket = world.sockets.Next();
            socket.pace = SocketScript::kBySeed;
            SpdyPeer(socket).Send("SETTINGS\nGOAWAY last=0 status=NO_ERROR\n");
            socket.Closes();
            // Writing fails as well, so a request may learn of the end by sending and not only by
            // reading.
            socket.write_error = ERR_CONNECTION_RESET;
        }
        std::list<AnsweringPeer> servers;
        world.sockets.prepare = [&](SocketScript& socket) {
            servers.emplace_back(socket, [](const std::string& stream, const std::string&) { return Page(stream, "x"); });
        };
        world.session().http_stream_factory().Preconnect(6, GetRequest("https://b/"), LOW,
                                                         world.settings.ssl_config_service->GetSSLSettings(), {});
        world.run(1s);
        std::list<Fetch> fetches;
        for (int i = 0; i < 20; ++i) {
            Fetch& fetch = fetches.emplace_back(world);
            fetch.request = GetRequest("https://b/");
            fetch.result = fetch.transaction->Start(&fetch.request, [&](int result) { fetch.result = result; }, {});
        }
        world.run(10s);
        for (Fetch& fetch : fetches) EXPECT_EQ(fetch.Outcome(), "200 x") << seed;
    }
}

// The body "half" has four bytes, so a length of 4 fits and 8 does not; the bytes are still
// delivered before the error. For HEAD the length tells what a GET would bring, so it is not held
// against the body. Without a length, fin alone marks the end.
TEST(Http2, AnAnswerThatEndsTooSoonIsNone) {
    const struct {
        std::string method, headers, outcome;
    } cases[] = {
        {"GET", "    content-length: 4\n", "200 half"},
        {"GET", "    content-length: 8\n", "200 half ERR_CONTENT_LENGTH_MISMATCH"},
        {"HEAD", "    content-length: 8\n", "200 half"},
        {"GET", "", "200 half"},
    };
    for (const auto& one : cases) {
        Http2World world;
        world.NextHttp2();
        AnsweringPeer server(world.sockets.Next(), [&](const std::string& stream, const std::string&) {
            return "HEADERS" + stream + "\n    :status: 200\n" + one.headers + "DATA" + stream + " fin data=half\n";
        });
        EXPECT_EQ(Fetch(world, GetRequest("https://b/", one.method)).Outcome(), one.outcome) << one.method << one.headers;
    }
}

TEST(Http2, AServerThatTakesNothingIsSoonLeftAlone) {
    Http2World world;
    for (int i = 0; i < 20; ++i) {
        world.NextHttp2();
        // This is the highest number a stream can have, so the server claims to have refused
        // nothing and yet takes nothing new. All twenty servers do so; a client without a limit
        // would use them all up, and this one has to stop after four at most.
        SpdyPeer(world.sockets.Next()).Send("GOAWAY last=2147483647 status=NO_ERROR\n");
    }
    EXPECT_LT(Fetch(world, GetRequest("https://b/")).result, 0);
    EXPECT_LE(world.sockets.made(), 4u);
}

// Without a proxy the bad certificate is the server's; with one, the request is plain http and the
// certificate is the proxy's. The two careless fetches may share a connection. The strict one must
// open its own and fail on the certificate: "200 hello" would mean that it had slipped into their
// session.
TEST(Http2, SharesNoSessionWithWhoTakesAnyCertificate) {
    for (const char* proxy : {"", "https://10.0.0.9:3128"}) {
        Http2World world(proxy);
        std::list<AnsweringPeer> servers;
        for (int i = 0; i < 2; ++i) {
            world.NextHttp2().connect_result = ERR_CERT_DATE_INVALID;
            servers.emplace_back(world.sockets.Next(), [](const std::string& stream, const std::string&) { return Page(stream, "hello"); });
        }
        HttpRequestInfo careless = GetRequest(*proxy ? "http://b/" : "https://b/");
        careless.load_flags = LOAD_IGNORE_ALL_CERT_ERRORS;
        EXPECT_EQ(Fetch(world, careless).Outcome(), "200 hello");
        EXPECT_EQ(Fetch(world, careless).Outcome(), "200 hello");
        EXPECT_EQ(world.sockets.made(), 1u);
        EXPECT_EQ(Fetch(world, GetRequest(careless.url.SpecOrEmpty())).result,
                  *proxy ? ERR_PROXY_CERTIFICATE_INVALID : ERR_CERT_DATE_INVALID);
    }
}

TEST(Http2, ReachesAServerThroughATunnelInASession) {
    const struct {
        std::string answer, outcome;
    } cases[] = {
        {"    :status: 200\n", "200 hello"},
        {"    :status: 407\n    proxy-authenticate: Basic realm=r\n    x: evil\n", "200 hello"},
        {"    :status: 302\n    location: https://c/\n", "302 "},
        {"    :status: 502\n", "ERR_TUNNEL_CONNECTION_FAILED"},
    };
    for (const auto& one : cases) {
        Http2World world("https://10.0.0.9:3128");
        world.NextHttp2();
        AnsweringPeer proxy(world.sockets.Next(), [&](const std::string& stream, const std::string& frame) {
            // The credentials that SignIn gives below, as the Basic scheme writes them. Once they
            // are there the tunnel opens, whatever the case says.
            const bool knows_us = frame.find("proxy-authorization: Basic YTpi\n") != std::string::npos;
            if (frame.starts_with("HEADERS")) return "HEADERS" + stream + "\n" + (knows_us ? "    :status: 200\n" : one.answer);
            // Inside the tunnel the server speaks HTTP/1.1. Spaces and line ends are written with
            // percent signs, since bare ones would split the text of the frame.
            return "DATA" + stream + " data=HTTP/1.1%20200%20OK%0D%0AContent-Length:%205%0D%0A%0D%0Ahello\n";
        });
        Fetch fetch(world, GetRequest("https://b/"));
        if (fetch.result == OK && fetch.code() == 407) {
            EXPECT_FALSE(fetch.response().headers->HasHeaderNamed("x"));  // which the proxy has no business to say
            fetch.SignIn(u"a", u"b");
        }
        EXPECT_EQ(fetch.Outcome(), one.outcome);
        // The CONNECT that was turned away and the one with credentials go over the same session
        // to the proxy.
        EXPECT_EQ(world.sockets.made(), 1u);
        EXPECT_NE(proxy.all.find(":authority: b:443\n    :method: CONNECT\n"), std::string::npos) << proxy.all;
        // The request itself may leave only when the tunnel stands. After the 302 and the 502 the
        // proxy must not have seen it.
        EXPECT_EQ(proxy.all.find("/1.1%0D%0AHost:%20b") != std::string::npos, one.outcome == "200 hello") << proxy.all;
    }
}

TEST(Http2, AsksForATunnelAgainWhenTheProxyGoesAway) {
    Http2World world("https://10.0.0.9:3128");
    world.NextHttp2();
    world.NextHttp2();
    // last=0 says that not even the CONNECT on stream 1 was taken, so it may be sent again to the
    // second proxy connection.
    AnsweringPeer first(world.sockets.Next(),
                        [](const std::string&, const std::string&) { return std::string("GOAWAY last=0 status=NO_ERROR\n"); });
    AnsweringPeer second(world.sockets.Next(), [](const std::string& stream, const std::string& frame) {
        if (frame.starts_with("HEADERS")) return "HEADERS" + stream + "\n    :status: 200\n";
        return "DATA" + stream + " data=HTTP/1.1%20200%20OK%0D%0AContent-Length:%205%0D%0A%0D%0Ahello\n";
    });
    EXPECT_EQ(Fetch(world, GetRequest("https://b/")).Outcome(), "200 hello");
}

// Servers that refuse, go away and hang up, while requests come all the time.
TEST(Http2, EveryRequestEndsWithItsOwnAnswer) {
    SetLogListener([](const std::string&) {});  // of what comes for streams that are gone
    int answered = 0, failed = 0;
    for (int seed = 0; seed < dulm::seeds(50); ++seed) {
        Http2World world("", seed);
        for (int i = 0; i < 200; ++i) world.NextHttp2();
        std::list<AnsweringPeer> servers;
        world.sockets.prepare = [&](SocketScript& socket) {
            socket.pace = SocketScript::kBySeed;
            socket.largest_piece = 1 + int(dulm::randomBelow(3000));
            // Takes its socket by reference so as to hang up on it. Only HEADERS get an answer, so
            // each request draws its mood once for each time it arrives.
            servers.emplace_back(socket, [&socket](const std::string& stream, const std::string& frame) -> std::string {
                if (!frame.starts_with("HEADERS")) return "";
                const uint32_t mood = dulm::randomBelow(100);
                // Skips the eight characters of ":path: /", so that the request for /17 gets the
                // page "17" and can be told from all others.
                const size_t path = frame.find(":path: /") + 8;
                const std::string page = Page(stream, frame.substr(path, frame.find('\n', path) - path));
                if (mood < 5) return "RST_STREAM" + stream + " status=REFUSED_STREAM\n";
                // The page is sent even if its stream lies above the number drawn. The client has
                // then already given that stream up and must not take the late page for another
                // request's.
                if (mood < 10) return "GOAWAY last=" + std::to_string(dulm::randomBelow(20)) + " status=NO_ERROR\n" + page;
                if (mood == 10) socket.Closes();
                return page;
            });
        };
        std::list<Fetch> fetches;
        for (int number = 0; number < 30; ++number) {
            Fetch& fetch = fetches.emplace_back(world);
            fetch.request = GetRequest("https://b/" + std::to_string(number));
            fetch.result = fetch.transaction->Start(&fetch.request, [&](int result) { fetch.result = result; }, {});
            world.run(std::chrono::milliseconds(dulm::randomBelow(10)));
        }
        const auto has_ended = [](const Fetch& fetch) { return fetch.result != ERR_IO_PENDING; };
        // However the servers behave, no request may be left hanging.
        EXPECT_TRUE(world.runUntil([&] { return std::all_of(fetches.begin(), fetches.end(), has_ended); }, 60s)) << seed;
        for (int number = 0; Fetch & fetch : fetches) {
            const std::string outcome = fetch.result == ERR_IO_PENDING ? "none" : fetch.Outcome(), own = "200 " + std::to_string(number++);
            // A request may fail, but it must never get a page that belongs to another.
            EXPECT_TRUE(outcome == own || outcome.find("ERR_") != outcome.npos) << seed << ": " << own << " got " << outcome;
            ++(outcome == own ? answered : failed);
        }
        // Stops at the first seed that fails, so that its messages are not buried.
        if (testing::Test::HasFailure()) break;
    }
    SetLogListener(nullptr);
    // Errors have to stay rare, or the check above would pass with nothing but failures. With 50
    // seeds there are 1500 requests, of which at most 71 may fail: 1429 is more than 1420, but
    // 1428 is not more than 1440.
    EXPECT_GT(answered, 20 * failed);
}

}  // namespace
}  // namespace net

#include "platform/url/session.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <netdb.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <sched.h>
#include <sys/stat.h>

#include <filesystem>
#include <semaphore>
#include <thread>

#include "platform/base/encoding.h"
#include "platform/dispatch/testing/patience.h"
#include "platform/dispatch/testing/world.h"
#include "platform/sockets/machine_network.h"
#include "platform/sockets/tcp_socket.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/testing/limits.h"
#include "platform/system/network.h"
#include "platform/system/network_settings.h"
#include "platform/system/security.h"
#include "platform/url/connection.h"
#include "platform/url/server/http_server.h"
#include "platform/url/testing/recorder.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

using testing::ElementsAre;

std::shared_ptr<NSMutableURLRequest> requestTo(const std::string& url, const std::string& method = "GET") {
    auto request = make<NSMutableURLRequest>(NSURL::fromString(url));
    request->HTTPMethod = method;
    return request;
}

template <class W>
struct Fixture {
    W world;
    std::shared_ptr<Recorder> ear = make<Recorder>();
    std::shared_ptr<NSURLSession> session =
        make<NSURLSession>(NSURLSessionConfiguration::ephemeralSessionConfiguration(), ear, mainQueue());

    void takeCookiesFrom(std::shared_ptr<NSHTTPCookieStorage> jar) {
        const auto configuration = NSURLSessionConfiguration::ephemeralSessionConfiguration();
        configuration->HTTPCookieStorage = std::move(jar);
        session = make<NSURLSession>(configuration, ear, mainQueue());
    }
    void finish(const std::shared_ptr<NSURLSessionTask>& task) {
        task->resume();
        ASSERT_TRUE(world.runUntil([&] { return ear->completed == task; }, 100s));
    }
    std::string eventsOf(const std::shared_ptr<NSURLSessionTask>& task) {
        finish(task);
        return ear->events;
    }
};
struct RealFixture : Fixture<RealWorld> {};
struct PlayedFixture : Fixture<SimulatedWorld> {
    ScriptedServer& servers = ScriptedServer::install();
};

// Against a real server

TEST(Session, FetchesFromARealServer) {
    RealFixture f;
    auto server = make<HTTPServer>([](auto& request) {
        return ServerAnswer{.status = 201, .fields = {{"X-Said", request.method + request.target}}, .body = "Hello " + request.body};
    });
    auto task = f.session->dataTaskWithRequest(requestTo(server->url("/a/../b?c")));
    EXPECT_EQ(f.eventsOf(task), "response 201, data, complete");
    EXPECT_EQ(std::dynamic_pointer_cast<NSHTTPURLResponse>(task->response())->allHeaderFields.value("x-said"), "GET/a/../b?c");

    EXPECT_EQ(f.eventsOf(f.session->uploadTaskWithRequest(requestTo(server->url("/"), "POST"), Data(std::string("you")))),
              "sent, response 201, data, complete");
    EXPECT_EQ(f.ear->data, "Hello you");

    f.ear->onBodyStream = [](auto& completion) { completion(NSInputStream::fromData(Data(std::string("stream")))); };
    EXPECT_EQ(f.eventsOf(f.session->uploadTaskWithStreamedRequest(requestTo(server->url("/"), "PUT"))),
              "stream, sent, response 201, data, complete");
    EXPECT_EQ(f.ear->data, "Hello stream");
    EXPECT_EQ(server->connections(), 1);
}

TEST(Session, AMethodHidesNoOtherRequest) {
    RealFixture f;
    std::string heard;
    auto server = make<HTTPServer>([&](auto& request) {
        heard += request.target;
        return ServerAnswer{};
    });
    for (const char* method : {"GET /secret HTTP/1.1\r\nHost: x\r\n\r\nGET", "DELETE /secret"})
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url("/"), method))), "complete -1000");
    EXPECT_EQ(heard, "");
}

TEST(Session, TrustsNoCertificateThatNobodyKnowsUnlessTheDelegateDoes) {
    RealFixture f;
    auto server =
        make<HTTPServer>([](auto&) { return ServerAnswer{.body = "secret"}; }, HTTPServer::Options{.authority = CertificateAuthority()});
    auto refused = f.session->dataTaskWithRequest(requestTo(server->url("/")));
    EXPECT_EQ(f.eventsOf(refused), "challenge 0, complete -1202");

    f.ear->onChallenge = [](auto& challenge, auto& completion) {
        completion(NSURLSessionAuthChallengeUseCredential, make<NSURLCredential>(challenge.protectionSpace.serverTrust));
    };
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url("/")))), "challenge 0, response 200, data, complete");
    f.ear->onChallenge = [](auto&, auto& completion) {  // trust in another certificate is none in this one
        completion(NSURLSessionAuthChallengeUseCredential, make<NSURLCredential>(make<SecTrust>(Data(), kSecTrustResultProceed)));
    };
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url("/")))), "challenge 0, complete -1202");
}

TEST(Session, ACertificateThatDoesNotFitTheDateCastsDoubtOnItUnlessAnothersHasJustFitted) {
    const CertificateAuthority::Days valid, expired{-20, -10}, fromTheFuture{10, 20};
    const struct {
        std::vector<CertificateAuthority::Days> met;
        bool isDoubtful;
    } cases[] = {{{}, false},
                 {{expired}, true},
                 {{fromTheFuture}, true},
                 {{valid, expired}, false},
                 {{valid, fromTheFuture}, true},
                 {{fromTheFuture, valid}, false}};
    for (const auto& one : cases) {
        RealFixture f;
        CertificateAuthority authority;
        NetworkSettings::current().trustAuthority(authority.certificate());
        for (const auto& days : one.met) {
            authority.validity = days;
            const auto server = make<HTTPServer>(always({.body = "hello"}), HTTPServer::Options{.authority = authority});
            NetworkSettings::current().lead("test", 443, {"127.0.0.1", server->port()});
            f.eventsOf(f.session->dataTaskWithRequest(requestTo("https://quemba.test/")));
        }
        const std::string reason = urlError(NSURLErrorServerCertificateUntrusted).localizedDescription();
        EXPECT_EQ(reason.starts_with("The phone's date seems to be wrong: "), one.isDoubtful) << &one - cases << ": " << reason;
    }
}

/// The library reads on while it closes the connection. By then hardly anything is left that it could ask.
TEST(Session, AProgramMayEndInTheMiddleOfAHandshake) {
    const CertificateAuthority authority;
    const auto tls = serverTLS(authority);
    const std::unique_ptr<SSL, decltype(&SSL_free)> server(SSL_new(tls.get()), SSL_free);
    const int door = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in at{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof at;
    ASSERT_EQ(::bind(door, reinterpret_cast<sockaddr*>(&at), size) | ::listen(door, 1), 0);
    ::getsockname(door, reinterpret_cast<sockaddr*>(&at), &size);
    {
        RealFixture f;
        f.session->dataTaskWithRequest(requestTo(format("https://127.0.0.1:%d/", ntohs(at.sin_port))))->resume();
        const int wire = ::accept(door, nullptr, nullptr);
        char greeting;
        ASSERT_EQ(::recv(wire, &greeting, 1, MSG_PEEK), 1);
        std::atomic<bool> isBusy = false;
        URLLoading::current().queue->async([&] {
            isBusy = true;
            Semaphore().wait();
        });
        ASSERT_TRUE(f.world.runUntil([&] { return isBusy.load(); }));
        ::fcntl(wire, F_SETFL, O_NONBLOCK);
        SSL_set_fd(server.get(), wire);
        EXPECT_EQ(SSL_accept(server.get()), -1) << "it has answered, and waits for the phone";
    }
    ::close(SSL_get_fd(server.get()));
    ::close(door);
}

/// Only the address checker sees it when this goes wrong.
TEST(Session, AServerMayShakeHandsAnewDuringALaterRequest) {
    RealFixture f;
    const CertificateAuthority authority;
    auto server =
        make<HTTPServer>(always({.body = "again", .delay = 100ms}), HTTPServer::Options{.authority = authority, .renegotiates = true});
    NetworkSettings::current().trustAuthority(authority.certificate());
    NetworkSettings::current().lead("test", 443, {"127.0.0.1", server->port()});
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("https://quemba.test/"))), "response 200, data, complete");
    EXPECT_EQ(server->connections(), 1);
}

/// A proxy that leads every tunnel to one port of this machine, for those who know its password. To other requests it answers itself.
struct TunnelProxy : NSObject, TcpSocketDelegate {
    explicit TunnelProxy(uint16_t serverPort) : serverPort(serverPort) {}
    const uint16_t serverPort;
    const std::string plainAnswer = "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello";
    std::shared_ptr<NetworkListener> listener;
    std::vector<std::shared_ptr<TcpSocket>> sockets;
    std::map<TcpSocket*, TcpSocket*> otherEnd;

    TcpSocket& newSocket() { return *sockets.emplace_back(make<TcpSocket>(weak(this), mainQueue())); }
    void didMake() override {
        listener = *Network::current()->listen(0, mainQueue(), [this](const auto& connection) { newSocket().begin(connection); });
        for (const char* name : {"http_proxy", "https_proxy"}) setenv(name, format("http://127.0.0.1:%d", listener->port).c_str(), 1);
    }
    ~TunnelProxy() override {
        for (const char* name : {"http_proxy", "https_proxy"}) unsetenv(name);
    }
    void socketDidConnect(TcpSocket& socket) override { socket.readData(10000, never, 0); }
    void socketDidReadData(TcpSocket& socket, const Data& data, int64_t) override {
        socket.readData(10000, never, 0);
        if (otherEnd.contains(&socket)) return otherEnd[&socket]->writeData(data, never, 0);
        if (data.view().find(base64FromBytes("me:secret")) == std::string::npos)
            return socket.writeData(Data(std::string("HTTP/1.1 407 Who\r\nProxy-Authenticate: Basic\r\nContent-Length: 0\r\n\r\n")), never,
                                    0);
        if (!data.view().starts_with("CONNECT")) return socket.writeData(Data(plainAnswer), never, 0);
        TcpSocket& onward = newSocket();
        EXPECT_TRUE(onward.connectToHost("127.0.0.1", serverPort));
        otherEnd[&onward] = &socket;
        otherEnd[&socket] = &onward;
        socket.writeData(Data(std::string("HTTP/1.1 200 Open\r\nVia: a proxy\r\n\r\n")), never, 0);
    }
};

TEST(Session, WhatAProxySaysIsNotTheServersAnswer) {
    RealFixture f;
    const CertificateAuthority authority;
    auto server = make<HTTPServer>(always({.status = 404, .body = "nothing"}), HTTPServer::Options{.authority = authority});
    NetworkSettings::current().trustAuthority(authority.certificate());
    const auto proxy = make<TunnelProxy>(server->port());
    f.ear->onChallenge = [](auto& challenge, auto& completion) {
        EXPECT_TRUE(challenge.protectionSpace.isProxy);
        const bool isRefused = challenge.previousFailureCount > 0;
        completion(isRefused ? NSURLSessionAuthChallengeCancelAuthenticationChallenge : NSURLSessionAuthChallengeUseCredential,
                   make<NSURLCredential>("me", "secret"));
    };
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("https://quemba.test/"))), "challenge 0, response 404, data, complete");
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("http://quemba.test/"))), "challenge 0, response 200, data, complete");
}

TEST(Session, ProvesThatItKnowsAPasswordWithoutSayingIt) {
    RealFixture f;
    auto md5Text = [](const std::string& text) { return lowercaseHex(md5(text)); };
    auto server = make<HTTPServer>([&](auto& request) {
        const ServerAnswer who{
            .status = 401, .fields = {{"WWW-Authenticate", "Digest realm=\"home\", nonce=\"once\", qop=\"auth\""}}, .body = "who?"};
        const std::string proof = request.fields.value("Authorization").value_or("");
        if (!proof.starts_with("Digest ")) return who;
        auto said = [&](const std::string& name) {
            const size_t at = proof.find(name) + name.size();
            return trim(proof.substr(at, proof.find(',', at) - at), "\"");
        };
        const std::string expected = md5Text(md5Text("me:home:secret") + ":once:" + said(" nc=") + ":" + said("cnonce=") +
                                             ":auth:" + md5Text(request.method + ":/"));
        if (proof.find("secret") == std::string::npos && said("response=") == expected)
            return ServerAnswer{.body = "in with " + request.body};
        return who;
    });
    f.ear->onChallenge = [](auto&, auto& completion) {
        completion(NSURLSessionAuthChallengeUseCredential, make<NSURLCredential>("me", "secret"));
    };
    f.finish(f.session->uploadTaskWithRequest(requestTo(server->url("/"), "POST"), Data(std::string("a body"))));
    EXPECT_EQ(f.ear->data, "in with a body");
    EXPECT_THAT(f.ear->events, testing::StartsWith("sent, challenge 0, "));
}

TEST(Session, GivesUpInTimeWhereAServerLeadsInCirclesBehindAPassword) {
    RealFixture f;
    auto server = make<HTTPServer>([](auto& request) {
        if (request.fields.contains("Authorization")) return ServerAnswer{.status = 302, .fields = {{"Location", "/"}}};
        return ServerAnswer{.status = 401, .fields = {{"WWW-Authenticate", "Digest realm=\"home\", nonce=\"once\", qop=\"auth\""}}};
    });
    f.ear->onChallenge = [](auto&, auto& completion) {
        completion(NSURLSessionAuthChallengeUseCredential, make<NSURLCredential>("me", "secret"));
    };
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url("/")))), "challenge 0, redirect 302, complete -1007");
}

TEST(Session, SaysWhyANetworkFailed) {
    RealFixture f;
    PhoneNetwork::current().setFlags(kSCNetworkReachabilityFlagsReachable);  // else no name can be looked up
    std::string closed;
    {
        auto server = make<HTTPServer>(always({.body = "half of it", .breaksOffAfter = 4}));
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url("/")))), "response 200, data, complete -1005");
        closed = server->url("/");
    }
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(closed))), "complete -1004");
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("http://nowhere.invalid/"))), "complete -1003");
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("gopher://quemba.test/"))), "complete -1002");
}

TEST(Session, ManyRequestsShareAFewConnectionsAndWaitWithoutGrowingOld) {
    RealFixture f;
    auto server = make<HTTPServer>([](auto& request) { return ServerAnswer{.delay = request.target == "/slow" ? 1500ms : 0ms}; });
    std::vector<std::shared_ptr<NSURLSessionTask>> tasks;
    for (int i = 0; i < 300; ++i) {
        const bool isSlow = i < 20;
        const auto request = requestTo(server->url(isSlow ? "/slow" : "/"));
        if (!isSlow) request->timeoutInterval = 1s * patienceWithCheckers;
        tasks.push_back(f.session->dataTaskWithRequest(request));
        tasks.back()->resume();
    }
    tasks[50]->cancel();
    const auto isOver = [](auto& task) { return task->state() == NSURLSessionTask::NSURLSessionTaskStateCompleted; };
    EXPECT_TRUE(f.world.runUntil([&] { return std::all_of(tasks.begin(), tasks.end(), isOver); }));
    EXPECT_EQ(std::count_if(tasks.begin(), tasks.end(), [](auto& task) { return bool(task->error()); }), 1);
    EXPECT_LE(server->connections(), 10);
}

TEST(Session, WhoeverStopsAllThatWaitBeginsNoneOfThem) {
    RealFixture f;
    auto server = make<HTTPServer>(always({.neverAnswers = true}));
    for (int i = 0; i < 1000; ++i) f.session->dataTaskWithRequest(requestTo(server->url("/")))->resume();
    EXPECT_TRUE(f.world.runUntil([&] { return server->connections() > 0; }));
    f.session->invalidateAndCancel();
    EXPECT_TRUE(f.world.runUntil([&] { return f.ear->invalidated > 0; }));
    EXPECT_LT(server->connections(), 300);
}

TEST(Session, SaysHowLongABodyIsWheneverThatIsKnown) {
    RealFixture f;
    auto server = make<HTTPServer>([](auto& request) {
        return ServerAnswer{.body = request.body + " " + request.fields.value("Content-Length").value_or("") +
                                    request.fields.value("Transfer-Encoding").value_or("")};
    });
    const std::string file = pathAppending(NSFileManager::defaultManager().temporaryFolder(), "body");
    ASSERT_TRUE(NSFileManager::defaultManager().write(Data(std::string("hello")), file));
    const auto request = requestTo(server->url("/"), "POST"), streamed = request->mutableCopy(), announced = request->mutableCopy();
    for (auto& one : {streamed, announced}) one->HTTPBodyStream = NSInputStream::fromData(Data(std::string("hello")));
    announced->setValue("5", "Content-Length");
    const std::pair<std::shared_ptr<NSURLSessionTask>, const char*> cases[] = {
        {f.session->uploadTaskWithRequest(request, NSURL::fileURL(file)), "hello 5"},
        {f.session->dataTaskWithRequest(announced), "hello 5"},
        {f.session->dataTaskWithRequest(streamed), "hello chunked"},
    };
    for (const auto& [task, heard] : cases) {
        f.finish(task);
        EXPECT_EQ(f.ear->data, heard);
    }
}

TEST(Session, ABodyIsAsLongAsAnnouncedOrEndsItsConnection) {
    for (auto [announced, events] : {std::pair{"4", "complete -1021"}, {"400", "sent, complete -1021"}}) {
        RealFixture f;
        std::string heard;
        auto server = make<HTTPServer>([&](auto& request) {
            heard += request.method + request.body;
            return ServerAnswer{.body = "hello"};
        });
        auto upload = requestTo(server->url("/"), "POST");
        upload->HTTPBodyStream = NSInputStream::fromData(Data(std::string("bodyGET /secret HTTP/1.1\r\nHost: x\r\n\r\n")));
        upload->setValue(announced, "Content-Length");
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(upload)), events);
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url("/")))), "response 200, data, complete");
        EXPECT_EQ(heard, "GET");
        EXPECT_EQ(server->connections(), 2);
    }
}

/// Says its piece to whoever asks, byte for byte, and hangs up.
struct BluntServer : NSObject, TcpSocketDelegate {
    explicit BluntServer(QueueRef queue = mainQueue()) : queue(std::move(queue)) {}
    const QueueRef queue;
    std::atomic<int> heard = 0;
    std::string piece;
    std::function<std::string(int request)> pieceFor;  // instead, for each request of a connection, which stays open
    std::string repeated;                              // behind the piece, until the other side has had enough
    std::vector<std::shared_ptr<TcpSocket>> sockets;
    std::map<TcpSocket*, int> requests;
    std::shared_ptr<NetworkListener> listener;

    std::string url() const { return format("http://127.0.0.1:%d/", listener->port); }
    void didMake() override {
        listener = *Network::current()->listen(0, queue, [this](const auto& connection) {
            sockets.push_back(make<TcpSocket>(weak(this), queue));
            sockets.back()->begin(connection);
        });
    }
    void stop() {
        queue->sync([this] {
            listener = nullptr;
            sockets.clear();
        });
    }
    void socketDidConnect(TcpSocket& socket) override { socket.readData(10000, never, 0); }
    void socketDidReadData(TcpSocket& socket, const Data& data, int64_t) override {
        socket.readData(10000, never, 0);
        if (data.view().find(" HTTP/1.1\r\n") == std::string::npos) return;
        const int request = requests[&socket]++;
        ++heard;
        socket.writeData(Data(pieceFor ? pieceFor(request) : piece), never, 0);
        if (!pieceFor && repeated.empty()) socket.disconnectAfterWriting();
    }
    void socketDidWriteData(TcpSocket& socket, int64_t) override {
        if (!repeated.empty()) socket.writeData(Data(repeated), never, 0);
    }
};

TEST(Session, AnAnswerThatBreaksOffIsNoWholeOne) {
    RealFixture f;
    const auto server = make<BluntServer>();
    const std::string head = "HTTP/1.1 200 OK\r\nServer: blunt\r\n", packed = head + "Content-Encoding: gzip\r\n\r\n";
    const std::string hello = *bytesFromBase64("H4sIAAAAAAACA8tIzcnJBwCGphA2BQAAAA==");
    const std::string zlib = *bytesFromBase64("eJzLSM3JyQcABiwCFQ==");
    const struct {
        std::string said, events, data = "";
    } cases[] = {
        {head, "complete -1005"},
        {head + "Content-Le", "complete -1005"},
        {head + "\r\nhello", "response 200, data, complete", "hello"},
        {head + "Transfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n", "response 200, data, complete -1005", "hello"},
        {packed + hello, "response 200, data, complete", "hello"},
        {packed + hello + hello, "response 200, data, complete", "hellohello"},
        {packed + hello + std::string(100, '\0'), "response 200, data, complete", "hello"},
        {packed + hello + hello.substr(0, 1), "response 200, data, complete -1005", "hello"},
        {packed + hello.substr(0, hello.size() - 3), "response 200, data, complete -1005", "hello"},
        {packed + hello.substr(0, 1), "response 200, complete -1005"},
        {packed + "hello", "response 200, complete -1016"},
        {packed, "response 200, complete"},
        {head + "Content-Encoding: gzip, gzip\r\n\r\n" + hello, "complete -1011"},
        {head + "Content-Encoding: \r\nContent-Encoding: UTF-8\r\n\r\nhello", "response 200, data, complete", "hello"},
        {head + "Content-Encoding: deflate\r\n\r\n" + zlib, "response 200, data, complete", "hello"},
        {head + "Content-Encoding: deflate\r\n\r\n" + zlib.substr(2, zlib.size() - 6), "response 200, data, complete", "hello"},
    };
    for (auto& [said, events, data] : cases) {
        server->piece = said;
        f.ear->data.clear();
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url()))), events) << said;
        EXPECT_EQ(f.ear->data, data) << said;
    }
}

TEST(Session, AnAnswerIsReadWithoutWhatTheServerSaidBefore) {
    RealFixture f;
    const auto server = make<BluntServer>();
    const std::string good = "HTTP/1.1 200 OK\r\nX-Long: " + std::string(500, 'x') + "\r\nContent-Length: 5\r\n\r\nhello";
    server->pieceFor = [&](int) { return server->piece; };
    for (int i = 0; i < 3; ++i) {
        server->piece = good;
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url()))), "response 200, data, complete");
        server->piece = "HTTP/1.1 200 OK\r\n X: " + std::string(5000, 'y') + "\r\nContent-Length: 5\r\n\r\nhello";
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url()))), "complete -1011");
    }
}

TEST(Session, WhatAServerSaysUnaskedIsNobodysAnswer) {
    const std::string good = "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello";
    const std::string goodbye = "HTTP/1.1 408 Request Timeout\r\nConnection: close\r\nContent-Length: 0\r\n\r\n";
    for (const std::string& unasked : {goodbye, good, std::string("?")}) {
        RealFixture f;
        const auto server = make<BluntServer>();
        server->pieceFor = [&](int) { return good; };
        for (const char* method : {"GET", "POST", "GET"}) {
            f.finish(f.session->dataTaskWithRequest(requestTo(server->url(), method)));
            EXPECT_EQ(f.ear->events, "response 200, data, complete");
            const auto& socket = server->sockets.back();
            socket->writeData(Data(unasked), never, 0);
            EXPECT_TRUE(f.world.runUntil([&] { return socket->unwrittenBytes() == 0; }));
        }
        EXPECT_EQ(server->sockets.size(), 3U);
    }
    // It crosses the request.
    for (auto [method, said, events] : {std::tuple("GET", goodbye, "response 200, data, complete"),
                                        {"GET", "?", "response 200, data, complete"},
                                        {"POST", goodbye, "response 408, complete"}}) {
        RealFixture f;
        const auto server = make<BluntServer>();
        server->pieceFor = [&, answer = std::string(said)](int request) { return request ? answer : good; };
        f.finish(f.session->dataTaskWithRequest(requestTo(server->url())));
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url(), method))), events);
    }
}

TEST(Session, WhatAServerSaysBeyondItsAnswerIsNobodysAnswerOverTLSEither) {
    RealFixture f;
    const std::string tooMuch = "20000\r\n\r\n" + std::string(20000, 'x') + "HTTP/1.1 200 OK\r\nX-Said: unasked";
    const CertificateAuthority authority;
    const auto server = make<HTTPServer>(
        [&](auto& request) {
            if (request.target == "/") return ServerAnswer{.fields = {{"Content-Length", tooMuch}}};
            return ServerAnswer{.status = 201};
        },
        HTTPServer::Options{.authority = authority});
    NetworkSettings::current().trustAuthority(authority.certificate());
    NetworkSettings::current().lead("test", 443, {"127.0.0.1", server->port()});
    for (const char* method : {"GET", "POST"}) {
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("https://quemba.test/"))), "response 200, data, complete");
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("https://quemba.test/next", method))), "response 201, complete");
    }
}

TEST(Session, LargeAnswersStayWholeWhileOthersBegin) {
    RealFixture f;
    const auto server = make<HTTPServer>([](auto& request) { return ServerAnswer{.bodySize = request.target == "/large" ? 8 << 20 : 5}; });
    std::vector<std::shared_ptr<NSURLSessionTask>> tasks;
    const auto isOver = [](auto& task) { return task->state() == NSURLSessionTask::NSURLSessionTaskStateCompleted; };
    for (int round = 0; round < 5; ++round) {
        for (int i = 0; i < 40; ++i) {
            tasks.push_back(f.session->dataTaskWithRequest(requestTo(server->url(i % 8 == 0 ? "/large" : "/"))));
            tasks.back()->resume();
            f.world.run(200us);
        }
        EXPECT_TRUE(f.world.runUntil([&] { return std::all_of(tasks.begin(), tasks.end(), isOver); }));
    }
    EXPECT_EQ(std::count_if(tasks.begin(), tasks.end(), [](auto& task) { return bool(task->error()); }), 0);
}

TEST(Session, NoOrderGoesOutTwice) {
    for (const char* method : {"POST", "PATCH", "GET"})
        for (const bool hasBody : {false, true}) {
            RealFixture f;
            Lock lock;  // guards what has arrived
            std::map<std::string, int> arrived;
            int connections = 0;
            HTTPServer* door = nullptr;
            const auto server = make<HTTPServer>([&](const ServerRequest& request) {  // hears all, and answers the first of each connection
                std::lock_guard guard(lock);
                ++arrived[request.target];
                return ServerAnswer{.hangsUp = std::exchange(connections, door->connections()) == door->connections()};
            });
            door = server.get();
            int lost = 0;
            for (int i = 0; i < 20; ++i) {
                const auto request = requestTo(server->url("/" + std::to_string(i)), method);
                if (hasBody) request->HTTPBody = Data(std::string("one, please"));
                const std::string events = f.eventsOf(f.session->dataTaskWithRequest(request));
                lost += events.ends_with("complete -1005");
            }
            const bool isOrder = method[0] == 'P';
            EXPECT_EQ(lost, isOrder ? 10 : 0) << method;
            std::lock_guard guard(lock);
            for (auto& [target, times] : arrived) EXPECT_LE(times, isOrder ? 1 : 2) << method << target;
        }
}

TEST(Session, EachOrderReachesAServerThatHangsUpAfterItsAnswers) {
    RealFixture f;
    const auto server = make<BluntServer>();
    server->piece = "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello";
    for (int i = 0; i < 30; ++i)
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url(), "POST"))), "response 200, data, complete");
    EXPECT_EQ(server->requests.size(), 30U);
}

TEST(Session, NoAnswerStopsTheOthers) {
    const std::string chunked = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
    const struct {
        std::string begins, goesOn;
        bool ends;
    } cases[] = {
        {chunked + "0\r\n", "X-More: and more\r\n", true},
        {chunked, "1\r\nx\r\n", false},
        {"HTTP/1.1 302 Found\r\nLocation: /\r\nTransfer-Encoding: chunked\r\n\r\n", "1\r\nx\r\n", false},
        {chunked + "1", ";more", false},
        {"HTTP/1.1 200 OK\r\n", "X-More: and more\r\n", true},
        {"", "HTTP/1.1 102 Soon\r\n\r\n", true},
        {"HTTP/1.1 200 OK\r\n\r\n", "x", false},
    };
    for (auto& [begins, goesOn, ends] : cases)
        for (const bool isDownload : {false, true}) {
            RealFixture f;
            const auto endless = make<BluntServer>(Queue::serial("endless"));
            endless->piece = begins;
            for (int i = 0; i < 100000; ++i) endless->repeated += goesOn;
            const auto hostile = make<NSURLSession>(f.session->configuration->copy(), make<Recorder>(), Queue::serial("hostile"));
            const auto request = requestTo(endless->url());
            const std::shared_ptr<NSURLSessionTask> load =
                isDownload ? std::shared_ptr<NSURLSessionTask>(hostile->downloadTaskWithRequest(request))
                           : hostile->dataTaskWithRequest(request);
            load->resume();
            EXPECT_TRUE(f.world.runUntil([&] { return endless->heard > 0; }));
            const auto server = make<HTTPServer>(always({.body = "fine"}));
            for (int i = 0; i < 5; ++i)
                EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url("/")))), "response 200, data, complete")
                    << goesOn;
            if (!ends) load->cancel();
            EXPECT_TRUE(f.world.runUntil([&] { return load->state() == NSURLSessionTask::NSURLSessionTaskStateCompleted; })) << goesOn;
            endless->stop();
        }
}

/// A server of names that says nothing about one of them until the test wakes it, or for long.
struct SilentNameServer {
    std::atomic<bool> isAsked = false, wasGivenUp = false;
    std::atomic<int> questions = 0;            // about another one, on which it is silent only once
    std::atomic<bool> isStillUnknown = false;  // to the phone, which has just come into its network
    std::binary_semaphore isWoken{0};
} silentNameServer;

TEST(Session, WhoeverGivesUpOnASilentNameServerHoldsUpNobody) {
    RealFixture f;
    const auto server = make<HTTPServer>(always({.body = "fine"}));
    const auto inVain = f.session->dataTaskWithRequest(requestTo("http://silent.test/"));
    inVain->resume();
    ASSERT_TRUE(f.world.runUntil([] { return silentNameServer.isAsked.load(); }));
    inVain->cancel();
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url("/")))), "response 200, data, complete");
    EXPECT_FALSE(silentNameServer.wasGivenUp) << "the others had to wait for that";
    silentNameServer.isWoken.release();
}

TEST(Session, TheEndOfTheProgramWaitsForNoSilentNameServer) {
    silentNameServer.isAsked = silentNameServer.wasGivenUp = false;
    {
        RealWorld world;
        Network::current()->resolve("silent.test", mainQueue(), [](auto&) {});
        ASSERT_TRUE(world.runUntil([] { return silentNameServer.isAsked.load(); }));
        world.phone.end();
    }
    EXPECT_FALSE(silentNameServer.wasGivenUp);
    silentNameServer.isWoken.release();
}

/// In networks of the test's own, which only the system's administrator may make.
struct Traveller : RealFixture {
    int network = 1;

    /// In each the server is the same, and the phone has another address. That of the newer version comes first.
    void travelAfter(
        Duration pause, Job arrived = [] {}) {
        world.phone.main->after(pause, [this, arrived] {
            const std::string newer = format("2001:db8:%d::1", ++network);
            const std::string newerWayOut =
                format("ip addr add %@ dev lo nodad && ip route replace 2001:db8::1 dev lo src %@", newer, newer);
            EXPECT_EQ(std::system(("ip route del 192.0.2.1 && " + newerWayOut).c_str()), 0);
            world.phone.main->after(200ms, [this, arrived] {
                const std::string wayOut = format("ip route add 192.0.2.1 dev lo src 127.0.0.%d", network);
                const std::string toServer = format("ip route replace table local local 127.0.0.1 dev lo src 127.0.0.%d", network);
                EXPECT_EQ(std::system((toServer + " && " + wayOut).c_str()), 0);
                arrived();
            });
        });
    }
    std::string fetch(const std::string& url) { return eventsOf(session->dataTaskWithRequest(requestTo(url))); }

    static void run(const std::function<void(Traveller&)>& test) {
        bool isThere = false;
        std::thread([&] {
            isThere = unshare(CLONE_NEWNET) == 0 && std::system("ip link set lo up && ip route add 192.0.2.1 dev lo src 127.0.0.1") == 0;
            if (!isThere) return;
            Traveller traveller;
            test(traveller);
        }).join();
        if (!isThere) GTEST_SKIP();
    }
};

TEST(Session, WhoeverLeavesANetworkLeavesTheirConnectionsThere) {
    Traveller::run([](Traveller& f) {
        for (const bool isUsed : {true, false}) {
            int lost = 0;
            const auto server = make<HTTPServer>([&](auto& request) {
                const bool isLost = request.target == "/late" && ++lost <= 2;
                if (isLost) f.travelAfter(0ms);
                return ServerAnswer{.neverAnswers = isLost};
            });
            if (isUsed) { EXPECT_EQ(f.fetch(server->url("/")), "response 200, complete"); }
            EXPECT_EQ(f.fetch(server->url("/late")), "response 200, complete") << "on a connection in the newest network";
            EXPECT_EQ(server->connections(), 3) << isUsed;
        }
        const auto shop = make<HTTPServer>(always({}));
        EXPECT_EQ(f.fetch(shop->url("/")), "response 200, complete");
        bool hasArrived = false;
        f.travelAfter(0ms, [&] { hasArrived = true; });
        EXPECT_TRUE(f.world.runUntil([&] { return hasArrived; }));
        EXPECT_FALSE(f.world.phone.run(200ms, [] { return false; }));
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(shop->url("/order"), "POST"))), "response 200, complete");
        const auto server = make<BluntServer>();
        server->pieceFor = [&](int) {
            f.travelAfter(100ms);
            return "HTTP/1.1 200 OK\r\n\r\nhalf an answer";
        };
        EXPECT_THAT(f.fetch(server->url()), testing::EndsWith("complete -1005")) << "nobody knows that this was all";
    });
}

TEST(Session, WhoeverStillConnectsConnectsFromTheNewNetwork) {
    Traveller::run([](Traveller& f) {
        const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), guest = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        auto* const any = reinterpret_cast<sockaddr*>(&address);
        socklen_t size = sizeof address;
        ASSERT_TRUE(!::bind(listener, any, size) && !::listen(listener, 0) && !::getsockname(listener, any, &size));
        ASSERT_EQ(::connect(guest, any, size), 0) << "who fills the house: the next one hears nothing";
        const std::string url = format("http://127.0.0.1:%d/", ntohs(address.sin_port));
        bool hasArrived = false;
        std::thread server;
        const auto ear = make<NSObject>();
        PhoneNetwork::current().whenNetworkChanges(ear, [&] {  // until then, nobody opens
            if (!hasArrived || server.joinable()) return;
            server = std::thread([&] {
                ::close(::accept(listener, nullptr, nullptr));
                int next = ::accept(listener, any, &size);
                for (std::array<char, 1000> bytes; ::read(next, bytes.data(), bytes.size()) <= 0; next = ::accept(listener, any, &size))
                    ::close(next);  // who had already given up
                constexpr std::string_view answer = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
                EXPECT_EQ(::write(next, answer.data(), answer.size()), ssize_t(answer.size()));
                ::close(next);
            });
        });
        f.travelAfter(100ms, [&] { hasArrived = true; });
        EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(url, "POST"))), "response 200, complete");
        server.join();
        EXPECT_EQ(ntohl(address.sin_addr.s_addr) & 0xff, 2u);
        ::close(listener);
        ::close(guest);
    });
}

TEST(Session, WhatWasTrueBeforeTheNetworkChangedIsAskedAnew) {
    Traveller::run([](Traveller& f) {
        const auto server = make<HTTPServer>(always({}));
        const std::string url = format("http://silent-at-first.test:%d/", server->port());
        silentNameServer.questions = 0;
        bool hasArrived = silentNameServer.wasGivenUp = false;
        f.travelAfter(100ms, [&] { hasArrived = true; });
        EXPECT_EQ(f.fetch(url), "response 200, complete") << "the new network's server of names knows it";
        EXPECT_FALSE(silentNameServer.wasGivenUp) << "the old one, for which nobody has to wait";
        silentNameServer.isWoken.release();
        ASSERT_TRUE(f.world.runUntil([&] { return hasArrived; }));
        EXPECT_EQ(server->connections(), 1);

        const int questions = silentNameServer.questions;
        bool hasChanged = false;
        PhoneNetwork::current().watch(f.ear, "192.0.2.1", [&](uint32_t flags) { hasChanged = flags == 0; });
        EXPECT_EQ(std::system("ip route del 192.0.2.1 && ip -6 route del 2001:db8::1"), 0);
        EXPECT_EQ(f.fetch("http://nowhere.invalid/"), "complete -1009");
        ASSERT_TRUE(f.world.runUntil([&] { return hasChanged; }));
        EXPECT_EQ(f.fetch(url), "response 200, complete");
        EXPECT_EQ(silentNameServer.questions, questions + 1) << "the name may lead elsewhere now";
        EXPECT_EQ(server->connections(), 2) << "a router may have forgotten the first one";
    });
}

TEST(Session, WhatBeginsAnewInANetworkFindsItsNameServerThatComesLast) {
    const std::string olderWays =
        "ip route replace table local local 127.0.0.1 dev lo src 127.0.0.2 && ip route replace 192.0.2.1 dev lo src 127.0.0.2";
    const std::string onlyNewerWay =
        "ip route del 192.0.2.1 && ip route flush table local root 127.0.0.0/8 && ip addr add 2001:db8:2::1 dev lo nodad && "
        "ip route add 2001:db8::1 dev lo src 2001:db8:2::1";
    const struct {
        std::string atFirst, withNameServer;
        Duration between;
    } networks[] = {{olderWays, "true", 150ms}, {onlyNewerWay, "ip route add local 127.0.0.0/8 dev lo && " + olderWays, 700ms}};
    for (const auto& network : networks)
        Traveller::run([&](Traveller& f) {
            const auto travel = [&] {
                silentNameServer.isStillUnknown = true;
                EXPECT_EQ(std::system(network.atFirst.c_str()), 0);
                f.world.phone.main->after(network.between, [&] {
                    EXPECT_EQ(std::system(network.withNameServer.c_str()), 0);
                    silentNameServer.isStillUnknown = false;
                });
            };
            int requests = 0;
            const auto server = make<HTTPServer>([&](auto&) {
                const bool isLost = ++requests == 1;
                if (isLost) {
                    EXPECT_EQ(std::system("ip addr add 127.0.0.9 dev lo"), 0) << "other news, shortly before";
                    f.world.phone.main->after(200ms, travel);
                }
                return ServerAnswer{.neverAnswers = isLost};
            });
            EXPECT_EQ(f.fetch(format("http://found-later.test:%d/", server->port())), "response 200, complete") << network.atFirst;
        });
}

TEST(Session, ConnectionsToTwoServersMayShareAPort) {
    Traveller::run([](Traveller& f) {
        const auto server = make<HTTPServer>(always({}));
        const auto talkative = make<BluntServer>();
        talkative->pieceFor = [](int) { return "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n"; };
        if (std::system("echo 40000 40000 > /proc/sys/net/ipv4/ip_local_port_range") != 0) GTEST_SKIP();
        EXPECT_EQ(f.fetch(talkative->url()), "response 200, complete");
        EXPECT_EQ(f.fetch(server->url("/")), "response 200, complete");
        talkative->sockets.back()->writeData(Data(std::string("unasked")), never, 0);
        EXPECT_TRUE(f.world.runUntil([&] { return talkative->sockets.back()->unwrittenBytes() == 0; }));
        EXPECT_EQ(f.fetch(server->url("/")), "response 200, complete") << "what the other one says is nothing to this one";
        EXPECT_EQ(server->connections(), 1);
    });
}

TEST(Session, AServiceOfThisPhoneThatHasEndedOrBegunAgainIsSeenAtOnce) {
    const TemporaryFolder air;
    setenv("DULM_AIR", air.path.c_str(), 1);
    RealFixture f;
    const CertificateAuthority authority;
    NetworkSettings::current().trustAuthority(authority.certificate());
    uint16_t port = 0;
    const auto begin = [&] {
        auto server = make<HTTPServer>([](auto&) { return ServerAnswer{}; },
                                       HTTPServer::Options{.authority = authority, .port = port, .network = make<OwnNetwork>()});
        port = server->port();
        return server;
    };
    for (const auto& [method, connections] : {std::pair("GET", 1), {"POST", 3}}) {
        const auto fetch = [&, method = method] {
            return f.eventsOf(f.session->dataTaskWithRequest(requestTo("https://own.test/", method)));
        };
        auto server = begin();
        NetworkSettings::current().lead("own.test", 443, {ownAddress, port});
        for (int i = 0; i < 3; ++i) EXPECT_EQ(fetch(), "response 200, complete");
        EXPECT_EQ(server->connections(), connections) << method;
        server = nullptr;
        server = begin();
        EXPECT_EQ(fetch(), "response 200, complete") << method;
        server = nullptr;
        EXPECT_EQ(fetch(), "complete -1004") << method;
    }
    unsetenv("DULM_AIR");
}

TEST(Session, FetchesOutliveALineThatIsDownForAWhile) {
    Traveller::run([](Traveller& f) {
        const auto server = make<HTTPServer>(always({}));
        EXPECT_EQ(f.fetch(server->url("/")), "response 200, complete");
        EXPECT_EQ(std::system("ip route replace table local unreachable 127.0.0.1"), 0);
        f.world.phone.main->after(12s, [] { EXPECT_EQ(std::system("ip route del table local unreachable 127.0.0.1"), 0); });
        EXPECT_EQ(f.fetch(server->url("/")), "response 200, complete");
    });
}

TEST(Session, ConnectionsWithoutASessionEndWithTheirNetwork) {
    Traveller::run([](Traveller& f) {
        const auto server = make<HTTPServer>(always({.neverAnswers = true}));
        const auto connection = *Network::current()->connect("127.0.0.1", server->port(), mainQueue());
        bool isOver = false;
        connection->whenReadable([&] { isOver = true; });
        f.travelAfter(100ms);
        ASSERT_TRUE(f.world.runUntil([&] { return isOver; }));
        EXPECT_EQ(connection->read(1).error().code(), ENETRESET) << "nobody knows that this was all";
    });
}

TEST(Session, NamesWithoutASessionAreAskedForInTheNewNetwork) {
    Traveller::run([](Traveller& f) {
        silentNameServer.isAsked = silentNameServer.wasGivenUp = false;
        silentNameServer.questions = 0;
        std::vector<std::string> found;
        Network::current()->resolve("silent-at-first.test", mainQueue(), [&](auto& addresses) { found = addresses; });
        ASSERT_TRUE(f.world.runUntil([] { return silentNameServer.isAsked.load(); }));
        f.travelAfter(0ms);
        EXPECT_TRUE(f.world.runUntil([&] { return !found.empty() || silentNameServer.wasGivenUp; }));
        EXPECT_EQ(found, std::vector<std::string>{"127.0.0.1"});
        silentNameServer.isWoken.release();
    });
}

TEST(Session, WhenAnAddressOfAServerRefusesTheNextIsTriedAtOnce) {
    RealFixture f;
    const auto server = make<HTTPServer>(always({}));
    const Duration began = f.world.engine.now();
    const std::string url = format("http://three-addresses.test:%d/", server->port());
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(url))), "response 200, complete");
    EXPECT_LT(f.world.engine.now() - began, 25s) << "and not when the time for the first is over";
}

TEST(Session, AnAnswerWithoutEndFillsNobodysMemory) {
    RealFixture f;
    const auto server = make<BluntServer>(Queue::serial("endless"));
    server->piece = "HTTP/1.1 200 OK\r\n\r\n";
    server->repeated = std::string(1 << 20, 'x');
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo(server->url()))), "response 200, data, complete -1103");
    server->stop();
}

TEST(Session, ADownloadGoesOnWhereItBrokeOff) {
    RealFixture f;
    const std::string whole = std::string(300000, 'a') + std::string(300000, 'b');
    std::string tag = "\"1\"", seen;
    auto server = make<HTTPServer>([&](auto& request) {
        const std::string range = request.fields.value("Range").value_or("");
        seen = request.fields.value("Authorization").value_or("");
        if (range.empty()) return ServerAnswer{.fields = {{"ETag", tag}}, .body = whole, .breaksOffAfter = 400000};
        if (request.fields.value("If-Range") != tag) return ServerAnswer{.fields = {{"ETag", tag}}, .body = "something else"};
        return ServerAnswer{.status = 206, .fields = {{"ETag", tag}}, .body = whole.substr(std::stoul(range.substr(6)))};
    });
    auto request = requestTo(server->url("/"));
    request->setValue("Bearer 1", "Authorization");
    auto broken = f.session->downloadTaskWithRequest(request);
    EXPECT_EQ(f.eventsOf(broken), "written, complete -1005");
    const Value info(broken->error().userInfo());
    const Data resumeData = *info[NSURLSessionDownloadTaskResumeData].getIf<Data>();
    EXPECT_EQ(resumeData.view().find("Bearer"), std::string::npos);

    EXPECT_EQ(f.eventsOf(f.session->downloadTaskWithResumeData(resumeData)), "resumed at 400000 of 600000, written, file, complete");
    EXPECT_TRUE(f.ear->file == whole);
    EXPECT_EQ(seen, "Bearer 1");
    EXPECT_EQ(f.session->downloadTaskWithResumeData(resumeData), nullptr) << "its file has gone";

    auto again = f.session->downloadTaskWithRequest(requestTo(server->url("/")));
    f.finish(again);
    tag = "\"2\"";  // what came before is worth nothing now
    const Value more(again->error().userInfo());
    EXPECT_EQ(f.eventsOf(f.session->downloadTaskWithResumeData(*more[NSURLSessionDownloadTaskResumeData].getIf<Data>())),
              "written, file, complete");
    EXPECT_EQ(f.ear->file, "something else");
}

// Against a played one

TEST(Session, RedirectsAreFollowedAsTheirStatusSays) {
    struct {
        int status;
        std::string method, then;
    } cases[] = {{301, "GET", "GET"},
                 {302, "POST", "GET /there"},
                 {303, "PUT", "GET /there"},
                 {307, "POST", "POST /there body"},
                 {308, "PUT", "PUT /there body"}};
    for (auto& c : cases) {
        PlayedFixture f;
        f.servers.on("http://quemba.test/", always({.status = c.status, .fields = {{"Location", "there"}}}));
        f.servers.on("http://quemba.test/there", always({.body = "arrived"}));
        auto request = requestTo("http://quemba.test/", c.method);
        if (c.method != "GET") request->HTTPBody = Data(std::string("body"));
        f.finish(f.session->dataTaskWithRequest(request));
        EXPECT_EQ(f.ear->data, "arrived");
        const auto last = f.servers.heard().back().request;
        EXPECT_THAT(last.method + " " + last.target + (last.body.empty() ? "" : " " + last.body), testing::StartsWith(c.then)) << c.status;
    }
}

TEST(Session, ARefusedRedirectIsTheAnswer) {
    PlayedFixture f;
    f.servers.on("http://quemba.test/", always({.status = 302, .fields = {{"Location", "/there"}}, .body = "go there"}));
    f.ear->onRedirect = [&](auto&, auto& completion) { mainQueue()->after(5s, [completion] { completion(nullptr); }); };
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("http://quemba.test/"))), "redirect 302, response 302, data, complete");
    EXPECT_EQ(f.ear->data, "go there");

    f.ear->onRedirect = nullptr;
    f.servers.on("http://quemba.test/there", always({.status = 302, .fields = {{"Location", "/there"}}}));
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("http://quemba.test/there"))), "redirect 302, complete -1007");
    f.servers.on("http://quemba.test/there", always({.status = 302, .fields = {{"Location", "file:///etc/passwd"}}}));
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("http://quemba.test/there"))), "redirect 302, complete -1002");
}

TEST(Session, APasswordIsAskedForAndStaysWithItsServer) {
    PlayedFixture f;
    f.servers.on("http://quemba.test/", [](auto& request) {
        if (request.fields.value("Authorization") != "Basic me:right")
            return ServerAnswer{.status = 401, .fields = {{"WWW-Authenticate", "Basic realm=\"home\""}}};
        return ServerAnswer{.status = 302, .fields = {{"Location", "http://other.test/"}}};
    });
    f.servers.on("http://other.test/", always({.body = "in"}));
    f.ear->onChallenge = [](auto& challenge, auto& completion) {
        EXPECT_EQ(challenge.protectionSpace.realm, "home");
        completion(NSURLSessionAuthChallengeUseCredential, make<NSURLCredential>("me", challenge.previousFailureCount ? "right" : "wrong"));
    };
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("http://quemba.test/"))),
              "challenge 0, challenge 1, redirect 302, response 200, data, complete");
    EXPECT_FALSE(f.servers.heard().back().request.fields.contains("Authorization"));

    f.ear->onChallenge = [](auto&, auto& completion) { completion(NSURLSessionAuthChallengeCancelAuthenticationChallenge, nullptr); };
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("http://quemba.test/"))), "challenge 0, complete -999");
    f.ear->onChallenge = nullptr;
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("http://quemba.test/"))), "challenge 0, response 401, complete");
}

TEST(Session, ATaskCompletesOnceWheneverItIsCancelled) {
    for (const Duration when : {0ms, 1500ms, 1999ms, 2001ms, 5000ms}) {
        PlayedFixture f;
        f.servers.on("http://quemba.test/", always({.bodySize = 200000, .delay = 2s}));
        f.ear->onResponse = [](auto&) {};  // never answers
        auto task = f.session->dataTaskWithRequest(requestTo("http://quemba.test/"));
        if (when > 0ms) task->resume();
        f.world.run(when);
        task->cancel();
        task->cancel();
        f.world.run(10s);
        EXPECT_EQ(f.ear->events, when > 2000ms ? "response 200, complete -999" : "complete -999") << seconds(when);
        EXPECT_EQ(task->state(), NSURLSessionTask::NSURLSessionTaskStateCompleted);
    }
}

TEST(Session, TimesOutWithoutAByteButWaitsForItsDelegate) {
    PlayedFixture f;
    f.servers.on("http://silent.test/", always({.neverAnswers = true}));
    f.servers.on("http://quemba.test/", always({.body = "fine"}));
    auto silent = requestTo("http://silent.test/");
    silent->timeoutInterval = 15s;
    const Duration before = f.world.engine.now();
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(silent)), "complete -1001");
    EXPECT_NEAR(seconds(f.world.engine.now() - before), 15, 0.1);

    f.servers.on(
        "http://halting.test/",
        always(
            {.status = 302, .fields = {{"Location", "http://quemba.test/"}}, .body = "moved", .breaksOffAfter = 2, .staysSilent = true}));
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("http://halting.test/"))), "redirect 302, response 200, data, complete");
    EXPECT_LT(seconds(f.world.engine.now() - before), 20) << "the rest of a redirect is of no use";

    f.ear->onResponse = [](auto& completion) { mainQueue()->after(50s, [completion] { completion(NSURLSessionResponseAllow); }); };
    auto patient = requestTo("http://quemba.test/");
    patient->timeoutInterval = 0s;  // as long as usual
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(patient)), "response 200, data, complete");
}

TEST(Session, DataMayBecomeADownload) {
    PlayedFixture f;
    f.servers.on("http://quemba.test/", always({.body = "to a file"}));
    f.ear->onResponse = [](auto& completion) { completion(NSURLSessionResponseBecomeDownload); };
    f.session->dataTaskWithRequest(requestTo("http://quemba.test/"))->resume();
    f.world.run(1s);
    EXPECT_EQ(f.ear->events, "response 200, download, written, file, complete");
    EXPECT_EQ(f.ear->file, "to a file");
}

TEST(Session, LocalAddressesHoldTheirAnswer) {
    PlayedFixture f;
    struct {
        const char *url, *data, *events, *type;
    } cases[] = {{"data:,a%20b", "a b", "response 0, data, complete", "text/plain"},
                 {"data:image/png;base64,SGVsbG8=", "Hello", "response 0, data, complete", "image/png"},
                 {"data:image/png;%20base64,SGVsbG8=", "Hello", "response 0, data, complete", "image/png"},
                 {"data:image/png;BASE64,SGVsbG8=", "Hello", "response 0, data, complete", "image/png"},
                 {"data:;base64,SGVsbG8", "Hello", "response 0, data, complete", "text/plain"},
                 {"data:;base64,S", "", "complete -1016", ""},
                 {"data:x", "", "complete -1000", ""},
                 {"file:///nowhere", "", "complete -1100", ""}};
    for (auto& c : cases) {
        auto task = f.session->dataTaskWithRequest(requestTo(c.url));
        EXPECT_EQ(f.eventsOf(task), c.events) << c.url;
        EXPECT_EQ(f.ear->data, c.data) << c.url;
        EXPECT_EQ(task->response() ? task->response()->MIMEType : "", c.type) << c.url;
    }
}

TEST(Session, BecomesInvalidOnceItsTasksHaveEnded) {
    PlayedFixture f;
    f.servers.on("http://quemba.test/", always({.body = "fine", .delay = 2s}));
    auto task = f.session->dataTaskWithRequest(requestTo("http://quemba.test/"));
    task->resume();
    f.session->finishTasksAndInvalidate();
    EXPECT_EQ(f.session->dataTaskWithRequest(requestTo("http://quemba.test/")), nullptr);
    f.world.run(1s);
    EXPECT_EQ(f.ear->invalidated, 0);
    f.world.run(5s);
    EXPECT_EQ(f.ear->data, "fine");
    EXPECT_EQ(f.ear->invalidated, 1);
    EXPECT_EQ(f.session->delegate(), nullptr);
}

TEST(Session, TakesAndKeepsCookiesOnlyWhereAJarIsNamedAndNobodySigns) {
    const struct {
        bool hasJar, isSigned;
        std::optional<std::string> sent;
        size_t kept;
    } cases[] = {{true, false, "a=1", 3}, {true, true, std::nullopt, 0}, {false, false, std::nullopt, 0}, {false, true, std::nullopt, 0}};
    for (const auto& c : cases) {
        PlayedFixture f;
        f.servers.on(
            "http://quemba.test/",
            always({.status = 302, .fields = {{"Location", "/there"}, {"Set-Cookie", "a=1"}, {"Set-Cookie", "b=2; path=/other"}}}));
        f.servers.on("http://quemba.test/there", always({.status = 302, .fields = {{"Location", "http://other.test/"}}}));
        f.servers.on("http://other.test/", always({.fields = {{"Set-Cookie", "c=3"}}}));  // hears no login any more
        const auto jar = make<NSHTTPCookieStorage>();
        if (c.hasJar) f.takeCookiesFrom(jar);
        const auto request = requestTo("http://quemba.test/");
        if (c.isSigned) request->setValue("Bearer 1", "Authorization");
        f.finish(f.session->dataTaskWithRequest(request));
        EXPECT_EQ(f.servers.heard().at(1).request.fields.value("Cookie"), c.sent);
        EXPECT_EQ(jar->cookies().size(), c.kept);
        EXPECT_TRUE(NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies().empty());
    }
}

TEST(Session, KeepsWhatItsServerAllows) {
    struct {
        const char *name, *value, *authorization;
        size_t requests;  // of two fetches within a minute, and a third after an hour
    } cases[] = {{"Cache-Control", "public, max-age=600", "", 2},
                 {"Expires", "Wed, 03 Jun 2015 01:00:00 GMT", "", 2},
                 {"Cache-Control", "no-store, max-age=600", "", 3},
                 {"Cache-Control", "max-age=600", "Bearer 1", 3},
                 {"X-Nothing", "said", "", 3}};
    for (auto& c : cases) {
        PlayedFixture f;
        f.world.engine.setWallClock(Date::since1970(1433289600));  // 3 June 2015
        f.servers.on("http://quemba.test/",
                     always({.fields = {{"Date", "Wed, 03 Jun 2015 00:00:00 GMT"}, {c.name, c.value}}, .body = "fine"}));
        auto request = requestTo("http://quemba.test/");
        if (*c.authorization) request->setValue(c.authorization, "Authorization");
        for (const Duration wait : {30s, 3600s, 0s}) {
            EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(request)), "response 200, data, complete");
            f.world.run(wait);
        }
        EXPECT_EQ(f.servers.heard().size(), c.requests) << c.value;
        request->cachePolicy = NSMutableURLRequest::ReturnCacheDataDontLoad;
        f.finish(f.session->dataTaskWithRequest(request));
        EXPECT_EQ(f.ear->events, c.requests == 2 || *c.name == 'X' ? "response 200, data, complete" : "complete -1008") << c.value;
    }
}

TEST(Session, WhatIsStoredForAnAddressEndsWhenItIsChanged) {
    PlayedFixture f;
    f.world.engine.setWallClock(Date::since1970(1433289600));  // 3 June 2015
    std::string state = "old";
    ServerAnswer toChange;
    f.servers.on("http://quemba.test/", [&](const ServerRequest& request) {
        if (request.method == "GET")
            return ServerAnswer{.fields = {{"Date", "Wed, 03 Jun 2015 00:00:00 GMT"}, {"Cache-Control", "max-age=600"}}, .body = state};
        return toChange;
    });
    const auto read = [&] {
        f.finish(f.session->dataTaskWithRequest(requestTo("http://quemba.test/")));
        return f.ear->data;
    };
    EXPECT_EQ(read(), "old");
    state = "new";
    toChange.status = 403;
    f.finish(f.session->dataTaskWithRequest(requestTo("http://quemba.test/", "POST")));
    EXPECT_EQ(read(), "old");
    for (const ServerAnswer& changed : {ServerAnswer{.status = 204}, {.status = 303, .fields = {{"Location", "/"}}}}) {
        toChange = changed;
        f.finish(f.session->dataTaskWithRequest(requestTo("http://quemba.test/", changed.status == 204 ? "DELETE" : "POST")));
        EXPECT_EQ(read(), state);
        state += "er";
    }
}

TEST(Session, ADownloadGoesOnWhereTheServerSays) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"bytes 5-10/11", "a song", "half a song"}, {"bytes 2-10/11", "lf a song", "half a song"}, {"bytes 7-10/11", "song", ""}};
    for (auto& [range, rest, whole] : cases) {
        PlayedFixture f;
        f.servers.on("http://quemba.test/", always({.fields = {{"ETag", "\"1\""}}, .body = "half a song", .breaksOffAfter = 5}));
        auto broken = f.session->downloadTaskWithRequest(requestTo("http://quemba.test/"));
        f.finish(broken);
        const Value info(broken->error().userInfo());
        f.servers.on("http://quemba.test/", always({.status = 206, .fields = {{"Content-Range", range}}, .body = rest}));
        f.finish(f.session->downloadTaskWithResumeData(*info[NSURLSessionDownloadTaskResumeData].getIf<Data>()));
        EXPECT_EQ(f.ear->file, whole) << range;
    }
}

TEST(Session, PartsOfDownloadsThatNobodyWantsLeaveTheDisk) {
    PlayedFixture f;
    auto& files = NSFileManager::defaultManager();
    f.servers.on("http://quemba.test/", always({.fields = {{"ETag", "\"1\""}}, .body = "half a song", .breaksOffAfter = 5}));
    f.eventsOf(f.session->downloadTaskWithRequest(requestTo("http://quemba.test/")));
    const auto left = files.list(files.temporaryFolder()).valueOr({});
    ASSERT_EQ(left.size(), 1);
    const std::string path = pathAppending(files.temporaryFolder(), left[0]);
    for (const int days : {6, 8}) {
        const auto then = std::chrono::seconds(int64_t(Date::now().since1970()) - days * 24 * 3600);
        const timespec times[2] = {{then.count(), 0}, {then.count(), 0}};
        ASSERT_EQ(utimensat(AT_FDCWD, path.c_str(), times, 0), 0);
        NSURLSession::removeForgottenDownloads();
        EXPECT_EQ(files.exists(path), days < 7);
    }
}

TEST(URLCache, HoldsNoMoreThanItsCapacityHoweverSmallTheResponses) {
    SimulatedWorld world;
    auto cache = make<NSURLCache>(1 << 20);
    auto request = [](int i) { return requestTo("http://quemba.test/" + std::to_string(i)); };
    const auto response = make<NSHTTPURLResponse>(NSURL::fromString("http://quemba.test/"), 200, "HTTP/1.1",
                                                  HTTPHeaderFields{{"X-Long", std::string(10000, 'x')}});
    for (int i = 0; i < 200; ++i) cache->storeCachedResponse({response, Data()}, request(i));
    EXPECT_FALSE(cache->cachedResponseForRequest(request(0)));
    EXPECT_TRUE(cache->cachedResponseForRequest(request(199)));
}

TEST(Session, BackgroundTasksOutliveTheProgram) {
    Simulation engine;
    const std::string home = makeTemporaryFolder();
    auto start = [&](Process&) {
        NSFileManager::defaultManager().setHomeFolder(home);
        auto& servers = ScriptedServer::install();
        servers.on("http://quemba.test/", [](auto& request) {
            return ServerAnswer{.body = "for " + request.fields.value("Authorization").value_or(""), .delay = 5s};
        });
    };
    auto configuration = [] { return NSURLSessionConfiguration::backgroundSessionConfigurationWithIdentifier("songs"); };
    {
        Process before(engine, "phone");
        start(before);
        auto session = make<NSURLSession>(configuration(), make<Recorder>(), mainQueue());
        auto request = requestTo("http://quemba.test/");
        request->setValue("Bearer 1", "Authorization");
        request->HTTPShouldHandleCookies = false;
        auto task = session->downloadTaskWithRequest(request);
        task->setTaskDescription("song 7");
        task->resume();
        before.run(1s);
    }
    Process after(engine, "phone");
    start(after);
    auto ear = make<Recorder>();
    auto session = make<NSURLSession>(configuration(), ear, mainQueue());
    std::vector<std::string> listed;
    session->getTasksWithCompletionHandler([&](auto& tasks) {
        for (auto& task : tasks) {
            listed.push_back(task->taskDescription());
            EXPECT_FALSE(task->originalRequest()->HTTPShouldHandleCookies);
        }
    });
    after.run(10s);
    EXPECT_THAT(listed, ElementsAre("song 7"));
    EXPECT_EQ(ear->file, "for Bearer 1");
    EXPECT_EQ(ear->finishedBackgroundEvents, 1);
    (void)NSFileManager::defaultManager().remove(home);
}

TEST(Session, BackgroundTasksThatCannotBeReadForAMomentAreDoneAllTheSame) {
    Simulation engine(1);
    Witness witness;
    witness.expectComplaint("can't be read now");
    const TemporaryFolder home;
    std::set<std::string> arrived;
    const auto live = [&](const char* path, Duration answersAfter, Duration lasts, bool opensNothingAtFirst = false) {
        Process phone(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home.path);
        ScriptedServer::install().on("http://quemba.test/", [&](const ServerRequest& request) {
            if (answersAfter == 0s) arrived.insert(request.body);
            return ServerAnswer{.delay = answersAfter};
        });
        const auto configuration = NSURLSessionConfiguration::backgroundSessionConfigurationWithIdentifier("places");
        std::optional<NoDescriptors> nothingOpens;
        if (opensNothingAtFirst) nothingOpens.emplace();
        const auto session = make<NSURLSession>(configuration, make<Recorder>(), mainQueue());
        nothingOpens.reset();
        const auto request = requestTo("http://quemba.test/");
        request->HTTPMethod = "POST";
        session->uploadTaskWithRequest(request, Data(std::string(path)))->resume();
        phone.run(lasts);
        phone.kill();
    };
    live("first", 10min, 1s);
    live("second", 10min, 1s, true);
    live("third", 0s, 5min);
    EXPECT_THAT(arrived, ElementsAre("first", "second", "third"));
}

TEST(Session, WhatAPasswordHasFetchedIsNotCachedForOthers) {
    PlayedFixture f;
    f.servers.on("https://quemba.test/", [](const ServerRequest& request) {
        if (request.fields.contains("Authorization")) return ServerAnswer{.body = "secret"};
        return ServerAnswer{.status = 401, .fields = {{"WWW-Authenticate", "Basic"}}};
    });
    f.ear->onChallenge = [](auto&, auto& completion) {
        completion(NSURLSessionAuthChallengeUseCredential, make<NSURLCredential>("me", "mine"));
    };
    const auto request = requestTo("https://quemba.test/");
    request->cachePolicy = NSMutableURLRequest::ReturnCacheDataElseLoad;
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(request)), "challenge 0, response 200, data, complete");
    f.ear->onChallenge = nullptr;
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(request)), "challenge 0, response 401, complete");
}

TEST(Session, InTheBackgroundARedirectKeepsToHTTPS) {
    PlayedFixture f;
    f.servers.on("https://quemba.test/", always({.status = 302, .fields = {{"Location", "http://quemba.test/plain"}}}));
    f.servers.on("https://quemba.test/plain", always({.body = "safe"}));
    f.session = make<NSURLSession>(NSURLSessionConfiguration::backgroundSessionConfigurationWithIdentifier("songs"), f.ear, mainQueue());
    f.finish(f.session->downloadTaskWithRequest(requestTo("https://quemba.test/")));
    EXPECT_EQ(f.ear->file, "safe");
}

TEST(Cookies, TheSharedOnesThatLastAreThereAfterACrashAndNobodyCanReadThem) {
    Simulation engine(1);
    const std::string home = makeTemporaryFolder();
    const NSURL url = NSURL::fromString("https://quemba.test/");
    const auto live = [&](const std::vector<std::string>& lines) {
        Process phone(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home);
        const auto jar = NSHTTPCookieStorage::sharedHTTPCookieStorage();
        const std::string found = NSHTTPCookie::requestHeader(jar->cookiesForURL(url));
        for (const auto& line : lines) jar->setCookie(*NSHTTPCookie::fromSetCookie(url, line));
        phone.run(10s);
        const auto file = NSFileManager::defaultManager().read(NSFileManager::defaultManager().libraryFolder() + "/Cookies/Cookies");
        EXPECT_EQ(file->view().find("secret"), std::string::npos);
        phone.kill();
        return found;
    };
    EXPECT_EQ(live({"a=secret; Max-Age=1000; Secure", "b=session", "c=short; Max-Age=15", "d=gone; Max-Age=1000"}), "");
    EXPECT_EQ(live({"d=; Max-Age=0"}), "a=secret; c=short; d=gone");
    EXPECT_EQ(live({"e=\xff; Max-Age=1000", "f=long; Max-Age=999999999999"}), "a=secret");
    EXPECT_EQ(live({}), "a=secret; f=long");
    std::filesystem::remove_all(home);
}

TEST(Cookies, WhatTheDiskRefusesOfTheSharedOnesWaitsForIt) {
    Simulation engine(1);
    Witness witness;
    for (const char* refusal : {"The keychain can’t be used", "isn't saved yet"}) witness.allowComplaint(refusal);
    const TemporaryFolder home;
    std::optional<NoDescriptors> nothingOpens;
    const NSURL url = NSURL::fromString("https://quemba.test/");
    const auto live = [&](const std::function<void(NSHTTPCookieStorage&)>& use) {
        Process phone(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home.path);
        use(*NSHTTPCookieStorage::sharedHTTPCookieStorage());
        phone.run(10s);
        NSFileManager::defaultManager().setWriteFault(nullptr);
        nothingOpens.reset();
        phone.run(100s);
        phone.kill();
    };
    live([&](auto& jar) {
        jar.setCookie(*NSHTTPCookie::fromSetCookie(url, "a=1; Max-Age=1000"));
        NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
    });
    live([&](auto& jar) {
        const auto cookies = jar.cookiesForURL(url);
        ASSERT_EQ(NSHTTPCookie::requestHeader(cookies), "a=1");
        jar.deleteCookie(cookies.at(0));
        nothingOpens.emplace();  // the old file can only be deleted
    });
    live([&](auto& jar) { EXPECT_EQ(jar.cookies().size(), 0U) << "somebody has signed out"; });
}

TEST(Cookies, TheSharedOnesThatCannotBeReadForAMomentStay) {
    Simulation engine(1);
    Witness witness;
    witness.expectComplaint("can't be read now");
    for (const char* whileNothingOpens : {"The keychain can’t be used", "isn't saved yet"}) witness.allowComplaint(whileNothingOpens);
    const TemporaryFolder home;
    const NSURL url = NSURL::fromString("https://quemba.test/");
    const auto live = [&](const char* line, bool opensNothingAtFirst = false, bool signsOut = false) {
        Process phone(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home.path);
        std::optional<NoDescriptors> nothingOpens;
        if (opensNothingAtFirst) nothingOpens.emplace();
        const auto jar = NSHTTPCookieStorage::sharedHTTPCookieStorage();
        if (signsOut) jar->deleteCookies([](auto& cookie) { return cookie.name() == "b"; });
        jar->setCookie(*NSHTTPCookie::fromSetCookie(url, line));
        phone.run(1s);
        nothingOpens.reset();
        phone.run(2min);
        const std::string found = NSHTTPCookie::requestHeader(jar->cookiesForURL(url));
        phone.kill();
        return found;
    };
    EXPECT_EQ(live("a=1; Max-Age=100000"), "a=1");
    EXPECT_EQ(live("b=1; Max-Age=100000"), "a=1; b=1");
    EXPECT_EQ(live("b=2; Max-Age=100000", true), "a=1; b=2");
    EXPECT_EQ(live("a=; Max-Age=0", true), "b=2");
    EXPECT_EQ(live("c=3; Max-Age=100000"), "b=2; c=3");
    EXPECT_EQ(live("d=4; Max-Age=100000", true, true), "d=4") << "rather none than those of somebody who has signed out";
}

TEST(Cookies, AFullDiskCostsTheSharedOnesOnlyWhenSomebodySignsOut) {
    Simulation engine(1);
    Witness witness;
    witness.expectComplaint("isn't saved yet");
    const TemporaryFolder home;
    const NSURL url = NSURL::fromString("https://quemba.test/");
    const auto live = [&](const char* line, bool diskIsFull) {
        Process phone(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home.path);
        const auto jar = NSHTTPCookieStorage::sharedHTTPCookieStorage();
        const std::string found = NSHTTPCookie::requestHeader(jar->cookiesForURL(url));
        if (diskIsFull) NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
        jar->setCookie(*NSHTTPCookie::fromSetCookie(url, line));
        phone.run(2min);
        phone.kill();
        return found;
    };
    live("a=1; Max-Age=100000", false);
    live("b=1; Max-Age=100000", true);
    EXPECT_EQ(live("a=2; Max-Age=100000", true), "a=1");
    EXPECT_EQ(live("b=; Max-Age=0", true), "a=1") << "it was only renewed";
    EXPECT_EQ(live("a=; Max-Age=0", true), "a=1");
    EXPECT_EQ(live("a=3; Max-Age=100000", false), "");
    EXPECT_EQ(live("a=; Max-Age=100000", true), "a=3");
    EXPECT_EQ(live("c=1", false), "") << "that is how some sites sign out";
}

TEST(Cookies, AMinuteWithADateFarAheadCostsNone) {
    Simulation engine(1);
    const TemporaryFolder home;
    const NSURL url = NSURL::fromString("https://quemba.test/");
    const auto live = [&](const char* line) {
        Process phone(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home.path);
        const auto jar = NSHTTPCookieStorage::sharedHTTPCookieStorage();
        jar->setCookie(*NSHTTPCookie::fromSetCookie(url, line));
        phone.run(1min);
        const std::string found = NSHTTPCookie::requestHeader(jar->cookiesForURL(url));
        phone.run(1min);
        phone.kill();
        return found;
    };
    const Date rightDate = engine.wallClock();
    live("a=1; Max-Age=100000");
    engine.setWallClock(rightDate + 10 * 365 * 24 * 3600.0);
    EXPECT_EQ(live("b=2; Max-Age=100000"), "b=2");
    engine.setWallClock(rightDate);
    EXPECT_EQ(live("c=3; Max-Age=100000"), "a=1; b=2; c=3");
    engine.setWallClock(rightDate + 200000);
    EXPECT_EQ(live("d=4"), "b=2; d=4");
    engine.setWallClock(rightDate);
    EXPECT_EQ(live("e=5"), "b=2; e=5") << "they were over in due time";
}

TEST(Cookies, ASiteOrAllOfThemCannotFillTheJar) {
    SimulatedWorld world;
    const auto jar = make<NSHTTPCookieStorage>();
    const auto set = [&](const std::string& host, int number) {
        jar->setCookie(*NSHTTPCookie::fromSetCookie(NSURL::fromString("https://" + host + "/"), "c" + std::to_string(number) + "=1"));
    };
    set("quemba.test", 0);
    for (int i = 0; i < 181; ++i) set(i % 2 ? "a.b.test" : "b.test", i);
    EXPECT_EQ(jar->cookies().size(), 151U);
    EXPECT_EQ(jar->cookies()[0].domain(), "quemba.test");
    EXPECT_EQ(jar->cookies().back().name(), "c180");
    for (int i = 0; i < 5000; ++i) set("s" + std::to_string(i) + ".test", i);
    EXPECT_LE(jar->cookies().size(), 3300U);
    EXPECT_EQ(jar->cookies().back().name(), "c4999");
}

TEST(Cookies, ALoginStaysHoweverManyASiteSets) {
    SimulatedWorld world;
    const auto jar = make<NSHTTPCookieStorage>();
    const NSURL page = NSURL::fromString("https://www.quemba.test/"), photo = NSURL::fromString("https://photos.quemba.test/1");
    const auto set = [&](const NSURL& url, const std::string& line) { jar->setCookie(*NSHTTPCookie::fromSetCookie(url, line)); };
    const auto isThere = [&](const std::string& name) {
        return std::ranges::any_of(jar->cookiesForURL(page), [&](auto& cookie) { return cookie.name() == name; });
    };
    set(page, "first=1; Domain=quemba.test");
    for (const auto& [host, prefix] : {std::pair(page, "seen"), std::pair(photo, "photo")})
        for (int i = 0; i < 500; ++i) {
            jar->cookiesForURL(host);
            set(host, prefix + std::to_string(i) + "=1");
        }
    EXPECT_TRUE(isThere("first"));
    set(page, "second=1; HttpOnly; Domain=quemba.test");
    for (int i = 0; i < 500; ++i) {
        jar->cookiesForURL(page);
        set(page, "later" + std::to_string(i) + "=1; Domain=quemba.test");
    }
    EXPECT_TRUE(isThere("second"));
    for (int i = 0; i < 500; ++i) set(page, "atonce" + std::to_string(i) + "=1; Domain=quemba.test");
    EXPECT_TRUE(isThere("second"));
    EXPECT_TRUE(isThere("atonce499"));
}

TEST(Cookies, AnybodyOnTheWayCannotTakeALoginAway) {
    PlayedFixture f;
    const auto jar = make<NSHTTPCookieStorage>();
    f.takeCookiesFrom(jar);
    const NSURL page = NSURL::fromString("https://www.quemba.test/");
    jar->setCookie(*NSHTTPCookie::fromSetCookie(page, "SID=mine; Secure"));
    ServerAnswer flood{.fields = {{"Set-Cookie", "SID=theirs; Domain=quemba.test; Path=/"}, {"Set-Cookie", "SID=; Max-Age=0"}}};
    for (int i = 0; i < 500; ++i) flood.fields.push_back({"Set-Cookie", "c" + std::to_string(i) + "=1; Domain=quemba.test"});
    f.servers.on("http://", always(flood));
    for (const char* url : {"http://www.quemba.test/", "http://cafe.quemba.test/", "http://www.quemba.test/"})
        f.finish(f.session->dataTaskWithRequest(requestTo(url)));
    std::string logins;
    for (const NSHTTPCookie& cookie : jar->cookies())
        if (cookie.name() == "SID") logins += cookie.value();
    EXPECT_EQ(logins, "mine");
}

TEST(Cookies, AnAnswerThatComesAsTheJarIsEmptiedLeavesNoneForTheNextUser) {
    struct EmptiedMeanwhile : NSHTTPCookieStorage {  // by another thread
        void setCookie(const NSHTTPCookie& cookie) override {
            deleteAllCookies();
            NSHTTPCookieStorage::setCookie(*NSHTTPCookie::fromSetCookie(NSURL::fromString("https://quemba.test/"), "SID=next"));
            NSHTTPCookieStorage::setCookie(cookie);
        }
    };
    PlayedFixture f;
    f.servers.on("https://quemba.test/", always({.fields = {{"Set-Cookie", "a=former"}}}));
    const auto jar = make<EmptiedMeanwhile>();
    f.takeCookiesFrom(jar);
    f.finish(f.session->dataTaskWithRequest(requestTo("https://quemba.test/")));
    EXPECT_EQ(NSHTTPCookie::requestHeader(jar->cookies()), "SID=next");
}

TEST(Cookies, WhereARedirectLeadsIsStillForTheOneWhoAsked) {
    PlayedFixture f;
    const auto jar = NSHTTPCookieStorage::sharedHTTPCookieStorage();
    const NSURL page = NSURL::fromString("https://quemba.test/page");
    f.servers.on("https://quemba.test/in?token=former", [&](auto&) {
        jar->deleteAllCookies();
        jar->setCookie(*NSHTTPCookie::fromSetCookie(page, "SID=next"));
        return ServerAnswer{.status = 302, .fields = {{"Location", "/page"}}};
    });
    f.servers.on(page.absoluteString(), always({.fields = {{"Set-Cookie", "SID=former"}}}));
    f.takeCookiesFrom(jar);
    f.finish(f.session->dataTaskWithRequest(requestTo("https://quemba.test/in?token=former")));
    EXPECT_EQ(f.servers.heard().back().request.fields.value("Cookie"), std::nullopt);
    EXPECT_EQ(NSHTTPCookie::requestHeader(jar->cookies()), "SID=next");
}

// The older way

struct Local : NSURLProtocol {
    using NSURLProtocol::NSURLProtocol;
    static bool canInitWithRequest(NSURLRequest& request) { return request.URL.scheme() == "quemba"; }
    void startLoading() override {
        client()->didReceiveResponse(make<NSURLResponse>(request->URL, "text/plain", -1));
        client()->didLoadData(Data("local " + std::string(request->URL.host())));
        client()->didFinishLoading();
    }
    void stopLoading() override {}
};

TEST(Connection, AsksTheRegisteredProtocolsFirst) {
    PlayedFixture f;
    f.servers.on("http://quemba.test/", always({.body = "from the network"}));
    NSURLProtocol::registerClass(NSURLProtocol::classOf<Local>());
    EXPECT_EQ(dataWithContentsOfURL(NSURL::fromString("quemba://words"))->view(), "local words");
    EXPECT_EQ(dataWithContentsOfURL(NSURL::fromString("http://quemba.test/"))->view(), "from the network");
    EXPECT_EQ(f.eventsOf(f.session->dataTaskWithRequest(requestTo("quemba://words"))), "complete -1002") << "sessions name theirs";
    NSURLProtocol::unregisterClass(typeid(Local));
    EXPECT_FALSE(dataWithContentsOfURL(NSURL::fromString("quemba://words")));
}

/// Fetches by a connection of its own, and goes on talking after it has redirected.
struct Relay : NSURLProtocol, NSURLConnectionDelegate {
    using NSURLProtocol::NSURLProtocol;
    static bool canInitWithRequest(NSURLRequest& request) { return request.URL.scheme() == "relay"; }
    void startLoading() override {
        NSURLConnection::connectionWithRequest(requestTo("http://quemba.test/inner"),
                                               std::shared_ptr<NSURLConnectionDelegate>(strong(this), this));
    }
    void stopLoading() override {}
    void didReceiveData(const Connection&, const Data& data) override {
        const auto load = client();
        load->wasRedirectedToRequest(requestTo(data.string()), make<NSHTTPURLResponse>(request->URL, 302));
        load->didReceiveResponse(make<NSURLResponse>(request->URL, "text/plain", -1));
        load->didLoadData(Data(std::string("too late")));
        load->didFinishLoading();
    }
};

TEST(Connection, AProtocolHearsFromItsOwnConnectionAndIsNotHeardAfterItsRedirect) {
    for (int seed = 0; seed < seeds(50); ++seed) {
        SimulatedWorld world(seed);
        auto& servers = ScriptedServer::install();
        servers.on("http://quemba.test/inner", always({.body = "http://quemba.test/target"}));
        servers.on("http://quemba.test/target", always({.body = "the target"}));
        NSURLProtocol::registerClass(NSURLProtocol::classOf<Relay>());
        ASSERT_EQ(dataWithContentsOfURL(NSURL::fromString("relay://it")), Data(std::string("the target")));
    }
}

/// Holds the connection whose delegate it is, as one that can be stopped must.
struct Keeper : NSURLProtocol, NSURLConnectionDelegate {
    using NSURLProtocol::NSURLProtocol;
    static inline std::weak_ptr<NSObject> last;
    std::shared_ptr<NSURLConnection> connection;
    static bool canInitWithRequest(NSURLRequest& request) { return request.URL.scheme() == "keep"; }
    void startLoading() override {
        last = weak(this);
        connection = NSURLConnection::connectionWithRequest(requestTo("http://quemba.test/"), strong(this));
    }
    void stopLoading() override { connection->cancel(); }
};

TEST(Connection, AProtocolInTheMiddleOfItsOwnLoadGoesWithTheProcess) {
    for (int seed = 0; seed < seeds(30); ++seed) {
        {
            SimulatedWorld world(seed);
            ScriptedServer::install().on("http://quemba.test/", always({.neverAnswers = true}));
            NSURLProtocol::registerClass(NSURLProtocol::classOf<Keeper>());
            NSURLConnection::sendAsynchronousRequest(requestTo("keep://it"), mainQueue(), [](auto&&...) { ADD_FAILURE(); });
            world.run(1s);
            EXPECT_FALSE(Keeper::last.expired());
            if (seed % 3 == 1) world.phone.end();
            if (seed % 3 == 2) world.phone.kill();
        }
        ASSERT_TRUE(Keeper::last.expired());
    }
}

TEST(Connection, AProtocolThatCannotBeMadeFailsItsLoad) {
    PlayedFixture f;
    NSURLProtocol::registerClass({typeid(Keeper), Keeper::canInitWithRequest, [](auto, auto) { return nullptr; }});
    EXPECT_EQ(NSURLConnection::sendSynchronousRequest(requestTo("keep://it")).error().code(), NSURLErrorUnsupportedURL);
    f.world.run(1s);
}

TEST(Connection, TellsItsDelegateOnTheThreadThatStartedIt) {
    PlayedFixture f;
    f.servers.on("http://quemba.test/", always({.status = 302, .fields = {{"Location", "/there"}}}));
    f.servers.on("http://quemba.test/there", always({.status = 404, .body = "nothing"}));
    struct Ear : NSObject, NSURLConnectionDelegate {
        std::string events;
        const Thread* thread = nullptr;
        std::shared_ptr<NSURLRequest> willSendRequest(const Connection&, const std::shared_ptr<NSURLRequest>& request,
                                                      const std::shared_ptr<NSURLResponse>&) override {
            events += "redirect ";
            return request;
        }
        void didReceiveResponse(const Connection&, const std::shared_ptr<NSURLResponse>& response) override {
            events += std::to_string(statusCodeOf(response)) + " ";
        }
        void didReceiveData(const Connection&, const Data& data) override { events += data.string() + " "; }
        void connectionDidFinishLoading(const Connection&) override {
            events += "end";
            thread = &Thread::current();
        }
    };
    auto ear = make<Ear>();
    const Thread* started = nullptr;
    auto thread = Thread::launch("library", [&] {
        started = &Thread::current();
        NSURLConnection::connectionWithRequest(requestTo("http://quemba.test/"), ear);
        RunLoop::current().run(10s);
    });
    f.world.run(5s);
    EXPECT_EQ(ear->events, "redirect 404 nothing end");
    EXPECT_EQ(ear->thread, started);

    auto silent = make<Ear>();
    auto cancelled = NSURLConnection::connectionWithRequest(requestTo("http://quemba.test/"), silent);
    cancelled->cancel();
    f.world.run(10s);
    EXPECT_EQ(silent->events, "");
}

}  // namespace
}  // namespace dulm

/// The library's, too, comes here.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* wanted, addrinfo** found) {
    static const auto systems = reinterpret_cast<decltype(&::getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (host && std::string_view(host) == "three-addresses.test") {
        for (const char* address : {"127.0.0.8", "127.0.0.9", "127.0.0.1"}) {
            if (const int code = systems(address, service, wanted, found)) return code;
            found = &(*found)->ai_next;
        }
        return 0;
    }
    if (host && std::string_view(host) == "found-later.test")
        return dulm::silentNameServer.isStillUnknown ? EAI_AGAIN : systems("127.0.0.1", service, wanted, found);
    const bool isSilentAtFirst = host && std::string_view(host) == "silent-at-first.test";
    if (isSilentAtFirst && ++dulm::silentNameServer.questions > 1) return systems("127.0.0.1", service, wanted, found);
    if (isSilentAtFirst || (host && std::string_view(host) == "silent.test")) {
        auto& server = dulm::silentNameServer;
        server.isAsked = true;
        server.wasGivenUp = !server.isWoken.try_acquire_for(std::chrono::seconds(5 * dulm::patienceWithCheckers));
        return EAI_AGAIN;
    }
    return systems(host, service, wanted, found);
}

#include "net/spdy/session/spdy_session.h"

#include <gtest/gtest.h>

#include "net/base/element_upload_stream.h"
#include "net/http/auth/auth_scheme_registry.h"
#include "net/runtime/testing/recorded_samples.h"
#include "net/spdy/session/spdy_proxy_client_socket.h"
#include "net/spdy/session/testing/spdy_world.h"

namespace net {
namespace {

using namespace std::literals;

std::unique_ptr<UploadDataStream> Body(size_t size) {
    return ElementUploadStream::FromSingleReader(std::make_unique<OwnedBytesReader>(std::string(size, 'x')), 0);
}

// ---- The first frames

TEST(SpdySession, OpensWithWhatItsServerHasToKnow) {
    const struct {
        NextProtocol protocol;
        int32_t session_window, stream_window;
        std::string frames;
    } cases[] = {
        {kProtocolHTTP2, 15 << 20, 6 << 20,
         "SETTINGS MAX_CONCURRENT_STREAMS=1000 INITIAL_WINDOW_SIZE=6291456\nWINDOW_UPDATE stream=0 delta=15663105\n"},
        {kProtocolHTTP2, 100000, 65535, "SETTINGS MAX_CONCURRENT_STREAMS=1000\n"},
        {kProtocolSPDY31, 200000, 65536, "SETTINGS MAX_CONCURRENT_STREAMS=1000\nWINDOW_UPDATE stream=0 delta=134464\n"},
        {kProtocolSPDY3, 200000, 70000, "SETTINGS MAX_CONCURRENT_STREAMS=1000 INITIAL_WINDOW_SIZE=70000\n"},
    };
    for (const auto& one : cases) {
        SpdyWorld world(one.protocol);
        world.settings.session_max_recv_window_size = one.session_window;
        world.settings.stream_max_recv_window_size = one.stream_window;
        const auto session = world.Open();
        EXPECT_EQ(world.Received(), one.frames);
        EXPECT_EQ(world.sockets[0].written.starts_with("PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n"), one.protocol == kProtocolHTTP2);
    }
}

TEST(SpdySession, TellsAServerWhatItAskedToBeTold) {
    SpdyWorld world(kProtocolSPDY31);
    world.properties->RememberSpdySetting({"a.test", 443}, SpdySettingsId::CURRENT_CWND, SETTINGS_FLAG_PERSIST_VALUE, 12);
    world.settings.session_max_recv_window_size = world.settings.stream_max_recv_window_size = 65536;
    const auto session = world.Open();
    EXPECT_EQ(world.Received(), "SETTINGS MAX_CONCURRENT_STREAMS=1000\nSETTINGS CURRENT_CWND=12,persisted\n");
}

// ---- Requests and what comes of them

TEST(SpdySession, CarriesARequestAndItsResponse) {
    const struct {
        NextProtocol protocol;
        std::string request, response;
        ConnectionKind kind;
    } cases[] = {
        {kProtocolHTTP2,
         "HEADERS stream=1 priority=2 parent=0 fin\n    :authority: a.test\n    :method: GET\n    :path: /b?c\n    :scheme: https\n",
         "HEADERS stream=1\n    :status: 200\n    x: 1%002\n", ConnectionKind::kHTTP2},
        {kProtocolSPDY31,
         "SYN_STREAM stream=1 associated=0 priority=2 fin\n    :host: a.test\n    :method: GET\n    :path: /b?c\n    :scheme: https\n    "
         ":version: HTTP/1.1\n",
         "SYN_REPLY stream=1\n    :status: 200 OK\n    :version: HTTP/1.1\n    x: 1%002\n", ConnectionKind::kSPDY3},
    };
    for (const auto& one : cases) {
        SpdyWorld world(one.protocol);
        const auto session = world.Open();
        world.Received();
        SpdyFetch fetch(session, "/b?c");
        EXPECT_EQ(world.Received(), one.request);
        world.Send(one.response + "DATA stream=1 data=he\nDATA stream=1 fin data=llo\n");
        EXPECT_EQ(fetch.outcome, "200 hello");
        EXPECT_EQ(fetch.response.connection_kind, one.kind);
        EXPECT_EQ(fetch.response.negotiated_protocol, NextProtocolName(one.protocol));
        std::string both;
        fetch.response.headers->CombinedHeaderValue("x", both);
        EXPECT_EQ(both, "1, 2");
        EXPECT_EQ(world.Received(), "");
    }
}

TEST(SpdySession, ThePartOfAnAnswerThatIsHereIsReadWhileTheRestIsAwaited) {
    SpdyWorld world;
    const auto session = world.Open();
    SpdyFetch fetch(session);
    world.Received();
    world.Send("HEADERS stream=1\n    :status: 200\nDATA stream=1 data=he\nDATA stream=1 data=llo\n");
    world.Send("RST_STREAM stream=1 status=CANCEL\n");  // what nobody has read by now is lost
    EXPECT_EQ(fetch.outcome, "200 helloERR_SPDY_PROTOCOL_ERROR");
}

TEST(SpdySession, EndsWhatTheServerGetsWrongAndNoMore) {
    const std::string ok = "HEADERS stream=1\n    :status: 200\n", to_2 = "HEADERS stream=3\n    :status: 200\nDATA stream=3 fin data=b\n";
    const std::string protocol_error = "RST_STREAM stream=1 status=PROTOCOL_ERROR\n",
                      window_error = "RST_STREAM stream=1 status=FLOW_CONTROL_ERROR\n";
    const struct {
        std::string frames, outcome, reply, other_outcome = "200 b";
    } cases[] = {
        // Of one stream.
        {"DATA stream=1 data=a\n" + to_2, "ERR_SPDY_PROTOCOL_ERROR", protocol_error},
        {"HEADERS stream=1\n    a: b\n" + to_2, "ERR_SPDY_PROTOCOL_ERROR", protocol_error},
        {"HEADERS stream=1\n    :status: 200\n    A: b\n" + to_2, "ERR_SPDY_PROTOCOL_ERROR", protocol_error},
        {"HEADERS stream=1\n    :status: 200\n    transfer-encoding: b\n" + to_2, "ERR_SPDY_PROTOCOL_ERROR", protocol_error},
        {ok + ok + to_2, "200 ERR_SPDY_PROTOCOL_ERROR", protocol_error},
        {"WINDOW_UPDATE stream=1 delta=0\n" + to_2, "ERR_SPDY_PROTOCOL_ERROR", window_error},
        {"WINDOW_UPDATE stream=1 delta=2147483647\n" + to_2, "ERR_SPDY_PROTOCOL_ERROR", window_error},
        {"HEADERS stream=1 fin\n    :status: 103\n" + to_2, "ERR_SPDY_PROTOCOL_ERROR", protocol_error},
        {"RST_STREAM stream=1 status=REFUSED_STREAM\n" + to_2, "ERR_SPDY_SERVER_REFUSED_STREAM", ""},
        {"RST_STREAM stream=1 status=CANCEL\n" + to_2, "ERR_SPDY_PROTOCOL_ERROR", ""},
        {"GOAWAY last=0 status=NO_ERROR\n", "ERR_SPDY_SERVER_REFUSED_STREAM", "", "ERR_SPDY_SERVER_REFUSED_STREAM"},
        {"GOAWAY last=1 status=PROTOCOL_ERROR\n" + ok + "DATA stream=1 fin data=a\n", "200 a", "", "ERR_SPDY_SERVER_REFUSED_STREAM"},
        {ok + "DATA stream=1 data=a\nHEADERS stream=1 fin\n    a: b\n" + to_2, "200 a", ""},
        {ok + "HEADERS stream=1 fin\n    :status: 500\n    A: b\n" + to_2, "200 ", ""},
        {"HEADERS stream=1\n    :status: 100\nHEADERS stream=1\n    :status: 103\n    a: b\n" + ok + "DATA stream=1 fin data=a\n" + to_2,
         "200 a", ""},
        {"PING id=7\n" + to_2, "", "PING id=7 ack\n"},
        {"SETTINGS HEADER_TABLE_SIZE=0\n" + to_2, "", "SETTINGS ack\n"},
        // Of the connection.
        {"WINDOW_UPDATE stream=0 delta=2147483647\n", "ERR_SPDY_PROTOCOL_ERROR", "GOAWAY last=0 status=PROTOCOL_ERROR",
         "ERR_SPDY_PROTOCOL_ERROR"},
        {"WINDOW_UPDATE stream=0 delta=0\n", "ERR_SPDY_PROTOCOL_ERROR", "GOAWAY last=0 status=PROTOCOL_ERROR", "ERR_SPDY_PROTOCOL_ERROR"},
        {"PING id=7 ack\n", "ERR_SPDY_PROTOCOL_ERROR", "GOAWAY last=0 status=PROTOCOL_ERROR", "ERR_SPDY_PROTOCOL_ERROR"},
        {"RST_STREAM stream=1 status=HTTP_1_1_REQUIRED\n", "ERR_SPDY_SERVER_REFUSED_STREAM", "", "ERR_HTTP_1_1_REQUIRED"},
        {"GOAWAY last=1 status=HTTP_1_1_REQUIRED\n", "ERR_HTTP_1_1_REQUIRED", "", "ERR_SPDY_SERVER_REFUSED_STREAM"},
    };
    for (const auto& one : cases) {
        SpdyWorld world;
        SetLogListener([](const std::string&) {});
        const auto session = world.Open();
        SpdyFetch fetch(session), other(session);
        world.Received();
        world.Send(one.frames);
        EXPECT_EQ(fetch.outcome, one.outcome) << one.frames;
        EXPECT_EQ(other.outcome, one.other_outcome) << one.frames;
        const std::string reply = world.Received();
        EXPECT_TRUE(one.reply.empty() ? reply.empty() : reply.starts_with(one.reply)) << one.frames << reply;
        EXPECT_EQ(world.properties->NeedsHttp11({"a.test", 443}), one.frames.find("HTTP_1_1") != one.frames.npos) << one.frames;
        world.run(20s);
        EXPECT_EQ(bool(session), one.other_outcome == "200 b") << one.frames;
        SetLogListener(nullptr);
    }
}

TEST(SpdySession, ADeadConnectionEndsItsRequests) {
    const struct {
        std::function<void(SocketScript&)> die;
        std::string outcome;
        int pings;
    } cases[] = {{[](SocketScript& script) { script.Closes(); }, "ERR_CONNECTION_CLOSED", 1},
                 {[](SocketScript& script) { script.Fails(ERR_CONNECTION_RESET); }, "ERR_CONNECTION_RESET", 1},
                 {[](SocketScript& script) { script.write_error = ERR_CONNECTION_ABORTED; }, "ERR_CONNECTION_ABORTED", 0},
                 {[](SocketScript& script) { script.write_error = ERR_IO_PENDING; }, "ERR_SPDY_PING_FAILED", 0},
                 {[](SocketScript&) {}, "ERR_SPDY_PING_FAILED", 1}};
    for (const auto& one : cases) {
        SpdyWorld world;
        const auto session = world.Open();
        SpdyFetch first(session);
        world.run(11s);  // after so long a silence, the next request asks whether anybody is there
        SpdyFetch second(session);
        one.die(world.sockets[0]);
        world.run(9s);
        EXPECT_EQ(world.server.Count("PING id=1\n"), one.pings);
        world.run(30s);
        EXPECT_EQ(first.outcome, one.outcome);
        EXPECT_EQ(second.outcome, one.outcome);
        EXPECT_FALSE(session);
    }
}

TEST(SpdySession, ADeadConnectionIsFoundOutHoweverOftenItIsAsked) {
    for (const bool are_orders : {false, true}) {
        SpdyWorld world;
        const auto session = world.Open();
        const auto body = Body(1000);
        std::list<SpdyFetch> fetches;
        for (int i = 0; i < 5; ++i) {
            fetches.emplace_back(session, "/", LOW, are_orders ? body.get() : nullptr);
            world.run(5s);
        }
        world.run(5s);
        for (const SpdyFetch& fetch : fetches) EXPECT_EQ(fetch.outcome, "ERR_SPDY_PING_FAILED");
    }
}

TEST(SpdySession, ASlowUploadIsNoDeadConnection) {
    SpdyWorld world;
    const auto session = world.Open();
    world.Send("SETTINGS INITIAL_WINDOW_SIZE=1000000\nWINDOW_UPDATE stream=0 delta=1000000\n");
    const auto body = Body(200'000);
    SpdyFetch upload(session, "/", LOW, body.get());
    world.run(11s);
    SpdyFetch other(session);
    world.run(15s);
    world.Send("PING id=1 ack\n");
    world.server.Answer(1, "a");
    world.server.Answer(3, "b");
    world.run(11s);
    EXPECT_EQ(upload.outcome + " " + other.outcome, "200 a 200 b");
}

TEST(SpdySession, ARequestThatOnlyWaitedMayHaveAnotherConnection) {
    const struct {
        std::string last_frames, outcome;
    } cases[] = {
        {"PING id=7\n", "ERR_CONNECTION_CLOSED"},
        {"HEADERS stream=1\n    :status: 200\nDATA stream=1 fin data=last\n", "200 last"},
        {"RST_STREAM stream=1 status=HTTP_1_1_REQUIRED\n", "ERR_SPDY_SERVER_REFUSED_STREAM"},
        {"GOAWAY last=1 status=NO_ERROR\nHEADERS stream=1\n    :status: 200\nDATA stream=1 fin data=last\n", "200 last"},
    };
    for (const auto& one : cases) {
        SpdyWorld world;
        const auto session = world.Open();
        world.Send("SETTINGS MAX_CONCURRENT_STREAMS=1\n");
        SpdyFetch first(session), waiting(session);
        world.Received();
        world.sockets[0].pace = SocketScript::kAtOnce;  // all is read before anything else happens
        world.server.Send(one.last_frames);
        world.sockets[0].Closes();
        world.run(1s);
        EXPECT_EQ(first.outcome, one.outcome);
        EXPECT_EQ(waiting.outcome, "ERR_SPDY_SERVER_REFUSED_STREAM") << one.last_frames;
        EXPECT_FALSE(session);
    }
}

TEST(SpdySession, ARequestThatComesTooLateMayHaveAnotherConnection) {
    SpdyWorld world;
    const auto session = world.Open();
    world.sockets[0].write_error = ERR_IO_PENDING;  // the farewell is still on its way
    world.Send("GOAWAY last=0 status=NO_ERROR\n");
    ASSERT_TRUE(session);
    SpdyFetch late(session);
    EXPECT_EQ(late.outcome, "ERR_SPDY_SERVER_REFUSED_STREAM");
}

/// A server that closes its end at once, while more requests come, makes our next write fail.
TEST(SpdySession, WhatTheServerSaidBeforeItHungUpCounts) {
    SpdyWorld world;
    const auto session = world.Open();
    SpdyFetch answered(session);
    world.Received();
    world.sockets[0].write_error = ERR_CONNECTION_RESET;
    SpdyFetch unread(session);
    world.run(10ms);
    world.Send("HEADERS stream=1\n    :status: 200\nDATA stream=1 fin data=a\nGOAWAY last=1 status=NO_ERROR\n");
    EXPECT_EQ(answered.outcome, "200 a");
    EXPECT_EQ(unread.outcome, "ERR_SPDY_SERVER_REFUSED_STREAM");
    EXPECT_FALSE(session);
}

TEST(SpdySession, KeepsPasswordsOutOfTheLog) {
    SpdyWorld world;
    const auto session = world.Open();
    WeakPtr<SpdyStream> stream;
    session->CreateStream(SPDY_REQUEST_RESPONSE_STREAM, QURL::FromText("https://u:secret@a.test/path"), LOW,
                          BoundNetLog::Create(&world.log, NetLogSourceType::URL_REQUEST), stream);
    session->CloseSessionOnError(ERR_ABORTED, "");
    std::string all;
    for (const auto& entry : world.log.Entries()) all += entry.parameters;
    EXPECT_NE(all.find("ABANDONED (stream_id=0): https://a.test/path"), all.npos);
    EXPECT_EQ(all.find("secret"), all.npos);
}

// ---- How many at a time

TEST(SpdySession, TheMostUrgentRequestGetsTheNextPlace) {
    SpdyWorld world;
    const auto session = world.Open();
    world.Send("SETTINGS MAX_CONCURRENT_STREAMS=1\n");
    SpdyFetch first(session, "/1");
    world.Received();
    SpdyFetch low(session, "/low", LOW), cancelled(session, "/cancelled", HIGHEST), high(session, "/high", HIGHEST);
    cancelled.stream = nullptr;
    world.Received();
    world.server.Answer(1, "one");
    EXPECT_TRUE(world.Received().ends_with(":path: /high\n    :scheme: https\n"));
    // A place that a push has taken isn't one of theirs.
    world.Send("PUSH_PROMISE stream=3 promised=2\n    :authority: a.test\n    :path: /pushed\n    :scheme: https\n");
    world.server.Answer(3, "two");
    EXPECT_TRUE(world.Received().ends_with(":path: /low\n    :scheme: https\n"));
    EXPECT_EQ(first.outcome + high.outcome + low.outcome, "200 one200 two");
}

// Some end the connection of whoever has confirmed a limit and then goes beyond it.
TEST(SpdySession, ABurstKeepsToALimitThatComesLate) {
    SpdyWorld world;
    const auto session = world.Open();
    world.Send("SETTINGS MAX_CONCURRENT_STREAMS=0\n");
    std::list<SpdyFetch> fetches;
    for (int i = 0; i < 50; ++i) fetches.emplace_back(session);
    EXPECT_EQ(world.server.Count("HEADERS"), 0);
    world.Send("SETTINGS MAX_CONCURRENT_STREAMS=100\n");
    world.server.Send("SETTINGS MAX_CONCURRENT_STREAMS=7\n");
    int confirmed = 0, open = 0;
    for (int answered = 0; answered < 50; ++answered) {
        std::istringstream lines(world.Received());
        for (std::string line; std::getline(lines, line);) {
            confirmed += line == "SETTINGS ack";
            if (!line.starts_with("HEADERS")) continue;
            ++open;
            EXPECT_TRUE(confirmed < 2 || open <= 7) << open;
        }
        ASSERT_GT(open--, 0);
        world.server.Answer(2 * answered + 1, "x");
    }
}

// ---- Flow control

TEST(SpdySession, SendsABodyAsFarAsBothWindowsAllow) {
    SpdyWorld world;
    const auto session = world.Open();
    world.Send("SETTINGS INITIAL_WINDOW_SIZE=0\n");
    const auto large = Body(150000), small = Body(3000);
    SpdyFetch first(session, "/", LOW, large.get()), second(session, "/", LOW, small.get());
    const struct {
        std::string update;
        int of_first, of_second;
    } steps[] = {{"WINDOW_UPDATE stream=1 delta=150000\n", 65535, 0},  // which is all that the session has
                 {"WINDOW_UPDATE stream=0 delta=10000\n", 75535, 0},
                 {"WINDOW_UPDATE stream=3 delta=3000\n", 75535, 0},
                 {"WINDOW_UPDATE stream=0 delta=100000\n", 150000, 3000}};
    std::string received;
    for (const auto& step : steps) {
        world.Send(step.update);
        world.run(1s);
        received += world.Received();
        int of_first = 0, of_second = 0;
        std::istringstream lines(received);
        for (std::string line; std::getline(lines, line);) {
            if (line.starts_with("DATA stream=1")) of_first += int(std::count(line.begin(), line.end(), 'x'));
            if (line.starts_with("DATA stream=3")) of_second += int(std::count(line.begin(), line.end(), 'x'));
        }
        EXPECT_EQ(of_first, step.of_first) << step.update;
        EXPECT_EQ(of_second, step.of_second) << step.update;
    }
    world.server.Answer(1, "one");
    world.server.Answer(3, "two");
    world.run(1s);
    EXPECT_EQ(first.outcome + second.outcome, "200 one200 two");
}

TEST(SpdySession, KeepsToASmallerWindowOnceItHasConfirmedIt) {
    for (int tasks_before = 0; tasks_before < 40; ++tasks_before) {
        SpdyWorld world;
        const auto session = world.Open();
        const auto one = Body(60000), other = Body(60000);
        SpdyFetch first(session, "/", LOW, one.get()), second(session, "/", LOW, other.get());
        std::function<void(int)> shrink_after = [&](int tasks) {
            if (tasks == 0) return world.server.Send("SETTINGS INITIAL_WINDOW_SIZE=0\n");
            GetCurrentThreadTaskRunner()->PostTask([&, tasks] { shrink_after(tasks - 1); });
        };
        shrink_after(tasks_before);
        world.run(1s);
        const std::string received = world.Received();
        const size_t confirmed = received.find("SETTINGS ack");
        ASSERT_NE(confirmed, std::string::npos);
        EXPECT_EQ(received.find("DATA", confirmed), std::string::npos) << tasks_before;
    }
}

TEST(SpdySession, KeepsAnAnswerThatCameBeforeTheWholeRequest) {
    const struct {
        std::string frames;  // after it
        int sent_all;
    } cases[] = {{"RST_STREAM stream=1 status=INTERNAL_ERROR\n", 0},  // which is how "no error" is read
                 {"WINDOW_UPDATE stream=0 delta=100000\nWINDOW_UPDATE stream=1 delta=100000\n", 1},
                 {"RST_STREAM stream=1 status=CANCEL\n", 0},
                 {"", 0},                            // and hangs up
                 {"DATA stream=1 data=more\n", 0}};  // and doesn't read on
    for (const auto& one : cases) {
        SpdyWorld world;
        const auto session = world.Open();
        const auto body = Body(100000);
        SpdyFetch fetch(session, "/", LOW, body.get());
        world.run(10ms);
        world.server.Answer(1, "enough");
        if (one.frames.empty())
            world.sockets[0].Closes();
        else
            world.server.Send(one.frames);
        world.run(11s);
        EXPECT_EQ(fetch.outcome, "200 enough") << one.frames;
        EXPECT_TRUE(fetch.stream->IsResponseBodyComplete());
        EXPECT_EQ(world.server.Count("DATA stream=1 fin"), one.sent_all);
    }
}

TEST(SpdySession, ATunnelEndsWhereItsProxyEndsIt) {
    SpdyWorld world;
    const auto session = world.Open();
    WeakPtr<SpdyStream> stream;
    session->CreateStream(SPDY_BIDIRECTIONAL_STREAM, QURL::FromText("https://b.test/"), LOW, {}, stream);
    HttpAuthCache auth_cache;
    const auto auth_schemes = AuthSchemeRegistry::CreateDefault();
    SpdyProxyClientSocket tunnel(stream, "", {"b.test", 443}, {"a.test", 443}, {}, &auth_cache, auth_schemes.get());
    int connected = tunnel.Connect([&](int result) { connected = result; });
    world.run(1ms);
    world.Send("HEADERS stream=1\n    :status: 200\nDATA stream=1 data=last\nDATA stream=1 fin\n");
    ASSERT_EQ(connected, OK);
    const auto buffer = std::make_shared<IOBuffer>(size_t(10));
    for (const int expected : {4, 0, 0}) EXPECT_EQ(tunnel.Read(buffer, 10, [](int) {}), expected);
}

struct VanishingUpload : UploadDataStream {
    VanishingUpload() : UploadDataStream(false, 0) {}
    int DoInitialize() override {
        SetTotalSize(10000);
        return OK;
    }
    int DoRead(std::shared_ptr<IOBuffer>, int length) override { return Position() == 0 ? length : int(ERR_FILE_NOT_FOUND); }
    void DoReset() override {}
};

TEST(SpdySession, ABodyThatVanishesEndsItsRequestOnly) {
    SpdyWorld world;
    const auto session = world.Open();
    VanishingUpload body;
    SpdyFetch fetch(session, "/", LOW, &body);
    world.run(10ms);
    EXPECT_EQ(fetch.outcome, "ERR_FILE_NOT_FOUND");
    EXPECT_EQ(world.server.Count("RST_STREAM stream=1 status=CANCEL"), 1);
    EXPECT_TRUE(session->IsAvailable());
}

TEST(SpdySession, GivesBackWhatWasReadOnceItIsHalfAWindow) {
    SpdyWorld world(kProtocolSPDY31);
    world.settings.session_max_recv_window_size = world.settings.stream_max_recv_window_size = 65536;
    const auto session = world.Open();
    SpdyFetch fetch(session);
    world.Received();
    world.Send("SYN_REPLY stream=1\n    :status: 200\n    :version: HTTP/1.1\nDATA stream=1 data=" + std::string(32768, 'x') + "\n");
    EXPECT_EQ(world.Received(), "");
    world.Send("DATA stream=1 data=x\n");
    EXPECT_EQ(world.Received(), "WINDOW_UPDATE stream=0 delta=32769\nWINDOW_UPDATE stream=1 delta=32769\n");
    world.Send("DATA stream=9 data=" + std::string(32769, 'x') + "\n");  // nobody's
    EXPECT_EQ(world.Received(), "WINDOW_UPDATE stream=0 delta=32769\n");
}

// ---- What the server sends unasked

const std::string kPromise = "    :authority: a.test\n    :path: /pushed\n    :scheme: https\n";

TEST(SpdySession, TakesAPushedResponseInPlaceOfARequest) {
    const std::string data = std::string(50000, 'x');
    const struct {
        NextProtocol protocol;
        std::string promise, headers, more;
    } cases[] = {
        {kProtocolHTTP2, "PUSH_PROMISE stream=1 promised=2\n" + kPromise, "HEADERS stream=2\n    :status: 200\n", ""},
        {kProtocolSPDY31,
         "SYN_STREAM stream=2 associated=1 unidirectional\n    :host: a.test\n    :path: /pushed\n    :scheme: https\n    :status: "
         "200\n    :version: HTTP/1.1\n",
         "", ""}};
    for (const auto& one : cases) {
        for (int claimed_after = 0; claimed_after <= 3; ++claimed_after) {
            SpdyWorld world(one.protocol);
            world.settings.stream_max_recv_window_size = 60000;
            const auto session = world.Open();
            SpdyFetch fetch(session);
            world.Received();
            std::optional<SpdyFetch> pushed;
            const std::string steps[] = {one.promise, one.headers, "DATA stream=2 data=" + data + "\n", "DATA stream=2 fin data=end\n"};
            for (int step = 0; step <= 3; ++step) {
                if (!steps[step].empty()) world.Send(steps[step]);
                if (step == claimed_after) pushed.emplace(session, "/pushed");
                world.run(5ms);
            }
            world.run(10ms);
            EXPECT_TRUE(pushed->outcome == "200 " + data + "end") << claimed_after;
            EXPECT_EQ(world.server.Count("WINDOW_UPDATE stream=2 "), claimed_after < 3)
                << claimed_after;  // what was read late makes room, too
            EXPECT_EQ(world.server.Count("/pushed"), 0);
        }
    }
}

TEST(SpdySession, AsksAgainWhatAServerPushedAndThenTookBack) {
    SpdyWorld world;
    const auto session = world.Open();
    SpdyFetch fetch(session);
    world.Received();
    world.Send("PUSH_PROMISE stream=1 promised=2\n" + kPromise);
    SpdyFetch pushed(session, "/pushed");
    world.Send("RST_STREAM stream=2 status=CANCEL\n");
    EXPECT_EQ(pushed.outcome, "ERR_SPDY_SERVER_REFUSED_STREAM");
}

TEST(SpdySession, APushMayAnswerBeforeTheRequestIsSent) {
    SpdyWorld world;
    const auto session = world.Open();
    SpdyFetch fetch(session);
    world.Received();
    world.Send("PUSH_PROMISE stream=1 promised=2\n" + kPromise + "HEADERS stream=2\n    :status: 200\n");
    HttpRequestInfo request = GetRequest("https://a.test/pushed");
    SpdyHttpStream pushed(session, true);
    ASSERT_EQ(pushed.InitializeStream(&request, LOW, {}, nullptr), OK);
    world.run(10ms);
    HttpResponseInfo response;
    EXPECT_EQ(pushed.SendRequest({}, &response, nullptr), OK);
    EXPECT_EQ(response.headers->response_code(), 200);
}

TEST(SpdySession, AClaimedPushTellsAllItsHeadersAtOnce) {
    SpdyWorld world;
    const auto session = world.Open();
    SpdyFetch fetch(session);
    world.Received();
    world.Send("PUSH_PROMISE stream=1 promised=2\n" + kPromise + "HEADERS stream=2\n    :status: 200\n");
    world.sockets[0].pace = SocketScript::kAtOnce;
    world.server.Send("HEADERS stream=2\n    a: b\n");  // comes after the push is claimed, and before it tells what it has
    SpdyFetch pushed(session, "/pushed");
    world.run(10ms);
    world.Send("DATA stream=2 fin data=c\n");
    EXPECT_EQ(pushed.outcome, "200 c");
    EXPECT_TRUE(pushed.response.headers->HasHeaderNamed("a"));
}

TEST(SpdySession, GoesThoughNobodyHasClaimedAPush) {
    SpdyWorld world;
    const auto session = world.Open();
    SpdyFetch fetch(session);
    world.Received();
    world.Send("PUSH_PROMISE stream=1 promised=2\n" + kPromise + "GOAWAY last=3 status=NO_ERROR\n");
    EXPECT_TRUE(session);
    world.server.Answer(1, "last");
    world.run(1s);
    EXPECT_EQ(fetch.outcome, "200 last");
    EXPECT_FALSE(session);
}

TEST(SpdySession, RefusesWhatAServerMayNotPush) {
    const std::string promise = "PUSH_PROMISE stream=1 promised=2\n", first = promise + kPromise;
    const struct {
        std::string frames, reply;
    } cases[] = {
        {promise + "    :authority: b.test\n    :path: /\n    :scheme: https\n", "RST_STREAM stream=2 status=REFUSED_STREAM\n"},
        {promise + "    :path: /\n    :scheme: https\n", "RST_STREAM stream=2 status=PROTOCOL_ERROR\n"},
        {"PUSH_PROMISE stream=7 promised=2\n" + kPromise, "RST_STREAM stream=2 status=INVALID_STREAM\n"},
        {first + "PUSH_PROMISE stream=1 promised=4\n" + kPromise, "RST_STREAM stream=4 status=PROTOCOL_ERROR\n"},
        {"GOAWAY last=1 status=NO_ERROR\n" + first, "RST_STREAM stream=2 status=REFUSED_STREAM\n"},
        {"PUSH_PROMISE stream=1 promised=3\n" + kPromise, "GOAWAY last=0 status=PROTOCOL_ERROR"},
        {first + promise + "    :authority: a.test\n    :path: /2\n    :scheme: https\n", "GOAWAY last=2 status=PROTOCOL_ERROR"},
        {first + "HEADERS stream=2\n    :status: 200\nDATA stream=2 data=" + std::string(60001, 'x') + "\n",
         "RST_STREAM stream=2 status=FLOW_CONTROL_ERROR\n"},
    };
    for (const auto& one : cases) {
        SpdyWorld world;
        world.settings.stream_max_recv_window_size = 60000;
        SetLogListener([](const std::string&) {});
        const auto session = world.Open();
        SpdyFetch fetch(session);
        world.Received();
        world.Send(one.frames);
        EXPECT_TRUE(world.Received().starts_with(one.reply)) << one.frames;
        SetLogListener(nullptr);
    }
}

TEST(SpdySession, ForgetsPushesThatNobodyClaims) {
    SpdyWorld world;
    const auto session = world.Open();
    SpdyFetch fetch(session);
    world.Received();
    world.Send("PUSH_PROMISE stream=1 promised=2\n" + kPromise);
    world.run(301s);
    EXPECT_EQ(world.Received(), "");
    world.Send("PUSH_PROMISE stream=1 promised=4\n    :authority: a.test\n    :path: /2\n    :scheme: https\n");
    EXPECT_EQ(world.Received(), "RST_STREAM stream=2 status=REFUSED_STREAM\n");
}

// ---- A peer that means harm

TEST(SpdySession, OwesNobodyAnswersWithoutEnd) {
    for (const bool by_pushes : {false, true}) {
        SpdyWorld world;
        const auto session = world.Open();
        SpdyFetch fetch(session);
        world.Received();
        world.sockets[0].write_error = ERR_IO_PENDING;
        std::string questions;
        for (int i = 1; i <= 12000; ++i) {
            const std::string id = std::to_string(2 * i);
            questions += by_pushes ? "PUSH_PROMISE stream=1 promised=" + id + "\n" + kPromise + "HEADERS stream=" + id +
                                         "\n    :status: 200\n    transfer-encoding: x\n"
                                   : "PING id=1\n";
        }
        world.Send(questions);
        world.run(60s);
        EXPECT_EQ(fetch.outcome, "ERR_SPDY_PROTOCOL_ERROR");
        EXPECT_FALSE(session);
    }
}

TEST(SpdySession, PromisesOfAServerHaveTheirLimit) {
    SpdyWorld world;
    const auto session = world.Open();
    SpdyFetch fetch(session);
    world.Received();
    std::string promises;
    for (int i = 1; i <= 1001; ++i)
        promises += "PUSH_PROMISE stream=1 promised=" + std::to_string(2 * i) + "\n    :authority: a.test\n    :path: /" +
                    std::to_string(i) + "\n    :scheme: https\n";
    world.Send(promises);
    EXPECT_EQ(world.Received(), "RST_STREAM stream=2002 status=REFUSED_STREAM\n");
}

TEST(SpdySession, PushesThatNobodyWantsLeaveRoomForTheRest) {
    SpdyWorld world;
    world.settings.session_max_recv_window_size = 100000;
    const auto session = world.Open();
    SpdyFetch fetch(session);
    world.Received();
    for (const std::string id : {"2", "4", "6", "8", "10"})
        world.Send("PUSH_PROMISE stream=1 promised=" + id + "\n    :authority: a.test\n    :path: /" + id +
                   "\n    :scheme: https\nHEADERS stream=" + id + "\n    :status: 200\nDATA stream=" + id +
                   " data=" + std::string(20000, 'x') + "\n");
    EXPECT_EQ(world.server.Count("status=REFUSED_STREAM\n"), 4);
    EXPECT_EQ(world.server.Count("RST_STREAM stream=2 "), 0);
    world.Send("HEADERS stream=1\n    :status: 200\nDATA stream=1 fin data=" + std::string(50000, 'x') + "\n");
    EXPECT_EQ(fetch.outcome, "200 " + std::string(50000, 'x'));
}

}  // namespace
}  // namespace net

/*
 * Runs whole requests through the client's QUIC code against a test server, both inside a
 * QuicHttpWorld that each test makes anew. A test shapes that world with latency, loss, a changed
 * configuration or a hook that spoils the server's messages, then lets a QuicFetch run. The fetch
 * sums itself up as text, such as "200 hello" for status and body, or the name of an error. Counts
 * kept by the server show what really reached it, and world.run lets time pass where something has
 * to travel or expire.
 */
#include <gmock/gmock.h>
#include <openssl/x509v3.h>

#include "net/base/testing/await.h"
#include "net/quic/client/testing/quic_http_world.h"
#include "net/runtime/testing/recorded_samples.h"

namespace net {
namespace {

using namespace std::literals;
using testing::AnyOf;
using testing::ElementsAre;

/// As if a while had passed: the session is gone, what is known of the server stays.
void EndSessions(QuicHttpWorld& world) {
    world.factory().CloseAllSessions(ERR_ABORTED);
    world.run(1ms);
}

// The one rejection belongs to the first hello, sent while nothing is known of the server. The
// later two fetches ride on the session it led to, so neither count grows.
TEST(QuicHttp, OneHandshakeServesManyRequests) {
    QuicHttpWorld world;
    for (int i = 0; i < 3; ++i) {
        QuicFetch fetch(world);
        EXPECT_EQ(fetch.Run(), "200 hello");
        EXPECT_EQ(fetch.response.negotiated_protocol, "quic/1+spdy/3");
        EXPECT_EQ(fetch.response.socket_address.Text(), "10.0.0.1:443");
        SSLInfo info;
        fetch.stream->GetSSLInfo(info);
        EXPECT_EQ(info.connection_status, 0x70CC13);
        EXPECT_TRUE(info.is_valid());
    }
    EXPECT_EQ(world.server.connection_count(), 1u);
    EXPECT_EQ(world.server.rejections, 1);
    EXPECT_NE(world.server.last_client_hello.find("SNI : \"b.test\""), std::string::npos) << world.server.last_client_hello;
}

TEST(QuicHttp, TheLogKeepsToItselfByWhatTheServerKnowsUs) {
    QuicHttpWorld world;
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    // Shows that the token was really sent, without which the search below would prove nothing.
    EXPECT_NE(world.server.last_client_hello.find("STK : 0x746F6B656E"), std::string::npos) << world.server.last_client_hello;
    for (const auto type :
         {NetLogEventType::QUIC_SESSION_CRYPTO_HANDSHAKE_MESSAGE_SENT, NetLogEventType::QUIC_SESSION_CRYPTO_HANDSHAKE_MESSAGE_RECEIVED}) {
        // Two each way: the hello that is rejected and the full one, the rejection and the
        // server's hello.
        EXPECT_EQ(world.Logged(type).size(), 2u);
        for (const std::string& text : world.Logged(type)) EXPECT_EQ(text.find("746F6B656E"), std::string::npos) << text;
    }
}

TEST(QuicHttp, AKnownServerGetsTheRequestWithTheFirstPacket) {
    QuicHttpWorld world;
    world.network->latency = 100ms;
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    EndSessions(world);
    const TimeTicks start = TimeTicks::Now();
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    // With 100 ms each way a round trip takes 200 ms. The limit leaves room for one, but not for
    // the 400 ms that a rejection would cost.
    EXPECT_LT(TimeTicks::Now() - start, Duration(250ms));
    EXPECT_EQ(world.server.rejections, 1);

    // The server knows nothing of that any more, so its configuration is fetched again; the request waits on its stream.
    EndSessions(world);
    world.server.ChangeConfig();
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    EXPECT_EQ(world.server.rejections, 2);
    EXPECT_EQ(world.server.requests.size(), 3u);

    // Unless it heard of that in time.
    world.server.ChangeConfig();
    // Sent over the session that is still open, with a second to arrive before that ends. The next
    // first hello then fits the new configuration, so the rejections stay at 2.
    world.server.SendConfigUpdate();
    world.run(1s);
    EndSessions(world);
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    EXPECT_EQ(world.server.rejections, 2);
}

TEST(QuicHttp, AServerThatAsksForItKnowsTheClientAgain) {
    QuicHttpWorld world;
    world.channel_ids = std::make_unique<ChannelIDService>(std::make_unique<LocalChannelIDStore>(), GetCurrentThreadTaskRunner());
    // The demand is set before the configuration is renewed, so that the new one can carry it.
    world.server.demands = {"CHID"_tag};
    world.server.ChangeConfig();
    for (int i = 0; i < 2; ++i) {
        QuicFetch fetch(world);
        EXPECT_EQ(fetch.Run(), "200 hello");
        SSLInfo info;
        fetch.stream->GetSSLInfo(info);
        EXPECT_TRUE(info.channel_id_sent);
        EndSessions(world);
    }
    ASSERT_EQ(world.server.channel_ids.size(), 2u);
    // Each round had its own session, so equal ids mean that the key was kept for the server.
    EXPECT_EQ(world.server.channel_ids[0], world.server.channel_ids[1]);

    QuicFetch stranger(world);
    stranger.stream_request->Request({{"b.test", 443}, "b.test", true, PrivacyMode::kEnabled}, "GET", {}, [](int) {});
    world.run(1s);
    // The third full hello shows that the private session did get through, so the missing third id
    // isn't due to a failed connection.
    EXPECT_EQ(world.server.full_hellos, 3);
    EXPECT_EQ(world.server.channel_ids.size(), 2u) << "but not one that is to stay unknown";
}

/// What was learnt from a server, on a disk that takes its time.
class SlowServerInfo : public QuicServerInfo {
public:
    // kept belongs to the test and must outlive this object. It is how one factory's knowledge
    // reaches the next.
    SlowServerInfo(const QuicServerIdentity& server, QuicServerInfoState& kept, Duration delay)
        : QuicServerInfo(server), kept_(kept), delay_(delay) {}
    void Start() override {
        timer_.Start(delay_, [this] {
            *mutable_state() = kept_;
            if (waiting_) std::exchange(waiting_, nullptr)(OK);
        });
    }
    int WaitForDataReady(CompletionCallback callback) override {
        waiting_ = std::move(callback);
        return ERR_IO_PENDING;
    }
    void ResetWaitForDataReadyCallback() override { waiting_ = nullptr; }
    void CancelWaitForDataReadyCallback() override { waiting_ = nullptr; }
    bool IsDataReady() const override { return !timer_.IsRunning(); }
    bool IsReadyToPersist() override { return true; }
    void Persist() override { kept_ = state(); }
    void OnExternalCacheHit() override {}

private:
    QuicServerInfoState& kept_;
    const Duration delay_;
    CompletionCallback waiting_;
    OneShotTimer timer_;
};

TEST(QuicHttp, TheQuickerOneOfTwoAttemptsServesTheRequest) {
    // With 10 ms the second request finds what was kept and needs one round trip. With 1 s the
    // disk alone would take five, so 2 shows that the attempt without it won.
    const struct {
        Duration disk_delay;
        std::vector<int64_t> round_trips;  // of the first request, and of one that could know the server
    } cases[] = {{10ms, {3, 1}}, {1s, {3, 2}}};
    for (const auto& [disk_delay, expected] : cases) {
        QuicHttpWorld world;
        world.settings.quic_connection_racing = true;
        world.network->latency = 100ms;
        QuicServerInfoState kept;
        std::vector<int64_t> round_trips;
        for (int i = 0; i < 2; ++i) {
            // A new factory has nothing in memory, so what the second round knows can only come
            // from kept.
            world.made_factory = nullptr;
            world.factory().OfferServerInfoProvider([&, delay = disk_delay](const QuicServerIdentity& server) {
                return std::make_unique<SlowServerInfo>(server, kept, delay);
            });
            const TimeTicks start = TimeTicks::Now();
            EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
            // A round trip is twice the 100 ms latency, and the division drops the rest: 210 ms
            // count as 1.
            round_trips.push_back((TimeTicks::Now() - start).InMilliseconds() / 200);
        }
        EXPECT_EQ(round_trips, expected);
        // Long enough for the slower attempt to end as well, which must not send the request a
        // second time.
        world.run(10s);
        EXPECT_EQ(world.server.requests.size(), 2u);
        EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    }
}

// ---- Servers that aren't what they say

TEST(QuicHttp, NoRequestGoesToAServerThatHasntProvedItself) {
    // Makes a function that has the server overwrite one field in each message of one type. The
    // lambdas copy what they need, since they run after this call has returned.
    const auto set = [](QuicTag message_tag, QuicTag tag, std::string value) {
        return [=](QuicTestServer& server) {
            server.spoils = [=](CryptoHandshakeMessage& message) {
                if (message.tag() == message_tag) message.SetStringPiece(tag, value);
            };
        };
    };
    // The s suffix keeps zero bytes in a value, where a plain literal would stop at the first.
    // Each error is the one reason the client must record for closing.
    const struct {
        const char* what;
        std::function<void(QuicTestServer& server)> spoil;
        QuicErrorCode error;
    } cases[] = {
        {"signed by another key", [](auto& server) { server.signing_key = MakeTestCertificate({.common_name = "b.test"}).key; },
         QUIC_PROOF_INVALID},
        {"no signature", set("REJ"_tag, "PROF"_tag, ""), QUIC_CRYPTO_TOO_MANY_REJECTS},
        {"no certificates", set("REJ"_tag, kCertificateTag, "\0"s), QUIC_PROOF_INVALID},
        {"damaged certificates", set("REJ"_tag, kCertificateTag, "x"), QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER},
        {"another configuration", set("REJ"_tag, "SCFG"_tag, "x"), QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER},
        {"rejects everything", [](auto& server) { server.rejects_always = true; }, QUIC_CRYPTO_TOO_MANY_REJECTS},
        {"wants another connection",
         [](auto& server) {
             server.spoils = [](CryptoHandshakeMessage& message) {
                 message.set_tag("SREJ"_tag);
                 message.SetStringPiece("RCID"_tag, "12345678");
             };
         },
         QUIC_CRYPTO_HANDSHAKE_STATELESS_REJECT},
        {"a hello that nobody asked for",
         [](auto& server) { server.spoils = [](CryptoHandshakeMessage& message) { message.set_tag("SHLO"_tag); }; },
         QUIC_INVALID_CRYPTO_MESSAGE_TYPE},
        {"no half of a key", set("SHLO"_tag, "PUBS"_tag, std::string(32, '\0')), QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER},
        {"no versions", set("SHLO"_tag, "VER"_tag, "x"), QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER},
        {"hardly any credit", set("SHLO"_tag, "SFCW"_tag, "\xff\x3f\0\0"s), QUIC_FLOW_CONTROL_INVALID_WINDOW},
    };
    for (const auto& one : cases) {
        QuicHttpWorld world;
        // Holds the request back until the server's hello has been accepted. Otherwise it could go
        // out with the full hello, before a spoilt SHLO arrives, and the server would have it.
        world.settings.quic_always_require_confirmation = true;
        one.spoil(world.server);
        EXPECT_THAT(QuicFetch(world).Run(), AnyOf("ERR_QUIC_PROTOCOL_ERROR", "ERR_QUIC_HANDSHAKE_FAILED")) << one.what;
        world.run(1s);
        EXPECT_TRUE(world.server.requests.empty()) << one.what;
        const CountsByBucket closed = RecordedSamples("Net.QuicSession.ConnectionCloseErrorCodeClient");
        // An exact match: one close with this reason and no other. It needs samples that start
        // empty with each world.
        EXPECT_EQ(closed, (CountsByBucket{{int32_t(one.error), 1}})) << one.what;
        EXPECT_EQ(RecordedSamples("Net.QuicSession.HandshakeConfirmedTime"), CountsByBucket()) << one.what;
    }
}

TEST(QuicHttp, NoRequestGoesUnencryptedWhenSomebodyElseRejectsTheFirstPacket) {
    QuicHttpWorld world;
    world.network->latency = 100ms;
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    EndSessions(world);
    world.server.ChangeConfig();
    // The first fetch left the count at 1 and the outdated hello raises it to 2, so the rejection
    // that brings the new configuration comes without its proof.
    world.server.spoils = [&](CryptoHandshakeMessage& message) {
        if (world.server.rejections == 2) message.SetStringPiece("PROF"_tag, "");
    };
    QuicFetch first(world), second(world);
    first.Begin();
    // The hello takes 100 ms and the rejection another 100, so at 250 ms the client has just seen
    // it and its next hello is still on the way. The second request thus starts while no new key
    // is agreed on.
    world.run(250ms);
    EXPECT_EQ(world.server.rejections, 2);
    EXPECT_EQ(second.Run(), "200 hello");
    world.runUntil([&] { return first.is_done; });
    EXPECT_EQ(first.outcome, "200 hello");
    EXPECT_THAT(world.server.close_errors, testing::Not(testing::Contains(QUIC_UNENCRYPTED_STREAM_DATA)));
}

// The failed proof must leave nothing behind in the factory that would keep the second attempt
// from succeeding.
TEST(QuicHttp, AServerThatFailedItsProofMayTryAgain) {
    QuicHttpWorld world;
    world.server.signing_key = MakeTestCertificate({.common_name = "b.test"}).key;
    EXPECT_THAT(QuicFetch(world).Run(), AnyOf("ERR_QUIC_PROTOCOL_ERROR", "ERR_QUIC_HANDSHAKE_FAILED"));
    world.server.signing_key = nullptr;
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
}

/// A few bytes that stand for many: one field, time and again.
std::string LargeHeaders() {
    const std::string block = "\x88\x40\1a\x7f\xb9\x16" + std::string(3000, 'x') + std::string(20, '\xbe');
    return "\0\xb\xd3\1\4\0\0\0\5"s + block;
}

TEST(QuicHttp, AServerThatBreaksTheRulesLosesTheConnection) {
    // Sends raw stream data with a free choice of stream, offset and end. The values are copied,
    // as the result runs only once the request is there.
    const auto data = [](QuicStreamId stream, std::string text, uint64_t offset, bool fin = false) {
        return [=](QuicConnection& connection) { connection.SendStreamData(stream, text, offset, fin, MAY_FEC_PROTECT); };
    };
    const auto both = [](auto first, auto second) {
        return [=](QuicConnection& connection) {
            first(connection);
            second(connection);
        };
    };
    // Stream 3 carries headers and stream 5 the only request. Some cases sit around a limit:
    // stream 200 is tolerated, 202 is not, and an offset of 7 << 20 lies beyond the 6 << 20 bytes
    // that a test below finds granted. Ten bytes at ~0 - 5 would end at 4 once 64 bits overflow,
    // so plain addition would miss them.
    const struct {
        const char* what;
        std::function<void(QuicConnection& connection)> act;
        QuicErrorCode error;
    } cases[] = {
        {"nothing wrong", data(5, "x", 1000), QUIC_NO_ERROR},
        {"an id not too far away, though refused", data(200, "x", 0), QUIC_NO_ERROR},
        {"an id too far away", data(202, "x", 0), QUIC_INVALID_STREAM_ID},
        {"a stream that the client would have to open", data(99, "x", 0), QUIC_PACKET_FOR_NONEXISTENT_STREAM},
        {"a reset of the headers", [](QuicConnection& connection) { connection.SendRstStream(3, QUIC_STREAM_CANCELLED, 0); },
         QUIC_INVALID_STREAM_ID},
        {"overlapping data", both(data(5, "0123456789", 10), data(5, "0123456", 5)), QUIC_INVALID_STREAM_FRAME},
        {"more than was granted", data(5, "x", 7 << 20), QUIC_FLOW_CONTROL_RECEIVED_TOO_MUCH_DATA},
        {"an end beyond all numbers", data(5, "0123456789", ~uint64_t(0) - 5), QUIC_FLOW_CONTROL_RECEIVED_TOO_MUCH_DATA},
        {"an end before what has come", both(both(data(5, "x", 99), data(5, "", 50, true)), data(5, "", 60, true)), QUIC_NO_ERROR},
        {"a ping among the headers",
         data(3,
              "\0\0\x8\6\0\0\0\0\0"
              "12345678"s,
              0),
         QUIC_INVALID_HEADERS_STREAM_DATA},
        {"endless headers", data(3, LargeHeaders(), 0), QUIC_INVALID_HEADERS_STREAM_DATA},
        {"a request", data(3, "\0\0\6\1\x24\0\0\0\5\0\0\0\0\1\x88"s, 0), QUIC_INVALID_HEADERS_STREAM_DATA},
    };
    for (const auto& [what, act, error] : cases) {
        QuicHttpWorld world;
        // Leaves the request unanswered, so its stream is still open when act runs.
        world.server.is_silent = true;
        QuicFetch fetch(world);
        fetch.Begin();
        world.run(500ms);
        ASSERT_EQ(world.server.requests.size(), 1u);
        world.server.OnConnections(act);
        world.run(500ms);
        // For QUIC_NO_ERROR there must be no sample at all: at most the stream suffers, and the
        // connection lives on.
        EXPECT_EQ(RecordedSamples("Net.QuicSession.ConnectionCloseErrorCodeClient"),
                  error == QUIC_NO_ERROR ? CountsByBucket() : (CountsByBucket{{int32_t(error), 1}}))
            << what;
    }
}

TEST(QuicHttp, NoRequestGoesToAServerWhoseCertificateIsForSomebodyElse) {
    for (const bool is_synchronous : {false, true}) {
        QuicHttpWorld world;
        world.cert_verifier.is_synchronous = is_synchronous;
        world.cert_verifier.verdicts["b.test"] = ERR_CERT_COMMON_NAME_INVALID;
        EXPECT_THAT(QuicFetch(world).Run(), AnyOf("ERR_QUIC_PROTOCOL_ERROR", "ERR_QUIC_HANDSHAKE_FAILED"));
        EXPECT_TRUE(world.server.requests.empty());

        // A session for one host serves another only when its certificate is good for that, too.
        world.cert_verifier.verdicts.clear();
        EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
        EXPECT_EQ(QuicFetch(world, GetRequest("https://c.test/")).Run(), "ERR_ALTERNATIVE_CERT_NOT_VALID_FOR_ORIGIN");
        QuicFetch other(world);
        // The session to b.test exists already, so the refusal is returned at once and no callback
        // is needed.
        const int result = other.stream_request->Request({{"b.test", 443}, "c.test", true}, "GET", {}, nullptr);
        EXPECT_EQ(result, ERR_ALTERNATIVE_CERT_NOT_VALID_FOR_ORIGIN);
        EXPECT_EQ(world.server.requests.size(), 1u);
    }
}

TEST(QuicHttp, ServersWithTheSameAddressAndCertificateShareASession) {
    QuicHttpWorld world;
    // Both names in one certificate are what lets c.test join; without that, the test above sees
    // it refused.
    world.server.certificate =
        MakeTestCertificate({.common_name = "b.test", .extensions = {{NID_subject_alt_name, "DNS:b.test,DNS:c.test"}}});
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    EXPECT_EQ(QuicFetch(world, GetRequest("https://c.test/")).Run(), "200 hello");
    EXPECT_EQ(world.server.connection_count(), 1u);
    const Value info = world.factory().SessionsInfoToValue();
    ASSERT_EQ(info.GetIfList()->size(), 1u);
    EXPECT_EQ(info.GetIfList()->front().GetIfDictionary()->Find("aliases")->GetIfList()->size(), 2u);
}

// ---- Bodies

std::string LongText(size_t size) {
    // Each number tells its own offset, as in "0 2 4 6 8 10 13 16", so a piece that is lost,
    // doubled or misplaced changes the text.
    std::string text;
    while (text.size() < size) text += std::to_string(text.size()) + " ";
    return text.substr(0, size);
}

TEST(QuicHttp, BodiesOfAnySizeArriveBothWaysOnABadLine) {
    // The seed varies the line and also the upload's size: 0, 15000 and so on up to 135000 bytes,
    // so an empty body is tried too.
    for (int seed = 0; seed < 10; ++seed) {
        QuicHttpWorld world(seed);
        world.network->loss = 0.05;
        world.network->jitter = 30ms;
        world.network->duplication = 0.02;
        world.server.answer = [](const QuicTestServer::Request& request) {
            return QuicTestServer::Reply{.body = request.body + LongText(300000)};
        };
        const std::string sent = LongText(size_t(seed) * 15000);
        std::vector<std::string> pieces;
        // Chunks of 9000 bytes don't line up with the 14520 that QuicHttpStream asks for at a
        // time; 15000 bytes give one of 9000 and one of 6000.
        for (size_t i = 0; i < sent.size(); i += 9000) pieces.push_back(sent.substr(i, 9000));
        ChunkedUpload chunks(pieces);
        chunks.Initialize(nullptr);
        HttpRequestInfo request = GetRequest("https://b.test/", "POST");
        request.upload_data_stream = &chunks;
        EXPECT_EQ(QuicFetch(world, request).Run(), "200 " + sent + LongText(300000)) << seed;
    }
}

TEST(QuicHttp, AnEarlyAnswerIsReadWholeWhileTheRequestGoesOn) {
    QuicHttpWorld world;
    world.server.answers_at_headers = true;
    world.server.answer = [](auto&) { return QuicTestServer::Reply{.body = LongText(100000)}; };
    // 500 chunks of 14000 bytes are 7 million, so that much is still to be sent when the answer
    // comes. Its headers then complete the pending SendRequest early, and the upload goes on while
    // the body is read.
    ChunkedUpload upload(std::vector<std::string>(500, std::string(14000, 'x')));
    upload.Initialize(nullptr);
    HttpRequestInfo request = GetRequest("https://b.test/", "POST");
    request.upload_data_stream = &upload;
    EXPECT_EQ(QuicFetch(world, request).Run(), "200 " + LongText(100000));
}

TEST(QuicHttp, ABodyThatNobodyReadsHoldsTheServerUp) {
    QuicHttpWorld world;
    const std::string body = LongText(8 << 20);
    world.server.answer = [&](auto&) { return QuicTestServer::Reply{.body = body}; };
    QuicFetch fetch(world);
    // Stops after the headers. Unread body isn't reported as used, so the server gets no new
    // credit: of the 8 MiB offered, exactly the 6 MiB granted from the start have come below.
    fetch.reads_body = false;
    fetch.Run();
    world.run(60s);
    EXPECT_EQ(fetch.stream->GetTotalReceivedBytes(), 6 << 20);
    // Set back by hand, or runUntil below would return before the rest has been read.
    fetch.is_done = false;
    fetch.ReadBody();
    world.runUntil([&] { return fetch.is_done; });
    EXPECT_TRUE(fetch.outcome == "200 " + body) << fetch.outcome.size();
}

TEST(QuicHttp, TheAnswerFollowsEarlyHintsThoughItsBodyIsQuicker) {
    QuicHttpWorld world;
    world.server.is_silent = true;
    QuicFetch fetch(world);
    fetch.Begin();
    world.run(500ms);
    // The text is split before "103" because a \x escape takes in all hex digits that follow it.
    const std::string hints = "\0\0\5\1\4\0\0\0\5\x8\x3"s + "103", headers = "\0\0\1\1\4\0\0\0\5\x88"s;
    world.server.OnConnections([&](QuicConnection& connection) {
        connection.SendStreamData(3, hints, 0, false, MAY_FEC_PROTECT);
        // Body and fin arrive while just the hints are known, so they have to be kept until the
        // real headers come. Those follow at hints.size(), since both blocks share stream 3.
        connection.SendStreamData(5, "hello", 0, true, MAY_FEC_PROTECT);
        connection.SendStreamData(3, headers, hints.size(), false, MAY_FEC_PROTECT);
    });
    world.run(500ms);
    EXPECT_EQ(fetch.outcome, "200 hello");
}

TEST(QuicHttp, AnUploadWithTheFirstPacketWaitsForItsCredit) {
    QuicHttpWorld world;
    world.network->latency = 50ms;
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    EndSessions(world);
    ChunkedUpload upload({std::string(14000, 'x'), std::string(6000, 'x')});
    upload.Initialize(nullptr);
    HttpRequestInfo request = GetRequest("https://b.test/", "PUT");
    request.upload_data_stream = &upload;
    // Any text logged while the upload runs fails the test, so waiting for credit must stay
    // silent. The listener is removed below, or it would stay in place.
    SetLogListener([](const std::string& text) { ADD_FAILURE() << text; });
    EXPECT_EQ(QuicFetch(world, request).Run(), "200 hello");
    SetLogListener(nullptr);
    EXPECT_EQ(world.server.requests.back().body.size(), 20000u);
}

TEST(QuicHttp, RequestsMayEndWhenTheServerGrantsMore) {
    QuicHttpWorld world;
    world.network->latency = 50ms;
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    EndSessions(world);
    world.server.spoils = [&](CryptoHandshakeMessage& message) {  // the session's credit comes first, then that of the streams
        if (message.tag() != "SHLO"_tag) return;
        world.server.OnConnections([](QuicConnection& connection) { connection.SendWindowUpdate(0, 1 << 20); });
    };
    ChunkedUpload upload({std::string(14000, 'x'), std::string(3000, 'x')});
    upload.Initialize(nullptr);
    HttpRequestInfo request = GetRequest("https://b.test/", "PUT");
    request.upload_data_stream = &upload;
    QuicFetch uploading(world, request), other(world);
    int ended = 0;
    for (QuicFetch* fetch : {&uploading, &other}) {
        const auto connect = [&](auto next) {
            return fetch->stream_request->Request({{"b.test", 443}, "b.test", true}, fetch->request.method, {}, next);
        };
        ASSERT_EQ(Await(world, connect), OK);
        fetch->stream = fetch->stream_request->ReleaseStream();
        ASSERT_EQ(fetch->stream->InitializeStream(&fetch->request, LOW, {}, nullptr), OK);
    }
    // Runs when new credit lets the upload finish, and destroys both streams, including one that
    // the session may still mean to serve. The session must survive that.
    const int result = uploading.stream->SendRequest({}, &uploading.response, [&](int) {
        ++ended;
        uploading.stream = nullptr;
        other.stream = nullptr;
    });
    // A condition of the test: had all gone out at once, the callback would never run.
    EXPECT_EQ(result, ERR_IO_PENDING);
    world.run(1s);
    EXPECT_EQ(ended, 1);
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
}

TEST(QuicHttp, WhatIsCutOffFails) {
    QuicHttpWorld world;
    world.server.answer = [](auto&) { return QuicTestServer::Reply{.body = "half", .resets = true}; };
    EXPECT_EQ(QuicFetch(world).Run(), "200 half ERR_QUIC_PROTOCOL_ERROR");
}

TEST(QuicHttp, RequestsWaitForTheirStreams) {
    QuicHttpWorld world;
    world.server.max_streams = 2;
    world.network->latency = 50ms;
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    std::vector<std::unique_ptr<QuicFetch>> fetches;
    std::vector<int> results(5, ERR_IO_PENDING);
    for (int& result : results) {
        QuicFetch& fetch = *fetches.emplace_back(std::make_unique<QuicFetch>(world));
        ASSERT_EQ(fetch.stream_request->Request({{"b.test", 443}, "b.test", true}, "GET", {}, nullptr), OK);
        fetch.stream = fetch.stream_request->ReleaseStream();
        result = fetch.stream->InitializeStream(&fetch.request, LOW, {}, [&result](int later) { result = later; });
    }
    EXPECT_THAT(results, ElementsAre(OK, OK, ERR_IO_PENDING, ERR_IO_PENDING, ERR_IO_PENDING));
    // Two streams become free, and the queue is served in order: 2 and then 4, since 3 has left
    // it.
    fetches[3] = nullptr;  // no longer waits
    fetches[0] = nullptr;
    fetches[1] = nullptr;
    EXPECT_THAT(results, ElementsAre(OK, OK, OK, ERR_IO_PENDING, OK));
    EndSessions(world);
    HttpResponseInfo response;
    // It had its stream but had sent nothing when the session ended, so the answer is one that
    // allows another try, not ERR_ABORTED.
    EXPECT_EQ(fetches[2]->stream->SendRequest({}, &response, [](int) {}), ERR_SPDY_SERVER_REFUSED_STREAM);
}

// ---- The end of sessions

TEST(QuicHttp, ASessionThatGoesAwayServesItsRequestsToTheEnd) {
    QuicHttpWorld world;
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    world.network->latency = 100ms;
    world.server.max_streams = 1;
    EndSessions(world);
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    QuicFetch served(world), waiting(world);
    served.Begin();
    waiting.Begin();
    world.run(50ms);
    world.server.SendGoAway();
    // The go-away left at 50 ms and arrives at 150, while the answer to a request sent at 0 can't
    // be back before 200. At 160 the client therefore knows of the one but not yet of the other.
    world.run(110ms);
    EXPECT_EQ(waiting.outcome, "ERR_SPDY_SERVER_REFUSED_STREAM");  // so that it is sent again
    EXPECT_FALSE(served.is_done);
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    EXPECT_EQ(served.outcome, "200 hello");
    // One before EndSessions, one that was told to go away, one for the last fetch.
    EXPECT_EQ(world.server.connection_count(), 3u);
}

TEST(QuicHttp, WhoStillWaitsForAStreamSendsNothingWhenTheSessionEnds) {
    const auto close = [](QuicConnection& connection) { connection.SendConnectionClose(QUIC_PEER_GOING_AWAY); };
    // The served one has sent its request and gets an error for it. The one without a stream gets
    // a refusal, which allows another try, except when the factory itself closes its sessions.
    const struct {
        std::function<void(QuicHttpWorld& world)> end;
        const char *served, *waiting;
    } cases[] = {
        {EndSessions, "ERR_ABORTED", "ERR_ABORTED"},
        {[&](QuicHttpWorld& world) { world.server.OnConnections(close); }, "ERR_QUIC_PROTOCOL_ERROR", "ERR_SPDY_SERVER_REFUSED_STREAM"},
        {[](QuicHttpWorld& world) { world.notifier.ChangeIPAddress(); }, "ERR_NETWORK_CHANGED", "ERR_SPDY_SERVER_REFUSED_STREAM"},
    };
    for (const auto& [end, served_outcome, waiting_outcome] : cases) {
        QuicHttpWorld world;
        world.server.max_streams = 1;
        EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
        // Set only after the first fetch, which needs its answer to end well and leave a session
        // behind.
        world.server.is_silent = true;
        QuicFetch served(world), waiting(world);
        served.Begin();
        waiting.Begin();
        world.run(1s);
        end(world);
        world.run(1s);
        EXPECT_EQ(served.outcome, served_outcome);
        EXPECT_EQ(waiting.outcome, waiting_outcome);
        EXPECT_EQ(world.server.requests.size(), 2u);
    }
}

TEST(QuicHttp, ANewNetworkEndsAllSessions) {
    QuicHttpWorld world;
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    EXPECT_FALSE(world.factory().require_confirmation());
    world.notifier.ChangeIPAddress();
    world.run(1ms);
    // What was learnt on the old network no longer counts: confirmation is required again until a
    // session succeeds.
    EXPECT_TRUE(world.factory().require_confirmation());
    EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
    EXPECT_EQ(world.server.connection_count(), 2u);
}

TEST(QuicHttp, IsSwitchedOffAfterBadExperiences) {
    QuicHttpWorld world;
    world.settings.quic_open_stream_timeout_threshold = 2;
    for (int i = 0; i < 2; ++i) {
        // Checked before each round, so one timeout isn't enough yet; the threshold is 2.
        EXPECT_FALSE(world.factory().QuicSwitchedOffForPort(443));
        EXPECT_EQ(QuicFetch(world).Run(), "200 hello");
        // The session is up when all packets start to vanish, so this request has its stream open
        // when the connection times out within the 60 s.
        world.network->loss = 1;
        QuicFetch waiting(world);
        waiting.Begin();
        world.run(60s);
        world.network->loss = 0;
    }
    EXPECT_TRUE(world.factory().QuicSwitchedOffForPort(443));
    EXPECT_EQ(world.factory().DisabledReason(), "Connection timeouts with streams open");
}

TEST(QuicHttp, AnybodyMayEndTheFactoryInACallback) {
    // Callbacks are numbered 0 for the stream, 2 for headers and 3 for body, and the first whose
    // number isn't below moment destroys everything. None has the number 1, so that round ends at
    // the headers, as 2 does.
    for (const int moment : {0, 1, 2, 3}) {
        QuicHttpWorld world;
        auto fetch = std::make_unique<QuicFetch>(world);
        bool is_done = false;
        const auto end_at = [&](int now, std::function<void(int)> next) -> CompletionCallback {
            return [&, now, next](int result) {
                if (now < moment) return next(result);
                fetch->stream = nullptr;
                world.made_factory = nullptr;
                is_done = true;
            };
        };
        const auto buffer = std::make_shared<IOBuffer>(size_t(1000));
        const auto body = end_at(3, [](int) {});
        const auto headers = end_at(2, [&](int) { fetch->stream->ReadResponseBody(buffer, 1000, body); });
        const auto send = [&] {
            fetch->stream->SendRequest({}, &fetch->response, [](int) {});
            fetch->stream->ReadResponseHeaders(headers);
        };
        const auto ready = end_at(0, [&](int) {
            fetch->stream = fetch->stream_request->ReleaseStream();
            fetch->stream->InitializeStream(&fetch->request, LOW, {}, nullptr);
            send();
        });
        fetch->stream_request->Request({{"b.test", 443}, "b.test", true}, "GET", {}, ready);
        world.run(1s);
        EXPECT_TRUE(is_done || moment == 1) << moment;
    }
}

}  // namespace
}  // namespace net

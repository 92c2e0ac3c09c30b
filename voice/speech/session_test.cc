/*
 * Plays whole sessions against a simulated network and a peer that speaks raw bytes.
 * SessionWitness notes in order what logger and delegate hear, and RawPeer keeps what each
 * connection received and answers on it. Time passes only in world.run, so the race between TCP
 * and HTTP can be checked to the millisecond. The last test feeds the HTTP response reader
 * directly, without a session.
 */
#include <gmock/gmock.h>

#include "message_runtime/testing/from_text.h"
#include "platform/dispatch/testing/world.h"
#include "simulator/services/testing/speech_nearby.h"
#include "voice/speech/http_response_reader.h"
#include "voice/speech/testing/raw_peer.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::Not;

// The length is given because the bytes begin with zeros, at which a plain C string would end.
const std::string preface("\x00\x00\xC5\x48\x23\x2A\xF5\xC8\x05\xFF", 10);
const std::string endOfData = RawPeer::frame("\x18\x01");
const std::string chunkedHead = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";

std::string response(const std::string& text) { return RawPeer::frame(fromText<messages::W6Response>(text)->data().view()); }
// Without a status the response counts as in progress and reaches the delegate; the description
// merely serves as a mark to know it by.
std::string progress(const std::string& mark) { return response("error_description: \"" + mark + "\""); }
// The size is in hexadecimal: 26 bytes go behind "1a". Empty input gives "0" and a blank line,
// which ends a chunked body.
std::string chunk(const std::string& bytes) { return format("%tx\r\n", bytes.size()) + bytes + "\r\n"; }

struct SpeechSession : testing::Test {
    SimulatedWorld world;
    RawPeer peer;
    std::shared_ptr<SessionWitness> witness = make<SessionWitness>();

    void start(Duration lettingPass = 1s) {
        witness->start();
        world.run(lettingPass);
    }
    void serviceSays(const std::string& bytes) {
        // Needs a connection, so start has to come first.
        peer.lines[0]->say(bytes);
        world.run(10s);
    }
    // Taken from the same configuration as the session's own request, so comparing with it checks
    // framing and order, not contents.
    std::string opening() const { return RawPeer::frame(witness->config->initialRequest()->data().view()); }
};

TEST_F(SpeechSession, SendsPrefaceAndRequestsInOrderThoughTheyCameBeforeTheConnection) {
    peer.network->window = 50;
    witness->start();
    // The world hasn't run since the start, so this request and the end of data can only wait in
    // the queue.
    witness->session->sendRequest(fromText<messages::W6Request>("service: \"x\""));
    witness->session->stopSession();
    EXPECT_FALSE(witness->session->isStarted());
    world.run(10s);
    EXPECT_EQ(peer.lines[0]->heard, preface + opening() + RawPeer::frame("\x0a\x01x") + endOfData);
    // TCP connected within its head start, which cancels the HTTP timer, so there is a single
    // connection.
    EXPECT_THAT(peer.network->connected, ElementsAre("10.0.0.1:14258"));
}

TEST_F(SpeechSession, HandsOnEachResponseOnceHoweverTheBytesAreCut) {
    // With segments of three bytes even the four-byte length of a frame arrives in pieces.
    peer.network->segmentSize = 3;
    peer.network->jitter = 30ms;
    start(2s);
    serviceSays(progress("a") + response("status: NOT_STARTED") + progress(std::string(3000, 'b')) + response("status: DONE_SUCCESS"));
    // The NOT_STARTED response is missing here because the session passes on only those in
    // progress.
    EXPECT_THAT(witness->told, ElementsAre("opened TCP", "response a", "response " + std::string(3000, 'b'), "closed TCP", "finished"));
    EXPECT_EQ(peer.network->openSockets(), 0U);
}

TEST_F(SpeechSession, FailsWithTheServicesWords) {
    start();
    serviceSays(response(R"(status: DONE_ERROR error_code: 9 error_description: "x" debug_line: "a" debug_line: "b")"));
    // The logger's word comes before the delegate's, the order that disconnectWithError keeps.
    EXPECT_THAT(witness->told, ElementsAre("opened TCP", "broken TCP", "failed"));
    EXPECT_EQ(witness->error.type(), PNTErrorTypeServer);
    EXPECT_EQ(witness->error.code(), 9);
    EXPECT_EQ(witness->error.errorDescription(), "x; a; b");
}

TEST_F(SpeechSession, FailsAtAFrameThatIsNoResponse) {
    start();
    // The length is right and only the message is unreadable, so it fails in parsing and not in
    // framing.
    serviceSays(RawPeer::frame("\x0f\xff"));
    EXPECT_EQ(witness->error.type(), PNTErrorTypeNetwork);
}

TEST_F(SpeechSession, GivesUpFiveMinutesAfterTheLastByte) {
    start(200s);
    // The first four bytes announce 4294967295 more, so the frame never fills and the session goes
    // on waiting.
    serviceSays("\xff\xff\xff\xff and no more");
    // With the 10 s inside serviceSays this makes 299 s since the last byte, and the next 3 s pass
    // the 300. The 200 s before it show that the start doesn't count.
    world.run(289s);
    EXPECT_EQ(witness->ends, 0);
    world.run(3s);
    EXPECT_EQ(witness->error.errorDescription(), "Connection timed out.");
}

TEST_F(SpeechSession, TakesAPlainCloseForTheEnd) {
    start();
    peer.lines[0]->hangUp();
    world.run(1s);
    EXPECT_THAT(witness->told, ElementsAre("opened TCP", "closed TCP", "finished"));
}

TEST_F(SpeechSession, AFailedWriteEndsItOnceAndTellsNothingOfTheRequest) {
    for (const bool byHttp : {false, true}) {
        witness = make<SessionWitness>();
        witness->config->tcp = !byHttp;
        start();
        peer.network->resetConnections();
        // Field 200 carries words that must not turn up in the error's text, which names just the
        // size and the service.
        const PNTError error = witness->session->sendRequest(fromText<messages::W6Request>(R"(service: "s" 200: "the token")"));
        world.run(1s);
        EXPECT_THAT(error.description(),
                    testing::AllOf(HasSubstr("Error sending request: "), HasSubstr("bytes for s"), Not(HasSubstr("token"))));
        // The failed write and the broken connection may both report, but the session ends once.
        EXPECT_EQ(witness->ends, 1);
    }
}

// The race

TEST_F(SpeechSession, TriesHttpLaterAndThenAtOnceUntilTcpIsBack) {
    // Counts the connections tried by a new session in the given time: one for TCP, two for HTTP
    // with its pair of requests.
    const auto waysAfter = [&](Duration time) {
        peer.network->connected.clear();
        witness = make<SessionWitness>();
        start(time);
        return peer.network->connected.size();
    };
    peer.network->unreachable = {RawPeer::streamAddress};
    // One millisecond short of the head start, TCP is still alone.
    EXPECT_EQ(waysAfter(2499ms), 1U);
    world.run(1s);
    EXPECT_THAT(witness->told, ElementsAre("opened HTTP"));
    // HTTP won the last race, so now both start at once: 1 + 2 = 3.
    EXPECT_EQ(waysAfter(1s), 3U);

    peer.network->unreachable = {};
    peer.network->slowHosts = {hosts::speechStream};
    // HTTP is still remembered from the last session and wins against the slow TCP. When TCP
    // connects after all, that memory is cleared.
    EXPECT_EQ(waysAfter(10s), 3U);
    EXPECT_THAT(witness->told, ElementsAre("opened HTTP"));  // TCP came too late, but it came
    peer.network->slowHosts = {};
    // TCP has its head start back and connects within it, so HTTP is never tried.
    EXPECT_EQ(waysAfter(10s), 1U);
}

TEST_F(SpeechSession, TurnsToHttpAtOnceWhereTheStreamIsRefused) {
    peer.network->refusing[RawPeer::streamAddress] = ECONNREFUSED;
    // One second is less than the head start, so HTTP can't have come from the timer.
    start();
    EXPECT_THAT(witness->told, ElementsAre("opened HTTP"));
}

TEST_F(SpeechSession, FailsAtOnceWithoutANetwork) {
    // Unlike a refusal, this isn't taken for trouble of TCP alone, so HTTP isn't started early. No
    // transport is left, and the session fails.
    peer.network->refusing[RawPeer::streamAddress] = ENETUNREACH;
    witness->start();
    // Keeps the session alive past its end, so that the HTTP timer still finds it.
    const auto kept = witness->session;
    world.run(1s);
    EXPECT_EQ(witness->error.code(), -1009);
    world.run(10s);  // HTTP still comes, and is sent away
    EXPECT_THAT(witness->told, ElementsAre("broken", "failed"));
    EXPECT_EQ(peer.network->openSockets(), 0U);
}

TEST_F(SpeechSession, UsesTcpWhenNeitherWayIsAllowedAndSaysThatItsNameIsUnknown) {
    witness->config->tcp = witness->config->http = false;
    peer.network->hosts.erase(hosts::speechStream);
    start(10s);
    EXPECT_EQ(witness->error.errorDescription(), "getaddrinfo returned error 8. No hostname nor servname provided, or not known.");
}

TEST(SpeechSessionUnderTLS, SaysNothingToAServiceWithTheWrongCertificate) {
    SimulatedWorld world;
    services::Services all;
    services::SpeechNearby speech(all);
    // Its certificate comes from an authority made for this test alone.
    const auto impostor = make<services::SpeechServer>(all, CertificateAuthority(), services::SpeechServer::Ports());
    services::SpeechServer::leadPhoneTo(impostor->ports());
    const auto witness = make<SessionWitness>();
    witness->config->ssl = true;
    witness->start();
    world.run(10s);
    EXPECT_THAT(witness->told, ElementsAre("broken", "failed"));
    EXPECT_EQ(witness->error.code(), -1202);
    EXPECT_THAT(speech->queries, IsEmpty());
}

// HTTP

TEST_F(SpeechSession, SpeaksByAPairOfRequests) {
    witness->config->tcp = false;
    witness->config->key = "K";
    start();
    witness->session->stopSession();
    world.run(1s);
    const auto up = peer.lineWith("/up?"), down = peer.lineWith("/down?");
    // 41 characters are "pair=" and the 36 of a UUID. Both requests must carry the same one.
    const std::string pair = up->heard.substr(up->heard.find("pair="), 41);
    const std::string common = "Host: voice.quemba.test\r\nProxy-Connection: close\r\n";
    const std::string accepts = " HTTP/1.1\r\nAccept: */*\r\nAccept-Encoding: identity\r\nConnection: close\r\n";
    EXPECT_THAT(pair, MatchesRegex("pair=[-0-9A-F]{36}"));
    // The preface and each request travel as a chunk of their own. The closing empty chunk follows
    // the end of data.
    EXPECT_EQ(up->heard, "POST /m/voice-search/up?" + pair + "&nodown&sky=K" + accepts + common +
                             "Transfer-Encoding: chunked\r\nUser-Agent: iOS PNT/1.0\r\n\r\n" + chunk(preface) + chunk(opening()) +
                             chunk(endOfData) + "0\r\n\r\n");
    EXPECT_EQ(down->heard, "POST /m/voice-search/down?" + pair + "&sky=K" + accepts + "Content-Length: 0\r\n" + common +
                               "User-Agent: iOS PNT/1.0\r\n\r\n");

    // The answer to the upward request has no body, and its closing doesn't end the session:
    // responses come by the other one.
    up->say("HTTP/1.1 200 OK\r\n\r\n");
    up->hangUp();
    world.run(1s);
    // The first chunk ends after the frame's length and one byte of its message; the second holds
    // the rest and a whole further frame. Chunks and frames need not share their borders.
    down->say(chunkedHead + chunk(progress("a").substr(0, 5)) + chunk(progress("a").substr(5) + progress("b")) + chunk(""));
    down->hangUp();
    world.run(1s);
    EXPECT_THAT(witness->told, ElementsAre("opened HTTP", "response a", "response b", "closed HTTP", "finished"));
}

TEST_F(SpeechSession, SpeaksByOneRequestAndMayBeDroppedAmidItsChunks) {
    // Without the pair a single request carries both directions.
    witness->config->tcp = witness->config->pair = false;
    start();
    EXPECT_TRUE(peer.lineWith("POST /m/voice-search/fallback HTTP/1.1\r\n"));
    // The final status drops the transport, so neither the late response nor the bad chunk size
    // behind it is heard of.
    serviceSays(chunkedHead + chunk(response("status: DONE_SUCCESS")) + chunk(progress("late")) + "zz\r\n");
    EXPECT_THAT(witness->told, ElementsAre("opened HTTP", "closed HTTP", "finished"));
}

TEST(SpeechResponseReader, GivesTheSamePiecesWhereverTheBytesAreCut) {
    const struct {
        std::string bytes, body, error;
    } cases[] = {
        {"HTTP/1.1 204 \r\nodd\r\n\r\nplain", "plain"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding:  CHUNKED \r\n\r\n 1a;x\r\n" + std::string(26, 'a') + "??1\r\nb\r\n0\r\n\r\n",
         std::string(26, 'a') + "b"},
        {"HTTP/1.1 200 OK\r\ntransfer-encoding: chunked\r\n\r\n1\r\nb\r\n", "1\r\nb\r\n"},
        {chunkedHead + "1\r\nb\r\nzz\r\n", "b", "Bad chunking in response"},
        {chunkedHead + "80000000\r\n", "", "Bad chunking in response"},
        {"HTTP/1.1 302 Found\r\n\r\nx", "", "Bad HTTP status 'HTTP/1.1 302 Found'"},
        {"ICY 200\r\n\r\nx", "", "Bad HTTP status 'ICY 200'"},
        {"\r\n\r\nx", "", "No status line in response"},
    };
    // Cuts at every place, both ends included, so either part may also be empty.
    for (const auto& one : cases)
        for (size_t cut = 0; cut <= one.bytes.size(); ++cut) {
            PNTHTTPResponseReader reader;
            std::string body;
            for (const std::string& part : {one.bytes.substr(0, cut), one.bytes.substr(cut)}) {
                reader.append(Data(part));
                while (const auto piece = reader.nextPiece()) body += piece->view();
            }
            EXPECT_EQ(body, one.body) << one.bytes << " at " << cut;
            EXPECT_EQ(reader.error().errorDescription().value_or(""), one.error);
        }
}

}  // namespace
}  // namespace dulm

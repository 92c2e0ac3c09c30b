/*
 * Runs the parser through BasicHttpStream against scripted sockets, which expect certain bytes,
 * send prepared ones and may close or fail. The reading tests boil each exchange down to one line
 * of text or one result and compare it with a table. The sending tests fix the exact bytes on the
 * wire, the limits of merging and chunking, and what is left of an answer when the connection is
 * reset during the upload. Each case builds a HttpWorld of its own, except the one on endless
 * headers, which uses two sockets of the same world.
 */
#include <gtest/gtest.h>

#include "net/base/element_upload_stream.h"
#include "net/http/testing/http_world.h"
#include "net/runtime/testing/recorded_samples.h"

namespace net {
namespace {

using namespace std::literals;

// Only a marker in the table below: it is cut off the response and becomes a close of the scripted
// socket.
const std::string kEnd = "<end>";  // of the connection
const std::string kGet = "GET / HTTP/1.1\r\n\r\n";

/// All that a caller learns of the response, and whether the connection can serve again.
std::string WhatIsSeen(HttpWorld& world, const HttpRequestInfo& request, int buffer_size = 1000) {
    BasicHttpStream stream(world.ConnectedHandle(), false);
    HttpExchange exchange(world, stream, request);
    std::string text;
    // Each interim response is noted and followed by another ReadHeaders, as a real caller has to
    // do.
    while (exchange.result == OK && exchange.code() / 100 == 1) {
        text += std::to_string(exchange.code()) + ", ";
        exchange.ReadHeaders();
    }
    // An error and a status can appear together, as in "ERR_CONNECTION_CLOSED 200 hello", since
    // the parser gives headers along with that error.
    if (exchange.result != OK) text += NetErrorShortName(exchange.result) + " "s;
    // The blank after the status is written even for an empty body, hence outcomes such as "200 ,
    // kept".
    if (exchange.response.headers) text += std::to_string(exchange.code()) + " " + exchange.Body(buffer_size);
    stream.Close(exchange.result < 0);
    // An idle socket in the pool after Close shows that the connection was given back in a usable
    // state. Surplus bytes or a close by the server leave none.
    return text + (world.pool.IdleSocketCount() > 0 ? ", kept" : "");
}

// However the bytes are cut, the same bytes mean the same.
TEST(HttpStreamParser, ReadsWhatServersSend) {
    const std::string chunked = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
    // Method and address have defaults, so only the cases for HEAD and https name them.
    const struct {
        std::string response;
        std::string outcome;
        std::string method = "GET", url = "http://a/";
    } cases[] = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", "200 hello, kept"},
        {"HTTP/1.1 200 OK\nContent-Length: 5\n\nhello", "200 hello, kept"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n", "200 , kept"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhello!<end>", "200 hello! ERR_CONTENT_LENGTH_MISMATCH"},
        {"HTTP/1.1 200 OK\r\n\r\nhello<end>", "200 hello"},
        {chunked + "3;name=value\r\nabc\r\nA \r\n0123456789\r\n0\r\nTrailer: x\r\n\r\n", "200 abc0123456789, kept"},
        {chunked + "3\r\nabc\r\n<end>", "200 abc ERR_INCOMPLETE_CHUNKED_ENCODING"},
        {chunked + "0x3\r\nabc\r\n", "200  ERR_INVALID_CHUNKED_ENCODING"},
        {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 102 Wait\r\n\r\nHTTP/1.1 404 No\r\nContent-Length: 1\r\n\r\nx", "100, 102, 404 x, kept"},
        {"HTTP/1.1 204 None\r\nContent-Length: 7\r\n\r\n", "204 , kept"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\n", "200 , kept", "HEAD"},

        // More than was asked for: whoever used the connection next would get it.
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhelloHTTP/1.1 200 OK\r\n\r\n", "200 hello"},
        {chunked + "1\r\na\r\n0\r\n\r\nHTTP/1.1 200 OK\r\n\r\n", "200 a"},
        {"HTTP/1.1 304 Same\r\n\r\nHTTP/1.1 200 OK\r\n\r\n", "304 "},

        // Bytes in front, and no status line at all.
        {"\r\n\0 HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\nx"s, "200 x, kept"},
        {"12345HTTP/1.1 200 OK\r\n\r\n<end>", "200 12345HTTP/1.1 200 OK\r\n\r\n"},
        {"hello<end>", "ERR_CONNECTION_CLOSED 200 hello"},

        // Contradictions.
        {"HTTP/1.1 200 OK\r\nContent-Length: 1\r\nContent-Length: 1\r\n\r\nx", "200 x, kept"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\nxy", "ERR_RESPONSE_HEADERS_MULTIPLE_CONTENT_LENGTH "},
        {"HTTP/1.1 200 OK\r\nContent-Length: 1, 2\r\n\r\nxy", "ERR_RESPONSE_HEADERS_MULTIPLE_CONTENT_LENGTH "},
        {"HTTP/1.1 200 OK\r\nContent-Length: 1\r\nContent-Length: 2\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", "200 , kept"},
        {"HTTP/1.1 302 Go\r\nLocation: /a\r\nLocation: /b\r\n\r\n", "ERR_RESPONSE_HEADERS_MULTIPLE_LOCATION "},
        {"HTTP/1.1 200 OK\r\nContent-Disposition: a\r\nContent-Disposition: b\r\n\r\n",
         "ERR_RESPONSE_HEADERS_MULTIPLE_CONTENT_DISPOSITION "},
        {"HTTP/1.1 200 OK\r\nContent-Disposition: attachment; filename=July, last.pdf\r\nContent-Length: 1\r\n\r\nx", "200 x, kept"},

        // Ends that come too soon.
        {"<end>", "ERR_EMPTY_RESPONSE "},
        {"HTTP/1.1 20<end>", "ERR_RESPONSE_HEADERS_TRUNCATED "},
        {"HTTP/1.1 404 N\r\n<end>", "ERR_CONNECTION_CLOSED 404 "},
        {"HTTP/1.1 404 N\r\n<end>", "ERR_RESPONSE_HEADERS_TRUNCATED ", "GET", "https://a/"},
    };
    for (const auto& one : cases) {
        // The seed picks the cuts on both sides. Seed 0 has pieces of at most 4 bytes and a buffer
        // of 3, seed 1 has large ones for both, seed 2 only small pieces and seed 3 only a small
        // buffer.
        for (int seed = 0; seed < dulm::seeds(10); seed++) {
            HttpWorld world(seed);
            SocketScript& server = world.sockets.Next();
            server.pace = SocketScript::kBySeed;
            server.largest_piece = seed % 2 == 0 ? 4 : 1000;
            server.Expects(one.method + " / HTTP/1.1\r\n\r\n");
            const size_t end = one.response.find(kEnd);
            // For "<end>" alone the server sends nothing and just closes. Without the marker `end`
            // is npos, and substr gives the whole response.
            if (end != 0) server.Sends(one.response.substr(0, end));
            if (end != std::string::npos) server.Closes();
            EXPECT_EQ(WhatIsSeen(world, GetRequest(one.url, one.method), seed % 3 == 0 ? 3 : 1000), one.outcome)
                << one.response << " with seed " << seed;
        }
    }
}

// The limit is 256 * 1024 = 262144 bytes in the buffer without an end of the headers. One byte
// less and the parser still waits for more.
TEST(HttpStreamParser, GivesUpOnEndlessHeaders) {
    HttpWorld world;
    const std::string headers = "HTTP/1.1 200 OK\r\n" + std::string(262144, 'a');
    // No close is scripted, so the exchange stays pending instead of ending in an error.
    world.sockets.Next().Expects(kGet).Sends(headers.substr(0, 262143));
    EXPECT_EQ(WhatIsSeen(world, GetRequest("http://a/")), "ERR_IO_PENDING ");
    world.sockets.Next().Expects(kGet).Sends(headers.substr(0, 262144));
    EXPECT_EQ(WhatIsSeen(world, GetRequest("http://a/")), "ERR_RESPONSE_HEADERS_TOO_BIG ");
}

TEST(HttpStreamParser, KnowsWhatAConnectionThatServedBeforeCantSend) {
    const std::string interim = "HTTP/1.1 100 Continue\r\n\r\n";
    // The same bytes are judged twice, for a connection that has served before and for a new one.
    const struct {
        std::string response;
        int when_reused, when_new;
    } cases[] = {
        {"", ERR_CONNECTION_CLOSED, ERR_EMPTY_RESPONSE},
        {interim, ERR_EMPTY_RESPONSE, ERR_EMPTY_RESPONSE},  // it was still there when the request came
        // The end of an earlier answer, for a server that sends status lines doesn't leave them out later.
        {"late", ERR_INVALID_RESPONSE, ERR_CONNECTION_CLOSED},
        {"too late for its own request", ERR_INVALID_RESPONSE, OK},
    };
    // "late" has 4 bytes, too few to rule out a status line, so it is judged when the connection
    // ends. The longer text has more than 8 and is judged at once, which on a new connection gives
    // OK.
    for (const auto& one : cases) {
        for (const auto& [type, result] :
             {std::pair(ClientSocketHandle::REUSED_IDLE, one.when_reused), {ClientSocketHandle::UNUSED_IDLE, one.when_new}}) {
            HttpWorld world;
            world.sockets.Next().Expects(kGet).Sends(one.response).Closes();
            auto handle = world.ConnectedHandle();
            // Set before the stream takes the handle, because the parser asks for it while reading
            // the headers.
            handle->set_reuse_type(type);
            BasicHttpStream stream(std::move(handle), false);
            const HttpRequestInfo request = GetRequest("http://a/");
            HttpExchange exchange(world, stream, request);
            // The interim response alone is a success. Its 25 bytes have been counted by the time
            // of the second read, so the end that follows is reported as an empty response even on
            // a reused connection.
            if (exchange.result == OK && exchange.code() == 100) exchange.ReadHeaders();
            EXPECT_EQ(exchange.result, result) << one.response;
        }
    }
}

// Covers what is filled in besides the headers: address, kind, digest for Vary, and both times in
// their order.
TEST(HttpStreamParser, FillsTheResponseRecord) {
    HttpWorld world;
    world.run(1s);
    const std::string answer = "HTTP/1.1 200 OK\r\nContent-Length: 3\r\nVary: Cookie\r\n\r\nabc";
    world.sockets.Next().Expects(kGet).Sends(answer + "surplus");
    const HttpRequestInfo request = GetRequest("http://a/");
    const Time start = Time::Now();
    BasicHttpStream stream(world.ConnectedHandle(), false);
    EXPECT_EQ(stream.GetTotalReceivedBytes(), 0);
    HttpExchange exchange(world, stream, request);
    EXPECT_EQ(exchange.response.socket_address.Text(), "10.0.0.1:80");
    EXPECT_EQ(exchange.response.connection_kind, ConnectionKind::kHTTP1);
    EXPECT_TRUE(exchange.response.vary_data.is_valid());
    EXPECT_GE(exchange.response.request_time, start);
    EXPECT_GE(exchange.response.response_time, exchange.response.request_time);
    exchange.Body();
    // The seven bytes of "surplus" came in with the response but are not counted as part of it.
    EXPECT_EQ(stream.GetTotalReceivedBytes(), int64_t(answer.size()));
}

// ---- Requests

void ExpectUpload(std::unique_ptr<UploadDataStream> body, const std::string& on_the_wire, size_t header_size,
                  std::optional<bool> did_merge) {
    HttpWorld world;
    HttpRequestInfo request = GetRequest("http://a/", "POST");
    request.upload_data_stream = body.get();
    EXPECT_EQ(body->Initialize(nullptr), OK);
    HttpRequestHeaders headers;
    const std::string line = "POST / HTTP/1.1\r\n", rest = "X: \r\n\r\n";
    // Pads the headers to the exact size asked for. For 1300 that is 1300 - 17 for the request
    // line - 7 for the rest = 1276 letters.
    headers.PutHeader("X", std::string(header_size - line.size() - rest.size(), 'x'));
    world.sockets.Next().Expects(line + headers.FormatAsText() + on_the_wire).Sends("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
    BasicHttpStream stream(world.ConnectedHandle(), false);
    EXPECT_EQ(HttpExchange(world, stream, request, headers).code(), 200);
    EXPECT_TRUE(world.sockets[0].IsDone());
    const auto logged = world.Logged(NetLogEventType::HTTP_TRANSACTION_SEND_REQUEST_BODY);
    // One entry for a body, whether merged or not, and none if there was nothing to send.
    EXPECT_EQ(logged.size(), did_merge ? 1u : 0u);
    if (!did_merge) return;
    EXPECT_NE(logged[0].find(*did_merge ? "\"did_merge\":true" : "\"did_merge\":false"), std::string::npos) << logged[0];
}

std::unique_ptr<UploadDataStream> InMemory(std::string bytes) {
    return ElementUploadStream::FromSingleReader(std::make_unique<OwnedBytesReader>(std::move(bytes)), 0);
}

// In the cases below each piece comes out as one chunk, followed by the last one of size 0.
std::unique_ptr<UploadDataStream> InChunks(std::vector<std::string> pieces) { return std::make_unique<ChunkedUpload>(std::move(pieces)); }

TEST(HttpStreamParser, SendsBodies) {
    const std::string small(100, 's'), large(40000, 'l');
    // 1300 + 100 is just the 1400 bytes that may go out in one write. The next case is one byte
    // over and sends the body separately.
    ExpectUpload(InMemory(small), small, 1300, true);
    ExpectUpload(InMemory(small), small, 1301, false);
    // 40000 bytes don't fit into the send buffer of 16384, so it has to be refilled at least
    // twice.
    ExpectUpload(InMemory(large), large, 100, false);
    // An empty body is neither merged nor sent on its own, so the log has no entry for it.
    ExpectUpload(InMemory(""), "", 100, std::nullopt);
    // The largest chunk that fits beside its framing.
    const std::string chunk = large.substr(0, 16372);
    // 16384 - 12 = 16372, or 3FF4 in hex. One byte more would be split over two chunks.
    ExpectUpload(InChunks({"abc", chunk}), "3\r\nabc\r\n3FF4\r\n" + chunk + "\r\n0\r\n\r\n", 100, false);
    // Even without any piece the last chunk must be sent, or the server would go on waiting for
    // the body.
    ExpectUpload(InChunks({}), "0\r\n\r\n", 100, false);
}

TEST(HttpStreamParser, DeliversTheAnswerToARequestThatWasCutShort) {
    // 413 and 503 explain why the server stopped reading, so they are delivered. 200 and 302 would
    // pass for the answer to a complete request, so the reset is reported instead.
    for (const auto& [status, result] : {std::pair("413", OK), {"503", OK}, {"200", ERR_CONNECTION_RESET}, {"302", ERR_CONNECTION_RESET}}) {
        HttpWorld world;
        SocketScript& server = world.sockets.Next();
        // The answer is scripted without expecting a request first, so it doesn't depend on how
        // much of the body arrives.
        server.Sends("HTTP/1.1 " + std::string(status) + " x\r\nContent-Length: 0\r\n\r\n");
        const auto body = InMemory(std::string(100000, 'b'));
        body->Initialize(nullptr);
        HttpRequestInfo request = GetRequest("http://a/", "POST");
        request.upload_data_stream = body.get();
        BasicHttpStream stream(world.ConnectedHandle(), false);
        HttpResponseInfo response;
        stream.InitializeStream(&request, LOW, {}, nullptr);
        Outcome sent;
        sent = stream.SendRequest({}, &response, sent.Callback());
        // More than 20000 bytes means that the headers and a full send buffer of 16384 are out.
        // The reset then strikes within the body of 100000, after the headers and before the end.
        world.runUntil([&] { return server.written.size() > 20000; });
        server.write_error = ERR_CONNECTION_RESET;
        world.run(1s);
        // Sending still reports success, for the error is held until the answer has been read.
        EXPECT_EQ(sent.result, OK);
        EXPECT_EQ(Await(world, [&](CompletionCallback callback) { return stream.ReadResponseHeaders(callback); }), result) << status;
        // When the reset is reported, the headers that were parsed must be gone again, so that
        // nobody uses them.
        EXPECT_EQ(response.headers != nullptr, result == OK);
    }
}

// The socket is disconnected before the request starts, so asking for the peer's address fails and
// nothing is written.
TEST(HttpStreamParser, SendsNothingToAConnectionWithoutAnAddress) {
    HttpWorld world;
    world.sockets.Next();
    auto handle = world.ConnectedHandle();
    handle->socket()->Disconnect();
    BasicHttpStream stream(std::move(handle), false);
    const HttpRequestInfo request = GetRequest("http://a/");
    EXPECT_EQ(HttpExchange(world, stream, request).result, ERR_SOCKET_NOT_CONNECTED);
    EXPECT_EQ(world.sockets[0].written, "");
}

// A line end is hidden in a header's value, in its name and in the method. The last would turn one
// request line into two requests.
TEST(HttpStreamParser, SendsNoLineThatNobodyMeant) {
    for (const auto& [method, name, value] :
         {std::tuple("GET", "A", "b\r\nC: d"), {"GET", "A\n", "b"}, {"GET / HTTP/1.1\r\n\r\nGET", "A", "b"}}) {
        HttpWorld world;
        world.sockets.Next();
        BasicHttpStream stream(world.ConnectedHandle(), false);
        const HttpRequestInfo request = GetRequest("http://a/", method);
        HttpRequestHeaders headers;
        headers.PutHeader(name, value);
        EXPECT_EQ(HttpExchange(world, stream, request, headers).result, ERR_INVALID_ARGUMENT);
        // The refusal must come before the first write: even a part of such a request would
        // already have reached the server.
        EXPECT_EQ(world.sockets[0].written, "");
    }
}

}  // namespace
}  // namespace net

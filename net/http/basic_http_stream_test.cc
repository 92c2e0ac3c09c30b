/*
 * Tests the HTTP/1.x stream and the drainer of leftover bodies against scripted sockets in
 * simulated time. Each script says what the server expects and sends, and HttpExchange or direct
 * calls play the client. The main concern is when a connection may serve again: after a complete
 * response, but not after surplus bytes, an early end or a dropped stream. Other tests cover the
 * request line and streams destroyed from their own callbacks.
 */
#include <gtest/gtest.h>

#include "net/http/response_body_drainer.h"
#include "net/http/testing/http_world.h"

namespace net {
namespace {

using namespace std::literals;

const std::string kRequest = "GET / HTTP/1.1\r\n\r\n";

TEST(BasicHttpStream, TellsOnlyAProxyTheWholeURL) {
    // The same URL both ways: neither line may show the user, the password or the fragment.
    for (const auto& [using_proxy, line] :
         {std::pair(true, "GET http://a:81/b?c HTTP/1.1\r\n\r\n"), {false, "GET /b?c HTTP/1.1\r\n\r\n"}}) {
        HttpWorld world;
        world.sockets.Next().Expects(line).Sends("HTTP/1.1 200 OK\r\n\r\n");
        BasicHttpStream stream(world.ConnectedHandle(), using_proxy);
        const HttpRequestInfo request = GetRequest("http://user:secret@a:81/b?c#d");
        EXPECT_EQ(HttpExchange(world, stream, request).code(), 200);
    }
}

// A server appends a second answer to its first, and goes on with it once somebody listens again.
TEST(BasicHttpStream, NeverHandsOneRequestsAnswerToTheNext) {
    const std::string answer = "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n";
    for (const bool is_closed_by_hand : {true, false}) {
        HttpWorld world;
        // The second answer breaks off at "wro", so a wrongly reused connection would show itself
        // by a body other than "right".
        world.sockets.Next().Expects(kRequest).Sends(answer + "first" + answer + "wro");
        world.sockets.Next().Expects(kRequest).Sends(answer + "right");
        const HttpRequestInfo request = GetRequest("http://a/");
        for (const char* body : {"first", "right"}) {
            // Destroyed at the end of each round, so its connection is given back or dropped
            // before the next handle is asked for.
            BasicHttpStream stream(world.ConnectedHandle(), false);
            HttpExchange exchange(world, stream, request);
            EXPECT_EQ(exchange.Body(), body);
            // The first connection holds bytes beyond its five of body, the second none.
            EXPECT_EQ(stream.IsConnectionReusable(), body == "right"s);
            // Close(false) permits reuse, yet the surplus must still prevent it. The other pass
            // leaves the decision to the destructor.
            if (is_closed_by_hand) stream.Close(false);
        }
    }
}

TEST(BasicHttpStream, ADroppedStreamSpoilsItsConnectionAndCallsNobody) {
    HttpWorld world;
    world.sockets.Next().Expects(kRequest);
    const HttpRequestInfo request = GetRequest("http://a/");
    HttpResponseInfo response;
    auto stream = std::make_unique<BasicHttpStream>(world.ConnectedHandle(), false);
    stream->InitializeStream(&request, LOW, {}, nullptr);
    Outcome outcome;
    outcome = stream->SendRequest({}, &response, outcome.Callback());
    // Time for the request to go out. The script has no answer, so the read that follows stays
    // pending.
    world.run(1s);
    outcome = stream->ReadResponseHeaders(outcome.Callback());
    stream = nullptr;
    EXPECT_FALSE(world.sockets[0].HasSocket());
    world.run(1s);
    // A callback would have replaced the pending result with another one.
    EXPECT_EQ(outcome.result, ERR_IO_PENDING);
}

TEST(BasicHttpStream, MayBeDestroyedByWhomeverItCalls) {
    // Destroys the stream in a different callback each time: 0 after sending, 1 after the interim
    // 100 response, 2 after the headers of the 200, 3 after the body.
    for (int last_step = 0; last_step < 4; last_step++) {
        HttpWorld world;
        world.sockets.Next()
            .Expects("POST / HTTP/1.1\r\n\r\n3\r\nabc\r\n0\r\n\r\n")
            .Sends("HTTP/1.1 100 Go on\r\n\r\n")
            .Sends("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2")
            .Sends("\r\nhi\r\n0\r\n\r\nsurplus");
        // Declared before the stream, so it outlives it, as the request and the response do.
        ChunkedUpload body({"abc"});
        body.Initialize(nullptr);
        HttpRequestInfo request = GetRequest("http://a/", "POST");
        request.upload_data_stream = &body;
        HttpResponseInfo response;
        auto stream = std::make_unique<BasicHttpStream>(world.ConnectedHandle(), false);
        stream->InitializeStream(&request, LOW, {}, nullptr);

        int step = 0;
        const CompletionCallback go_on = [&](int result) {
            EXPECT_GE(result, 0);
            // Returns at once, because the stream that made this call is gone now.
            if (step == last_step) return stream.reset();
            // Steps 1 and 2 read headers, step 3 the body. The script cuts the chunk's size line
            // after "2", so the body cannot be complete when its read begins, and the result is
            // pending.
            result = ++step < 3 ? stream->ReadResponseHeaders(go_on) : stream->ReadResponseBody(std::make_shared<IOBuffer>(9u), 9, go_on);
            EXPECT_EQ(result, ERR_IO_PENDING);
        };
        EXPECT_EQ(stream->SendRequest({}, &response, go_on), ERR_IO_PENDING);
        world.run(1s);
        EXPECT_EQ(step, last_step);
        EXPECT_EQ(stream, nullptr);
    }
}

TEST(BasicHttpStream, RenewsItselfOnTheSameConnection) {
    HttpWorld world;
    world.sockets.Next()
        .Expects(kRequest)
        .Sends("HTTP/1.1 401 Who\r\nContent-Length: 2\r\n\r\nno")
        .Expects(kRequest)
        .Sends("HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nyes");
    const HttpRequestInfo request = GetRequest("http://a/");
    std::unique_ptr<HttpStreamBase> stream = std::make_unique<BasicHttpStream>(world.ConnectedHandle(), false);
    EXPECT_EQ(HttpExchange(world, *stream, request).Body(), "no");
    // The body has been read to its last byte, which makes the connection fit for a second
    // request.
    EXPECT_TRUE(stream->IsConnectionReusable());
    EXPECT_FALSE(stream->IsConnectionReused());
    // Marked on the old stream but checked on the new one below: the mark has to survive the first
    // parser, which ends with the renewal.
    stream->SetConnectionReused();
    stream = stream->RenewStreamForAuth();
    HttpExchange second(world, *stream, request);
    EXPECT_EQ(second.Body(), "yes");
    LoadTimingInfo timing;
    EXPECT_TRUE(stream->GetLoadTimingInfo(timing));
    EXPECT_TRUE(timing.socket_reused);
}

TEST(ResponseBodyDrainer, KeepsTheConnectionWhenLittleIsLeft) {
    const struct {
        // The length is what the header promises, sent is what really follows. 16384 bytes are
        // still drained and 16385 are not, even though all of them arrive.
        int length, sent;
        bool ends;
        bool is_kept;
    } cases[] = {
        {10, 10, false, true}, {16384, 16384, false, true}, {16385, 16385, false, false}, {10, 9, true, false},  // the end comes first
        {10, 9, false, false},                                                                                   // nothing comes any more
    };
    for (const auto& one : cases) {
        for (const auto pace : {SocketScript::kAtOnce, SocketScript::kLater}) {
            HttpWorld world;
            ResponseBodyDrainers drainers;
            SocketScript& server = world.sockets.Next();
            server.pace = pace;
            // Makes the larger bodies arrive in several pieces: 16384 bytes take four, three of
            // 5000 and one of 1384.
            server.largest_piece = 5000;
            server.Expects(kRequest).Sends("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(one.length) + "\r\n\r\n");
            std::unique_ptr<HttpStreamBase> stream = std::make_unique<BasicHttpStream>(world.ConnectedHandle(), false);
            {
                // The request and the exchange end with this block, so the drainer has to manage
                // without them.
                const HttpRequestInfo request = GetRequest("http://a/");
                EXPECT_EQ(HttpExchange(world, *stream, request).code(), 200);
            }
            // Sent only after the headers were read, so the whole body is left to the drainer.
            server.Sends(std::string(size_t(one.sent), 'x'));
            if (one.ends) server.Closes();
            // The call moves the pointer into its own argument, so the object is named by a
            // reference first.
            HttpStreamBase& itself = *stream;
            itself.Drain(std::move(stream), drainers);
            // True for the last case alone, 9 bytes of 10 and no end. The one with 16385 is given
            // up without waiting.
            const bool is_stalled = !one.is_kept && one.sent < one.length && !one.ends;
            // The two runs stop at 4.9 and 5.1 seconds, on either side of the moment when a
            // stalled drainer gives up.
            world.run(4900ms);
            EXPECT_EQ(drainers.size(), is_stalled ? 1u : 0u);
            world.run(200ms);
            EXPECT_EQ(drainers.size(), 0u);
            // A kept connection lies idle in the pool, any other is gone.
            EXPECT_EQ(world.pool.IdleSocketCount(), one.is_kept ? 1 : 0) << one.length << " " << one.sent;
        }
    }
}

TEST(ResponseBodyDrainer, EndsWithTheSession) {
    HttpWorld world;
    world.sockets.Next().Expects(kRequest).Sends("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n");
    std::unique_ptr<HttpStreamBase> stream = std::make_unique<BasicHttpStream>(world.ConnectedHandle(), false);
    const HttpRequestInfo request = GetRequest("http://a/");
    HttpExchange exchange(world, *stream, request);
    {
        // The five bytes of body never come, so the drainer is still waiting when this collection
        // is destroyed, and its socket must go with it.
        ResponseBodyDrainers drainers;
        HttpStreamBase& itself = *stream;
        itself.Drain(std::move(stream), drainers);
        EXPECT_EQ(drainers.size(), 1u);
    }
    EXPECT_FALSE(world.sockets[0].HasSocket());
    // Runs well past the drainer's time limit, so that a timer left behind would go off within the
    // test.
    world.run(10s);
}

}  // namespace
}  // namespace net

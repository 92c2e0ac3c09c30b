/*
 * Lets a QuicStreamFactory talk to a QuicTestServer within one process and drives single HTTP
 * requests through both. QuicHttpWorld owns the services that the factory points to and makes the
 * factory when it is first asked for. QuicFetch then asks for a stream, initializes it, sends the
 * request and reads headers and body, each step being started by the success of the one before.
 * What comes of it gathers in outcome, and is_done tells whoever runs the world that it can stop.
 */
#pragma once
#include "net/cert/testing/scripted_cert_verifier.h"
#include "net/http/testing/http_world.h"
#include "net/quic/client/quic_stream_factory.h"
#include "net/quic/client/testing/quic_test_server.h"

namespace net {

/// A network thread with a factory, and a server that it can reach.
struct QuicHttpWorld : SocketWorld {
    explicit QuicHttpWorld(int seed = 0) : SocketWorld(seed) {
        // Both names lead to the same server, whose certificate is made for b.test.
        resolver.hosts["b.test"] = resolver.hosts["c.test"] = {"10.0.0.1"};
        cert_verifier.is_synchronous = true;
    }
    QuicStreamFactory& factory() {
        // Made on the first call, so channel_ids has to be set before it. Constructing a QuicFetch
        // already makes this call.
        if (!made_factory) {
            made_factory = std::make_unique<QuicStreamFactory>(settings, QuicServices{.host_resolver = &resolver,
                                                                                      .socket_factory = &sockets,
                                                                                      .cert_verifier = &cert_verifier,
                                                                                      .http_server_properties = properties,
                                                                                      .channel_id_service = channel_ids.get(),
                                                                                      .net_log = &log});
        }
        return *made_factory;
    }

    ScriptedCertVerifier cert_verifier;
    QuicTestServer server{"b.test"};
    const std::shared_ptr<HttpServerProperties> properties = std::make_shared<HttpServerProperties>();
    std::unique_ptr<ChannelIDService> channel_ids;  // if the client has any
    QuicSettings settings;
    // Declared last and so destroyed first: the factory is given plain pointers to members above
    // and in the base.
    std::unique_ptr<QuicStreamFactory> made_factory;
};

/// One request, and what came of it: "200 hello", or the name of an error.
struct QuicFetch {
    explicit QuicFetch(QuicHttpWorld& world, HttpRequestInfo request_info = GetRequest("https://b.test/"))
        : world(world), request(std::move(request_info)), stream_request(world.factory().CreateRequest()) {}

    /// Without waiting for anything.
    void Begin() {
        const std::string host = request.url.HostWithoutBrackets();
        Go(
            [&](auto next) {
                return stream_request->Request({{host, 443}, host, true}, request.method, {}, next);
            },
            [this] {
                stream = stream_request->ReleaseStream();
                Go([&](auto next) { return stream->InitializeStream(&request, LOW, {}, next); }, [this] { Send(); });
            });
    }
    std::string Run() {
        Begin();
        world.runUntil([this] { return is_done; });
        return outcome;
    }

    void ReadBody() {
        // A positive result is a count of bytes, 0 the end of the body, and a negative one an
        // error, whose name is put after what was read so far.
        const auto take = [this](int result) {
            if (result > 0) outcome.append(buffer_->data(), size_t(result));
            if (result < 0) outcome += " " + NetErrorShortName(result);
            is_done = result <= 0;
        };
        // Results that come at once are handled by the loop, later ones by the callback, which
        // starts a new loop if there is more to read. ERR_IO_PENDING is negative, so it ends this
        // loop without being taken for an error.
        int result;
        do {
            result = stream->ReadResponseBody(buffer_, 1000, [=, this](int later) {
                take(later);
                if (!is_done) ReadBody();
            });
            if (result != ERR_IO_PENDING) take(result);
        } while (result > 0);
    }

    QuicHttpWorld& world;
    HttpRequestInfo request;
    HttpRequestHeaders headers;
    HttpResponseInfo response;
    std::unique_ptr<QuicStreamRequest> stream_request;
    std::unique_ptr<HttpStreamBase> stream;
    std::string outcome;
    bool is_done = false;
    bool reads_body = true;  // else it is done with the headers, until ReadBody

private:
    // Runs one step and goes on to next if it gives OK, at once or through the callback. Any other
    // result ends the fetch with the error's name. The callback has its own copy of next because
    // it may be called after Go has returned, while operation is used only during the call and may
    // capture locals by reference.
    void Go(const std::function<int(CompletionCallback)>& operation, std::function<void()> next) {
        const auto go_on = [this, next](int result) {
            if (result == OK) return next();
            outcome += NetErrorShortName(result);
            is_done = true;
        };
        if (const int result = operation(go_on); result != ERR_IO_PENDING) go_on(result);
    }
    void Send() {
        Go([&](auto next) { return stream->SendRequest(headers, &response, next); },
           [this] {
               Go([&](auto next) { return stream->ReadResponseHeaders(next); },
                  [this] {
                      outcome = std::to_string(response.headers->response_code()) + " ";
                      if (reads_body) return ReadBody();
                      is_done = true;
                  });
           });
    }
    const std::shared_ptr<IOBuffer> buffer_ = std::make_shared<IOBuffer>(size_t(1000));
};

}  // namespace net

#pragma once
#include "net/http/testing/http_world.h"
#include "net/spdy/session/spdy_http_stream.h"
#include "net/spdy/session/spdy_session_pool.h"
#include "net/spdy/session/testing/spdy_peer.h"

namespace net {

/// A network thread with a pool of sessions over scripted sockets. What is to be different is set before the first one is opened.
struct SpdyWorld : HttpWorld {
    explicit SpdyWorld(NextProtocol protocol = kProtocolHTTP2, int seed = 0)
        : HttpWorld(seed), protocol(protocol), server(sockets.Next(), SpdyVersionForNextProtocol(protocol)) {
        settings.http_server_properties = properties;
        AgreeOn(tls, protocol);
    }

    SpdySessionPool& sessions() {
        if (!made_sessions) made_sessions = std::make_unique<SpdySessionPool>(&resolver, ssl_settings, settings);
        return *made_sessions;
    }
    /// Over a new connection: `server` is at the other end of the first.
    WeakPtr<SpdySession> Open(const SpdySessionKey& key = {{"a.test", 443}, ProxyServer::MakeDirect()}, int certificate_error = OK) {
        sockets.NextSSL() = tls;
        auto tls_socket = sockets.CreateSSLClientSocket(ConnectedHandle(), key.host_port_pair, {}, {});
        AwaitConnect(*this, *tls_socket);
        auto connection = std::make_unique<ClientSocketHandle>();
        connection->SetSocket(std::move(tls_socket));
        return sessions().CreateSessionFromSocket(key, std::move(connection), BoundNetLog::Create(&log, NetLogSourceType::HTTP_STREAM_JOB),
                                                  certificate_error, true);
    }
    std::string Received() {
        run(std::chrono::milliseconds(1));
        return server.Received();
    }
    /// And lets the session read it.
    void Send(std::string_view frames) {
        server.Send(frames);
        run(std::chrono::milliseconds(5));
    }

    const NextProtocol protocol;
    SSLScript tls;
    SpdyPeer server;
    SpdySessionSettings settings;
    const std::shared_ptr<HttpServerProperties> properties = std::make_shared<HttpServerProperties>();
    const std::shared_ptr<SSLSettingsService> ssl_settings = std::make_shared<DefaultSSLSettingsService>();
    std::unique_ptr<SpdySessionPool> made_sessions;
};

/// One request, which goes on by itself.
struct SpdyFetch {
    explicit SpdyFetch(const WeakPtr<SpdySession>& session, const std::string& path = "/", PriorityLevel priority = LOW,
                       UploadDataStream* upload = nullptr)
        : request(GetRequest("https://a.test" + path, upload ? "POST" : "GET")), stream(std::make_unique<SpdyHttpStream>(session, true)) {
        request.upload_data_stream = upload;
        if (upload) upload->Initialize(nullptr);
        GoOn(stream->InitializeStream(&request, priority, {}, Callback()));
    }

    /// "200 body", with the name of an error behind it if there was one; empty while it is under way.
    std::string outcome;
    int ends = 0;  // one, and no more
    HttpRequestInfo request;
    HttpResponseInfo response;
    std::unique_ptr<SpdyHttpStream> stream;

private:
    CompletionCallback Callback() {
        return [this](int result) { GoOn(result); };
    }
    void GoOn(int result) {
        while (result != ERR_IO_PENDING) {
            if (step_ > 2) body_.append(buffer_->data(), size_t(std::max(result, 0)));
            if (result < 0 || (result == 0 && step_ > 2)) {
                outcome = (response.headers ? std::to_string(response.headers->response_code()) + " " : "") + body_ +
                          (result < 0 ? NetErrorShortName(result) : "");
                ++ends;
                return;
            }
            switch (step_++) {
                case 0:
                    result = stream->SendRequest({}, &response, Callback());
                    break;
                case 1:
                    result = stream->ReadResponseHeaders(Callback());
                    break;
                default:
                    result = stream->ReadResponseBody(buffer_, 1000, Callback());
            }
        }
    }
    int step_ = 0;
    std::string body_;
    const std::shared_ptr<IOBuffer> buffer_ = std::make_shared<IOBuffer>(size_t(1000));
};

}  // namespace net

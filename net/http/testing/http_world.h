#pragma once
#include "net/base/upload_data_stream.h"
#include "net/http/basic_http_stream.h"
#include "net/http/http_request_info.h"
#include "net/http/http_response_info.h"
#include "net/socket/tcp/transport_client_socket_pool.h"
#include "net/socket/testing/socket_world.h"

namespace net {

inline HttpRequestInfo GetRequest(std::string_view url, std::string method = "GET") {
    HttpRequestInfo request;
    request.url = QURL::FromText(url);
    request.method = std::move(method);
    return request;
}

/// A body whose size isn't known beforehand: the given pieces, one a read.
class ChunkedUpload : public UploadDataStream {
public:
    explicit ChunkedUpload(std::vector<std::string> pieces) : UploadDataStream(true, 0), pieces_(std::move(pieces)) {}

private:
    int DoInitialize() override { return OK; }
    int DoRead(std::shared_ptr<IOBuffer> buffer, int length) override {
        if (next_ == pieces_.size()) {
            SetIsFinalChunk();
            return 0;
        }
        return int(pieces_[next_++].copy(buffer->data(), size_t(length)));
    }
    void DoReset() override { next_ = 0; }
    const std::vector<std::string> pieces_;
    size_t next_ = 0;
};

/// A network thread with a pool of scripted connections to one server.
struct HttpWorld : SocketWorld {
    using SocketWorld::SocketWorld;
    TransportClientSocketPool pool{6, 6, Scripted()};

    std::unique_ptr<ClientSocketHandle> ConnectedHandle() {
        auto handle = std::make_unique<ClientSocketHandle>();
        const auto params = std::make_shared<TransportSocketParams>(HostPortPair{"10.0.0.1", 80});
        Await(*this, [&](CompletionCallback callback) { return handle->Init("server", params, LOW, callback, &pool, {}); });
        return handle;
    }
};

/// One request over one stream, and what came of it.
struct HttpExchange {
    /// Up to the headers of the response, whose code it gives, or the name of an error.
    HttpExchange(HttpWorld& world, HttpStreamBase& stream, const HttpRequestInfo& request, const HttpRequestHeaders& headers = {})
        : world(world), stream(stream) {
        stream.InitializeStream(&request, LOW, BoundNetLog::Create(&world.log, NetLogSourceType::URL_REQUEST), nullptr);
        result = Await(world, [&](CompletionCallback callback) { return stream.SendRequest(headers, &response, callback); });
        if (result == OK) ReadHeaders();
    }
    void ReadHeaders() {
        result = Await(world, [&](CompletionCallback callback) { return stream.ReadResponseHeaders(callback); });
    }
    /// The whole body, then the name of its error, if there was one.
    std::string Body(int buffer_size = 1000) {
        const auto buffer = std::make_shared<IOBuffer>(size_t(buffer_size));
        for (std::string body;;) {
            result = Await(world, [&](CompletionCallback callback) { return stream.ReadResponseBody(buffer, buffer_size, callback); });
            if (result < 0) return body + " " + NetErrorShortName(result);
            if (result == 0) return body;
            body.append(buffer->data(), size_t(result));
        }
    }
    int code() const { return response.headers ? response.headers->response_code() : -1; }

    HttpWorld& world;
    HttpStreamBase& stream;
    HttpResponseInfo response;
    int result = OK;
};

}  // namespace net

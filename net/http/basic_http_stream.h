#pragma once
#include "net/http/http_stream.h"
#include "net/http/http_stream_parser.h"
#include "net/socket/pool/client_socket_handle.h"

namespace net {

/// What every HTTP/1.x stream has: a connection, and from `CreateParser` on a parser for it. Unless the parser was closed or the connection
/// released, the connection is never used again.
class BasicStreamState {
public:
    BasicStreamState(std::unique_ptr<ClientSocketHandle> connection, bool using_proxy);
    ~BasicStreamState();

    void CreateParser(const HttpRequestInfo* request, const BoundNetLog& net_log);
    std::unique_ptr<ClientSocketHandle> ReleaseConnection();  // and ends the parser

    std::string GenerateRequestLine() const;  // a proxy is told the whole URL

    HttpStreamParser* parser() const { return parser_.get(); }
    ClientSocketHandle* connection() const { return connection_.get(); }
    bool using_proxy() const { return using_proxy_; }

private:
    const std::shared_ptr<ResizableIOBuffer> read_buf_ = std::make_shared<ResizableIOBuffer>();
    std::unique_ptr<ClientSocketHandle> connection_;
    std::unique_ptr<HttpStreamParser> parser_;  // refers to all of these
    const bool using_proxy_;
    const HttpRequestInfo* request_ = nullptr;
};

/// A request over a connection from a socket pool.
class BasicHttpStream : public HttpStreamBase {
public:
    /// Using a proxy: one that forwards the request, not a tunnel through one.
    BasicHttpStream(std::unique_ptr<ClientSocketHandle> connection, bool using_proxy) : state_(std::move(connection), using_proxy) {}

    int InitializeStream(const HttpRequestInfo* request, PriorityLevel priority, const BoundNetLog& net_log,
                         CompletionCallback callback) override;
    int SendRequest(const HttpRequestHeaders& headers, HttpResponseInfo* response, CompletionCallback callback) override;
    int ReadResponseHeaders(CompletionCallback callback) override;
    int ReadResponseBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    void Close(bool not_reusable) override { parser().Close(not_reusable); }

    bool IsResponseBodyComplete() const override { return parser().BodyComplete(); }
    bool CanFindEndOfResponse() const override { return parser().EndOfBodyKnowable(); }
    bool IsConnectionReused() const override { return parser().ConnectionWasReused(); }
    void SetConnectionReused() override { parser().MarkConnectionReused(); }
    bool IsConnectionReusable() const override { return parser().ConnectionReusable(); }
    bool IsSpdyHttpStream() const override { return false; }

    RequestFate FateOfRequest() const override { return parser().IsHeadSent() ? RequestFate::kUnknown : RequestFate::kUntouched; }
    int64_t GetTotalReceivedBytes() const override { return state_.parser() ? parser().BytesReceived() : 0; }
    UploadProgress GetUploadProgress() const override { return parser().GetUploadProgress(); }
    bool GetLoadTimingInfo(LoadTimingInfo& timing) const override;
    void GetSSLInfo(SSLInfo& info) override { parser().SslInfo(info); }
    void GetSSLCertRequestInfo(SSLCertRequestInfo& info) override { parser().ClientCertRequest(info); }

    void Drain(std::unique_ptr<HttpStreamBase> self, ResponseBodyDrainers& drainers) override;
    void SetPriority(PriorityLevel) override {}
    std::unique_ptr<HttpStreamBase> RenewStreamForAuth() override;

private:
    HttpStreamParser& parser() const { return *state_.parser(); }
    BasicStreamState state_;
};

}  // namespace net

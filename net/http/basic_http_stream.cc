/*
 * Sends one HTTP/1.1 request over a pooled connection and reads its response. InitializeStream
 * must come first, for it creates the parser to which nearly every other call is passed on.
 * BasicStreamState owns the connection and the parser, which works on that connection and a shared
 * read buffer. In the end the stream is destroyed, drained of the rest of its body, or renewed on
 * the same connection.
 */
#include "net/http/basic_http_stream.h"

#include "net/http/http_request_info.h"
#include "net/http/response_body_drainer.h"

namespace net {

BasicStreamState::BasicStreamState(std::unique_ptr<ClientSocketHandle> connection, bool using_proxy)
    : connection_(std::move(connection)), using_proxy_(using_proxy) {}

// After ReleaseConnection there is no parser, so a connection that was handed on is not spoiled
// here.
BasicStreamState::~BasicStreamState() {
    // What is still to come of a response would be taken for the next request's answer.
    if (parser_) parser_->Close(true);
}

void BasicStreamState::CreateParser(const HttpRequestInfo* request, const BoundNetLog& net_log) {
    // Kept as a bare pointer: the request must still exist when GenerateRequestLine reads it.
    request_ = request;
    parser_ = std::make_unique<HttpStreamParser>(connection_.get(), request, read_buf_, net_log);
}

std::unique_ptr<ClientSocketHandle> BasicStreamState::ReleaseConnection() {
    // The parser goes first because it holds a bare pointer to the connection.
    parser_ = nullptr;
    return std::move(connection_);
}

std::string BasicStreamState::GenerateRequestLine() const {
    const std::string target = using_proxy_ ? request_->url.SpecWithoutCredentialsAndRef() : request_->url.PathAndQuery();
    return request_->method + " " + target + " HTTP/1.1\r\n";
}

int BasicHttpStream::InitializeStream(const HttpRequestInfo* request, PriorityLevel, const BoundNetLog& net_log, CompletionCallback) {
    // Completes at once, so the callback is not needed.
    state_.CreateParser(request, net_log);
    return OK;
}

int BasicHttpStream::SendRequest(const HttpRequestHeaders& headers, HttpResponseInfo* response, CompletionCallback callback) {
    return parser().StartRequest(state_.GenerateRequestLine(), headers, response, std::move(callback));
}

int BasicHttpStream::ReadResponseHeaders(CompletionCallback callback) { return parser().ReadHeaders(std::move(callback)); }

int BasicHttpStream::ReadResponseBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    return parser().ReadBody(std::move(buffer), length, std::move(callback));
}

bool BasicHttpStream::GetLoadTimingInfo(LoadTimingInfo& timing) const {
    return state_.connection()->FillLoadTimingInfo(IsConnectionReused(), timing);
}

// The caller passes the stream's own pointer as self and gives up ownership with it.
void BasicHttpStream::Drain(std::unique_ptr<HttpStreamBase> self, ResponseBodyDrainers& drainers) {
    HttpResponseBodyDrainer::Start(std::move(self), drainers);
}

// Only the connection moves on, not the read buffer, so the old response should have been read to
// its end. The old stream has neither parser nor connection afterwards and is fit only to be
// destroyed.
std::unique_ptr<HttpStreamBase> BasicHttpStream::RenewStreamForAuth() {
    return std::make_unique<BasicHttpStream>(state_.ReleaseConnection(), state_.using_proxy());
}

}  // namespace net

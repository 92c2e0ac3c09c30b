#pragma once
#include "platform/url/request.h"
#include "voice/speech/http_response_reader.h"
#include "voice/speech/tcp_transport.h"

namespace dulm {

class PNTHTTPConnection;

/// May let go of the connection inside any of these.
class PNTHTTPConnectionDelegate {
public:
    virtual ~PNTHTTPConnectionDelegate() = default;
    virtual void httpConnectionDidReceiveData(PNTHTTPConnection& connection, const Data& data) = 0;
    virtual void httpConnectionDidFinishLoading(PNTHTTPConnection& connection) = 0;
    virtual void httpConnectionDidFailWithError(PNTHTTPConnection& connection, const PNTError& error) = 0;
    virtual void httpConnectionDidConnect(PNTHTTPConnection& connection) = 0;
};

void appendDataWithChunkEncoding(std::string& body, const Data& data);  // no data: the last chunk

/// One HTTP request whose body and whose response's body flow at the same time, which the system's URL loading can't do. It connects as
/// soon as it is made, and lives on that thread's run loop.
class PNTHTTPConnection : public NSObject, public PNTTransportDelegate {
public:
    PNTHTTPConnection(std::shared_ptr<NSURLRequest> request, std::weak_ptr<PNTHTTPConnectionDelegate> delegate)
        : request_(std::move(request)), delegate_(std::move(delegate)) {}

    PNTError writeChunkForData(const Data& data, const PNTTransport::Request& forRequest = nullptr);  // once it has connected
    void cancel();

    void transportDidConnect(PNTTransport&) override;
    void transportDidCloseWithError(PNTTransport&, const PNTError& error) override;
    void transportDidReceiveData(PNTTransport&, const Data& data) override;

private:
    void didMake() override;
    std::string requestHead() const;
    void disconnectWithError(const PNTError& error);
    void disconnect();

    const std::shared_ptr<NSURLRequest> request_;
    std::weak_ptr<PNTHTTPConnectionDelegate> delegate_;
    std::shared_ptr<PNTTCPTransport> tcp_;
    PNTHTTPResponseReader response_;
};

}  // namespace dulm

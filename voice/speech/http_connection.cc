#include "voice/speech/http_connection.h"

namespace dulm {

void appendDataWithChunkEncoding(std::string& body, const Data& data) {
    body += format("%tx\r\n", data.size());
    body += data.view();
    body += "\r\n";
}

void PNTHTTPConnection::didMake() {
    const NSURL& url = request_->URL;
    const bool useSSL = equalIgnoringAsciiCase(url.scheme(), "https");
    tcp_ = make<PNTTCPTransport>();
    tcp_->setDelegate(weak(this));
    tcp_->connectToHost(std::string(url.host()), uint16_t(url.port().value_or(useSSL ? 443 : 80)), useSSL);
}

std::string PNTHTTPConnection::requestHead() const {
    const NSURL& url = request_->URL;
    HTTPHeaderFields fields = request_->allHTTPHeaderFields;
    fields.set("Host", std::string(url.host()));
    fields.set("User-Agent", "iOS PNT/1.0");
    fields.set("Accept", "*/*");
    fields.set("Accept-Encoding", "identity");
    fields.set("Connection", "close");
    fields.set("Proxy-Connection", "close");
    if (fields.value("Transfer-Encoding") != "chunked") fields.set("Content-Length", "0");

    const std::string target = url.query().empty() ? url.path() : format("%@?%@", url.path(), url.query());
    std::string head = format("%@ %@ HTTP/1.1\r\n", request_->HTTPMethod, target);
    for (const auto& [name, value] : fields) head += format("%@: %@\r\n", name, value);
    return head + "\r\n";
}

void PNTHTTPConnection::transportDidConnect(PNTTransport& transport) {
    if (transport.sendInitialHeader(Data(requestHead()))) return;
    if (const auto delegate = delegate_.lock()) delegate->httpConnectionDidConnect(*this);
}

PNTError PNTHTTPConnection::writeChunkForData(const Data& data, const PNTTransport::Request& forRequest) {
    const auto tcp = tcp_;
    if (!tcp) return {};
    std::string chunk;
    appendDataWithChunkEncoding(chunk, data);
    return tcp->sendData(Data(std::move(chunk)), forRequest);
}

void PNTHTTPConnection::transportDidReceiveData(PNTTransport&, const Data& data) {
    response_.append(data);
    while (const auto piece = response_.nextPiece())
        if (const auto delegate = delegate_.lock()) delegate->httpConnectionDidReceiveData(*this, *piece);
    if (response_.error()) disconnectWithError(response_.error());
}

void PNTHTTPConnection::transportDidCloseWithError(PNTTransport&, const PNTError& error) {
    if (error) return disconnectWithError(error);
    if (const auto delegate = delegate_.lock()) delegate->httpConnectionDidFinishLoading(*this);
}

void PNTHTTPConnection::disconnectWithError(const PNTError& error) {
    if (const auto delegate = delegate_.lock()) delegate->httpConnectionDidFailWithError(*this, error);
    disconnect();
}

void PNTHTTPConnection::cancel() {
    delegate_.reset();
    disconnect();
}

void PNTHTTPConnection::disconnect() {
    if (tcp_) std::exchange(tcp_, nullptr)->disconnect();
}

}  // namespace dulm

#include "voice/speech/http_transport.h"

#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"

namespace dulm {

constexpr const char* speechServicePath = "m/voice-search";

void PNTHTTPTransport::connectWithSSL(bool useSSL) { connectToHost(hosts::speechWeb, useSSL, std::nullopt); }

void PNTHTTPTransport::connectToHost(const std::string& host, bool useSSL, const std::optional<std::string>& basePath) {
    const std::string path = basePath ? format("%@/%@", *basePath, speechServicePath) : speechServicePath;
    const std::string base = format("%@://%@/%@", useSSL ? "https" : "http", host, path);
    const std::string pair = usePairHttp ? format("pair=%@", makeUUID()) : "";

    const auto up = usePairHttp ? requestFor(base + "/up", {pair, "nodown"}) : requestFor(base + "/fallback", {});
    up->setValue("chunked", "Transfer-Encoding");
    upConnection_ = make<PNTHTTPConnection>(up, weak(this));
    if (usePairHttp) downConnection_ = make<PNTHTTPConnection>(requestFor(base + "/down", {pair}), weak(this));
}

std::shared_ptr<NSMutableURLRequest> PNTHTTPTransport::requestFor(const std::string& address, std::vector<std::string> parameters) const {
    if (secretKey) parameters.push_back(format("sky=%@", *secretKey));
    auto request = make<NSMutableURLRequest>(NSURL::fromString(parameters.empty() ? address : address + "?" + join(parameters, "&")));
    request->HTTPMethod = "POST";
    return request;
}

// A write that fails comes back as the connection's failure, which closes this transport.
PNTError PNTHTTPTransport::sendData(const Data& data, const Request& forRequest) {
    const auto up = upConnection_;
    return up ? up->writeChunkForData(data, forRequest) : PNTError();
}

void PNTHTTPTransport::disconnect() {
    for (auto* connection : {&upConnection_, &downConnection_})
        if (*connection) std::exchange(*connection, nullptr)->cancel();
    cancelTimeout();
}

void PNTHTTPTransport::httpConnectionDidConnect(PNTHTTPConnection& connection) {
    const auto listener = delegate();
    if (listener && &connection == upConnection_.get()) listener->transportDidConnect(*this);
}

void PNTHTTPTransport::httpConnectionDidReceiveData(PNTHTTPConnection&, const Data& data) {
    restartTimeout();
    if (const auto listener = delegate()) listener->transportDidReceiveData(*this, data);
}

void PNTHTTPTransport::httpConnectionDidFinishLoading(PNTHTTPConnection& connection) {
    if (!usePairHttp || &connection == downConnection_.get()) disconnectWithError({});
}

void PNTHTTPTransport::httpConnectionDidFailWithError(PNTHTTPConnection&, const PNTError& error) {
    disconnectWithError(PNTError::errorWithNSError(error));
}

}  // namespace dulm

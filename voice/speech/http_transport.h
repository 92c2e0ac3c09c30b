#pragma once
#include "voice/speech/http_connection.h"

namespace dulm {

/// Carries a session where the direct stream doesn't get through. Usually by a pair of requests that the service knows by a common id: the
/// body of "up" holds what the phone says, the response of "down" what the service says. Else one request does both.
class PNTHTTPTransport : public PNTTransport, public PNTHTTPConnectionDelegate {
public:
    bool usePairHttp = true;
    std::optional<std::string> secretKey;

    void connectWithSSL(bool useSSL) override;
    void connectToHost(const std::string& host, bool useSSL, const std::optional<std::string>& basePath);
    PNTError sendData(const Data& data, const Request& forRequest) override;
    PNTError sendEndOfStream() override { return sendData({}, nullptr); }
    void disconnect() override;
    std::string name() const override { return "HTTP"; }

    void httpConnectionDidReceiveData(PNTHTTPConnection&, const Data& data) override;
    void httpConnectionDidFinishLoading(PNTHTTPConnection& connection) override;
    void httpConnectionDidFailWithError(PNTHTTPConnection&, const PNTError& error) override;
    void httpConnectionDidConnect(PNTHTTPConnection& connection) override;

private:
    std::shared_ptr<NSMutableURLRequest> requestFor(const std::string& address, std::vector<std::string> parameters) const;

    std::shared_ptr<PNTHTTPConnection> upConnection_, downConnection_;
};

}  // namespace dulm

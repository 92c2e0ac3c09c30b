#pragma once
#include <deque>

#include "platform/streams/socket_streams.h"
#include "voice/speech/transport.h"

namespace dulm {

/// The bytes of one request, on their way into a socket that takes them in pieces.
class PNTRequestStreamData {
public:
    PNTRequestStreamData(Data data, PNTTransport::Request forRequest) : data_(std::move(data)), originalRequest_(std::move(forRequest)) {}
    const PNTTransport::Request& originalRequest() const { return originalRequest_; }
    size_t bytesRemaining() const { return data_.size() - bytesWritten_; }
    int64_t writeToStream(SocketStreams& stream);  // negative when it has failed
    std::string description() const;               // never what the request holds: the first one has the user's token and cookies

private:
    Data data_;
    PNTTransport::Request originalRequest_;
    size_t bytesWritten_ = 0;
};

/// The direct stream to the speech service, and the pipe below each HTTP connection. Writes never wait; those before it is connected go out
/// with the first one after.
class PNTTCPTransport : public PNTTransport {
public:
    void connectWithSSL(bool useSSL) override;
    void connectToHost(const std::string& host, uint16_t port, bool useSSL);
    PNTError sendData(const Data& data, const Request& forRequest) override;
    void disconnect() override;
    std::string name() const override { return "TCP"; }

private:
    void handleStreamEvent(NSStreamEvent event);
    void readAvailableBytes();
    PNTError sendQueuedRequests();

    std::shared_ptr<SocketStreams> streams_;
    bool isConnected_ = false;  // the socket has had room once
    std::deque<PNTRequestStreamData> requestDataQueue_;
};

}  // namespace dulm

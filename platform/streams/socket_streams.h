#pragma once
#include <deque>

#include "platform/sockets/network.h"
#include "platform/storage/scheduled_input_stream.h"
#include "platform/streams/network_error.h"

namespace dulm {

/// Both directions of a socket to a host, which it finds by `NetworkSettings` or else by the name service. Lives on the run loop that
/// opens it, where the handler hears one event at a time, never inside one of these calls, and none after `close`:
///
///     open completed → space available ┬ bytes available, again only after a read  ┬ end encountered
///                                      └ space available, again only after a write ┴ error occurred (also while it opens)
class SocketStreams : public NSObject {
public:
    enum class Security { None, TLSv1_2 };  // TLS checks the certificate's chain and name
    using Handler = std::function<void(NSStreamEvent event)>;

    SocketStreams(std::string host, uint16_t port, Security security, Handler handler)
        : host_(std::move(host)), port_(port), security_(security), handler_(std::move(handler)) {}
    ~SocketStreams() override { close(); }

    void open();
    void close();
    Result<> setOption(NetworkSocket::Option option, int value);  // once it is open

    bool hasBytesAvailable();
    // Neither waits: how many bytes there were, or room for; -1 when it isn't open or has failed.
    int64_t read(void* into, size_t atMost);
    int64_t write(const void* bytes, size_t count);
    const NSError& streamError() const { return error_; }  // see network_error.h

private:
    enum class State { New, Opening, Open, Over, Closed };

    void lookedUp(const Result<HostAnswer>& answer);
    void connectToNextAddress(const NSError& lastError);
    void connected();
    void opened();
    void readable();
    void awaitBytes();
    void awaitSpace();
    void end(const NSError& reason);
    void tell(NSStreamEvent event);

    const std::string host_;
    uint16_t port_;
    const Security security_;
    const Handler handler_;
    State state_ = State::New;
    QueueRef queue_;
    std::deque<std::string> addresses_;  // not yet tried
    std::shared_ptr<NetworkConnection> connection_;
    std::shared_ptr<Timer> impatience_;
    NSError error_;
};

}  // namespace dulm

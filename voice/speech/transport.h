#pragma once
#include "messages/speech/w6.proto.h"
#include "platform/dispatch/process.h"
#include "voice/speech/error.h"

namespace dulm {

class PNTTransport;

/// May let go of the transport inside any of these.
class PNTTransportDelegate {
public:
    virtual ~PNTTransportDelegate() = default;
    virtual void transportDidConnect(PNTTransport& transport) = 0;
    virtual void transportDidCloseWithError(PNTTransport& transport, const PNTError& error) = 0;  // none: the other side has ended it
    virtual void transportDidReceiveData(PNTTransport& transport, const Data& data) = 0;
};

/// Moves the bytes of one speech session, and gives up after five minutes without progress. It connects once. Lives on the run loop of the
/// thread that connects it.
class PNTTransport : public NSObject {
public:
    using Request = std::shared_ptr<messages::W6Request>;
    ~PNTTransport() override { cancelTimeout(); }
    void setDelegate(std::weak_ptr<PNTTransportDelegate> delegate) { delegate_ = std::move(delegate); }

    virtual void connectWithSSL(bool useSSL) = 0;
    // When these give an error, the delegate has heard of it already.
    PNTError sendInitialHeader(const Data& header) { return sendData(header, nullptr); }
    virtual PNTError sendData(const Data& data, const Request& forRequest) = 0;
    virtual PNTError sendEndOfStream() { return {}; }
    virtual void disconnect() = 0;  // tells nobody
    virtual std::string name() const = 0;

protected:
    std::shared_ptr<PNTTransportDelegate> delegate() const { return delegate_.lock(); }
    void disconnectWithError(const PNTError& error);
    void restartTimeout();
    void cancelTimeout();

private:
    void checkForTimeout();

    std::weak_ptr<PNTTransportDelegate> delegate_;
    std::shared_ptr<Timer> timeoutTimer_;
    Duration timeoutDate_{};  // on the clock that nobody sets
};

}  // namespace dulm

#pragma once
#include "voice/speech/session_config.h"
#include "voice/speech/transport.h"

namespace dulm {

class PNTSession;

/// Hears responses, and then one of the two ends. May let go of the session inside any of these.
class PNTSessionDelegate {
public:
    virtual ~PNTSessionDelegate() = default;
    virtual void sessionDidReceiveResponse(PNTSession& session, const std::shared_ptr<messages::W6Response>& response) = 0;
    virtual void sessionDidFailWithError(PNTSession& session, const PNTError& error) = 0;
    virtual void sessionDidFinish(PNTSession& session) = 0;
};

/// The transport is null when none has connected.
class PNTSessionLogger {
public:
    virtual ~PNTSessionLogger() = default;
    virtual void sessionDidOpenWithTransport(PNTSession& session, const PNTTransport* transport) = 0;
    virtual void sessionDidFailWithError(PNTSession& session, const PNTError& error, const PNTTransport* transport) = 0;
    virtual void sessionDidCloseWithTransport(PNTSession& session, const PNTTransport* transport) = 0;
};

/// One conversation with the speech service: `startSession`, `sendRequest` as often as there is something to say, `stopSession`, and then
/// the delegate hears the end. Who loses interest earlier calls `disconnect`. Lives on the run loop of the thread that starts it.
///
///     closed → connecting: TCP, and HTTP 2.5 s later ── the first that connects ─→ connected → closed
///
/// On either way go a preface of ten bytes and then requests, each behind its length in four bytes; responses come back the same way.
class PNTSession : public NSObject, public PNTTransportDelegate {
public:
    PNTSession(std::shared_ptr<PNTSessionConfig> config, std::weak_ptr<PNTSessionDelegate> delegate);
    void setDelegate(std::weak_ptr<PNTSessionDelegate> delegate) { delegate_ = std::move(delegate); }

    void startSession();
    void stopSession();                                   // says that nothing more will come
    bool isStarted() const { return isStarted_; }         // between those two, whatever has become of the connection
    PNTError sendRequest(PNTTransport::Request request);  // waits while there is no connection

    void connect();
    void disconnect() { disconnectWithError({}); }
    void disconnectWithError(const PNTError& error);

    void transportDidConnect(PNTTransport& transport) override;
    void transportDidCloseWithError(PNTTransport& transport, const PNTError& error) override;
    void transportDidReceiveData(PNTTransport& transport, const Data& data) override;

private:
    enum class State { Closed, Connecting, Connected };

    void sendInitialRequest(const PNTError& error);
    void startTcpTransport();
    void startHttpTransport();
    void cancelHttpStartDelay();
    void dropTransport(const PNTTransport* transport);
    bool isTcp(const PNTTransport& transport) const { return &transport == tcpTransport_.get(); }
    PNTError sendQueuedRequests();
    void handleFrame(const Data& frame);

    const std::shared_ptr<PNTSessionConfig> config_;
    const std::shared_ptr<PNTSessionLogger> logger_;
    std::weak_ptr<PNTSessionDelegate> delegate_;
    const bool isTcpEnabled_, isHttpEnabled_;

    State state_ = State::Closed;
    bool isStarted_ = false;
    bool isPrepared_ = false;  // before that, all requests wait
    std::shared_ptr<PNTTransport> tcpTransport_, httpTransport_;
    std::shared_ptr<PNTTransport> transport_;  // the one of them that has won
    std::shared_ptr<Timer> httpStartDelayTimer_;
    std::string unparsedBuffer_;
    std::vector<PNTTransport::Request> requestQueue_;
};

}  // namespace dulm

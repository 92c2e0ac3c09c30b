/*
 * Lets a TCP and an HTTP transport race for one conversation and carries length-prefixed messages
 * over the winner. Requests gather in a queue until a transport has connected and the
 * configuration is prepared; the initial request is then put at the front. Received bytes gather
 * in a buffer from which whole frames are cut and parsed. Errors, plain closes and the service's
 * final status all end in disconnectWithError, which tells the logger first and then the delegate.
 */
#include "voice/speech/session.h"

#include "foundation/logging/log.h"
#include "voice/speech/http_transport.h"
#include "voice/speech/parsing.h"

namespace dulm {

constexpr Duration headStartOfTcp = 2500ms;
constexpr uint8_t speechStreamPreface[] = {0x00, 0x00, 0xC5, 0x48, 0x23, 0x2A, 0xF5, 0xC8, 0x05, 0xFF};
constexpr size_t frameLengthSize = 4;

namespace {

/// Where HTTP has won, the next session doesn't wait for TCP.
struct LastSpeechConnection : NSObject {
    // Shared by all sessions. The winner of each race sets it, and a TCP connection that comes too
    // late clears it.
    bool usedHttp = false;
};

Data frameOfRequest(const messages::W6Request& request) {
    const Data message = request.data();
    std::string frame;
    // The highest byte goes first, and the cast keeps the low eight bits: a message of 300 bytes
    // is preceded by 00 00 01 2C.
    for (int shift = 24; shift >= 0; shift -= 8) frame += char(message.size() >> shift);
    return Data(frame.append(message.view()));
}

size_t lengthOfFrame(std::string_view bytes) {
    size_t length = 0;
    // A char may be signed; without the cast a byte such as 0x80 would set all the higher bits of
    // the length.
    for (const char byte : bytes.substr(0, frameLengthSize)) length = length << 8 | uint8_t(byte);
    return length;
}

PNTError errorOfService(const messages::W6Response& response) {
    std::string description = response.errorDescription();
    // A description "x" with the debug lines "a" and "b" becomes "x; a; b".
    for (auto&& line : response.debugLineArray()) description += format("; %@", line);
    return {PNTErrorTypeServer, response.errorCode(), description};
}

}  // namespace

PNTSession::PNTSession(std::shared_ptr<PNTSessionConfig> config, std::weak_ptr<PNTSessionDelegate> delegate)
    : config_(std::move(config)),
      logger_(config_->sessionLogger()),
      delegate_(std::move(delegate)),
      isTcpEnabled_(config_->enableTcp()),
      isHttpEnabled_(config_->enableHttp()) {}

void PNTSession::startSession() {
    if (isStarted_) return logError("Cannot start already-started connection");
    isStarted_ = true;
    // This has to come before the preparation, which may fail at once: while the state is still
    // Closed, disconnectWithError returns early and the delegate would hear nothing.
    connect();
    config_->prepareInitialRequest(weakly(this, [this](const PNTError& error) { sendInitialRequest(error); }));
}

void PNTSession::sendInitialRequest(const PNTError& error) {
    if (error) return disconnectWithError(error);
    isPrepared_ = true;
    // Requests sent before the preparation was done are already queued, and the service must get
    // the initial one ahead of them.
    requestQueue_.insert(requestQueue_.begin(), config_->initialRequest());
    sendQueuedRequests();
}

void PNTSession::stopSession() {
    if (!isStarted_) return;
    // A failing send can end the session, and the delegate may then let go of it, yet isStarted_
    // is still touched below.
    const auto alive = strong(this);
    const auto request = make<messages::W6Request>();
    request->setEndOfData(true);
    // An end that merely waits in the queue gives no error, so the session counts as stopped even
    // before it has connected.
    if (!sendRequest(request)) isStarted_ = false;
}

// Connecting

void PNTSession::connect() {
    if (state_ != State::Closed) return;
    // With both ways disabled TCP is tried all the same; otherwise the session would neither
    // connect nor fail.
    if (isTcpEnabled_ || !isHttpEnabled_) startTcpTransport();
    if (isHttpEnabled_ && (!isTcpEnabled_ || shared<LastSpeechConnection>().usedHttp))
        startHttpTransport();
    else if (isHttpEnabled_)
        httpStartDelayTimer_ = RunLoop::current().after(headStartOfTcp, weakly(this, [this] { startHttpTransport(); }));
    // Half a frame left from an earlier connection would shift all the lengths of this one.
    unparsedBuffer_.clear();
    state_ = State::Connecting;
}

void PNTSession::startTcpTransport() {
    tcpTransport_ = make<PNTTCPTransport>();
    tcpTransport_->setDelegate(weak(this));
    tcpTransport_->connectWithSSL(config_->useSsl());
}

void PNTSession::startHttpTransport() {
    cancelHttpStartDelay();
    // The timer and a failed TCP attempt both lead here, and HTTP may already be under way.
    if (httpTransport_) return;
    const auto transport = make<PNTHTTPTransport>();
    httpTransport_ = transport;
    transport->secretKey = config_->secretKey();
    transport->usePairHttp = config_->usePairHttp();
    transport->setDelegate(weak(this));
    transport->connectToHost(config_->hostname(), config_->useSsl(), config_->basePath());
}

void PNTSession::cancelHttpStartDelay() {
    if (httpStartDelayTimer_) std::exchange(httpStartDelayTimer_, nullptr)->invalidate();
}

void PNTSession::transportDidConnect(PNTTransport& transport) {
    // The race is over or the session has closed. A late TCP connection is of no use now, but it
    // shows that TCP works here, so the next session gives it its head start again.
    if (state_ != State::Connecting) {
        if (isTcp(transport)) shared<LastSpeechConnection>().usedHttp = false;
        return dropTransport(&transport);
    }
    state_ = State::Connected;
    cancelHttpStartDelay();
    shared<LastSpeechConnection>().usedHttp = !isTcp(transport);
    // The other transport isn't dropped here. It is sent away when it connects, or forgotten when
    // it fails.
    transport_ = strong(&transport);
    if (logger_) logger_->sessionDidOpenWithTransport(*this, &transport);
    // The preface has to be the first thing on the connection, ahead of the queue.
    transport.sendInitialHeader(Data(speechStreamPreface, sizeof speechStreamPreface));
    sendQueuedRequests();
}

void PNTSession::dropTransport(const PNTTransport* transport) {
    // The null check keeps an empty member from matching a null argument. The member is emptied
    // before disconnect, so a call back from there no longer finds the transport in it.
    for (auto* own : {&tcpTransport_, &httpTransport_})
        if (transport && own->get() == transport) std::exchange(*own, nullptr)->disconnect();
}

// Sending

PNTError PNTSession::sendRequest(PNTTransport::Request request) {
    requestQueue_.push_back(std::move(request));
    return sendQueuedRequests();
}

PNTError PNTSession::sendQueuedRequests() {
    if (state_ != State::Connected || !isPrepared_) return {};
    // Sending may end the session, which empties transport_ and may release this object; the two
    // locals keep both alive through the loop. The queue is swapped out first, so whatever is
    // added meanwhile goes into a new one.
    const auto alive = strong(this);
    const auto transport = transport_;
    for (const auto& request : std::exchange(requestQueue_, {})) {
        if (PNTError error = transport->sendData(frameOfRequest(*request), request)) return error;
        if (request->endOfData()) transport->sendEndOfStream();
    }
    return {};
}

// Receiving

void PNTSession::transportDidReceiveData(PNTTransport& transport, const Data& data) {
    if (transport_ && transport_.get() != &transport) return;  // the loser's bytes would tear the winner's frames
    unparsedBuffer_ += data.view();
    while (unparsedBuffer_.size() >= frameLengthSize) {
        const size_t length = lengthOfFrame(unparsedBuffer_);
        // The length doesn't count its own four bytes. The loop's condition keeps this subtraction
        // from going below zero, and adding 4 to a huge length instead could overflow where size_t
        // has 32 bits.
        if (unparsedBuffer_.size() - frameLengthSize < length) return;
        const Data frame(unparsedBuffer_.substr(frameLengthSize, length));
        unparsedBuffer_.erase(0, frameLengthSize + length);
        handleFrame(frame);
    }
}

void PNTSession::handleFrame(const Data& frame) {
    using Status = messages::W6Response_W6Status;
    const auto response = parsedOrNull<messages::W6Response>(frame, config_->protoExtensionRegistry());
    if (!response) return disconnectWithError(PNTError::errorWithType(PNTErrorTypeNetwork, "Unreadable response."));
    if (response->status() == Status::DoneSuccess) return disconnect();
    if (response->status() == Status::DoneError) return disconnectWithError(errorOfService(*response));

    const auto delegate = delegate_.lock();
    // Other statuses, such as NOT_STARTED, are not handed on. A response without a status counts
    // as in progress.
    if (delegate && response->status() == Status::InProgress) delegate->sessionDidReceiveResponse(*this, response);
}

// Closing

void PNTSession::transportDidCloseWithError(PNTTransport& transport, const PNTError& error) {
    if (!error || &transport == transport_.get()) return disconnectWithError(error);

    const bool isConnecting = state_ == State::Connecting;
    // HTTP needn't wait out the head start when the trouble may lie with TCP alone. It must be
    // started before the check below, which would otherwise find no transport left and end the
    // session.
    if (isConnecting && isTcp(transport) && error.mayBeTcpError() && isHttpEnabled_) startHttpTransport();
    dropTransport(&transport);
    if (isConnecting && !tcpTransport_ && !httpTransport_) disconnectWithError(error);
}

void PNTSession::disconnectWithError(const PNTError& error) {
    // A failed write and the close that follows may both arrive here; only the first gets past.
    if (state_ == State::Closed) return;
    const auto alive = strong(this);
    // Keeps the winner alive for the logger after the members have let go of it.
    const auto carrier = std::exchange(transport_, nullptr);
    dropTransport(tcpTransport_.get());
    dropTransport(httpTransport_.get());
    requestQueue_.clear();
    state_ = State::Closed;

    // By now the state is Closed and the queue empty, so a delegate that calls back finds a
    // finished session.
    const auto delegate = delegate_.lock();
    if (error) {
        if (logger_) logger_->sessionDidFailWithError(*this, error, carrier.get());
        if (delegate) delegate->sessionDidFailWithError(*this, error);
    } else {
        if (logger_) logger_->sessionDidCloseWithTransport(*this, carrier.get());
        if (delegate) delegate->sessionDidFinish(*this);
    }
}

}  // namespace dulm

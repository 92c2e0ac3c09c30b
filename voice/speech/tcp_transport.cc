/*
 * Carries queued blocks of bytes over one socket, plain or with TLS 1.2. Opening the stream starts
 * the inactivity timeout, and stream events drive the rest: the first room for writing marks the
 * transport as connected, later room drains the queue, and received bytes go to the delegate.
 * Errors and the end of the stream leave through disconnectWithError.
 */
#include "voice/speech/tcp_transport.h"

#include "foundation/config/hosts.h"
#include "platform/base/format.h"

namespace dulm {

constexpr uint16_t plainSpeechPort = 14258;
constexpr uint16_t secureSpeechPort = 14259;
constexpr size_t socketReadStep = 1024;

// Returns what the stream returned and advances only by what it took: if 1200 of 3000 bytes go
// out, 1800 remain and the next write starts at byte 1200.
int64_t PNTRequestStreamData::writeToStream(SocketStreams& stream) {
    const int64_t written = stream.write(data_.bytes() + bytesWritten_, bytesRemaining());
    if (written > 0) bytesWritten_ += size_t(written);
    return written;
}

std::string PNTRequestStreamData::description() const {
    // The initial header is sent with a null request, so the pointer is checked before its service
    // is asked for.
    const bool namesService = originalRequest_ && originalRequest_->hasService();
    return format("%tu bytes", data_.size()) + (namesService ? " for " + originalRequest_->service() : "");
}

void PNTTCPTransport::connectWithSSL(bool useSSL) {
    connectToHost(hosts::speechStream, useSSL ? secureSpeechPort : plainSpeechPort, useSSL);
}

void PNTTCPTransport::connectToHost(const std::string& host, uint16_t port, bool useSSL) {
    const auto security = useSSL ? SocketStreams::Security::TLSv1_2 : SocketStreams::Security::None;
    streams_ = make<SocketStreams>(host, port, security, weakly(this, [this](NSStreamEvent event) { handleStreamEvent(event); }));
    streams_->open();
    restartTimeout();
    isConnected_ = false;
}

void PNTTCPTransport::handleStreamEvent(NSStreamEvent event) {
    switch (event) {
        case NSStreamEventOpenCompleted:
            (void)streams_->setOption(NetworkSocket::Option::NoDelay, 1);  // without it the audio is only later
            return restartTimeout();
        case NSStreamEventHasBytesAvailable:
            return readAvailableBytes();
        case NSStreamEventHasSpaceAvailable:
            // exchange returns the old value, so the first such event reports the connection and
            // later ones continue the queue.
            if (std::exchange(isConnected_, true))
                sendQueuedRequests();
            else if (const auto listener = delegate())
                listener->transportDidConnect(*this);
            return;
        case NSStreamEventErrorOccurred:
            return disconnectWithError(PNTError::errorWithNSError(streams_->streamError()));
        case NSStreamEventEndEncountered:
            return disconnectWithError({});
    }
}

void PNTTCPTransport::readAvailableBytes() {
    std::string bytes;
    while (streams_->hasBytesAvailable()) {
        char piece[socketReadStep];
        const int64_t count = streams_->read(piece, sizeof piece);
        if (count < 0) return disconnectWithError(PNTError::errorWithType(PNTErrorTypeNetwork, "Error reading from input stream."));
        bytes.append(piece, size_t(count));
    }
    if (const auto listener = delegate()) listener->transportDidReceiveData(*this, Data(std::move(bytes)));
    // The delegate may have disconnected during the call; restarting then would set up a new timer
    // for a closed transport.
    if (isConnected_) restartTimeout();
}

PNTError PNTTCPTransport::sendData(const Data& data, const Request& forRequest) {
    requestDataQueue_.emplace_back(data, forRequest);
    return sendQueuedRequests();
}

PNTError PNTTCPTransport::sendQueuedRequests() {
    while (isConnected_ && !requestDataQueue_.empty()) {
        PNTRequestStreamData& first = requestDataQueue_.front();
        if (first.writeToStream(*streams_) < 0) {
            const auto error = PNTError::errorWithType(PNTErrorTypeNetwork, format("Error sending request: %@", first.description()));
            disconnectWithError(error);
            return error;
        }
        restartTimeout();
        // The socket is full for now. The unsent rest stays at the front, so the order of bytes
        // holds, and the next event for free space resumes it.
        if (first.bytesRemaining() > 0) break;
        requestDataQueue_.pop_front();
    }
    return {};
}

void PNTTCPTransport::disconnect() {
    // The member is emptied before the close, so a second disconnect finds no stream to close.
    if (streams_) std::exchange(streams_, nullptr)->close();
    isConnected_ = false;
    cancelTimeout();
}

}  // namespace dulm

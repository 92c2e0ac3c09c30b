/*
 * Carries a client connection from the address lookup through connecting and an optional TLS
 * handshake to reading and writing, and tells its progress as stream events. Control runs from
 * `open` through `lookedUp`, `connectToNextAddress` and `connected` to `opened`, going on in
 * callbacks on the queue that `open` took from its run loop. `state_` decides what each step may
 * still do, and `connection_` is there only while a connection is tried or used. Failures that
 * nothing can make good go to `end`, which tells them later, while `close` silences the handler.
 */
#include "platform/streams/socket_streams.h"

#include <netdb.h>

#include <cstring>

#include "platform/dispatch/with_answer.h"
#include "platform/streams/tls_connection.h"
#include "platform/system/network_settings.h"

namespace dulm {

// Of two addresses only the first gets this limit; the last one starts no timer here.
constexpr Duration longestWaitForAnAddress = 3s;  // while there is another

// EAI_NONAME becomes 8 and EAI_AGAIN 2; whatever isn't listed here counts as 4.
static CFResolverFailure resolverFailureOf(int64_t code) {
    if (code == EAI_NONAME || code == EAI_NODATA) return kCFResolverNoSuchName;
    return code == EAI_AGAIN ? kCFResolverTryAgain : kCFResolverFailed;
}

// Errors of TLS are in the right domain already and pass unchanged. The same ECONNREFUSED is -1004
// while opening and -1005 afterwards, but ENETUNREACH is -1009 in both.
static NSError streamErrorOf(const NSError& reason, bool wasOpen) {
    if (reason.domain() == kCFErrorDomainCFNetwork) return reason;
    Dictionary details{{NSError::underlyingErrorKey, reason}, {NSError::localizedDescriptionKey, reason.localizedDescription()}};
    CFNetworkErrors code = wasOpen ? kCFURLErrorNetworkConnectionLost : kCFURLErrorCannotConnectToHost;
    if (reason.domain() == Network::lookUpErrorDomain) {
        code = kCFHostErrorUnknown;
        details[kCFGetAddrInfoFailureKey] = int64_t(resolverFailureOf(reason.code()));
    } else if (reason.code() == ENETUNREACH || reason.code() == ENETDOWN) {
        code = kCFURLErrorNotConnectedToInternet;
    } else if (reason.code() == ETIMEDOUT) {
        code = kCFURLErrorTimedOut;
    }
    return NSError(kCFErrorDomainCFNetwork, code, std::move(details));
}

// Works once: a second call, or one after `close`, finds another state and does nothing.
void SocketStreams::open() {
    if (state_ != State::New) return;
    state_ = State::Opening;
    queue_ = RunLoop::current().queue();
    // Settings replace the address and the port but not `host_`, so TLS still asks for a
    // certificate of the original name.
    if (const auto led = NetworkSettings::current().destination(host_, port_)) {
        port_ = led->port;
        return queue_->async(weakly(this, [this, led] { lookedUp(HostAnswer{{led->address}}); }));
    }
    const auto answered = weakly(this, [this](const Result<HostAnswer>& answer) { lookedUp(answer); });
    Process::current().global->async(
        withAnswer([network = Network::current(), host = host_] { return network->lookUp({host}); }, answered, queue_));
}

void SocketStreams::lookedUp(const Result<HostAnswer>& answer) {
    // An answer that comes after `close` finds the state Closed and is dropped.
    if (state_ != State::Opening) return;
    if (!answer) return end(answer.error());
    addresses_.assign(answer->addresses.begin(), answer->addresses.end());
    // This error is told only if the list of addresses is empty.
    connectToNextAddress(lookUpError(EAI_NONAME));
}

// Each call uses up one address, so the recursion ends. Only the failure of the last address tried
// reaches the handler.
void SocketStreams::connectToNextAddress(const NSError& lastError) {
    if (addresses_.empty()) return end(lastError);
    const auto connection = Network::current()->connect(addresses_.front(), port_, queue_);
    addresses_.pop_front();
    if (!connection) return connectToNextAddress(connection.error());
    connection_ = *connection;
    connection_->whenWritable(weakly(this, [this] { connected(); }));
    if (addresses_.empty()) return;
    impatience_ = queue_->after(longestWaitForAnAddress, weakly(this, [this] {
                                    std::exchange(connection_, nullptr)->close();
                                    connectToNextAddress(socketError(ETIMEDOUT));
                                }));
}

void SocketStreams::connected() {
    if (impatience_) impatience_->invalidate();
    // A connection becomes writable also when connecting has failed. Writing nothing sends
    // nothing, but brings out that error, and the next address gets its turn.
    if (const auto stands = connection_->write({}); !stands) {
        std::exchange(connection_, nullptr)->close();
        return connectToNextAddress(stands.error());
    }
    if (security_ == Security::None) return opened();

    // From here on reads, writes and `close` go through TLS. A failed handshake ends the stream,
    // even if there are addresses left.
    const auto secure = TLSConnection::toHost(host_, connection_, queue_);
    connection_ = secure;
    secure->shakeHands(weakly(this, [this](const NSError& error) {
        if (error) return end(error);
        opened();
    }));
}

void SocketStreams::opened() {
    state_ = State::Open;
    // Both requests come before the event, as the handler may call `close` in it, and then there
    // is no `connection_` to ask.
    awaitSpace();
    awaitBytes();
    tell(NSStreamEventOpenCompleted);
}

Result<> SocketStreams::setOption(NetworkSocket::Option option, int value) {
    return state_ == State::Open ? connection_->setOption(option, value) : socketError(ENOTCONN);
}

// Reading

void SocketStreams::awaitBytes() {
    connection_->whenReadable(weakly(this, [this] { readable(); }));
}

void SocketStreams::readable() {
    // Under TLS, bytes may arrive that hold nothing to read yet: then it waits again, unless
    // peeking has ended the stream.
    if (hasBytesAvailable()) return tell(NSStreamEventHasBytesAvailable);
    if (state_ == State::Open) awaitBytes();
}

bool SocketStreams::hasBytesAvailable() {
    if (state_ != State::Open) return false;
    const auto hasBytes = connection_->peek();
    if (!hasBytes) end(hasBytes.error());
    return hasBytes.valueOr(false);
}

int64_t SocketStreams::read(void* into, size_t atMost) {
    // The state is looked at after peeking, which may just have ended the stream: 0 for nothing
    // yet or a plain end, -1 for the rest.
    if (!hasBytesAvailable()) return state_ == State::Open || (state_ == State::Over && !error_) ? 0 : -1;
    const auto bytes = connection_->read(atMost);
    if (!bytes) {
        end(bytes.error());
        return -1;
    }
    if (!bytes->empty()) std::memcpy(into, bytes->bytes(), bytes->size());
    awaitBytes();
    return int64_t(bytes->size());
}

// Writing

void SocketStreams::awaitSpace() {
    connection_->whenWritable(weakly(this, [this] { tell(NSStreamEventHasSpaceAvailable); }));
}

int64_t SocketStreams::write(const void* bytes, size_t count) {
    if (state_ == State::Over && !error_) return 0;  // the end is about to be told, and is no failure
    if (state_ != State::Open) return -1;
    const auto taken = connection_->write({static_cast<const char*>(bytes), count});
    if (!taken) {
        end(taken.error());
        return -1;
    }
    // Asked for even if nothing was taken, so that the caller hears when to try again.
    awaitSpace();
    return int64_t(*taken);
}

// The end

void SocketStreams::end(const NSError& reason) {
    const bool wasOpen = std::exchange(state_, State::Over) == State::Open;
    const bool isPlainEnd = wasOpen && reason.domain() == Network::errorDomain && reason.code() == Network::ClosedByOther;
    if (!isPlainEnd) error_ = streamErrorOf(reason, wasOpen);
    if (connection_) std::exchange(connection_, nullptr)->close();
    // Told later because `end` may run inside `read` or `write`, where the handler must not be
    // called.
    queue_->async(weakly(this, [this] { tell(error_ ? NSStreamEventErrorOccurred : NSStreamEventEndEncountered); }));
}

void SocketStreams::close() {
    state_ = State::Closed;
    // The timer has to go as well: its job closes `connection_`, which is null from here on.
    if (impatience_) impatience_->invalidate();
    if (connection_) std::exchange(connection_, nullptr)->close();
}

void SocketStreams::tell(NSStreamEvent event) {
    if (state_ != State::Closed) handler_(event);
}

}  // namespace dulm

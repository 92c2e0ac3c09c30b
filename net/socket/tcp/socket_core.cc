/*
 * Turns the platform's connection into calls that return a result, an error code or
 * ERR_IO_PENDING. Connect, Read and Write hand transfers_ an attempt to make, along with the
 * callback for the case that it can't finish at once. is_established_ is set only when connecting
 * has succeeded and is cleared by Close; reading and writing are refused without it, and it
 * implies that connection_ isn't null.
 */
#include "net/socket/tcp/socket_core.h"

#include "net/runtime/system.h"

namespace net {

int SocketCore::Connect(const IPAndPort& peer, CompletionCallback callback) {
    Close();
    last_system_error_ = 0;
    dulm::SocketAddress address;
    if (!peer.FillSockAddr(address)) return ERR_ADDRESS_INVALID;
    const auto opened = dulm::Network::current()->connect(address.address, address.port, dulm::RunLoop::current().queue());
    if (!opened) {
        const int code = int(opened.error().code());
        (LogRecord(kLogError) << "CreatePlatformSocket() returned an error, errno=" << PhoneErrorNumber(code)).WithSystemError(code);
        return Failed(opened.error());
    }
    connection_ = *opened;
    peer_ = peer;
    // Catches a connection that has failed already, before any waiting.
    if (const int error = ConnectionError()) return error;
    const auto finish = [this] {
        const int result = ConnectionError();
        is_established_ = result == OK;
        return result;
    };
    return transfers_.WaitForWrite(*connection_, finish, std::move(callback));
}

int SocketCore::ConnectionError() {
    // An empty write sends nothing and serves to ask for the connection's state.
    const auto state = connection_->write({});
    if (state) return OK;
    const int error = Failed(state.error());
    if (last_system_error_ == EACCES) return ERR_NETWORK_ACCESS_DENIED;
    if (last_system_error_ == ETIMEDOUT) return ERR_CONNECTION_TIMED_OUT;
    return error == ERR_FAILED ? ERR_CONNECTION_FAILED : error;
}

void SocketCore::Close() {
    transfers_.Drop();
    is_established_ = false;
    if (connection_) std::exchange(connection_, nullptr)->close();
}

bool SocketCore::IsConnected() const { return is_established_ && connection_->peek(); }

// A failed peek counts as true, and so as not idle.
bool SocketCore::IsConnectedAndIdle() const { return is_established_ && !connection_->peek().valueOr(true); }

int SocketCore::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (!is_established_) return ERR_SOCKET_NOT_CONNECTED;
    // The attempt shares ownership of the buffer, so the buffer lives at least as long as the
    // attempt.
    return transfers_.Read(
        *connection_, [this, buffer, length] { return TryRead(*buffer, length); }, std::move(callback));
}

int SocketCore::Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (!is_established_) return ERR_SOCKET_NOT_CONNECTED;
    return transfers_.Write(
        *connection_, [this, buffer, length] { return TryWrite(*buffer, length); }, std::move(callback));
}

int SocketCore::TryRead(IOBuffer& buffer, int length) {
    // Must come first: below, an empty result means that nothing has arrived yet, and a read of 0
    // bytes would look the same.
    if (length == 0) return 0;
    const auto bytes = connection_->read(size_t(length));
    // An error of the network's own domain is reported as 0, the end of the stream; others are
    // mapped to error codes.
    if (!bytes) return bytes.error().domain() == dulm::Network::errorDomain ? 0 : Failed(bytes.error());
    if (bytes->empty()) return ERR_IO_PENDING;
    return int(bytes->view().copy(buffer.data(), size_t(length)));
}

int SocketCore::TryWrite(const IOBuffer& buffer, int length) {
    const auto count = connection_->write({buffer.data(), size_t(length)});
    if (!count) return Failed(count.error());
    // 0 bytes taken means that the write has to wait, unless 0 were asked for.
    return *count == 0 && length > 0 ? ERR_IO_PENDING : int(*count);
}

int SocketCore::Failed(const dulm::NSError& error) {
    // Kept unmapped, because TCPClientSocket logs it as os_error.
    last_system_error_ = int(error.code());
    return MapSocketError(error);
}

int SocketCore::GetLocalAddress(IPAndPort& address) const {
    if (!connection_) return ERR_SOCKET_NOT_CONNECTED;
    const auto local = connection_->localAddress();
    if (!local) return MapSocketError(local.error());
    return address.SetFromSockAddr(*local) ? OK : ERR_ADDRESS_INVALID;
}

int SocketCore::GetPeerAddress(IPAndPort& address) const {
    if (!connection_) return ERR_SOCKET_NOT_CONNECTED;
    // This is the peer given to Connect, even if it hasn't been reached.
    address = peer_;
    return OK;
}

int SocketCore::SetOption(dulm::NetworkSocket::Option option, int value) {
    return connection_ ? MapSocketResult(connection_->setOption(option, value)) : ERR_SOCKET_NOT_CONNECTED;
}

}  // namespace net

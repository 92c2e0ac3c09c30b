/*
 * Talks to a single UDP peer through a platform datagram socket and turns platform errors into net
 * error codes and net log events. Connect opens a socket, binds it to a random port if asked,
 * connects it and stores the peer's address as its last step. That stored address is what Read,
 * Write and the two getters test before they touch the socket. Read and Write hand a repeatable
 * attempt, TryRead or TryWrite, to the transfers object, and ERR_IO_PENDING from an attempt says
 * that nothing has moved yet. Close takes everything back, and both Connect and the destructor
 * begin with it.
 */
#include "net/socket/udp/udp_client_socket.h"

#include "net/base/socket_traffic_counter.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/system.h"

namespace net {

namespace {

// Both limits fit in 16 bits, which the cast to uint16_t in RandomBind relies on.
constexpr int kRandomBindTries = 10, kLowestRandomPort = 1024, kHighestRandomPort = 65535;

const HistogramSite kRandomBindErrors = HistogramSite::Sparse("Net.UdpSocketRandomBindErrorCode");
const HistogramSite kBindSystemErrors = HistogramSite::Sparse("Net.UdpSocketBindErrorFromPosix");

}  // namespace

UDPClientSocket::UDPClientSocket(BindType bind_type, RandomIntSource random_int, NetLog* net_log, const NetLogSource& source)
    : bind_type_(bind_type), random_int_(std::move(random_int)), net_log_(BoundNetLog::Create(net_log, NetLogSourceType::UDP_SOCKET)) {
    net_log_.LogBeginWithParameters(NetLogEventType::SOCKET_ALIVE, source.MakeParametersCallback());
}

UDPClientSocket::~UDPClientSocket() {
    // Named with its class because a virtual call in a destructor would not reach a derived class
    // anyway.
    UDPClientSocket::Close();
    net_log_.LogEnd(NetLogEventType::SOCKET_ALIVE);
}

int UDPClientSocket::Connect(const IPAndPort& address) {
    // A second Connect starts afresh: even if it fails, the former peer and its transfers are
    // gone.
    Close();
    dulm::SocketAddress peer;
    if (!address.FillSockAddr(peer)) return ERR_ADDRESS_INVALID;
    const auto version = peer.isIPv6() ? dulm::IPVersion::V6 : dulm::IPVersion::V4;
    const auto opened = dulm::Network::current()->openDatagramSocket(version, dulm::RunLoop::current().queue());
    if (!opened) return MapSocketError(opened.error());
    // From here on a failure leaves the socket open but the peer's address empty. Transfers are
    // then refused, and the next Close or Connect closes the socket.
    socket_ = *opened;

    // The log callback gets a pointer to this text, so it needs a name and a life beyond the call.
    const std::string text = address.Text();
    net_log_.LogBeginWithParameters(NetLogEventType::UDP_CONNECT, NetLog::MakeStringParameterCallback("address", &text));
    const int result = InternalConnect(peer);
    net_log_.LogEndWithErrorParameter(NetLogEventType::UDP_CONNECT, result);
    if (result == OK) remote_address_ = address;
    return result;
}

// The wildcard address must be of the peer's family, because the socket was opened for that
// family. If the bind fails, no connect is tried.
int UDPClientSocket::InternalConnect(const dulm::SocketAddress& peer) {
    if (bind_type_ == kRandomBind) {
        if (const int error = RandomBind(peer.isIPv6() ? "::" : "0.0.0.0")) {
            // Net error codes are negative; the histogram gets them with the sign turned.
            kRandomBindErrors.Add(-error);
            return error;
        }
    }
    return MapSocketResult(socket_->connect(peer));
}

// Draws a new port just when the last one was taken; success or another error ends the search at
// once. After ten collisions port 0 lets the system choose, so Bind runs eleven times at most.
int UDPClientSocket::RandomBind(const std::string& any_address) {
    for (int tries = 0; tries < kRandomBindTries; ++tries) {
        const int result = Bind({any_address, uint16_t(random_int_(kLowestRandomPort, kHighestRandomPort))});
        if (result != ERR_ADDRESS_IN_USE) return result;
    }
    return Bind({any_address, 0});
}

int UDPClientSocket::Bind(const dulm::SocketAddress& local) {
    const auto bound = socket_->bind(local);
    if (bound) return OK;
    const int system_error = int(bound.error().code());
    kBindSystemErrors.Add(PhoneErrorNumber(system_error));
    // Reported as a port in use, so that RandomBind draws again instead of giving up.
    return system_error == EADDRNOTAVAIL ? ERR_ADDRESS_IN_USE : MapSocketResult(bound);
}

void UDPClientSocket::Close() {
    // Goes first because the attempts held there dereference the socket, which is null afterwards.
    transfers_.Drop();
    remote_address_.reset();
    local_address_.reset();
    // The field is emptied before close() runs, so a repeated Close finds nothing to do.
    if (socket_) std::exchange(socket_, nullptr)->close();
}

int UDPClientSocket::GetPeerAddress(IPAndPort& address) const {
    if (!remote_address_) return ERR_SOCKET_NOT_CONNECTED;
    address = *remote_address_;
    return OK;
}

int UDPClientSocket::GetLocalAddress(IPAndPort& address) const {
    if (!remote_address_) return ERR_SOCKET_NOT_CONNECTED;
    if (!local_address_) {
        // A stored peer address implies an open socket, so no null test is needed. The answer is
        // kept until Close, and the platform is asked once for each connection.
        const auto local = socket_->localAddress();
        if (!local) return MapSocketError(local.error());
        if (!address.SetFromSockAddr(*local)) return ERR_ADDRESS_INVALID;
        local_address_ = address;
        const std::string text = address.Text();
        net_log_.LogEventWithParameters(NetLogEventType::UDP_LOCAL_ADDRESS, NetLog::MakeStringParameterCallback("address", &text));
    }
    address = *local_address_;
    return OK;
}

int UDPClientSocket::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (!remote_address_) return ERR_SOCKET_NOT_CONNECTED;
    // The attempt shares ownership of the buffer, which therefore lives as long as the attempt may
    // be repeated.
    return transfers_.Read(
        *socket_, [this, buffer, length] { return TryRead(*buffer, length); }, std::move(callback));
}

int UDPClientSocket::Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (!remote_address_) return ERR_SOCKET_NOT_CONNECTED;
    return transfers_.Write(
        *socket_, [this, buffer, length] { return TryWrite(*buffer, length); }, std::move(callback));
}

int UDPClientSocket::TryRead(IOBuffer& buffer, int length) {
    const auto received = socket_->receive(size_t(length));
    if (!received) return Failed(NetLogEventType::UDP_RECEIVE_ERROR, received.error());
    const std::optional<dulm::Datagram>& datagram = *received;
    // No datagram is waiting. An empty datagram is something else: it passes this test and
    // completes the read.
    if (!datagram) return ERR_IO_PENDING;
    const int count = int(datagram->bytes.view().copy(buffer.data(), size_t(length)));
    net_log_.LogEventWithParameters(NetLogEventType::UDP_BYTES_RECEIVED, [&](NetLogDetailLevel level) {
        DictValue parameters = BytesTransferredParameters(count, buffer.data(), level);
        if (IPAndPort sender; sender.SetFromSockAddr(datagram->from)) parameters.Set("address", sender.Text());
        return parameters;
    });
    SocketTrafficCounter::Instance().AddBytesReceived(uint64_t(count));
    return count;
}

int UDPClientSocket::TryWrite(const IOBuffer& buffer, int length) {
    const auto sent = socket_->send({buffer.data(), size_t(length)});
    if (!sent) return Failed(NetLogEventType::UDP_SEND_ERROR, sent.error());
    // The platform answers yes or no for the datagram as a whole, so a success counts as the full
    // length and there are no partial writes.
    if (!*sent) return ERR_IO_PENDING;
    net_log_.LogBytesTransferred(NetLogEventType::UDP_BYTES_SENT, length, buffer.data());
    SocketTrafficCounter::Instance().AddBytesSent(uint64_t(length));
    return length;
}

int UDPClientSocket::Failed(NetLogEventType event, const dulm::NSError& error) {
    const int result = MapSocketError(error);
    net_log_.LogEventWithErrorParameter(event, result);
    return result;
}

// Needs an open socket, not a connected one. Each Connect opens a new socket, so options have to
// be set again after it.
int UDPClientSocket::SetOption(dulm::NetworkSocket::Option option, int value) {
    return socket_ ? MapSocketResult(socket_->setOption(option, value)) : ERR_SOCKET_NOT_CONNECTED;
}

}  // namespace net

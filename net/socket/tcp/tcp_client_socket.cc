/*
 * Tries a list of addresses in turn on one SocketCore, then logs and counts what passes over the
 * connection that succeeds. Connect starts an attempt with DoConnect and gives its outcome to
 * TryFurtherAddresses; the core's callback enters the same loop when an attempt was pending. A
 * stored connect_callback_ marks a connect as pending. Reads and writes go through DidRead and
 * DidWrite both on return and from the callback, and a pending result is skipped there.
 */
#include "net/socket/tcp/tcp_client_socket.h"

#include "net/base/socket_traffic_counter.h"
#include "net/dns/network_change_notifier.h"
#include "net/runtime/system.h"

namespace net {

TCPClientSocket::TCPClientSocket(AddressList addresses, NetLog* net_log, const NetLogSource& source)
    : addresses_(std::move(addresses)), net_log_(BoundNetLog::Create(net_log, NetLogSourceType::SOCKET)) {
    net_log_.LogBeginWithParameters(NetLogEventType::SOCKET_ALIVE, source.MakeParametersCallback());
}

// The members follow: core_ is declared last and so closes first, then use_history_ records its
// last sample.
TCPClientSocket::~TCPClientSocket() { net_log_.LogEnd(NetLogEventType::SOCKET_ALIVE); }

// Connecting

constexpr int kKeepAliveSeconds = 45;  // of silence, until the system asks whether the other end is still there

int TCPClientSocket::Connect(CompletionCallback callback) {
    Check(!connect_callback_, "connect_callback_.is_null()");
    // An open core is taken as connected, so a failed attempt has to be closed, as
    // DoConnectComplete does.
    if (core_.IsOpen()) return OK;
    if (addresses_.empty()) return ERR_ADDRESS_INVALID;
    net_log_.LogBeginWithParameters(NetLogEventType::TCP_CONNECT, addresses_.MakeParameterCallback());
    current_address_ = 0;
    const int result = TryFurtherAddresses(DoConnect());
    if (result == ERR_IO_PENDING) connect_callback_ = std::move(callback);
    return result;
}

int TCPClientSocket::DoConnect() {
    // The flag is cleared as it is read, so the earlier connection's use is recorded once and its
    // attempts are dropped before a new one begins.
    if (std::exchange(previously_disconnected_, false)) {
        use_history_.Reset();
        attempts_.clear();
    }
    const IPAndPort& endpoint = addresses_[current_address_];
    net_log_.LogBeginWithParameters(NetLogEventType::TCP_CONNECT_ATTEMPT, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("address", endpoint.Family() == FAMILY_UNSPECIFIED ? "" : endpoint.Text());
        return parameters;
    });
    const int result = core_.Connect(endpoint, [this](int result) {
        result = TryFurtherAddresses(result);
        // Emptied before the call, since the callback may call Connect again, which checks that
        // none is set.
        if (result != ERR_IO_PENDING) std::exchange(connect_callback_, nullptr)(result);
    });
    // Set while the attempt may still be pending. If no connection was opened, it fails and the
    // result is ignored.
    SetNoDelay(true);
    return result;
}

/// Given what became of the current address.
int TCPClientSocket::TryFurtherAddresses(int result) {
    while (result != ERR_IO_PENDING) {
        result = DoConnectComplete(result);
        // With two addresses that both fail, the index goes to 1 and the second is tried, then to
        // 2, and the second one's error is returned. On success the index doesn't move.
        if (result == OK || ++current_address_ == addresses_.size()) {
            LogConnectEnd(result);
            break;
        }
        result = DoConnect();
    }
    return result;
}

int TCPClientSocket::DoConnectComplete(int result) {
    if (result == OK) {
        net_log_.LogEnd(NetLogEventType::TCP_CONNECT_ATTEMPT);
        use_history_.DidConnect();
        SetKeepAlive(true, kKeepAliveSeconds);
        return OK;
    }
    // Read before the next attempt, because the core's Connect sets it back to 0.
    const int os_error = PhoneErrorNumber(core_.last_system_error());
    net_log_.LogEndWithParameters(NetLogEventType::TCP_CONNECT_ATTEMPT, NetLog::MakeIntParameterCallback("os_error", os_error));
    if (result == ERR_ADDRESS_UNREACHABLE && NetworkChangeNotifier::IsOffline()) result = ERR_INTERNET_DISCONNECTED;
    attempts_.push_back({addresses_[current_address_], result});
    CloseConnection();
    return result;
}

void TCPClientSocket::LogConnectEnd(int result) {
    if (result != OK) return net_log_.LogEndWithErrorParameter(NetLogEventType::TCP_CONNECT, result);
    RecordConnectionTypeHistograms(kAnyConnectionType);
    IPAndPort local;
    // Failing to get the local address changes only what is logged; the connect still succeeds.
    if (const int error = core_.GetLocalAddress(local)) {
        LogRecord(kLogError) << "GetLocalAddress() [rv: " << error << "] error: " << NetErrorShortName(error);
        return net_log_.LogEndWithErrorParameter(NetLogEventType::TCP_CONNECT, error);
    }
    const std::string text = local.Text();
    net_log_.LogEndWithParameters(NetLogEventType::TCP_CONNECT, NetLog::MakeStringParameterCallback("source_address", &text));
}

void TCPClientSocket::Disconnect() {
    // A stored callback means that an attempt is in progress. It is dropped without being run, and
    // the two open log events are ended, the inner one first.
    if (std::exchange(connect_callback_, nullptr)) {
        net_log_.LogEnd(NetLogEventType::TCP_CONNECT_ATTEMPT);
        LogConnectEnd(ERR_ABORTED);
    }
    CloseConnection();
}

void TCPClientSocket::CloseConnection() {
    // The mark is kept when this is called again with nothing open.
    previously_disconnected_ |= core_.IsOpen();
    core_.Close();
}

int TCPClientSocket::GetPeerAddress(IPAndPort& address) const {
    // The core alone would also give an address that it is still trying to reach.
    return IsConnected() ? core_.GetPeerAddress(address) : ERR_SOCKET_NOT_CONNECTED;
}

void TCPClientSocket::AddConnectionAttempts(const ConnectionAttempts& attempts) {
    attempts_.insert(attempts_.begin(), attempts.begin(), attempts.end());
}

bool TCPClientSocket::SetKeepAlive(bool enable, int delay_seconds) {
    if (core_.SetOption(Option::KeepAlive, enable) != OK) {
        LogRecord(kLogError) << "Failed to set SO_KEEPALIVE on fd: of socket " << net_log_.source().id;
        return false;
    }
    if (enable && core_.SetOption(Option::KeepAliveSeconds, delay_seconds) != OK) {
        LogRecord(kLogError) << "Failed to set TCP_KEEPALIVE on fd: of socket " << net_log_.source().id;
        return false;
    }
    return true;
}

// Reading and writing

int TCPClientSocket::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    // Holds the buffer, because the bytes are logged from it once the core has filled it.
    auto done = [this, buffer, callback = std::move(callback)](int result) { callback(DidRead(*buffer, result)); };
    return DidRead(*buffer, core_.Read(buffer, length, std::move(done)));
}

int TCPClientSocket::Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    auto done = [this, buffer, callback = std::move(callback)](int result) { callback(DidWrite(*buffer, result)); };
    return DidWrite(*buffer, core_.Write(buffer, length, std::move(done)));
}

int TCPClientSocket::DidRead(const IOBuffer& buffer, int result) {
    DidTransfer(buffer, result, NetLogEventType::SOCKET_BYTES_RECEIVED, NetLogEventType::SOCKET_READ_ERROR);
    if (result >= 0) SocketTrafficCounter::Instance().AddBytesReceived(uint64_t(result));
    return result;
}

int TCPClientSocket::DidWrite(const IOBuffer& buffer, int result) {
    DidTransfer(buffer, result, NetLogEventType::SOCKET_BYTES_SENT, NetLogEventType::SOCKET_WRITE_ERROR);
    if (result >= 0) SocketTrafficCounter::Instance().AddBytesSent(uint64_t(result));
    return result;
}

void TCPClientSocket::DidTransfer(const IOBuffer& buffer, int result, NetLogEventType bytes_event, NetLogEventType error_event) {
    if (result == ERR_IO_PENDING) return;
    // A result of 0 is logged as a transfer below, but doesn't count as carried data.
    if (result > 0) use_history_.DidCarryData();
    if (result >= 0) return net_log_.LogBytesTransferred(bytes_event, result, buffer.data());
    net_log_.LogEventWithParameters(error_event, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("net_error", result);
        parameters.Set("os_error", PhoneErrorNumber(core_.last_system_error()));
        return parameters;
    });
}

}  // namespace net

/*
 * Runs a proxy handshake as a chain of steps, then passes reads and writes straight to the
 * transport. StartHandshake and the steps name what comes next with Then; DoLoop runs them until
 * one is pending or names none, and Resume re-enters it when a pending transfer ends. Later
 * transfers go through NoteUse, which the handshake bypasses.
 */
#include "net/socket/socks/socks_socket_base.h"

namespace net {

// net_log_ is declared before transport_, so it is taken from the handle before the handle is
// moved away.
SOCKSSocketBase::SOCKSSocketBase(std::unique_ptr<ClientSocketHandle> transport, HostResolverRequestInfo destination,
                                 NetLogEventType connect_event)
    : destination_(std::move(destination)),
      net_log_(transport->socket()->GetNetLog()),
      transport_(std::move(transport)),
      connect_event_(connect_event) {}

int SOCKSSocketBase::Connect(CompletionCallback callback) {
    if (completed_handshake_) return OK;
    net_log_.LogBegin(connect_event_);
    reply_.clear();
    const int result = DoLoop(StartHandshake());
    if (result == ERR_IO_PENDING)
        user_callback_ = std::move(callback);
    else
        net_log_.LogEndWithErrorParameter(connect_event_, result);
    return result;
}

CompletionCallback SOCKSSocketBase::Resume() {
    return [this](int result) {
        result = DoLoop(result);
        if (result == ERR_IO_PENDING) return;
        LogLateEnd(result);
        // Emptied before the call, so that a callback stored by a new Connect from inside it is
        // kept.
        std::exchange(user_callback_, nullptr)(result);
    };
}

// The step is taken out before it runs, so one that calls Then sets its successor and one that
// doesn't ends the handshake.
int SOCKSSocketBase::DoLoop(int result) {
    while (result != ERR_IO_PENDING && next_step_) result = std::exchange(next_step_, nullptr)(result);
    completed_handshake_ = result == OK;
    return result;
}

void SOCKSSocketBase::Disconnect() {
    completed_handshake_ = false;
    transport().Disconnect();
    next_step_ = nullptr;
    user_callback_ = nullptr;
}

int SOCKSSocketBase::WriteSome(std::string_view bytes) {
    return transport().Write(std::make_shared<StringIOBuffer>(std::string(bytes)), int(bytes.size()), Resume());
}

int SOCKSSocketBase::ReadSome(size_t reply_size) {
    // Asking for no more than is lacking leaves later bytes unread: with 3 of 8 bytes held, at
    // most 5 are read.
    const size_t lacking = reply_size - reply_.size();
    read_buffer_ = std::make_shared<IOBuffer>(lacking);
    return transport().Read(read_buffer_, int(lacking), Resume());
}

std::string SOCKSSocketBase::DestinationPortBytes() const {
    const uint16_t port = destination_.host_port_pair.port;
    // High byte first: port 443 gives 0x01, 0xBB.
    return {char(port >> 8), char(port & 0xFF)};
}

int SOCKSSocketBase::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    return NoteUse(transport().Read(std::move(buffer), length, NotingUse(std::move(callback))));
}

int SOCKSSocketBase::Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    return NoteUse(transport().Write(std::move(buffer), length, NotingUse(std::move(callback))));
}

int SOCKSSocketBase::NoteUse(int result) {
    if (result > 0) was_ever_used_ = true;
    return result;
}

CompletionCallback SOCKSSocketBase::NotingUse(CompletionCallback callback) {
    return [this, callback = std::move(callback)](int result) { callback(NoteUse(result)); };
}

}  // namespace net

/*
 * Plays the far end of a TCP connection from a script, so that tests need no network. A
 * SocketScript holds the expected bytes and a queue of lines, each due once a certain number of
 * bytes was written. ScriptedSocket appends what it is given to `written`, which can make the
 * front line arrive and wake a waiting read. Socket and script point at each other, so lines added
 * later reach a read that already waits. The factory deals out scripts in order and keeps them, so
 * a test can inspect them after the sockets are gone.
 */
#include "net/socket/testing/scripted_socket.h"

#include "net/socket/udp/udp_client_socket.h"
#include "platform/base/fail.h"
#include "platform/dispatch/process.h"

namespace net {

SocketScript& SocketScript::Expects(std::string_view bytes) {
    expected_ += bytes;
    return *this;
}

SocketScript& SocketScript::Add(std::string bytes, int result) {
    // The line is tied to what is expected so far, so the order of calls matters:
    // Expects("abcd").Sends("X").Expects("ef").Sends("Y") makes X due after 4 written bytes and Y
    // after 6.
    lines_.push_back({expected_.size(), std::move(bytes), result});
    if (socket_) socket_->WakeReader();
    return *this;
}

// Looks at the front line alone, which keeps lines in order. The pointer holds until that line is
// popped.
SocketScript::Line* SocketScript::Arrived() {
    return !lines_.empty() && lines_.front().after_written <= written.size() ? &lines_.front() : nullptr;
}

// An end at the front counts as done, because reading it doesn't remove it.
bool SocketScript::IsDone() const { return written == expected_ && (lines_.empty() || lines_.front().bytes.empty()); }

ScriptedSocket::ScriptedSocket(std::shared_ptr<SocketScript> script, NetLog* net_log)
    : script_(std::move(script)), net_log_(BoundNetLog::Create(net_log, NetLogSourceType::SOCKET)) {
    script_->socket_ = this;
}

int ScriptedSocket::Connect(CompletionCallback callback) {
    if (is_connected_) return OK;
    if (script_->connect_result == ERR_IO_PENDING) return ERR_IO_PENDING;
    // Reads connect_result when the connect finishes, so a change made to the script during the
    // delay still counts.
    const auto finish = [this] {
        is_connected_ = script_->connect_result == OK;
        return script_->connect_result;
    };
    // The delay is checked first; a delayed connect therefore draws no random number under
    // kBySeed.
    if (script_->connect_delay == Duration() && AnswersAtOnce()) return finish();
    connect_timer_.Start(script_->connect_delay, [=] { callback(finish()); });
    return ERR_IO_PENDING;
}

// Pending operations are dropped without a call to their callbacks. `written` is kept, so the next
// connection goes on counting where this one stopped.
void ScriptedSocket::Disconnect() {
    const SocketScript::Line* line = script_->Arrived();
    if (is_connected_ && line && line->bytes.empty()) script_->lines_.pop_front();  // the next connection goes on behind its end
    is_connected_ = false;
    waiting_read_ = nullptr;
    for (OneShotTimer* timer : {&connect_timer_, &read_timer_, &write_timer_}) timer->Stop();
}

// Turns false as soon as the end has arrived, even before it is read; unread bytes ahead of it
// keep the socket connected.
bool ScriptedSocket::IsConnected() const {
    const SocketScript::Line* line = script_->Arrived();
    return is_connected_ && (!line || !line->bytes.empty());
}

int ScriptedSocket::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    Check(!waiting_read_, "read_callback_.is_null()");
    if (!is_connected_) return ERR_SOCKET_NOT_CONNECTED;
    if (script_->Arrived() && AnswersAtOnce()) return TakeArrived(*buffer, length);
    // The closure shares ownership of the buffer, which keeps it alive until the read is done.
    waiting_read_ = [=, this] { callback(TakeArrived(*buffer, length)); };
    WakeReader();
    return ERR_IO_PENDING;
}

void ScriptedSocket::WakeReader() {
    // The timer keeps the callback out of the caller's stack. `waiting_read_` is cleared before
    // the call, as the callback may start the next read.
    if (waiting_read_ && script_->Arrived()) read_timer_.Start({}, [this] { std::exchange(waiting_read_, nullptr)(); });
}

// Needs an arrived line. A read never joins two lines, and what doesn't fit stays in front: of
// "hello", a read of 3 can take "hel" and leave "lo".
int ScriptedSocket::TakeArrived(IOBuffer& buffer, int length) {
    SocketScript::Line& line = *script_->Arrived();
    // Not popped, so further reads give the same end until Disconnect.
    if (line.bytes.empty()) return line.result;
    const size_t count = line.bytes.copy(buffer.data(), PieceOf(size_t(length)));
    if (line.bytes.erase(0, count).empty()) script_->lines_.pop_front();
    has_carried_data_ = true;
    return int(count);
}

int ScriptedSocket::Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    // One write at a time, as there is one timer for it.
    Check(!write_timer_.IsRunning(), "write_callback_.is_null()");
    if (!is_connected_) return ERR_SOCKET_NOT_CONNECTED;
    if (script_->write_error == ERR_IO_PENDING) return ERR_IO_PENDING;
    if (AnswersAtOnce()) return TakeWritten(*buffer, length);
    write_timer_.Start({}, [=, this] { callback(TakeWritten(*buffer, length)); });
    return ERR_IO_PENDING;
}

int ScriptedSocket::TakeWritten(const IOBuffer& buffer, int length) {
    if (script_->write_error != OK) return script_->write_error;
    const std::string_view piece(buffer.data(), PieceOf(size_t(length)));
    // Capped, since substr would throw for a position beyond the end of `expected_`.
    const size_t position = std::min(script_->written.size(), script_->expected_.size());
    // Compares just as far as bytes are expected. With "abcd" expected and "ab" written, "cdXY"
    // passes here, but then IsDone is false, as `written` is longer than `expected_`.
    if (!piece.starts_with(std::string_view(script_->expected_).substr(position, piece.size())))
        dulm::complain("a scripted socket was written other bytes than it expects, after " + std::to_string(position));
    script_->written += piece;
    has_carried_data_ = true;
    // After `written` has grown, since that is what lets the next line arrive.
    WakeReader();
    return int(piece.size());
}

// Under kBySeed every call draws anew, so an operation asks once and keeps to the answer.
bool ScriptedSocket::AnswersAtOnce() const {
    return script_->pace == SocketScript::kBySeed ? dulm::randomBelow(2) == 0 : script_->pace == SocketScript::kAtOnce;
}

size_t ScriptedSocket::PieceOf(size_t available) const {
    const size_t largest = std::min(available, size_t(script_->largest_piece));
    // At least 1 under kBySeed, because a read of 0 bytes would look like the end of the stream.
    // With 1000 available and a largest piece of 16 it gives 1 to 16.
    return script_->pace == SocketScript::kBySeed && largest > 0 ? 1 + dulm::randomBelow(uint32_t(largest)) : largest;
}

int ScriptedSocket::GetPeerAddress(IPAndPort& address) const {
    if (!is_connected_ || script_->addresses.empty()) return ERR_SOCKET_NOT_CONNECTED;
    address = script_->addresses.front();
    return OK;
}

int ScriptedSocket::GetLocalAddress(IPAndPort& address) const {
    if (!is_connected_) return ERR_SOCKET_NOT_CONNECTED;
    address = {{192, 0, 2, 2}, 49152};
    return OK;
}

std::unique_ptr<ByteStreamSocket> ScriptedSocketFactory::CreateTransportClientSocket(const AddressList& addresses, NetLog* net_log,
                                                                                     const NetLogSource&) {
    if (made_ == scripts_.size()) Next();
    // Holds its own reference, so `prepare` may call Next() even if that makes the vector
    // reallocate. The addresses are set before it, for `prepare` to choose by.
    const auto script = scripts_[made_++];
    script->addresses = addresses;
    if (prepare) prepare(*script);
    return std::make_unique<ScriptedSocket>(script, net_log);
}

std::unique_ptr<ConnectedDatagramSocket> ScriptedSocketFactory::CreateDatagramClientSocket(
    ConnectedDatagramSocket::BindType bind_type, ConnectedDatagramSocket::RandomIntSource random_int, NetLog* net_log,
    const NetLogSource& source) {
    return std::make_unique<UDPClientSocket>(bind_type, std::move(random_int), net_log, source);
}

std::unique_ptr<SecureClientSocket> ScriptedSocketFactory::CreateSSLClientSocket(std::unique_ptr<ClientSocketHandle> transport,
                                                                                 const HostPortPair& host_and_port,
                                                                                 const SSLSettings& settings,
                                                                                 const SSLClientSocketContext& context) {
    if (ssl_made_ == ssl_scripts_.size()) NextSSL();
    const auto script = ssl_scripts_[ssl_made_++];
    script->host_and_port = host_and_port;
    script->settings = settings;
    script->context = context;
    return std::make_unique<ScriptedSSLSocket>(std::move(transport), script);
}

}  // namespace net

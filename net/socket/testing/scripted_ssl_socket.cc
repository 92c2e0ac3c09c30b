/*
 * Acts out a TLS handshake whose result comes from an SSLScript, at once or through the message
 * loop.
 */
#include "net/socket/testing/scripted_ssl_socket.h"

namespace net {

int ScriptedSSLSocket::Connect(CompletionCallback callback) {
    if (script_->connect_result == ERR_IO_PENDING) return ERR_IO_PENDING;
    if (script_->answers_at_once) return FinishHandshake();
    connect_timer_.Start({}, [=, this] { callback(FinishHandshake()); });
    return ERR_IO_PENDING;
}

int ScriptedSSLSocket::FinishHandshake() {
    // A certificate error also completes the handshake: Connect returns the error, yet a caller
    // that accepts the certificate can go on to read and write.
    completed_handshake_ = script_->connect_result == OK || IsCertificateError(script_->connect_result);
    return script_->connect_result;
}

void ScriptedSSLSocket::Disconnect() {
    connect_timer_.Stop();
    completed_handshake_ = false;
    transport().Disconnect();
}

bool ScriptedSSLSocket::GetSSLInfo(SSLInfo& info) {
    info = script_->info;
    return info.is_valid();
}

NextProtocolStatus ScriptedSSLSocket::GetNegotiationResult(std::string& protocol) const {
    if (!WasProtocolNegotiated()) return NextProtocolStatus::kUnsupported;
    // Reached only with a protocol; otherwise `protocol` is left as it was.
    protocol = NextProtocolName(script_->next_protocol);
    return NextProtocolStatus::kNegotiated;
}

}  // namespace net

/*
 * Carries out the client's side of a SOCKS 4 handshake: it finds an IPv4 address for the
 * destination, sends it in one request and judges the eight bytes that come back. Each step leaves
 * its continuation with Then() before it starts the operation whose result the continuation takes.
 * Short writes and reads repeat their step until everything is through, and the first error ends
 * the handshake.
 */
#include "net/socket/socks/socks_client_socket.h"

namespace net {

namespace {

constexpr size_t kSOCKS4ReplySize = 8;  // 0, the status, and six bytes of no use

int SOCKS4Failure(const char* text, int error = ERR_SOCKS_CONNECTION_FAILED) {
    LogError(text);
    return error;
}

// Only 0x5C has an error code of its own. The other refusals and unknown bytes share one, and
// differ just in the logged text.
int ResultOfSOCKS4Status(uint8_t status) {
    switch (status) {
        case 0x5A:
            return OK;
        case 0x5B:
            return SOCKS4Failure("SOCKS request rejected or failed");
        case 0x5C:
            return SOCKS4Failure("SOCKS request failed because client is not running identd (or not reachable from the server)",
                                 ERR_SOCKS_CONNECTION_HOST_UNREACHABLE);
        case 0x5D:
            return SOCKS4Failure("SOCKS request failed because client's identd could not confirm the user ID string in the request");
    }
    return SOCKS4Failure("SOCKS server sent unknown response");
}

}  // namespace

SOCKSClientSocket::SOCKSClientSocket(std::unique_ptr<ClientSocketHandle> transport, HostResolverRequestInfo destination,
                                     PriorityLevel priority, HostResolver* host_resolver)
    : SOCKSSocketBase(std::move(transport), std::move(destination), NetLogEventType::SOCKS_CONNECT),
      priority_(priority),
      resolver_(host_resolver) {}

void SOCKSClientSocket::Disconnect() {
    // The lookup goes first, since its answer would otherwise resume a handshake whose transport
    // is gone.
    resolver_.Cancel();
    SOCKSSocketBase::Disconnect();
}

int SOCKSClientSocket::StartHandshake() {
    // A copy, so that asking for IPv4 alone doesn't change the stored destination.
    HostResolverRequestInfo question = destination_;
    question.address_family = FAMILY_IPV4;
    Then([this](int result) { return DoResolveHostComplete(result); });
    return resolver_.Resolve(question, priority_, &addresses_, Resume(), net_log_);
}

int SOCKSClientSocket::DoResolveHostComplete(int result) {
    if (result != OK) return result;
    // The destination comes from outside, and may be an IPv6 address written out.
    if (addresses_.empty() || addresses_.front().Family() != FAMILY_IPV4) return ERR_NAME_NOT_RESOLVED;
    // Only the first address is used; if the proxy can't reach it, the others aren't tried.
    const IPAddressNumber& address = addresses_.front().address;
    // The zero byte is made by count, because a string built from the literal "\0" would be empty.
    // The request has 2 + 2 + 4 + 1 = 9 bytes.
    const std::string version_and_connect = "\x04\x01", no_user(1, '\0');
    return DoHandshakeWrite(version_and_connect + DestinationPortBytes() + std::string(address.begin(), address.end()) + no_user);
}

int SOCKSClientSocket::DoHandshakeWrite(std::string unsent) {
    Then([this, unsent](int result) -> int {
        if (result < 0) return result;
        // Without this, a count larger than what was handed over would pass for a complete write.
        if (size_t(result) > unsent.size()) return ERR_UNEXPECTED;
        return size_t(result) < unsent.size() ? DoHandshakeWrite(unsent.substr(size_t(result))) : DoHandshakeRead();
    });
    return WriteSome(unsent);
}

int SOCKSClientSocket::DoHandshakeRead() {
    Then([this](int result) { return DoHandshakeReadComplete(result); });
    return ReadSome(kSOCKS4ReplySize);
}

int SOCKSClientSocket::DoHandshakeReadComplete(int result) {
    if (result < 0) return result;
    if (result == 0) return ERR_CONNECTION_CLOSED;
    // Checked before anything is appended: with 5 bytes held, 3 more complete the reply and 4 more
    // are an error.
    if (reply_.size() + size_t(result) > kSOCKS4ReplySize) return ERR_SOCKS_CONNECTION_FAILED;
    AppendToReply(result);
    if (reply_.size() < kSOCKS4ReplySize) return DoHandshakeRead();
    if (ReplyByte(0) != 0) return SOCKS4Failure("Unknown response from SOCKS server.");
    return ResultOfSOCKS4Status(ReplyByte(1));
}

}  // namespace net

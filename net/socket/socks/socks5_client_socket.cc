/*
 * Carries out the client's side of a SOCKS 5 handshake over a transport that is connected already.
 * Each step hands Send() or Receive() the member function that comes next; these leave a
 * continuation with Then() and start one transfer, so the chain runs alike whether transfers
 * finish at once or later. `reply_` and `reply_size_` are shared by the two reads and have to be
 * set up before each. A negative result ends the chain wherever it appears.
 */
#include "net/socket/socks/socks5_client_socket.h"

namespace net {

namespace {

constexpr char kSOCKS5Version = 5, kSOCKS5NoAuthentication = 0, kSOCKS5Connect = 1, kSOCKS5Succeeded = 0, kSOCKS5Reserved = 0;
constexpr char kSOCKS5IPv4 = 1, kSOCKS5Domain = 3, kSOCKS5IPv6 = 4;
// A host's length travels in a single byte, hence the limit of 255.
constexpr size_t kSOCKS5LongestHost = 255, kSOCKS5GreetReplySize = 2, kSOCKS5PortSize = 2;
// The version, the result, a reserved byte, the type of the address, and its first byte, which for a name is the length.
constexpr size_t kSOCKS5ReplyHeaderSize = 5;

}  // namespace

int SOCKS5ClientSocket::StartHandshake() {
    // Refused before a byte is sent; a name of exactly 255 bytes still passes.
    if (destination_.host_port_pair.host.size() > kSOCKS5LongestHost) return Fail(NetLogEventType::SOCKS_HOSTNAME_TOO_BIG);
    const char method_count = 1;
    return Send({kSOCKS5Version, method_count, kSOCKS5NoAuthentication}, NetLogEventType::SOCKS5_GREET_WRITE,
                &SOCKS5ClientSocket::DoGreetRead);
}

int SOCKS5ClientSocket::DoGreetRead() {
    reply_size_ = kSOCKS5GreetReplySize;
    return Receive(NetLogEventType::SOCKS5_GREET_READ, NetLogEventType::SOCKS_UNEXPECTEDLY_CLOSED_DURING_GREETING,
                   &SOCKS5ClientSocket::CheckGreetReply, &SOCKS5ClientSocket::DoHandshakeWrite);
}

int SOCKS5ClientSocket::CheckGreetReply() {
    if (ReplyByte(0) != kSOCKS5Version) return Fail(NetLogEventType::SOCKS_UNEXPECTED_VERSION, "version", ReplyByte(0));
    // No other method was offered, so there is no way to go on with a different one.
    if (ReplyByte(1) != kSOCKS5NoAuthentication) return Fail(NetLogEventType::SOCKS_UNEXPECTED_AUTH, "method", ReplyByte(1));
    return OK;
}

int SOCKS5ClientSocket::DoHandshakeWrite() {
    const std::string& host = destination_.host_port_pair.host;
    // The cast keeps the whole length, as StartHandshake() has refused longer names. For
    // "example.com" the header is 5, 1, 0, 3, 11, and the name and the port follow.
    const std::string header{kSOCKS5Version, kSOCKS5Connect, kSOCKS5Reserved, kSOCKS5Domain, char(host.size())};
    return Send(header + host + DestinationPortBytes(), NetLogEventType::SOCKS5_HANDSHAKE_WRITE, &SOCKS5ClientSocket::DoHandshakeRead);
}

int SOCKS5ClientSocket::DoHandshakeRead() {
    // The two bytes of the greeting's reply are still there and would be taken for the start of
    // this one.
    reply_.clear();
    reply_size_ = kSOCKS5ReplyHeaderSize;
    return Receive(NetLogEventType::SOCKS5_HANDSHAKE_READ, NetLogEventType::SOCKS_UNEXPECTEDLY_CLOSED_DURING_HANDSHAKE,
                   &SOCKS5ClientSocket::CheckHandshakeReply, nullptr);
}

// Runs twice for a good reply: after the 5 bytes of the header, when it works out the full size,
// and again when all has come.
int SOCKS5ClientSocket::CheckHandshakeReply() {
    // Marks the second run. Each address type raises the size to at least 5 + 0 + 2 = 7, so a
    // complete reply is always longer than the header; without this line the size would grow
    // again.
    if (reply_.size() > kSOCKS5ReplyHeaderSize) return OK;  // where the proxy has bound itself is of no use
    if (ReplyByte(0) != kSOCKS5Version || ReplyByte(2) != kSOCKS5Reserved)
        return Fail(NetLogEventType::SOCKS_UNEXPECTED_VERSION, "version", ReplyByte(0));
    if (ReplyByte(1) != kSOCKS5Succeeded) return Fail(NetLogEventType::SOCKS_SERVER_ERROR, "error_code", ReplyByte(1));
    switch (ReplyByte(3)) {
        case kSOCKS5IPv4:
            // The header holds the first byte of the address already, hence the - 1: 5 + 3 + 2 =
            // 10 bytes for IPv4, and 5 + 15 + 2 = 22 for IPv6.
            reply_size_ += kIPv4AddressSize - 1;
            break;
        case kSOCKS5IPv6:
            reply_size_ += kIPv6AddressSize - 1;
            break;
        case kSOCKS5Domain:
            // Nothing is subtracted here, because the byte in the header is the length and not
            // part of the name.
            reply_size_ += ReplyByte(4);
            break;
        default:
            return Fail(NetLogEventType::SOCKS_UNKNOWN_ADDRESS_TYPE, "address_type", ReplyByte(3));
    }
    reply_size_ += kSOCKS5PortSize;
    return OK;
}

int SOCKS5ClientSocket::Send(std::string unsent, NetLogEventType event, State next) {
    net_log_.LogBegin(event);
    Then([=, this](int result) {
        net_log_.LogEndWithErrorParameter(event, result);
        if (result < 0) return result;
        // A write may take only the first bytes. If 10 of 18 went out, the last 8 are sent by a
        // new call, with a begin and end of its own in the log.
        return size_t(result) < unsent.size() ? Send(unsent.substr(size_t(result)), event, next) : (this->*next)();
    });
    return WriteSome(unsent);
}

int SOCKS5ClientSocket::Receive(NetLogEventType event, NetLogEventType closed_event, State check, State next) {
    net_log_.LogBegin(event);
    Then([=, this](int result) -> int {
        if (result == 0) result = Fail(closed_event);
        if (result > 0) AppendToReply(result);
        // A failed read adds nothing and leaves the reply short, so `check` doesn't replace its
        // error.
        if (reply_.size() == reply_size_) result = (this->*check)();
        net_log_.LogEndWithErrorParameter(event, result);
        if (result < 0) return result;
        // Also true when `check` has just raised `reply_size_`, which is how the rest of the reply
        // gets read.
        if (reply_.size() < reply_size_) return Receive(event, closed_event, check, next);
        return next ? (this->*next)() : OK;
    });
    return ReadSome(reply_size_);
}

int SOCKS5ClientSocket::Fail(NetLogEventType event) const {
    net_log_.LogEvent(event);
    return ERR_SOCKS_CONNECTION_FAILED;
}

int SOCKS5ClientSocket::Fail(NetLogEventType event, const char* name, uint8_t value) const {
    net_log_.LogEventWithParameters(event, NetLog::MakeIntParameterCallback(name, value));
    return ERR_SOCKS_CONNECTION_FAILED;
}

}  // namespace net

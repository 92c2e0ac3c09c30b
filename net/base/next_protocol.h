#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

namespace net {

/// What a TLS connection may agree to speak. The numbers are compared by range, and recorded.
enum NextProtocol : int32_t {
    kProtocolUnknown = 0,
    kProtocolHTTP11 = 1,
    kProtocolSPDY2 = 100,
    kProtocolSPDY3 = 101,
    kProtocolSPDY31 = 102,
    kProtocolHTTP2Draft14 = 103,
    kProtocolHTTP2 = 107,
    kProtocolQUIC1SPDY3 = 200,
};

constexpr bool IsSpdyProtocol(NextProtocol protocol) { return protocol >= kProtocolSPDY2 && protocol <= kProtocolHTTP2; }

NextProtocol NextProtocolFromName(std::string_view name);  // as on the wire; the case counts
const char* NextProtocolName(NextProtocol protocol);

/// What to offer, in the order of the offer.
std::vector<NextProtocol> NextProtocolList(bool spdy_enabled, bool quic_enabled);

enum class NextProtocolStatus : int32_t { kUnsupported, kNegotiated, kNoOverlap };
const char* NextProtocolStatusName(NextProtocolStatus status);  // null for what is none of them

enum class NegotiationExtension : int32_t { kNone, kALPN, kNPN };

}  // namespace net

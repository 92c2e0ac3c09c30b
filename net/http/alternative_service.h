#pragma once
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "net/base/next_protocol.h"

namespace net {

/// What another way to a server speaks.
enum class AlternateProtocol : int32_t { kSPDY2, kSPDY3, kSPDY31, kHTTP2Draft14, kHTTP2, kQUIC, kNone };

const char* AlternateProtocolText(AlternateProtocol protocol);         // "npn-h2"
AlternateProtocol AlternateProtocolFromString(std::string_view text);  // the case counts
AlternateProtocol AlternateProtocolFromNextProto(NextProtocol protocol);
constexpr bool IsAlternateProtocolValid(AlternateProtocol protocol) {
    return protocol >= AlternateProtocol::kSPDY2 && protocol < AlternateProtocol::kNone;
}

/// Another way to the same server. An empty host is the server's own.
struct AlternativeService {
    AlternateProtocol protocol = AlternateProtocol::kNone;
    std::string host;
    uint16_t port = 0;

    std::string Text() const { return std::string(AlternateProtocolText(protocol)) + " " + host + ":" + std::to_string(port); }
    friend auto operator<=>(const AlternativeService&, const AlternativeService&) = default;
};

/// What became of a chance to use one. Histograms hold the numbers.
enum class AlternateProtocolUsage : int32_t {
    kNoRace = 0,   // a connection was there
    kWonRace = 1,  // against the usual way
    kLostRace = 2,
    kNewlyKnown = 3,  // it was announced by a response
    kBroken = 4,      // it failed lately
};
void RecordAlternateProtocolUsage(AlternateProtocolUsage usage);

}  // namespace net

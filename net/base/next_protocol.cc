/*
 * Translates between protocol numbers and names through one table, and builds the list of
 * protocols to offer. Both look-ups walk the table from the top and stop at the first match; what
 * isn't there becomes kProtocolUnknown or "unknown".
 */
#include "net/base/next_protocol.h"

#include <utility>

namespace net {

// Of two names, the first is the one that is written.
constexpr std::pair<NextProtocol, const char*> kNextProtocolNames[] = {
    {kProtocolHTTP11, "http/1.1"}, {kProtocolHTTP11, "http1.1"},     {kProtocolSPDY2, "spdy/2"}, {kProtocolSPDY3, "spdy/3"},
    {kProtocolSPDY31, "spdy/3.1"}, {kProtocolHTTP2Draft14, "h2-14"}, {kProtocolHTTP2, "h2"},     {kProtocolQUIC1SPDY3, "quic/1+spdy/3"},
};

NextProtocol NextProtocolFromName(std::string_view name) {
    // Two spellings lead to kProtocolHTTP11, so "http1.1" comes back from NextProtocolName as
    // "http/1.1".
    for (const auto& [protocol, its_name] : kNextProtocolNames)
        if (name == its_name) return protocol;
    return kProtocolUnknown;
}

const char* NextProtocolName(NextProtocol protocol) {
    for (const auto& [known, name] : kNextProtocolNames)
        if (known == protocol) return name;
    return "unknown";
}

std::vector<NextProtocol> NextProtocolList(bool spdy_enabled, bool quic_enabled) {
    // HTTP/1.1 is in the list whatever the flags say, so it is never empty.
    std::vector<NextProtocol> protocols{kProtocolHTTP11};
    if (quic_enabled) protocols.push_back(kProtocolQUIC1SPDY3);
    // SPDY 2 and 3 have names in the table but are not offered.
    if (spdy_enabled)
        for (const NextProtocol protocol : {kProtocolSPDY31, kProtocolHTTP2Draft14, kProtocolHTTP2}) protocols.push_back(protocol);
    return protocols;
}

const char* NextProtocolStatusName(NextProtocolStatus status) {
    switch (status) {
        case NextProtocolStatus::kUnsupported:
            return "unsupported";
        case NextProtocolStatus::kNegotiated:
            return "negotiated";
        case NextProtocolStatus::kNoOverlap:
            return "no-overlap";
    }
    // Reached only by a number cast to the enum that matches no enumerator.
    return nullptr;
}

}  // namespace net

#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace net {

/// One other place where a server offers the same origin: `h2=":443"; ma=3600`.
struct AltSvcEntry {
    std::string protocol_id;  // "h2", "quic"
    std::string host;         // empty: the origin's own
    uint16_t port = 0;
    uint32_t max_age = 86400;  // seconds
    double probability = 1.0;

    bool operator==(const AltSvcEntry&) const = default;
};

/// False when any part of the text is malformed; `entries` is then of no use.
bool ParseAltSvcValue(std::string_view text, std::vector<AltSvcEntry>* entries);
std::string SerializeAltSvcValue(const std::vector<AltSvcEntry>& entries);

}  // namespace net

#include "net/http/alternative_service.h"

#include <algorithm>

#include "net/runtime/metrics/histogram_site.h"

namespace net {

const HistogramSite kAlternateProtocolUsage = HistogramSite::Enumeration("Net.AlternateProtocolUsage", 5);

// In the order of AlternateProtocol.
constexpr std::pair<NextProtocol, std::string_view> kAlternateProtocols[] = {
    {kProtocolSPDY2, "npn-spdy/2"},       {kProtocolSPDY3, "npn-spdy/3"}, {kProtocolSPDY31, "npn-spdy/3.1"},
    {kProtocolHTTP2Draft14, "npn-h2-14"}, {kProtocolHTTP2, "npn-h2"},     {kProtocolQUIC1SPDY3, "quic"},
};

const char* AlternateProtocolText(AlternateProtocol protocol) {
    return IsAlternateProtocolValid(protocol) ? kAlternateProtocols[size_t(protocol)].second.data() : "Uninitialized";
}

template <class Condition>
static AlternateProtocol FindAlternateProtocol(Condition condition) {
    return AlternateProtocol(std::find_if(std::begin(kAlternateProtocols), std::end(kAlternateProtocols), condition) - kAlternateProtocols);
}

AlternateProtocol AlternateProtocolFromString(std::string_view text) {
    return FindAlternateProtocol([&](const auto& known) { return known.second == text; });
}

AlternateProtocol AlternateProtocolFromNextProto(NextProtocol protocol) {
    return FindAlternateProtocol([&](const auto& known) { return known.first == protocol; });
}

void RecordAlternateProtocolUsage(AlternateProtocolUsage usage) { kAlternateProtocolUsage.Add(int64_t(usage)); }

}  // namespace net

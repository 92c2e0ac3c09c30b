/*
 * Turns the values of a response header into one alternative service and its probability, and
 * hands them to the server properties, or has the server's entry forgotten when the values don't
 * parse. Host mapping rules are applied to the origin before it is stored, and by the second
 * public method to a URL and its endpoint together.
 */
#include "net/http/http_stream_factory.h"

#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"

namespace net {

/// False when anything is wrong with the header.
static bool ParseAlternateProtocol(const std::vector<std::string>& values, const std::set<AlternateProtocol>& enabled,
                                   AlternativeService& service, double& probability) {
    for (const std::string& value : values) {
        if (value.starts_with("p=")) {
            // Written as a negated range so that NaN, for which both comparisons are false, is
            // refused as well.
            if (!ParseDouble(value.substr(2), probability) || !(probability >= 0 && probability <= 1)) return false;
            continue;
        }
        const auto pieces = SplitTextAtAnyDelimiter(value, ":");
        int32_t port;
        // The range is checked before the port is narrowed: 70000 would otherwise turn into 4464.
        if (pieces.size() != 2 || !ParseInt32(pieces[0], port) || port <= 0 || port > 65535) return false;
        service.port = uint16_t(port);
        service.protocol = AlternateProtocolFromString(pieces[1]);
        // An unknown protocol is passed over, since a later value may name a known one; a known
        // one that isn't enabled spoils the whole header.
        if (service.protocol != AlternateProtocol::kNone && !enabled.contains(service.protocol)) return false;
    }
    return service.protocol != AlternateProtocol::kNone;
}

void HttpStreamFactory::ProcessAlternateProtocolHeader(const std::weak_ptr<HttpServerProperties>& properties,
                                                       const std::vector<std::string>& values, const HostPortPair& server,
                                                       const std::set<AlternateProtocol>& enabled) const {
    // The properties may be gone by the time a response comes; its hint is then dropped.
    const auto store = properties.lock();
    if (!store) return;
    // The host stays empty, so the service is taken to be on whichever origin it is looked up for.
    AlternativeService service;
    double probability = 1;
    if (!ParseAlternateProtocol(values, enabled, service, probability)) return store->ClearAlternativeServicesOf(server);
    HostPortPair mapped = server;
    if (const HostMappingRules* rules = GetHostMappingRules()) rules->RewriteHost(mapped);
    store->SetOneAlternativeService(mapped, service, probability);
}

QURL HttpStreamFactory::RewriteURLForHostMapping(const QURL& url, HostPortPair& endpoint) const {
    const HostMappingRules* rules = GetHostMappingRules();
    // RewriteHost changes the endpoint in place, so the URL is rebuilt from the same values and
    // the two agree.
    if (!rules || !rules->RewriteHost(endpoint)) return url;
    const std::string host = endpoint.BracketedHost(), port = std::to_string(endpoint.port);
    return url.WithReplacedParts(URLReplacements().Set(kHost, host).Set(kPort, port));
}

}  // namespace net

#pragma once
#include <memory>
#include <string>
#include <vector>

#include "net/base/host_port_pair.h"
#include "net/url/qurl.h"

namespace net {

enum class AlternateProtocol { kSPDY2, kSPDY3, kSPDY31, kHTTP2Draft14, kHTTP2, kQUIC, kNone };

/// Another way to the same server. An empty host is the server's own.
struct AlternativeService {
    AlternateProtocol protocol = AlternateProtocol::kNone;
    std::string host;
    uint16_t port = 0;
    friend bool operator==(const AlternativeService&, const AlternativeService&) = default;
};

/// What is remembered of servers.
class HttpServerProperties {
public:
    virtual ~HttpServerProperties() = default;
    virtual void SetAlternativeService(const HostPortPair& server, const AlternativeService& service, double probability) = 0;
    virtual void ClearAlternativeService(const HostPortPair& server) = 0;
};

class HttpNetworkSession {
public:
    virtual ~HttpNetworkSession() = default;
    virtual bool IsProtocolEnabled(AlternateProtocol protocol) const = 0;
};

/// Finds streams for requests. Here is what all factories do with a server's hints and with mapped hosts.
class HttpStreamFactory {
public:
    virtual ~HttpStreamFactory() = default;

    /// Remembers the service that a response's "Alternate-Protocol" header offers ("443:npn-h2", "p=0.5"), or forgets the
    /// one before when there is anything wrong with it.
    void ProcessAlternateProtocolHeader(const std::weak_ptr<HttpServerProperties>& properties, const std::vector<std::string>& values,
                                        const HostPortPair& server, const HttpNetworkSession& session) const;

    /// The URL with the host and port to which the rules send the endpoint, if they do.
    QURL RewriteURLForHostMapping(const QURL& url, HostPortPair& endpoint) const;

protected:
    virtual const HostMappingRules* GetHostMappingRules() const = 0;  // null for none
};

}  // namespace net

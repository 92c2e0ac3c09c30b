#pragma once
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "net/base/host_port_pair.h"
#include "net/http/http_server_properties.h"
#include "net/url/qurl.h"

namespace net {

/// Finds streams for requests. Here is what all factories do with a server's hints and with mapped hosts.
class HttpStreamFactory {
public:
    virtual ~HttpStreamFactory() = default;

    /// Remembers the service that a response's "Alternate-Protocol" header offers ("443:npn-h2", "p=0.5"), or forgets the
    /// one before when there is anything wrong with it.
    void ProcessAlternateProtocolHeader(const std::weak_ptr<HttpServerProperties>& properties, const std::vector<std::string>& values,
                                        const HostPortPair& server, const std::set<AlternateProtocol>& enabled) const;

    /// The URL with the host and port to which the rules send the endpoint, if they do.
    QURL RewriteURLForHostMapping(const QURL& url, HostPortPair& endpoint) const;

protected:
    virtual const HostMappingRules* GetHostMappingRules() const = 0;  // null for none
};

}  // namespace net

#pragma once
#include "net/base/host_port_pair.h"

namespace net {

/// One way to a server: through a proxy, or directly. A value.
class ProxyServer {
public:
    /// Single bits, so that a set of them is a mask.
    enum Scheme {
        SCHEME_INVALID = 1,
        SCHEME_DIRECT = 2,
        SCHEME_HTTP = 4,
        SCHEME_SOCKS4 = 8,
        SCHEME_SOCKS5 = 16,
        SCHEME_HTTPS = 32,
        SCHEME_QUIC = 64,
    };

    ProxyServer() = default;                            // not valid
    ProxyServer(Scheme scheme, HostPortPair endpoint);  // the direct and the invalid one keep no endpoint
    static ProxyServer MakeDirect() { return {SCHEME_DIRECT, {}}; }
    /// Reads "[scheme://]host[:port]" and "direct://"; anything else isn't valid.
    static ProxyServer FromURI(std::string_view text, Scheme default_scheme = SCHEME_HTTP);
    static int DefaultPortForScheme(Scheme scheme);  // -1 where there is none

    Scheme scheme() const { return scheme_; }
    bool IsValid() const { return scheme_ != SCHEME_INVALID; }
    bool IsDirect() const { return scheme_ == SCHEME_DIRECT; }
    const HostPortPair& GetHostPortPair() const { return endpoint_; }

    std::string AsURI() const;      // "socks5://a:1080"; HTTP has no prefix
    std::string AsPacItem() const;  // "SOCKS5 a:1080"
    friend bool operator==(const ProxyServer&, const ProxyServer&) = default;

private:
    Scheme scheme_ = SCHEME_INVALID;
    HostPortPair endpoint_;
};

}  // namespace net

#pragma once
#include "net/base/log/net_log.h"
#include "net/proxy/proxy_server.h"

namespace net {

/// A proxy that failed.
struct ProxyRetryInfo {
    TimeTicks bad_until;  // inclusive
    Duration current_delay;
    bool try_while_bad = true;  // after the good ones
    int net_error = 0;
};
using ProxyRetryInfoMap = std::map<std::string, ProxyRetryInfo>;  // by ProxyServer::AsURI

/// Valid proxies, in the order in which to try them. A value.
class ProxyList {
public:
    void SetFromText(std::string_view text);  // "a:1;socks5://b;direct://"; what isn't valid is skipped
    void SetSingle(ProxyServer server);
    void Add(const ProxyServer& server);
    void Clear() { proxies_.clear(); }
    bool IsEmpty() const { return proxies_.empty(); }
    const ProxyServer& First() const;

    void KeepSchemes(int mask);
    /// Those that are still bad go to the end, or out.
    void DemoteBadProxies(const ProxyRetryInfoMap& bad);
    /// Drops the first, which is then bad for five minutes. False when none is left.
    bool FallBack(ProxyRetryInfoMap* bad, int error, const BoundNetLog& net_log);
    /// And the extra ones with it; nobody when the first way is the direct one.
    void MarkFirstBad(ProxyRetryInfoMap* bad, Duration delay, bool try_while_bad, const std::vector<ProxyServer>& extra, int error,
                      const BoundNetLog& net_log) const;
    static void AddToRetryMap(ProxyRetryInfoMap* bad, Duration delay, bool try_while_bad, const ProxyServer& server, int error,
                              const BoundNetLog& net_log);

    std::string PacText() const;  // "PROXY a:80;DIRECT"
    ArrayValue ToValue() const;
    friend bool operator==(const ProxyList&, const ProxyList&) = default;

private:
    std::vector<ProxyServer> proxies_;
};

}  // namespace net

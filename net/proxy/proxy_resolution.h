#pragma once
#include "net/proxy/proxy_list.h"

namespace net {

enum class ProxyConfigSource : int32_t { UNKNOWN, SYSTEM, SYSTEM_FAILED, GCONF, GSETTINGS, KDE, ENV, CUSTOM, TEST };

/// The proxies for one URL, and what trying them has taught. A value; each setter begins anew.
class ProxyResolution {
public:
    ProxyList proxy_list;
    ProxyRetryInfoMap bad_proxies;
    int32_t config_id = 0;
    ProxyConfigSource config_source = ProxyConfigSource::UNKNOWN;
    bool did_bypass_proxy = false;
    bool did_use_pac_script = false;       // or had to wait for the configuration
    TimeTicks resolve_start, resolve_end;  // only then

    void SetProxyList(ProxyList list) {
        *this = {};
        proxy_list = std::move(list);
    }
    void SetProxyListText(std::string_view text) {
        *this = {};
        proxy_list.SetFromText(text);
    }
    void SetDirect() {
        *this = {};
        proxy_list.Add(ProxyServer::MakeDirect());
    }
    void SetDirectWithBypass() {
        SetDirect();
        did_bypass_proxy = true;
    }

    std::string PacText() const { return proxy_list.PacText(); }
    bool FallBack(int error, const BoundNetLog& net_log) { return proxy_list.FallBack(&bad_proxies, error, net_log); }
    void DemoteBadProxies(const ProxyRetryInfoMap& bad) { proxy_list.DemoteBadProxies(bad); }
};

}  // namespace net

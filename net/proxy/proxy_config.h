#pragma once
#include "net/proxy/proxy_bypass_list.h"
#include "net/proxy/proxy_resolution.h"

namespace net {

/// How proxies are chosen: by a script that is discovered or named, else by rules. A value; the default is "always directly".
struct ProxyConfig {
    struct Rules {
        enum Type { NO_RULES, SINGLE_PROXY, PROXY_PER_SCHEME };
        ProxyBypassList bypass_list;
        bool reverse_bypass = false;  // the list names those that do take the proxies
        Type type = NO_RULES;
        ProxyList single_proxy, http, https, ftp, fallback;

        void Apply(const QURL& url, ProxyResolution* result) const;
        friend bool operator==(const Rules&, const Rules&) = default;
    };

    bool auto_detect = false;
    QURL pac_url;
    bool pac_mandatory = false;  // without the script's answer, a request fails
    Rules rules;
    ProxyConfigSource source = ProxyConfigSource::UNKNOWN;
    int32_t id = 0;  // given by the ProxyService

    bool Equals(const ProxyConfig& other) const;  // whatever their source and id
    bool HasAutomaticSettings() const { return auto_detect || pac_url.IsValid(); }
    void ClearAutomaticSettings();
    DictValue ToLogValue() const;
};

enum class ConfigAvailability { PENDING, VALID, UNSET };

class ProxyConfigObserver {
public:
    virtual ~ProxyConfigObserver() = default;
    virtual void OnProxyConfigChanged(const ProxyConfig& config, ConfigAvailability availability) = 0;
};

/// Where configurations come from. Lives on the network thread.
class ProxyConfigService {
public:
    virtual ~ProxyConfigService() = default;
    virtual void AddObserver(ProxyConfigObserver* observer) = 0;
    virtual void RemoveObserver(ProxyConfigObserver* observer) = 0;
    virtual ConfigAvailability LatestConfig(ProxyConfig* config) = 0;  // after PENDING, the observers will hear
    virtual void PollIfDue() {}                                        // the network is being used
};

}  // namespace net

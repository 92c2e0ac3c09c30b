/*
 * Translates the phone's proxy settings into a ProxyConfig and lets the platform evaluate proxy
 * scripts. Both ways read the platform's dictionaries through ProxyFromSettingsDictionary, each
 * with its own keys. Evaluating a script blocks, so SystemResolverFactory supplies the factory for
 * its worker threads, and Abort is the way to end a call that is under way.
 */
#include "net/proxy/system_proxy.h"

#include "platform/proxy/proxy_auto_configuration.h"
#include "platform/proxy/proxy_settings.h"

namespace net {
namespace {

// Direct and invalid schemes need no host, so the dictionary is not consulted for them. A missing
// host gives a default ProxyServer and a warning; a missing port gives the scheme's default, such
// as 80 for HTTP.
ProxyServer ProxyFromSettingsDictionary(ProxyServer::Scheme scheme, const dulm::Value& settings, const char* host_key,
                                        const char* port_key) {
    if (scheme == ProxyServer::SCHEME_DIRECT || scheme == ProxyServer::SCHEME_INVALID) return {scheme, {}};
    const auto* host = settings[host_key].getIf<std::string>();
    if (!host) {
        LogWarning(std::string("Could not find expected key ") + host_key + " in the proxy dictionary");
        return {};
    }
    const auto* port = settings[port_key].getIf<dulm::Number>();
    return {scheme, {*host, uint16_t(port ? port->int64() : ProxyServer::DefaultPortForScheme(scheme))}};
}

// A missing key or a value that is not a number counts as off.
bool IsProxySettingOn(const dulm::Value& value) { return value.getIf<dulm::Number>() && value.int64() != 0; }

ProxyServer::Scheme ProxySchemeOfSystemType(const std::string& type) {
    if (type == dulm::kCFProxyTypeNone) return ProxyServer::SCHEME_DIRECT;
    // To the phone, "HTTPS" is a plain proxy for secure URLs.
    if (type == dulm::kCFProxyTypeHTTP || type == dulm::kCFProxyTypeHTTPS) return ProxyServer::SCHEME_HTTP;
    return type == dulm::kCFProxyTypeSOCKS ? ProxyServer::SCHEME_SOCKS5 : ProxyServer::SCHEME_INVALID;
}

dulm::NSURL SystemURLForProxyScript(const QURL& url) { return dulm::NSURL::fromString(NSURLTextFromQURL(url).value_or("")); }

/// Blocks.
class SystemPacResolver : public ProxyResolver {
public:
    // Auto-detection needs no script URL. For other types an unusable URL is only remembered here,
    // and each ResolveUrl then fails.
    explicit SystemPacResolver(const PacScriptData& script)
        : is_usable_(script.type == PacScriptData::AUTO_DETECT || SystemURLForProxyScript(script.url)),
          script_(SystemURLForProxyScript(script.url)) {}

    // Finishes before it returns, so the callback and the request handle stay unused.
    int ResolveUrl(const QURL& url, ProxyResolution* result, CompletionCallback, Request**, const BoundNetLog&) override {
        const dulm::NSURL asked = SystemURLForProxyScript(url);
        if (!asked || !is_usable_) return ERR_FAILED;
        const auto entries = script_.proxiesForURL(asked);
        if (!entries) return ERR_FAILED;
        ProxyList list;
        for (const dulm::Dictionary& one : *entries) {
            const dulm::Value entry = one;
            const auto scheme = ProxySchemeOfSystemType(entry[dulm::kCFProxyTypeKey].string());
            list.Add(ProxyFromSettingsDictionary(scheme, entry, dulm::kCFProxyHostNameKey, dulm::kCFProxyPortNumberKey));
        }
        // With no entries the call still succeeds and leaves the result as the caller passed it.
        if (!list.IsEmpty()) result->SetProxyList(std::move(list));
        return OK;
    }

    // ResolveUrl holds its own thread, so this has to be called from another one.
    void Abort() override { script_.abort(); }

private:
    const bool is_usable_;
    dulm::ProxyAutoConfiguration script_;
};

class SystemPacResolverFactory : public ProxyResolverFactory {
public:
    SystemPacResolverFactory() : ProxyResolverFactory(/*expects_pac_bytes=*/false) {}
    int CreateResolver(const PacScriptData& script, std::unique_ptr<ProxyResolver>* resolver, CompletionCallback,
                       std::unique_ptr<Request>*) override {
        *resolver = std::make_unique<SystemPacResolver>(script);
        return OK;
    }
};

}  // namespace

// The script is read first, so the early returns below keep its URL: with the HTTP proxy switched
// off, the config still carries pac_url. Rules are set only for a valid server.
ProxyConfig ReadSystemProxyConfig() {
    const dulm::Value settings = dulm::CFNetworkCopySystemProxySettings();
    ProxyConfig config;
    config.source = ProxyConfigSource::SYSTEM;
    const auto* script_url = settings[dulm::kCFNetworkProxiesProxyAutoConfigURLString].getIf<std::string>();
    if (script_url && IsProxySettingOn(settings[dulm::kCFNetworkProxiesProxyAutoConfigEnable]))
        config.pac_url = QURL::FromText(*script_url);
    if (!IsProxySettingOn(settings[dulm::kCFNetworkProxiesHTTPEnable])) return config;
    const ProxyServer server =
        ProxyFromSettingsDictionary(ProxyServer::SCHEME_HTTP, settings, dulm::kCFNetworkProxiesHTTPProxy, dulm::kCFNetworkProxiesHTTPPort);
    if (!server.IsValid()) return config;
    config.rules.type = ProxyConfig::Rules::PROXY_PER_SCHEME;
    config.rules.http.SetSingle(server);
    config.rules.https.SetSingle(server);
    return config;
}

std::unique_ptr<ProxyResolverFactory> SystemResolverFactory::CreatePerThreadFactory() {
    return std::make_unique<SystemPacResolverFactory>();
}

}  // namespace net

/*
 * Builds the proxy settings from the process's environment. The script's address and the HTTP
 * proxy are looked for separately, so both can be present, and in each search the first usable
 * variable ends it.
 */
#include "platform/proxy/proxy_settings.h"

#include "platform/base/text.h"
#include "platform/dispatch/process.h"
#include "platform/system/process_info.h"
#include "platform/url/url.h"

namespace dulm {

Dictionary CFNetworkCopySystemProxySettings() {
    Dictionary settings;
    if (Process::current().engine.simulated()) return settings;
    for (const char* name : {"auto_proxy", "AUTO_PROXY"}) {
        const std::string text = environmentVariable(name).value_or("");
        if (text.empty()) continue;
        settings[kCFNetworkProxiesProxyAutoConfigEnable] = 1;
        settings[kCFNetworkProxiesProxyAutoConfigURLString] = text;
        break;
    }
    for (const char* name : {"http_proxy", "HTTP_PROXY", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"}) {
        const std::string text = environmentVariable(name).value_or("");
        const NSURL url = NSURL::fromString(text.find("://") == std::string::npos ? "http://" + text : text);
        if (!url || url.host().empty() || !equalIgnoringAsciiCase(url.scheme(), "http")) continue;
        settings[kCFNetworkProxiesHTTPEnable] = 1;
        settings[kCFNetworkProxiesHTTPProxy] = url.host();
        if (url.port()) settings[kCFNetworkProxiesHTTPPort] = *url.port();
        break;
    }
    return settings;
}

}  // namespace dulm

#pragma once
#include "platform/dispatch/lock.h"
#include "platform/script/script_context.h"
#include "platform/url/url.h"

namespace dulm {

inline constexpr const char* kCFProxyTypeKey = "kCFProxyTypeKey";
inline constexpr const char* kCFProxyHostNameKey = "kCFProxyHostNameKey";
inline constexpr const char* kCFProxyPortNumberKey = "kCFProxyPortNumberKey";
inline constexpr const char* kCFProxyTypeNone = "kCFProxyTypeNone";
inline constexpr const char* kCFProxyTypeHTTP = "kCFProxyTypeHTTP";
inline constexpr const char* kCFProxyTypeHTTPS = "kCFProxyTypeHTTPS";
inline constexpr const char* kCFProxyTypeSOCKS = "kCFProxyTypeSOCKS";

inline constexpr const char* discoveredProxyScriptURL = "http://wpad/wpad.dat";

/// Fetches a proxy auto-configuration (PAC) script and asks it which proxies lead to a URL. It waits, so it lives on a thread of its own.
class ProxyAutoConfiguration {
public:
    /// Without a URL, the script that the local network offers.
    explicit ProxyAutoConfiguration(NSURL scriptURL);

    /// In the order in which to try them: each with its type, and perhaps host and port.
    Result<std::vector<Dictionary>> proxiesForURL(const NSURL& url);
    /// From any thread: what is being asked, and all that is asked later, fails soon.
    void abort();

private:
    struct Waiting;
    struct Download;
    Result<> load();
    Result<> evaluate(ScriptContext& script, const std::string& text);
    Result<std::string> fetch();
    Value addressOfHost(const std::string& host);

    const NSURL scriptURL_;
    const std::shared_ptr<Waiting> waiting_;
    std::unique_ptr<ScriptContext> script_;
    Result<> loaded_;
    std::optional<Duration> loadAgainAt_;
};

}  // namespace dulm

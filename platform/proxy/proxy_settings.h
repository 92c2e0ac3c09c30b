#pragma once
#include "platform/base/value.h"

namespace dulm {

inline constexpr const char* kCFNetworkProxiesHTTPEnable = "HTTPEnable";
inline constexpr const char* kCFNetworkProxiesHTTPProxy = "HTTPProxy";
inline constexpr const char* kCFNetworkProxiesHTTPPort = "HTTPPort";
inline constexpr const char* kCFNetworkProxiesProxyAutoConfigEnable = "ProxyAutoConfigEnable";
inline constexpr const char* kCFNetworkProxiesProxyAutoConfigURLString = "ProxyAutoConfigURLString";

/// The proxy that the phone's owner has set. Here that is the environment: the first HTTP proxy among `http_proxy`, `https_proxy` and
/// `all_proxy`, and a script's address in `auto_proxy`, each also in capitals. A simulated phone has none. For any thread.
Dictionary CFNetworkCopySystemProxySettings();

}  // namespace dulm

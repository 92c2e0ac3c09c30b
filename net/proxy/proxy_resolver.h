#pragma once
#include "net/base/load_states.h"
#include "net/base/net_errors.h"
#include "net/proxy/proxy_resolution.h"
#include "net/url/qurl.h"

namespace net {

/// What a resolver is made from: a proxy auto-configuration (PAC) script, or where to find it. A value.
struct PacScriptData {
    enum Type { SCRIPT_CONTENTS, SCRIPT_URL, AUTO_DETECT };
    Type type = AUTO_DETECT;
    QURL url;
    std::u16string utf16;

    static PacScriptData FromUTF16(std::u16string text) { return {SCRIPT_CONTENTS, {}, std::move(text)}; }
    static PacScriptData FromURL(QURL url) { return {SCRIPT_URL, std::move(url), {}}; }
    static PacScriptData ForAutoDetect() { return {}; }
    friend bool operator==(const PacScriptData&, const PacScriptData&) = default;
};

/// Asks a script for the proxies of a URL. When it dies, requests that still wait are never answered.
class ProxyResolver {
public:
    /// Stands for a request until it is answered or cancelled.
    struct Request {};

    virtual ~ProxyResolver() = default;
    /// After ERR_IO_PENDING the callback tells, and may destroy the resolver. `request` may be null.
    virtual int ResolveUrl(const QURL& url, ProxyResolution* result, CompletionCallback callback, Request** request,
                           const BoundNetLog& net_log) = 0;
    virtual void CancelResolve(Request*) {}
    virtual LoadState GetLoadState(Request*) const { return LoadState::IDLE; }
    /// For one that blocks, from another thread: it is about to be destroyed, and must stop waiting.
    virtual void Abort() {}
};

class ProxyResolverFactory {
public:
    /// A resolver that is being made; destroying this cancels it.
    struct Request {
        virtual ~Request() = default;
    };

    explicit ProxyResolverFactory(bool expects_pac_bytes) : expects_pac_bytes(expects_pac_bytes) {}
    virtual ~ProxyResolverFactory() = default;
    /// After ERR_IO_PENDING the callback tells.
    virtual int CreateResolver(const PacScriptData& script, std::unique_ptr<ProxyResolver>* resolver, CompletionCallback callback,
                               std::unique_ptr<Request>* request) = 0;

    const bool expects_pac_bytes;  // else its resolvers fetch the script themselves
};

}  // namespace net

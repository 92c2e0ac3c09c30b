#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "net/base/net_errors.h"

namespace net {

class FilePath;
class HttpRequestHeaders;
class HttpResponseHeaders;
class ProxyResolution;
class ProxyServer;
class ProxyService;
class QURL;
class URLRequest;
struct AuthChallengeInfo;
struct AuthCredentials;
struct CanonicalCookie;
struct CookieAccessOptions;

/// Lets the application watch, change, delay or cancel requests: it overrides the hooks, and the stack calls the public operations. A
/// hook with a callback may answer ERR_IO_PENDING and tell its result later. Hooks and callbacks run on the network thread. A hook must not
/// destroy the request that it is called for.
class NetworkDelegate {
public:
    virtual ~NetworkDelegate() = default;

    int OnBeforeURLRequest(URLRequest* request, const CompletionCallback& callback, QURL* redirect_url) {
        return BeforeRequest(request, callback, redirect_url);
    }
    void RunResolveProxyHook(const QURL& url, int load_flags, const ProxyService& service, ProxyResolution* result) {
        ResolveProxy(url, load_flags, service, result);
    }
    void RunProxyFallbackHook(const ProxyServer& bad_proxy, int error) { ProxyFallback(bad_proxy, error); }
    int RunBeforeSendHeadersHook(URLRequest* request, const CompletionCallback& callback, HttpRequestHeaders* headers) {
        return BeforeSendHeaders(request, callback, headers);
    }
    void RunProxyHeadersHook(URLRequest* request, const ProxyResolution& proxies, HttpRequestHeaders* headers) {
        BeforeSendProxyHeaders(request, proxies, headers);
    }
    void RunSendHeadersHook(URLRequest* request, const HttpRequestHeaders& headers) { SendHeaders(request, headers); }
    int RunHeadersReceivedHook(URLRequest* request, const CompletionCallback& callback, const HttpResponseHeaders* received,
                               std::shared_ptr<HttpResponseHeaders>* replacement, QURL* allowed_unsafe_redirect) {
        return HeadersReceived(request, callback, received, replacement, allowed_unsafe_redirect);
    }
    void RunBeforeRedirectHook(URLRequest* request, const QURL& new_location) { BeforeRedirect(request, new_location); }
    void RunResponseStartedHook(URLRequest* request) { ResponseStarted(request); }
    void RunBytesReadHook(const URLRequest& request, int32_t count) { RawBytesRead(request, count); }
    void OnCompleted(URLRequest* request, bool started) { Completed(request, started); }
    void RunRequestDestroyedHook(URLRequest* request) { RequestDestroyed(request); }

    enum class AuthVerdict { kNoAction, kSetCredentials, kCancel, kPending };  // without an action, the request's own delegate is asked
    using AuthCallback = std::function<void(AuthVerdict)>;
    AuthVerdict RunAuthRequiredHook(URLRequest* request, const AuthChallengeInfo& challenge, const AuthCallback& callback,
                                    AuthCredentials* credentials) {
        return AuthRequired(request, challenge, callback, credentials);
    }

    virtual bool MayReadCookies(const URLRequest&, const std::vector<CanonicalCookie>&) { return true; }
    virtual bool MayStoreCookie(const URLRequest&, const std::string& /*line*/, const CookieAccessOptions&) { return true; }
    virtual bool MayAccessFile(const URLRequest&, const FilePath&) { return false; }
    virtual bool MayUsePrivacyMode(const QURL&, const QURL& /*first_party*/) { return false; }
    virtual bool StrictFirstPartyCookiesEnabled() { return false; }
    /// Of a request whose referrer its policy doesn't let out. Otherwise it goes on without.
    virtual bool MustCancelForReferrer(const URLRequest&, const QURL& /*target*/, const QURL& /*referrer*/) { return false; }

private:
    // In the order in which a request meets them.
    virtual int BeforeRequest(URLRequest*, const CompletionCallback&, QURL* /*redirect_url*/) { return OK; }
    virtual void ResolveProxy(const QURL&, int /*load_flags*/, const ProxyService&, ProxyResolution* /*to_rewrite*/) {}
    virtual void ProxyFallback(const ProxyServer& /*newly_bad*/, int /*error*/) {}
    virtual int BeforeSendHeaders(URLRequest*, const CompletionCallback&, HttpRequestHeaders*) { return OK; }
    virtual void BeforeSendProxyHeaders(URLRequest*, const ProxyResolution&, HttpRequestHeaders*) {}
    virtual void SendHeaders(URLRequest*, const HttpRequestHeaders& /*as_sent*/) {}
    virtual int HeadersReceived(URLRequest*, const CompletionCallback&, const HttpResponseHeaders* /*received*/,
                                std::shared_ptr<HttpResponseHeaders>* /*replacement*/, QURL* /*allowed_unsafe_redirect*/) {
        return OK;
    }
    virtual void BeforeRedirect(URLRequest*, const QURL& /*new_location*/) {}
    virtual void ResponseStarted(URLRequest*) {}
    virtual void RawBytesRead(const URLRequest&, int32_t /*count*/) {}
    virtual void Completed(URLRequest*, bool /*had_a_job*/) {}  // once
    virtual void RequestDestroyed(URLRequest*) {}
    virtual AuthVerdict AuthRequired(URLRequest*, const AuthChallengeInfo&, const AuthCallback&, AuthCredentials*) {
        return AuthVerdict::kNoAction;
    }
};

}  // namespace net

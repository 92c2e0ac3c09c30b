#pragma once
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "net/url/qurl.h"

namespace net {

class NetworkDelegate;
class URLRequest;
class URLRequestJob;

/// Makes the jobs of one context, except those for "http" and "https". Lives on the network thread.
class RequestJobFactory {
public:
    virtual ~RequestJobFactory() = default;

    // Null where it has nothing to offer.
    virtual std::shared_ptr<URLRequestJob> JobForScheme(const std::string& scheme, URLRequest* request, NetworkDelegate* delegate) = 0;
    /// A job that takes over instead of following a redirect, or of the response that has begun.
    virtual std::shared_ptr<URLRequestJob> InterceptRedirect(URLRequest* request, NetworkDelegate* delegate, const QURL& location) = 0;
    virtual std::shared_ptr<URLRequestJob> InterceptResponse(URLRequest* request, NetworkDelegate* delegate) = 0;

    virtual bool HandlesScheme(const std::string& scheme) const = 0;
    virtual bool HandlesURL(const QURL& url) const = 0;
    virtual bool AllowsRedirectTarget(const QURL& location) const = 0;
};

/// Serves the URLs of one scheme.
class SchemeHandler {
public:
    virtual ~SchemeHandler() = default;
    virtual std::shared_ptr<URLRequestJob> CreateJobFor(URLRequest* request, NetworkDelegate* delegate) = 0;
    /// Whether a server may send a request there.
    virtual bool AllowsRedirectTarget(const QURL& location) const = 0;
};

/// Asks the handler of the URL's scheme.
class SchemeJobFactory : public RequestJobFactory {
public:
    /// Null takes the handler away. False when there already is one, or none to take away.
    bool SetSchemeHandler(const std::string& scheme, std::unique_ptr<SchemeHandler> handler);

    std::shared_ptr<URLRequestJob> JobForScheme(const std::string& scheme, URLRequest* request, NetworkDelegate* delegate) override;
    std::shared_ptr<URLRequestJob> InterceptRedirect(URLRequest*, NetworkDelegate*, const QURL&) override { return nullptr; }
    std::shared_ptr<URLRequestJob> InterceptResponse(URLRequest*, NetworkDelegate*) override { return nullptr; }
    bool HandlesScheme(const std::string& scheme) const override;
    bool HandlesURL(const QURL& url) const override;
    bool AllowsRedirectTarget(const QURL& location) const override;

private:
    std::map<std::string, std::unique_ptr<SchemeHandler>> handlers_;
};

/// Chooses the job of a request by its URL's scheme. A request that can't be served gets one that fails.
struct RequestJobRouter {
    static std::shared_ptr<URLRequestJob> JobFor(URLRequest* request, NetworkDelegate* delegate);  // never null
    // Null where nobody takes over.
    static std::shared_ptr<URLRequestJob> InterceptRedirect(URLRequest* request, NetworkDelegate* delegate, const QURL& location);
    static std::shared_ptr<URLRequestJob> InterceptResponse(URLRequest* request, NetworkDelegate* delegate);
    static bool IsBuiltInScheme(std::string_view scheme);
};

}  // namespace net

#pragma once
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/dispatch/process.h"
#include "platform/storage/input_stream.h"
#include "platform/url/credential.h"

namespace dulm {

/// One request to one server, ready to be sent: no redirects, no cookies, no second tries.
struct ExchangeRequest {
    std::string method;
    NSURL url;
    HTTPHeaderFields fields;
    /// From the beginning each time; null when that can't be done again. No function: there is no body.
    std::function<std::shared_ptr<NSInputStream>()> openBody;
    int64_t bodyLength = -1;             // -1: not known
    std::shared_ptr<SecTrust> accepted;  // somebody trusts this certificate, whatever the check says
    std::shared_ptr<NSURLCredential> credential, proxyCredential;
    std::string authenticationMethod;  // for the credential
};

struct ExchangeHead {
    int status = 0;
    std::string version;                                      // "HTTP/1.1"
    std::vector<std::pair<std::string, std::string>> fields;  // each line
};

/// Hears how an exchange goes, on the loading queue: at most one head, then bytes, then exactly one end.
class ExchangeListener {
public:
    virtual ~ExchangeListener() = default;
    virtual void exchangeBegan() = 0;  // after it had to wait for others
    virtual void exchangeSent(int64_t bytes) = 0;
    virtual void exchangeGotHead(ExchangeHead head) = 0;
    virtual void exchangeGotBytes(std::string_view bytes) = 0;
    /// `untrusted` is the certificate for which the exchange was given up.
    virtual void exchangeEnded(const NSError& error, const std::shared_ptr<SecTrust>& untrusted) = 0;
};

/// One that is under way.
class Exchange : public NSObject {
public:
    virtual void cancel() = 0;                        // the listener hears nothing more
    virtual bool isWaiting() const { return false; }  // until others with the same server are over
    virtual void setPaused(bool paused) = 0;          // while paused, hardly any more bytes arrive
};

/// The way to the network: the real one, or in tests a server that does as it is told. Lives on the loading queue.
class URLTransport : public NSObject {
public:
    virtual std::shared_ptr<Exchange> begin(ExchangeRequest request, std::weak_ptr<ExchangeListener> listener) = 0;
};

/// What all loading of URLs in this process has in common.
class URLLoading : public NSObject {
public:
    static URLLoading& current() { return shared<URLLoading>(); }
    URLLoading();
    Duration now() const { return Process::current().engine.now(); }
    const QueueRef queue;
    /// Before the first load. In the simulation there is none until a test sets it, and the phone is offline.
    std::shared_ptr<URLTransport> transport;
};

}  // namespace dulm

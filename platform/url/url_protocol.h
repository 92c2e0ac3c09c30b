#pragma once
#include "platform/dispatch/process.h"
#include "platform/url/request.h"

namespace dulm {

class NSURLProtocol;

/// What a protocol object reports to: whoever loads the URL. Any thread may call it.
class NSURLProtocolClient {
public:
    virtual ~NSURLProtocolClient() = default;
    virtual void wasRedirectedToRequest(const std::shared_ptr<NSURLRequest>& request,
                                        const std::shared_ptr<NSHTTPURLResponse>& response) = 0;
    virtual void didSendBody(int64_t sent, int64_t expected) = 0;  // so much of the request's body by now
    virtual void didReceiveResponse(const std::shared_ptr<NSURLResponse>& response) = 0;
    virtual void didLoadData(const Data& data) = 0;
    virtual void didFinishLoading() = 0;
    virtual void didFailWithError(const NSError& error) = 0;
};

/// A class of protocol objects, as a value.
struct NSURLProtocolClass {
    Class type;
    std::function<bool(NSURLRequest&)> canInitWithRequest;
    std::function<std::shared_ptr<NSURLProtocol>(std::shared_ptr<NSURLRequest>, std::weak_ptr<NSURLProtocolClient>)> make;
};

/// Loads one request in a way of its own. A derived class has a static `canInitWithRequest(NSURLRequest&)` and a
/// constructor like this one's. It is made, started and stopped on a thread with a run loop. What it says after a redirect or an end counts
/// for nothing.
class NSURLProtocol : public NSObject {
public:
    NSURLProtocol(std::shared_ptr<NSURLRequest> request, std::weak_ptr<NSURLProtocolClient> client)
        : request(std::move(request)), client_(std::move(client)) {}
    virtual void startLoading() = 0;
    virtual void stopLoading() = 0;
    /// Its client has more than it can pass on, or has room again. Who can hold data back does so; all else goes on.
    virtual void setPaused(bool /* paused */) {}

    const std::shared_ptr<NSURLRequest> request;
    std::shared_ptr<NSURLProtocolClient> client() const { return client_.lock(); }  // null when nobody wants it any more

    template <class T>
    static NSURLProtocolClass classOf() {
        return {typeid(T), &T::canInitWithRequest, [](auto request, auto client) -> std::shared_ptr<NSURLProtocol> {
                    return dulm::make<T>(std::move(request), std::move(client));
                }};
    }

    // The classes that serve connections and web views. The one registered last is asked first, and each may decline.
    static void registerClass(const NSURLProtocolClass& protocolClass);
    static void unregisterClass(Class type);
    static std::vector<NSURLProtocolClass> registeredClasses();  // in the order of asking

private:
    const std::weak_ptr<NSURLProtocolClient> client_;
};

}  // namespace dulm

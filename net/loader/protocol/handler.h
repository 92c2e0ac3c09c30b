#pragma once
#include "net/loader/protocol/policy.h"
#include "platform/url/url_protocol.h"

namespace net {

class HttpProtocolHandlerCore;
class YKDHTTPProtocolHandlerProxy;

/// Brings a request of the phone's URL loading to the network stack. Lives where the loader wants it: on its client thread.
class YKDHTTPProtocolHandler : public dulm::NSURLProtocol {
public:
    YKDHTTPProtocolHandler(std::shared_ptr<dulm::NSURLRequest> request, std::weak_ptr<dulm::NSURLProtocolClient> client);
    static bool canInitWithRequest(dulm::NSURLRequest& request);

    void startLoading() override;
    void stopLoading() override;

protected:
    const std::shared_ptr<YKDHTTPProtocolHandlerProxy>& getProtocolHandlerProxy();
    void cancelRequest();

private:
    const std::shared_ptr<URLRequestContextGetter> context_getter_;
    const std::shared_ptr<HttpProtocolHandlerCore> core_;
    std::shared_ptr<YKDHTTPProtocolHandlerProxy> proxy_;
};

/// The one that is registered. A stop only pauses it: whoever starts it again hears the rest. What is under way is cancelled when it dies.
class YKDPauseableHTTPProtocolHandler : public YKDHTTPProtocolHandler {
public:
    using YKDHTTPProtocolHandler::YKDHTTPProtocolHandler;
    ~YKDPauseableHTTPProtocolHandler() override;

    void startLoading() override;
    void stopLoading() override;
    void setPaused(bool paused) override;

private:
    bool is_started_ = false;
};

}  // namespace net

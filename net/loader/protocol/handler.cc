/*
 * Carries a load's start, pause and cancel from the loader's client thread to a core that works on
 * the network thread. Start and cancel go through one task runner, and the posted closures own the
 * core, so it may outlive its handler. News comes back through a proxy that is made when first
 * asked for. The pauseable handler pauses where the base class stops, and leaves cancelling to its
 * destructor.
 */
#include "net/loader/protocol/handler.h"

#include "net/loader/protocol/client_thread_proxy.h"
#include "net/loader/protocol/core.h"
#include "platform/url/url_error.h"

namespace net {

YKDHTTPProtocolHandler::YKDHTTPProtocolHandler(std::shared_ptr<dulm::NSURLRequest> request, std::weak_ptr<dulm::NSURLProtocolClient> client)
    : NSURLProtocol(std::move(request), std::move(client)),
      context_getter_(PublishedProtocolHandlerPolicy()->DefaultContextGetter()),
      core_(HttpProtocolHandlerCore::Create(*this->request, context_getter_)) {}

// False until a policy is published; the constructor dereferences the policy unchecked and so
// needs one in place.
bool YKDHTTPProtocolHandler::canInitWithRequest(dulm::NSURLRequest& request) {
    const auto policy = PublishedProtocolHandlerPolicy();
    return policy && policy->MayHandle(request);
}

const std::shared_ptr<YKDHTTPProtocolHandlerProxy>& YKDHTTPProtocolHandler::getProtocolHandlerProxy() {
    if (!proxy_) proxy_ = std::make_shared<YKDHTTPProtocolHandlerProxy>(dulm::weak(this), request->URL);
    return proxy_;
}

void YKDHTTPProtocolHandler::startLoading() {
    if (!ProtocolHandlerPolicy::IsSchemeSupported(*request)) {
        if (const auto hearing = client()) hearing->didFailWithError(dulm::urlError(dulm::NSURLErrorUnsupportedURL, request->URL));
        return;
    }
    context_getter_->NetworkTaskRunner()->PostTask([core = core_, proxy = getProtocolHandlerProxy()] { core->Start(proxy); });
}

void YKDHTTPProtocolHandler::cancelRequest() {
    context_getter_->NetworkTaskRunner()->PostTask([core = core_] { core->Cancel(); });
    // Invalidated at once, without waiting for the posted cancel to run.
    if (proxy_) proxy_->invalidate();
}

void YKDHTTPProtocolHandler::stopLoading() {
    cancelRequest();
    proxy_ = nullptr;
}

YKDPauseableHTTPProtocolHandler::~YKDPauseableHTTPProtocolHandler() { cancelRequest(); }

void YKDPauseableHTTPProtocolHandler::startLoading() {
    // The old value decides: only the first start goes to the base class, later ones resume the
    // proxy.
    if (std::exchange(is_started_, true)) return getProtocolHandlerProxy()->resume();
    YKDHTTPProtocolHandler::startLoading();
}

void YKDPauseableHTTPProtocolHandler::stopLoading() { getProtocolHandlerProxy()->pause(); }

void YKDPauseableHTTPProtocolHandler::setPaused(bool paused) {
    paused ? getProtocolHandlerProxy()->pause() : getProtocolHandlerProxy()->resume();
}

}  // namespace net

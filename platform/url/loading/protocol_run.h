#pragma once
#include "platform/url/url_protocol.h"

namespace dulm {

/// One protocol object at work for a load. The object lives on a thread with a run loop, where connections of its own can reach it; the
/// load hears of it on the loading queue, where this lives. Once it has redirected, ended or been cancelled, nobody listens to it any more.
/// When the process ends first, the object is released without being stopped, on the thread that ends it.
class ProtocolRun : public NSObject, public NSURLProtocolClient {
public:
    ProtocolRun(NSURLProtocolClass protocolClass, std::shared_ptr<NSURLRequest> request, std::weak_ptr<NSURLProtocolClient> load)
        : class_(std::move(protocolClass)), request_(std::move(request)), load_(std::move(load)) {}

    void start();
    void setPaused(bool paused);
    void cancel();

private:
    void wasRedirectedToRequest(const std::shared_ptr<NSURLRequest>& request, const std::shared_ptr<NSHTTPURLResponse>& response) override;
    void didSendBody(int64_t sent, int64_t expected) override;
    void didReceiveResponse(const std::shared_ptr<NSURLResponse>& response) override;
    void didLoadData(const Data& data) override;
    void didFinishLoading() override;
    void didFailWithError(const NSError& error) override;

    enum Word { NotTheLast, TheLast };
    void pass(Word word, std::function<void(NSURLProtocolClient&)> call);

    const NSURLProtocolClass class_;
    const std::shared_ptr<NSURLRequest> request_;
    std::weak_ptr<NSURLProtocolClient> load_;
    std::shared_ptr<NSURLProtocol> protocol_;  // its thread's
};

}  // namespace dulm

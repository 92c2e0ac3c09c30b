#pragma once
#include "net/loader/clients/network_client.h"
#include "net/loader/webp_decoder.h"
#include "net/runtime/task_runner.h"

namespace net {

/// Tells servers that WebP pictures are welcome, and turns those that come into pictures that the phone can show. Such a response is held
/// back until the whole picture is there.
class WebPNetworkClient : public YKDForwardingNetworkClient {
public:
    explicit WebPNetworkClient(std::shared_ptr<TaskRunner> decoding) : decoding_(std::move(decoding)) {}

    void didCreateNativeRequest(URLRequest* request) override;
    void didReceiveResponse(const std::shared_ptr<dulm::NSURLResponse>& response) override;
    void didLoadData(const dulm::Data& data) override;
    void didFinishLoading() override;
    void didFailWithNSErrorCode(int64_t system_code, int net_error) override;

private:
    class Picture;
    const std::shared_ptr<TaskRunner> decoding_;
    bool asks_for_body_ = true;
    std::shared_ptr<Picture> picture_;  // while the response is one
    std::shared_ptr<webp_transcode::WebpDecoder> decoder_;
};

class WebPNetworkClientFactory : public YKDForwardingNetworkClientFactory {
public:
    /// Pictures are decoded on the runner, one piece after the other.
    explicit WebPNetworkClientFactory(std::shared_ptr<TaskRunner> decoding) : decoding_(std::move(decoding)) {}
    Client clientHandlingAnyRequest() override { return std::make_shared<WebPNetworkClient>(decoding_); }
    std::type_index clientClass() const override { return typeid(WebPNetworkClient); }

private:
    const std::shared_ptr<TaskRunner> decoding_;
};

}  // namespace net

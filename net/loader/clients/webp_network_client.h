#pragma once
#include "net/loader/clients/network_client.h"
#include "net/loader/webp_decoder.h"
#include "net/runtime/task_runner.h"

namespace net {

/// Tells servers that WebP pictures are welcome, and turns those that come into pictures that the phone can show. Such a response is held
/// back until the whole picture is there. Made by its factory only.
class WebPNetworkClient : public YKDForwardingNetworkClient, public std::enable_shared_from_this<WebPNetworkClient> {
public:
    /// Pictures on their way, which nobody else counts while they are held back. Those of one factory; the network thread's.
    using Running = std::vector<WebPNetworkClient*>;

    WebPNetworkClient(std::shared_ptr<TaskRunner> decoding, std::shared_ptr<Running> running)
        : decoding_(std::move(decoding)), running_(std::move(running)) {}
    ~WebPNetworkClient() override { std::erase(*running_, this); }

    void didCreateNativeRequest(URLRequest* request) override;
    void didReceiveResponse(const std::shared_ptr<dulm::NSURLResponse>& response) override;
    void didLoadData(const dulm::Data& data) override;
    void didFinishLoading() override;
    void didFailWithNSErrorCode(int64_t system_code, int net_error) override;

private:
    void MakeRoom();
    void Decode();
    void PictureCame(const std::optional<webp_transcode::TranscodedPicture>& picture);
    void Refuse();
    void Release();

    const std::shared_ptr<TaskRunner> decoding_;
    const std::shared_ptr<Running> running_;
    std::shared_ptr<dulm::NSURLResponse> held_back_;  // while it is one with a picture
    std::shared_ptr<std::string> file_;               // of the running ones; ours alone, so that it goes with the load
    bool is_refused_ = false;
};

class WebPNetworkClientFactory : public YKDForwardingNetworkClientFactory {
public:
    /// Pictures are decoded on the runner, one after the other.
    explicit WebPNetworkClientFactory(std::shared_ptr<TaskRunner> decoding) : decoding_(std::move(decoding)) {}
    Client clientHandlingAnyRequest() override { return std::make_shared<WebPNetworkClient>(decoding_, running_); }
    std::type_index clientClass() const override { return typeid(WebPNetworkClient); }

private:
    const std::shared_ptr<TaskRunner> decoding_;
    const std::shared_ptr<WebPNetworkClient::Running> running_ = std::make_shared<WebPNetworkClient::Running>();
};

}  // namespace net

#include "net/loader/clients/webp_network_client.h"

#include "net/runtime/strings.h"
#include "platform/url/url_error.h"

namespace net {

using namespace webp_transcode;

static const char* const kWebpType = "image/webp";

/// Hears from the decoder, on its thread, and tells the next client on the network thread: once it has told an end, nothing more.
class WebPNetworkClient::Picture : public WebpDecoderSink, public std::enable_shared_from_this<Picture> {
public:
    Picture(std::shared_ptr<YKDNetworkClientProtocol> client, std::shared_ptr<dulm::NSURLResponse> incoming)
        : client_(std::move(client)), incoming_(std::move(incoming)) {}

    void SetImageFeatures(size_t total_size, TranscodedFormat format) override {
        Tell([response = ReplacementResponse(total_size, format)](auto& client) { client.didReceiveResponse(response); });
    }
    void OnDataDecoded(const dulm::Data& data) override {
        Tell([data](auto& client) { client.didLoadData(data); });
    }
    void OnFinishedDecoding(bool success) override {
        runner_->PostTask([self = shared_from_this(), success] {
            if (success)
                self->End([](auto& client) { client.didFinishLoading(); });
            else
                self->End([](auto& client) {
                    client.didFailWithNSErrorCode(dulm::NSURLErrorCannotDecodeContentData, ERR_CONTENT_DECODING_FAILED);
                });
        });
    }

    /// On the network thread.
    void End(const std::function<void(YKDNetworkClientProtocol&)>& last_word) {
        if (const auto client = std::exchange(client_, nullptr)) last_word(*client);
    }

private:
    void Tell(std::function<void(YKDNetworkClientProtocol&)> what) {
        runner_->PostTask([self = shared_from_this(), what = std::move(what)] {
            if (const auto client = self->client_) what(*client);
        });
    }

    std::shared_ptr<dulm::NSURLResponse> ReplacementResponse(size_t total_size, TranscodedFormat format) const {
        const std::string type = format == kTiff ? "image/tiff" : format == kPng ? "image/png" : "image/jpeg";
        const auto http = std::dynamic_pointer_cast<dulm::NSHTTPURLResponse>(incoming_);
        if (!http) return dulm::make<dulm::NSURLResponse>(incoming_->URL, type, int64_t(total_size), incoming_->textEncodingName);
        dulm::HTTPHeaderFields fields = http->allHeaderFields;
        fields.set("Content-Length", std::to_string(total_size));
        fields.set("Content-Type", type);
        return dulm::make<dulm::NSHTTPURLResponse>(http->URL, http->statusCode, "HTTP/1.1", std::move(fields));
    }

    std::shared_ptr<YKDNetworkClientProtocol> client_;  // the network thread's; null after the end
    const std::shared_ptr<dulm::NSURLResponse> incoming_;
    const std::shared_ptr<TaskRunner> runner_ = GetCurrentThreadTaskRunner();
};

void WebPNetworkClient::didCreateNativeRequest(URLRequest* request) {
    asks_for_body_ = request->method() != "HEAD";
    std::string accepted;
    if (!request->extra_headers().FindHeaderValue("Accept", accepted))
        request->AddExtraHeader("Accept", kWebpType, false);
    else if (accepted.find(kWebpType) == std::string::npos)
        request->AddExtraHeader("Accept", accepted + "," + kWebpType, true);
    YKDForwardingNetworkClient::didCreateNativeRequest(request);
}

void WebPNetworkClient::didReceiveResponse(const std::shared_ptr<dulm::NSURLResponse>& response) {
    const bool has_whole_body = asks_for_body_ && dulm::statusCodeOf(response) != 206;
    if (!has_whole_body || !EqualsIgnoringAsciiCase(response->MIMEType, kWebpType))
        return YKDForwardingNetworkClient::didReceiveResponse(response);
    picture_ = std::make_shared<Picture>(underlyingClient(), response);
    decoder_ = std::make_shared<WebpDecoder>(picture_);
}

void WebPNetworkClient::didLoadData(const dulm::Data& data) {
    if (!decoder_) return YKDForwardingNetworkClient::didLoadData(data);
    decoding_->PostTask([decoder = decoder_, data] { decoder->FeedData(data); });
}

void WebPNetworkClient::didFinishLoading() {
    if (!decoder_) return YKDForwardingNetworkClient::didFinishLoading();
    decoding_->PostTask([decoder = decoder_] { decoder->EndOfInput(); });
}

void WebPNetworkClient::didFailWithNSErrorCode(int64_t system_code, int net_error) {
    if (!picture_) return YKDForwardingNetworkClient::didFailWithNSErrorCode(system_code, net_error);
    picture_->End([&](auto& client) { client.didFailWithNSErrorCode(system_code, net_error); });
}

}  // namespace net

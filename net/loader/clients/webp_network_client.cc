/*
 * Adds WebP to what a request accepts, and holds back a WebP answer until all of it has come. The
 * file is then decoded on the decoding runner, and the next client gets response, data and end in
 * one go, as if the server had sent a TIFF, PNG or JPEG. Clients of one factory share a list of
 * held-back loads, whose total size is limited. Other answers pass straight through.
 */
#include "net/loader/clients/webp_network_client.h"

#include <algorithm>

#include "net/runtime/strings.h"
#include "platform/url/url_error.h"

namespace net {

using namespace webp_transcode;

static const char* const kWebpType = "image/webp";
constexpr size_t kMostHeldBack = 64 << 20;  // by all loads together

void WebPNetworkClient::didCreateNativeRequest(URLRequest* request) {
    std::string accepted;
    // Without an Accept header the type stands alone; "image/png" becomes "image/png,image/webp";
    // a header that names the type already stays as it is.
    if (!request->extra_headers().FindHeaderValue("Accept", accepted))
        request->AddExtraHeader("Accept", kWebpType, false);
    else if (accepted.find(kWebpType) == std::string::npos)
        request->AddExtraHeader("Accept", accepted + "," + kWebpType, true);
    YKDForwardingNetworkClient::didCreateNativeRequest(request);
}

void WebPNetworkClient::didReceiveResponse(const std::shared_ptr<dulm::NSURLResponse>& response) {
    // A 206 carries only a part of the file, which can't be decoded by itself.
    if (dulm::statusCodeOf(response) == 206 || !EqualsIgnoringAsciiCase(response->MIMEType, kWebpType))
        return YKDForwardingNetworkClient::didReceiveResponse(response);
    held_back_ = response;
    file_ = std::make_shared<std::string>();
    // From here until Release, file_ must be set: MakeRoom reads it through every entry of the
    // list.
    running_->push_back(this);
}

void WebPNetworkClient::didLoadData(const dulm::Data& data) {
    if (is_refused_) return;
    if (!held_back_) return YKDForwardingNetworkClient::didLoadData(data);
    *file_ += data.view();
    MakeRoom();
}

/// At the cost of the largest.
void WebPNetworkClient::MakeRoom() {
    size_t held_back = 0;
    for (const WebPNetworkClient* one : *running_) held_back += one->file_->size();
    // Exactly 64 MiB may stay. One byte more and the largest load fails, which need not be the one
    // that just got data.
    if (held_back <= kMostHeldBack) return;
    (*std::ranges::max_element(*running_, {}, [](const WebPNetworkClient* one) { return one->file_->size(); }))->Refuse();
}

void WebPNetworkClient::didFinishLoading() {
    if (is_refused_) return;
    if (held_back_ && !file_->empty()) return Decode();
    if (held_back_) YKDForwardingNetworkClient::didReceiveResponse(held_back_);  // it only speaks of a picture
    YKDForwardingNetworkClient::didFinishLoading();
}

void WebPNetworkClient::didFailWithNSErrorCode(int64_t system_code, int net_error) {
    if (!is_refused_) YKDForwardingNetworkClient::didFailWithNSErrorCode(system_code, net_error);
}

/// This client goes with its load, and then nobody wants the picture any more.
void WebPNetworkClient::Decode() {
    // Both pointers are weak, so that a queued task doesn't keep the load alive; if the file is
    // gone when its turn comes, nothing is decoded.
    decoding_->PostTask([self = weak_from_this(), weak_file = std::weak_ptr(file_), network = GetCurrentThreadTaskRunner()] {
        const auto file = weak_file.lock();
        if (!file) return;
        const std::span bytes(reinterpret_cast<const uint8_t*>(file->data()), file->size());
        auto picture = Transcode(bytes, [&] { return !self.expired(); });
        network->PostTask([self, picture = std::move(picture)] {
            if (const auto client = self.lock()) client->PictureCame(picture);
        });
    });
}

void WebPNetworkClient::PictureCame(const std::optional<TranscodedPicture>& picture) {
    // MakeRoom may have refused this load during the decoding, and then the failure has been
    // passed on already.
    if (is_refused_) return;
    if (!picture) return Refuse();
    Release();
    const std::string type = picture->format == kTiff ? "image/tiff" : picture->format == kPng ? "image/png" : "image/jpeg";
    const size_t size = picture->file.size();
    if (const auto http = std::dynamic_pointer_cast<dulm::NSHTTPURLResponse>(held_back_)) {
        dulm::HTTPHeaderFields fields = http->allHeaderFields;
        // Length and type still describe the WebP file, so both are replaced; the other fields
        // stay.
        fields.set("Content-Length", std::to_string(size));
        fields.set("Content-Type", type);
        YKDForwardingNetworkClient::didReceiveResponse(
            dulm::make<dulm::NSHTTPURLResponse>(http->URL, http->statusCode, "HTTP/1.1", std::move(fields)));
    } else {
        YKDForwardingNetworkClient::didReceiveResponse(
            dulm::make<dulm::NSURLResponse>(held_back_->URL, type, int64_t(size), held_back_->textEncodingName));
    }
    YKDForwardingNetworkClient::didLoadData(picture->file);
    YKDForwardingNetworkClient::didFinishLoading();
}

void WebPNetworkClient::Release() {
    std::erase(*running_, this);
    file_ = nullptr;
}

void WebPNetworkClient::Refuse() {
    // Set first and never taken back: data, end or failure that come later are swallowed, so the
    // next client hears of one end only.
    is_refused_ = true;
    Release();
    YKDForwardingNetworkClient::didFailWithNSErrorCode(dulm::NSURLErrorCannotDecodeContentData, ERR_CONTENT_DECODING_FAILED);
}

}  // namespace net

#pragma once
#include "platform_utils/images/network_image_fetcher.h"
#include "watch_link/messages/images.h"

namespace dulm {

/// The pictures that go to the watch in data bundles: from the network, by way of a cache on the disk, and from the application's own
/// resources. Anybody may ask; handlers come on the main thread.
class BundleImages : public NSObject, public BXRBundleImages {
public:
    BundleImages();
    bool fetchImageURL(const std::string& url, std::function<void(const Result<std::shared_ptr<UIImage>>&)> completionHandler) override;
    std::optional<std::string> pathOfImageNamed(const std::string& name) override;

private:
    const std::shared_ptr<VRNNetworkImageFetcher> fetcher_;
};

}  // namespace dulm

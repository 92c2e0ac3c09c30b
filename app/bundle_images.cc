#include "app/bundle_images.h"

#include "platform_utils/images/resource_loader.h"

namespace dulm {

BundleImages::BundleImages() : fetcher_(make<VRNNetworkImageFetcher>("TessalineVeyImages")) { fetcher_->retryEnabled = true; }

bool BundleImages::fetchImageURL(const std::string& url, std::function<void(const Result<std::shared_ptr<UIImage>>&)> completionHandler) {
    return fetcher_->fetchImageURL(NSURL::fromString(url), nullptr, [completionHandler](auto& image, const NSError& error) {
        if (image) return completionHandler(image);
        completionHandler(error ? error : NSError("NSCocoaErrorDomain", VRNNetworkImageFetcher::notAnImageError));
    });
}

std::optional<std::string> BundleImages::pathOfImageNamed(const std::string& name) {
    return VRNResourceLoader::sharedLoaderForBundleNamed("TessalineResources.bundle")->pathOfImageNamed(name);
}

}  // namespace dulm

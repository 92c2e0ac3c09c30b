/*
 * Answers requests for pictures by address through a network fetcher and by name through the
 * resource bundle. Fetches are passed to the main thread, so the caller gets true before anything
 * has been loaded.
 */
#include "app/bundle_images.h"

#include "platform_utils/images/resource_loader.h"

namespace dulm {

BundleImages::BundleImages() : fetcher_(make<VRNNetworkImageFetcher>("TessalineVeyImages")) { fetcher_->retryEnabled = true; }

bool BundleImages::fetchImageURL(const std::string& url, std::function<void(const Result<std::shared_ptr<UIImage>>&)> completionHandler) {
    const auto answer = [completionHandler](auto& image, const NSError& error) {
        if (image) return completionHandler(image);
        // Neither picture nor error means that what came is no image; the handler then gets an
        // error made here.
        completionHandler(error ? error : NSError("NSCocoaErrorDomain", VRNNetworkImageFetcher::notAnImageError));
    };
    // The fetcher answers through the asking thread's loop, and a queue turns none.
    mainQueue()->async([fetcher = fetcher_, url, answer] { fetcher->fetchImageURL(NSURL::fromString(url), nullptr, answer); });
    return true;
}

std::optional<std::string> BundleImages::pathOfImageNamed(const std::string& name) {
    return VRNResourceLoader::sharedLoaderForBundleNamed("TessalineResources.bundle")->pathOfImageNamed(name);
}

}  // namespace dulm

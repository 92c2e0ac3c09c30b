#pragma once
#include "platform_utils/images/network_image_fetcher.h"

namespace dulm {

/// Fetches one picture and puts it among the user's saved photos. It lives until that is done, whoever holds it. Main thread.
class JEUCameraRollSaver : public NSObject {
public:
    /// In the order in which they are called; any may be empty. A fetch that fails is the end.
    struct Handlers {
        Job imageFetchInitiationHandler;
        std::function<void(bool succeeded, const NSError&)> imageFetchCompletionHandler;
        Job imageSaveInitiationHandler;
        VRNNetworkImageFetcher::Handler imageSaveCompletionHandler;
    };
    static constexpr int64_t badURLError = -1000;  // of "NSCocoaErrorDomain"

    static auto cameraRollSaver() { return make<JEUCameraRollSaver>(); }
    void saveImageURL(const NSURL& url, VRNNetworkImageFetcher& usingFetcher, const Handlers& handlers);

    // The two halves
    void fetchImageURL(const NSURL& url, VRNNetworkImageFetcher& usingFetcher, VRNNetworkImageFetcher::Handler completionHandler);
    void saveImage(const std::shared_ptr<UIImage>& image);
    VRNNetworkImageFetcher::Handler imageSaveCompletionHandler;  // called once, and then forgotten
};

}  // namespace dulm

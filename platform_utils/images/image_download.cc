/*
 * Fetches pictures with a limit on their bytes, and decodes them with a limit on their pixels and
 * a size no larger than their place.
 */
#include "platform_utils/images/image_download.h"

#include "platform/graphics/image_within.h"
#include "platform_utils/images/network_image_fetcher.h"

namespace dulm {

void beginImageDownload(const std::shared_ptr<BVKSessionFetcher>& fetcher, BVKSessionFetcher::CompletionHandler completion) {
    const auto waiting = std::make_shared<BVKSessionFetcher::CompletionHandler>(std::move(completion));
    // Progress and completion can both end a fetch; whichever comes first takes the handler out of
    // the shared slot, and the other finds it empty.
    const auto finishOnce = [waiting](const std::optional<Data>& data, const NSError& error) {
        if (const auto handler = std::exchange(*waiting, nullptr)) handler(data, error);
    };
    fetcher->setReceivedProgressBlock(weakly(fetcher.get(), [running = fetcher.get(), finishOnce](int64_t, int64_t total) {
        if (total <= largestImageDownloadInBytes) return;
        running->stopFetching();
        finishOnce(Data(), NSError());
    }));
    fetcher->setCallbackQueue(VRNNetworkImageFetcher::sharedDispatchQueue());
    fetcher->beginFetchWithCompletionHandler(finishOnce);
}

std::shared_ptr<UIImage> imageForPlace(const Data& data, CGSize pixels) {
    constexpr size_t mostPixels = 16'000'000;
    const auto image = imageWithin(mostPixels, data).valueOr(nullptr);
    if (!image) return nullptr;
    const CGSize own = image->size();
    // 800 by 400 for 240 by 240 gives min(0.3, 0.6), so 240 by 120; with 800 by 1 for 80 by 80 the
    // height rounds to 0 and is raised to 1.
    const double ratio = std::min(pixels.width / own.width, pixels.height / own.height);
    if (ratio >= 1) return image;
    return image->imageScaledToSize({std::max(1.0, std::round(ratio * own.width)), std::max(1.0, std::round(ratio * own.height))}, 1);
}

}  // namespace dulm

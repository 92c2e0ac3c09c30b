#include "platform_utils/images/image_download.h"

namespace dulm {

void beginImageDownload(const std::shared_ptr<BVKSessionFetcher>& fetcher, BVKSessionFetcher::CompletionHandler completion) {
    const auto waiting = std::make_shared<BVKSessionFetcher::CompletionHandler>(std::move(completion));
    const auto finishOnce = [waiting](const std::optional<Data>& data, const NSError& error) {
        if (const auto handler = std::exchange(*waiting, nullptr)) handler(data, error);
    };
    fetcher->setReceivedProgressBlock(weakly(fetcher.get(), [running = fetcher.get(), finishOnce](int64_t, int64_t total) {
        if (total <= largestImageDownloadInBytes) return;
        running->stopFetching();
        finishOnce(Data(), NSError());
    }));
    fetcher->beginFetchWithCompletionHandler(finishOnce);
}

}  // namespace dulm

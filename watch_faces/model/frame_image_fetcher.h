#pragma once
#include "platform/dispatch/process.h"
#include "platform/url/url.h"
#include "platform_utils/images/nine_patch_image.h"
#include "watch_link/transport/listeners.h"

namespace dulm {

class VRNNetworkImageFetcher;

class BXEWatchFaceFrameImageListener {
public:
    virtual ~BXEWatchFaceFrameImageListener() = default;
    virtual void watchFaceFrameImageDidChange() = 0;
};

/// The picture of the paired watch's model, in which screens show the previews of faces. Comes from the maker's host, which hasn't one
/// for every model, and is kept in a file for the next start. Lives on the main thread.
class BXRWatchFaceFrameImageFetcher : public NSObject {
public:
    static BXRWatchFaceFrameImageFetcher& sharedInstance() { return shared<BXRWatchFaceFrameImageFetcher>(); }
    static NSURL frameImageUrlForDeviceName(const std::string& deviceName);

    void addFrameImageListener(const std::shared_ptr<BXEWatchFaceFrameImageListener>& listener) { listeners_.add(listener); }
    void removeFrameImageListener(const std::shared_ptr<BXEWatchFaceFrameImageListener>& listener) { listeners_.remove(listener); }

    bool hasCustomFrameImage() const { return unprocessedNinePatchSourceImage_ != nullptr; }
    CGSize unstretchedSizeOfCurrentFrameImage() const;
    std::shared_ptr<BXRNinePatchImage> currentFrameImageForSize(CGSize size);  // null without a frame

    void fetchFrameImageIfReady();  // may be called at every layout: does nothing unless a fetch is due
    bool awaitsFrameImage() const { return !hasCustomFrameImage() && (fetcher_ || isFrameDelayed_); }
    void clearCachedFrameImage();  // and fetches

private:
    void didMake() override { clearCachedFrameImage(); }
    void didFetch(const std::shared_ptr<UIImage>& image, const NSError& error, const std::string& deviceName);
    void attemptLoadFromFileSystemCacheForDevice(const std::string& deviceName);
    void setSourceImage(std::shared_ptr<UIImage> image);

    Listeners<BXEWatchFaceFrameImageListener> listeners_;
    std::shared_ptr<UIImage> unprocessedNinePatchSourceImage_;
    std::shared_ptr<BXRNinePatchImage> lastProcessedImage_;
    CGSize lastProcessedImageOutputSize_;
    Date lastFetchAttemptTime_;
    std::optional<std::string> modelWithoutFrame_;     // as the host says
    std::shared_ptr<VRNNetworkImageFetcher> fetcher_;  // while a fetch runs
    bool isFrameDelayed_ = false;
};

}  // namespace dulm

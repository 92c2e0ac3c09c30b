/*
 * Gets the frame picture for the paired model and stretches it to the sizes that are asked for. A
 * fetch starts the download and then shows the cached picture, if there is one, while the answer
 * is under way. A good answer is written to the cache and replaces the picture; a failed one
 * leaves it alone. Both sources end in setSourceImage, which drops the stretched copy and tells
 * the listeners.
 */
#include "watch_faces/model/frame_image_fetcher.h"

#include "platform/base/text.h"
#include "platform_utils/images/network_image_fetcher.h"
#include "watch_faces/hosted_files.h"
#include "watch_faces/library_files.h"
#include "watch_faces/model/watch_face_base.h"
#include "watch_link/settings/oem_customizations.h"
#include "watch_link/settings/settings_manager.h"

namespace dulm {

constexpr double frameRetryInterval = 10;  // seconds
constexpr int64_t noFrameForThisModel = 404;

// The internal name goes before the display name. Spaces become underscores, so "Some Watch" is
// asked for as frames/Some_Watch.9.png, and the result is the key in the cache file too.
static std::optional<std::string> frameDeviceName() {
    const auto& settings = BXRSettingsManager::sharedInstance();
    auto name = settings.pairedDeviceInternalName();
    if (!name) name = settings.pairedDeviceDisplayName();
    return name ? std::optional(replaceAll(*name, " ", "_")) : std::nullopt;
}

NSURL BXRWatchFaceFrameImageFetcher::frameImageUrlForDeviceName(const std::string& deviceName) {
    return hostedFileURL(bxr_watchFaceStoreURL(), "frames/" + deviceName + ".9.png");
}

// The frame

void BXRWatchFaceFrameImageFetcher::setSourceImage(std::shared_ptr<UIImage> image) {
    unprocessedNinePatchSourceImage_ = std::move(image);
    // Dropped before the listeners are told, since they may ask for a stretched image at once and
    // would get the old one.
    lastProcessedImage_ = nullptr;
    listeners_.tell([](auto& listener) { listener.watchFaceFrameImageDidChange(); });
}

CGSize BXRWatchFaceFrameImageFetcher::unstretchedSizeOfCurrentFrameImage() const {
    if (!hasCustomFrameImage()) return {};
    const CGSize withMarkers = unprocessedNinePatchSourceImage_->size();
    // A nine-patch source has a border of markers one pixel wide on every side, so 322 by 322
    // stands for a frame of 320 by 320.
    return {withMarkers.width - 2, withMarkers.height - 2};
}

std::shared_ptr<BXRNinePatchImage> BXRWatchFaceFrameImageFetcher::currentFrameImageForSize(CGSize size) {
    if (!hasCustomFrameImage()) return nullptr;
    // Only the last size is remembered, so callers that alternate between two sizes have the image
    // processed anew each time.
    if (!lastProcessedImage_ || lastProcessedImageOutputSize_ != size) {
        lastProcessedImage_ = BXRNinePatchImage::ninePatchWithImage(*unprocessedNinePatchSourceImage_, size);
        lastProcessedImageOutputSize_ = size;
    }
    return lastProcessedImage_;
}

// The file: the frames of all models that were ever paired, by their names

constexpr const char* frameCacheFile = "frameimage";

void BXRWatchFaceFrameImageFetcher::attemptLoadFromFileSystemCacheForDevice(const std::string& deviceName) {
    const Value cached = libraryDictionary(frameCacheFile)[deviceName];
    if (const auto* png = cached.getIf<Data>())
        if (const auto image = UIImage::imageWithData(*png)) setSourceImage(*image);
}

static void writeImageDataToFileSystemCacheForDevice(const Data& png, const std::string& deviceName) {
    // The file holds one dictionary for all models, so it is read, changed in one entry and
    // written back whole. Writing the new entry alone would lose the other frames.
    Dictionary frames = libraryDictionary(frameCacheFile);
    if (frames[deviceName] == Value(png)) return;
    frames[deviceName] = png;
    (void)setLibraryDictionary(frames, frameCacheFile);
}

// Fetching

void BXRWatchFaceFrameImageFetcher::clearCachedFrameImage() {
    // The distant past makes the next attempt due at once. This, the forgotten model and the
    // emptied fetcher_ clear the conditions that would make fetchFrameImageIfReady return early.
    lastFetchAttemptTime_ = Date::distantPast();
    modelWithoutFrame_.reset();
    isFrameDelayed_ = false;
    // fetcher_ is emptied before the cancellation, so a callback that runs during it finds no
    // current fetcher and is ignored.
    if (const auto fetcher = std::exchange(fetcher_, nullptr)) fetcher->cancelAllFetchesForOwner(this);
    if (hasCustomFrameImage()) setSourceImage(nullptr);
    fetchFrameImageIfReady();
}

void BXRWatchFaceFrameImageFetcher::fetchFrameImageIfReady() {
    if (fetcher_ || hasCustomFrameImage() || !isTimeAgain(lastFetchAttemptTime_, frameRetryInterval)) return;
    const auto deviceName = frameDeviceName();  // a new watch tells its internal one only later
    // A model that the host has no frame for isn't asked about again, but a changed name is: a 404
    // for the display name doesn't stop a fetch once the internal name is known.
    if (!deviceName || deviceName == modelWithoutFrame_) return;
    lastFetchAttemptTime_ = Date::now();
    fetcher_ = makeWatchFaceImageFetcher("FrameImage");
    fetcher_->shouldValidateImageData = true;
    // The fetcher is captured weakly, so its own callback doesn't keep it alive, and an answer
    // counts only while the fetcher that was asked is still the current one.
    const auto finish = [this, asked = std::weak_ptr(fetcher_), deviceName](const std::shared_ptr<UIImage>& image, const NSError& error) {
        if (fetcher_ && fetcher_ == asked.lock()) didFetch(image, error, *deviceName);  // an answer may overtake its cancellation
    };
    fetcher_->fetchImageURL(frameImageUrlForDeviceName(*deviceName), strong(this), finish);
    // The fetch above goes on even when the cache has a picture, so an outdated one is replaced.
    // Later calls return early, as there is a picture by then.
    attemptLoadFromFileSystemCacheForDevice(*deviceName);
}

void BXRWatchFaceFrameImageFetcher::didFetch(const std::shared_ptr<UIImage>& image, const NSError& error, const std::string& deviceName) {
    // Cleared on failure as well, or no later call could start another fetch.
    fetcher_ = nullptr;
    isFrameDelayed_ = isPictureOnlyDelayed(error);
    if (error && error.code() == noFrameForThisModel) modelWithoutFrame_ = deviceName;
    if (error || !image) return;
    if (const auto png = image->pngRepresentation()) writeImageDataToFileSystemCacheForDevice(*png, deviceName);
    setSourceImage(image);
}

}  // namespace dulm

/*
 * Gives a face its preview: grey at first, then the picture handed in or the one from
 * previewImageURL. Bytes handed in are decoded asynchronously, and if they yield no image a fetch
 * takes over. Only one fetch runs at a time, and when it ends it checks that its address is still
 * the one wanted. The outcome is remembered, so that a failed or delayed picture can be asked for
 * again.
 */
#include "watch_faces/model/watch_face_base.h"

#include "foundation/drawing/web_colors.h"
#include "platform/dispatch/with_answer.h"
#include "platform/graphics/context.h"
#include "platform/system/device.h"
#include "platform_utils/images/image_download.h"
#include "platform_utils/images/network_image_fetcher.h"

namespace dulm {

constexpr CGSize placeholderSize{100, 100};
constexpr uint32_t placeholderColor = 0xD6D6D6;
constexpr CGSize largestPreviewSize{80, 80};  // on any screen, in points

static std::shared_ptr<UIImage> UIImageForPlaceholder() {
    CGContext context(placeholderSize);
    context.fill(CGRect({}, placeholderSize), bxr_colorFromRGB(placeholderColor, 1));
    return context.image();
}

BXRWatchFacePreviewImage::Ref BXRWatchFacePreviewImage::placeholderImage() {
    struct Placeholder : NSObject {
        const Ref preview = make<BXRWatchFacePreviewImage>(UIImageForPlaceholder(), true);
    };
    return shared<Placeholder>().preview;
}

static CGSize inPixels(CGSize points) {
    const double scale = UIDevice::current().screenScale;
    return {points.width * scale, points.height * scale};
}

std::shared_ptr<VRNNetworkImageFetcher> makeWatchFaceImageFetcher(const std::string& cacheName, CGSize shownAt) {
    auto fetcher = make<VRNNetworkImageFetcher>(cacheName);
    fetcher->retryEnabled = true;
    if (!shownAt.isEmpty()) fetcher->imageClass = [pixels = inPixels(shownAt)](const Data& data) { return imageForPlace(data, pixels); };
    return fetcher;
}

// A status of 503 may pass, whereas 404 is final.
bool isPictureOnlyDelayed(const NSError& error) {
    const bool hasNoAnswer = error.domain() == NSURLErrorDomain;  // or another's, as in a café where one has to sign in first
    return hasNoAnswer || (error.domain() == BVKSessionFetcherStatusDomain && error.code() >= 500);
}

Stream<BXRWatchFacePreviewImage::Ref> BXRWatchFaceBase::previewImageStream() {
    return Stream<BXRWatchFacePreviewImage::Ref>::observing(strong(this), previewImage_);
}

void BXRWatchFaceBase::initializePreviewImageWithCachedImageOrFetch(const std::optional<Data>& picture) {
    setPreviewImage(BXRWatchFacePreviewImage::placeholderImage());
    if (!picture) return fetchPreviewImage();
    const auto show = [this](const Result<std::shared_ptr<UIImage>>& kept) {
        const auto image = kept.valueOr(nullptr);
        // The bytes may not have made a picture, and then the host has to supply it.
        image ? showPreviewImage(image) : fetchPreviewImage();
    };
    const auto decode = [bytes = *picture, pixels = inPixels(largestPreviewSize)] { return imageForPlace(bytes, pixels); };
    // The decoding has its own copy of the bytes and needs nothing from the face, which is held
    // only weakly meanwhile.
    VRNNetworkImageFetcher::dispatchAsync(withAnswer(decode, weakly(this, show)));
}

void BXRWatchFaceBase::fetchPreviewImage() {
    const NSURL url = previewImageURL();
    if (!url || previewImageFetcher_) return;
    previewImageFetcher_ = makeWatchFaceImageFetcher(watchFacePreviewsCacheName, largestPreviewSize);
    previewImageFetcher_->shouldValidateImageData = true;
    const auto show = [this, url](const std::shared_ptr<UIImage>& image, const NSError& error) {
        // Cleared first, or the renewed fetch below would take this one for still running and
        // return at once.
        previewImageFetcher_ = nullptr;
        if (previewImageURL() != url) return fetchPreviewImage();  // of a newer version
        isPreviewDelayed_ = isPictureOnlyDelayed(error);
        // Empty records a failed attempt. It differs from a real address, so
        // updateFetchedPreviewImage tries again; without a value no outcome has been recorded yet.
        fetchedPreviewAddress_ = image && !error ? url.absoluteString() : "";
        if (fetchedPreviewAddress_->empty()) return;
        showPreviewImage(image);
        didFetchPreviewImage(image);
    };
    previewImageFetcher_->fetchImageURL(url, nullptr, weakly(this, show));
}

}  // namespace dulm

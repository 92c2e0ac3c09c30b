#include "watch_faces/model/watch_face_base.h"

#include "foundation/drawing/web_colors.h"
#include "platform/graphics/context.h"
#include "platform_utils/images/network_image_fetcher.h"

namespace dulm {

constexpr CGSize placeholderSize{100, 100};
constexpr uint32_t placeholderColor = 0xD6D6D6;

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

std::shared_ptr<VRNNetworkImageFetcher> makeWatchFaceImageFetcher(const std::string& cacheName) {
    auto fetcher = make<VRNNetworkImageFetcher>(cacheName);
    fetcher->retryEnabled = true;
    fetcher->shouldValidateImageData = true;
    return fetcher;
}

Stream<BXRWatchFacePreviewImage::Ref> BXRWatchFaceBase::previewImageStream() {
    return Stream<BXRWatchFacePreviewImage::Ref>::observing(strong(this), previewImage_);
}

void BXRWatchFaceBase::initializePreviewImageWithCachedImageOrFetch(std::shared_ptr<UIImage> image) {
    if (image) return setPreviewImage(make<BXRWatchFacePreviewImage>(std::move(image), false));
    setPreviewImage(BXRWatchFacePreviewImage::placeholderImage());
    fetchPreviewImage();
}

void BXRWatchFaceBase::fetchPreviewImage() {
    const NSURL url = previewImageURL();
    if (!url || previewImageFetcher_) return;
    previewImageFetcher_ = makeWatchFaceImageFetcher(watchFacePreviewsCacheName);
    const auto show = [this](const std::shared_ptr<UIImage>& image, const NSError& error) {
        if (image && !error) setPreviewImage(make<BXRWatchFacePreviewImage>(image, false));
        previewImageFetcher_ = nullptr;
    };
    previewImageFetcher_->fetchImageURL(url, nullptr, weakly(this, show));
}

}  // namespace dulm

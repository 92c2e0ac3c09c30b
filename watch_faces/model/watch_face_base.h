#pragma once
#include "foundation/async/stream.h"
#include "platform/graphics/image.h"
#include "platform/url/url.h"

namespace dulm {

class VRNNetworkImageFetcher;

/// The picture of a face, or the grey one that stands in until it has come. Never changes.
class BXRWatchFacePreviewImage : public NSObject {
public:
    using Ref = std::shared_ptr<BXRWatchFacePreviewImage>;
    static Ref placeholderImage();

    BXRWatchFacePreviewImage(std::shared_ptr<UIImage> image, bool placeholder) : image_(std::move(image)), placeholder_(placeholder) {}
    const std::shared_ptr<UIImage>& image() const { return image_; }
    bool placeholder() const { return placeholder_; }

private:
    const std::shared_ptr<UIImage> image_;
    const bool placeholder_;
};

/// What the faces on the watch and those in the store have in common: a preview, which may have to be fetched. Lives on the main thread.
class BXRWatchFaceBase : public NSObject {
public:
    BXRWatchFacePreviewImage::Ref previewImage() const { return previewImage_; }
    void setPreviewImage(BXRWatchFacePreviewImage::Ref preview) { previewImage_ = std::move(preview); }
    /// The present preview, and every later one. A subscriber keeps the face alive.
    Stream<BXRWatchFacePreviewImage::Ref> previewImageStream();

    virtual NSURL previewImageURL() const { return {}; }
    void fetchPreviewImage();  // also when there is a real one already; a failure leaves what is there
    /// Fetches again what couldn't be fetched, or has another address by now: a new watch may tell its shape after its faces.
    void updateFetchedPreviewImage() {
        if (fetchedPreviewAddress_ && *fetchedPreviewAddress_ != previewImageURL().absoluteString()) fetchPreviewImage();
    }
    bool awaitsPreviewImage() const { return previewImageFetcher_ || isPreviewDelayed_; }
    void fetchDelayedPreviewImage() {
        if (isPreviewDelayed_) fetchPreviewImage();
    }

protected:
    /// Grey until the picture is decoded, or else fetched.
    void initializePreviewImageWithCachedImageOrFetch(const std::optional<Data>& picture);
    virtual void didFetchPreviewImage(const std::shared_ptr<UIImage>&) {}

private:
    void showPreviewImage(std::shared_ptr<UIImage> image) { setPreviewImage(make<BXRWatchFacePreviewImage>(std::move(image), false)); }

    Property<BXRWatchFacePreviewImage::Ref> previewImage_;
    std::shared_ptr<VRNNetworkImageFetcher> previewImageFetcher_;  // while a fetch runs
    std::optional<std::string> fetchedPreviewAddress_;             // by the last one; empty when it has failed
    bool isPreviewDelayed_ = false;
};

inline constexpr const char* watchFacePreviewsCacheName = "TessalineWatchFaces";

/// One that tries again. Given the size in points at which its pictures are shown, it makes larger ones smaller.
std::shared_ptr<VRNNetworkImageFetcher> makeWatchFaceImageFetcher(const std::string& cacheName, CGSize shownAt = {});
/// Whether a picture that hasn't come may do so later: the way to it was cut off, or the server had trouble.
bool isPictureOnlyDelayed(const NSError& error);

}  // namespace dulm

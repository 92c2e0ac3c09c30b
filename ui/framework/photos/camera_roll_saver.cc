/*
 * Runs a fetch and then a save, and tells the caller of each stage through handlers. Each
 * asynchronous step captures a strong reference to the saver, which keeps it alive until the last
 * callback.
 */
#include "ui/framework/photos/camera_roll_saver.h"

#include "platform/graphics/photo_album.h"

namespace dulm {

void JEUCameraRollSaver::saveImageURL(const NSURL& url, VRNNetworkImageFetcher& fetcher, const Handlers& handlers) {
    imageSaveCompletionHandler = handlers.imageSaveCompletionHandler;
    if (handlers.imageFetchInitiationHandler) handlers.imageFetchInitiationHandler();
    // The handlers are copied, since the caller's reference may be gone when the picture arrives.
    fetchImageURL(url, fetcher, [saver = strong(this), handlers](const std::shared_ptr<UIImage>& image, const NSError& error) {
        if (handlers.imageFetchCompletionHandler) handlers.imageFetchCompletionHandler(image != nullptr, error);
        if (!image) return;
        if (handlers.imageSaveInitiationHandler) handlers.imageSaveInitiationHandler();
        saver->saveImage(image);
    });
}

void JEUCameraRollSaver::fetchImageURL(const NSURL& url, VRNNetworkImageFetcher& fetcher,
                                       VRNNetworkImageFetcher::Handler completionHandler) {
    // An empty URL is answered inside the call, without the fetcher.
    if (!url) return completionHandler(nullptr, NSError("NSCocoaErrorDomain", badURLError));
    fetcher.fetchImageURL(url, strong(this), std::move(completionHandler));
}

void JEUCameraRollSaver::saveImage(const std::shared_ptr<UIImage>& image) {
    UIImageWriteToSavedPhotosAlbum(image, [saver = strong(this), image](const NSError& error) {
        // The member is emptied before the handler runs, so a handler may set a new one without
        // losing it.
        if (const auto handler = std::exchange(saver->imageSaveCompletionHandler, nullptr)) handler(image, error);
    });
}

}  // namespace dulm

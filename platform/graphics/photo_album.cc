/*
 * Hands each saving to the main queue, where `addToAlbum` changes the album and the completion
 * then gets the outcome, so the list of photos is changed without a lock.
 */
#include "platform/graphics/photo_album.h"

namespace dulm {

constexpr int albumWriteInvalidData = -3302, albumAccessUserDenied = -3311;

static Result<> addToAlbum(const std::shared_ptr<UIImage>& image) {
    auto failure = [](int code, const char* why) {
        return NSError("ALAssetsLibraryErrorDomain", code, {{NSError::localizedDescriptionKey, why}});
    };
    PhotoAlbum& album = PhotoAlbum::current();
    // Asked first, so a refusal is reported even when there is no picture either.
    if (!album.isAccessAllowed) return failure(albumAccessUserDenied, "The user has denied access to the photos.");
    if (!image) return failure(albumWriteInvalidData, "There is no picture to save.");
    album.photos.push_back(image);
    return {};
}

void UIImageWriteToSavedPhotosAlbum(std::shared_ptr<UIImage> image, std::function<void(const NSError&)> completion) {
    mainQueue()->async([image = std::move(image), completion = std::move(completion)] {
        const auto added = addToAlbum(image);
        if (completion) completion(added.error());
    });
}

}  // namespace dulm

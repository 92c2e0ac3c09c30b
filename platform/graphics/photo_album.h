#pragma once
#include "platform/dispatch/process.h"
#include "platform/graphics/image.h"

namespace dulm {

/// The user's saved photos. An application may only add to them, and only when the user allows it. Main thread.
class PhotoAlbum : public NSObject {
public:
    static PhotoAlbum& current() { return shared<PhotoAlbum>(); }
    bool isAccessAllowed = true;
    std::vector<std::shared_ptr<UIImage>> photos;
};

/// From any thread. The completion comes later on the main thread, with an empty error when the picture is saved.
void UIImageWriteToSavedPhotosAlbum(std::shared_ptr<UIImage> image, std::function<void(const NSError&)> completion = {});

}  // namespace dulm

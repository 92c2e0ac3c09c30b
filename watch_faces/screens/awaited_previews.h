#pragma once
#include "analytics/gateway/network_retry.h"
#include "watch_faces/model/frame_image_fetcher.h"
#include "watch_faces/model/watch_face_base.h"

namespace dulm {

/// A member of whoever shows faces: brings their previews, and the watch's frame around them, once the network no longer keeps them away.
/// Main thread.
class AwaitedPreviews {
public:
    using Faces = std::vector<std::shared_ptr<BXRWatchFaceBase>>;
    void await(Faces faces) {
        auto& frame = BXRWatchFaceFrameImageFetcher::sharedInstance();
        std::erase_if(faces, [](const auto& face) { return !face->awaitsPreviewImage(); });
        if (faces.empty() && !frame.awaitsFrameImage()) return retry_.stop();
        retry_.later([this, faces, &frame] {
            for (const auto& face : faces) face->fetchDelayedPreviewImage();
            frame.fetchFrameImageIfReady();
            await(faces);
        });
    }

private:
    JEUNetworkRetry retry_;
};

}  // namespace dulm

#pragma once
#include "platform/dispatch/process.h"
#include "platform/graphics/image.h"

namespace dulm {

/// Where the images of data bundles come from. The application binds it in the service locator; without it none is found.
class BXRBundleImages {
public:
    virtual ~BXRBundleImages() = default;
    /// Keeps what it has loaded, and tries again when a load fails. False when it can't even begin; then the handler is
    /// never called.
    virtual bool fetchImageURL(const std::string& url, std::function<void(const Result<std::shared_ptr<UIImage>>&)> completionHandler) = 0;
    /// The file of an image among the watch link's own resources; none when there is no such image.
    virtual std::optional<std::string> pathOfImageNamed(const std::string& name) = 0;
};

}  // namespace dulm

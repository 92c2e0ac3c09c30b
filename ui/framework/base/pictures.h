#pragma once
#include "platform_utils/images/resource_loader.h"

namespace dulm {

// The application's two folders of pictures. A missing picture is null. Any thread.

/// "Search.bundle": the pictures of the widgets.
std::shared_ptr<VRNResourceLoader> searchPictures();
inline std::shared_ptr<UIImage> searchImage(const std::string& name) { return searchPictures()->imageNamed(name); }

// Those of the voice-search button, for this kind of device.
std::shared_ptr<UIImage> pirnadeImageNamed(const std::string& name);
inline std::shared_ptr<UIImage> voiceSearchButtonImageNamed(const std::string& name) { return pirnadeImageNamed("orb-" + name); }
inline std::shared_ptr<UIImage> pirnadeButtonImageNamed(const std::string& name) { return pirnadeImageNamed("button-" + name); }

/// "TessalineResources.bundle": the pictures of the screens. Set up once, at launch, with somebody who knows the paired watch.
void setupTessalineBundleLoader(std::function<bool()> watchIsCircular = {});
std::shared_ptr<VRNResourceLoader> tessalineBundleLoader();
inline std::shared_ptr<UIImage> tessalineImageNamed(const std::string& name) { return tessalineBundleLoader()->imageNamed(name); }
/// "face.png" is "face_round.png" or "face_square.png", as the watch is.
std::shared_ptr<UIImage> deviceShapedImageNamed(const std::string& name);

}  // namespace dulm

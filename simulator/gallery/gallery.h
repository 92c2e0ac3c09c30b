#pragma once
#include <string>

#include "platform/base/result.h"

namespace dulm {

class UIWindow;

/// Everything that screens are made of, page by page, in a window of the running phone. Main thread.
std::shared_ptr<UIWindow> showGallery();

/// Writes a picture of all its pages side by side, as PNG. Makes a world of its own for that.
Result<> saveGallery(const std::string& file);

}  // namespace dulm

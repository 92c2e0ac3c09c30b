#pragma once
#include <string>
#include <vector>

#include "platform/base/result.h"

namespace dulm {

class UIWindow;

/// Everything that screens are made of, page by page, in a window of the running phone. Main thread.
std::shared_ptr<UIWindow> showGallery();

/// The phone on which the pictures are taken.
struct GalleryDevice {
    bool isTablet = false;
    bool readsFromRight = false;
};

/// Writes a PNG file of each page and of each of its scenes: of the pages with those titles, or of all. Makes worlds of its own for that.
Result<> saveGallery(const std::string& folder, GalleryDevice device = {}, const std::vector<std::string>& titles = {});

/// What the running phone shows now, as a PNG file.
Result<> saveScreen(const std::string& file);

}  // namespace dulm

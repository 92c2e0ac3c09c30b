#pragma once
#include "platform/graphics/image.h"
#include "platform_utils/cache/lru_cache.h"

namespace dulm {

/// The icons of "Search.bundle" in any colour; the last thirty are kept. Any thread.
class JEUVeyColoredImageLoader : public VRNLRUCache {
public:
    JEUVeyColoredImageLoader() : VRNLRUCache(30) {}
    static JEUVeyColoredImageLoader& sharedImageLoader() { return shared<JEUVeyColoredImageLoader>(); }
    std::shared_ptr<UIImage> imageNamed(const std::string& name, const std::optional<UIColor>& color);  // null when either is missing
};

}  // namespace dulm

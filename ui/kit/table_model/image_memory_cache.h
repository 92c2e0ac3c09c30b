#pragma once
#include "platform/base/cache.h"
#include "platform/dispatch/process.h"
#include "platform/graphics/image.h"

namespace dulm {

/// Pictures that were drawn for tables and may be wanted again, by name.
struct ImageMemoryCache : NSObject {
    static NSCache<std::string, UIImage>& sharedCache() { return shared<ImageMemoryCache>().images; }
    NSCache<std::string, UIImage> images{200};
};

}  // namespace dulm

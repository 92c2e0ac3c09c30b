#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Loads and keeps the pictures of one resource bundle.
class ResourceLoader {
public:
    virtual ~ResourceLoader() = default;
    virtual std::shared_ptr<NSObject> imageNamed(const std::string& name) = 0;  // null when the bundle has none
};

/// What the ground floor needs of those who load pictures.
class ResourceLoaders {
public:
    virtual ~ResourceLoaders() = default;
    /// A file's name may begin with the prefix of the device that it is for.
    virtual std::shared_ptr<ResourceLoader> makeLoader(int cacheSize, const std::string& bundleName, const std::string& iPhonePrefix,
                                                       const std::string& iPadPrefix) = 0;
    virtual void setSharedLoader(std::shared_ptr<ResourceLoader> loader, const std::string& bundleName) = 0;
};

// The bundle "Search.bundle", from which the screens take their common pictures. Nobody finds any before the set-up.

void setupSearchBundleLoader(ResourceLoaders& loaders);
std::shared_ptr<ResourceLoader> searchBundleLoader();
std::shared_ptr<NSObject> searchImageNamed(const std::string& name);

}  // namespace dulm

/*
 * Keeps the loader of the search pictures in a shared object of the process and asks it for
 * pictures by name.
 */
#include "foundation/config/search_bundle.h"

namespace dulm {

constexpr int picturesKept = 60;

namespace {
struct SearchBundle : NSObject {
    std::shared_ptr<ResourceLoader> loader;
};
}  // namespace

void setupSearchBundleLoader(ResourceLoaders& loaders) {
    const std::string name = "Search.bundle";
    auto loader = loaders.makeLoader(picturesKept, name, "wuk-iphone-", "wuk-ipad-");
    // The same loader is kept here and registered under the bundle's name, so both ways share one
    // cache. Another set-up replaces it.
    shared<SearchBundle>().loader = loader;
    loaders.setSharedLoader(loader, name);
}

std::shared_ptr<ResourceLoader> searchBundleLoader() { return shared<SearchBundle>().loader; }

std::shared_ptr<NSObject> searchImageNamed(const std::string& name) {
    const auto loader = searchBundleLoader();
    return loader ? loader->imageNamed(name) : nullptr;
}

}  // namespace dulm

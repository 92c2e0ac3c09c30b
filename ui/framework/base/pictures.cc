/*
 * Finds pictures in two bundles through loaders shared by bundle name.
 * setupTessalineBundleLoader() has to run before lookups in its bundle if they are to use its
 * prefixes and limit; it also stores the question about the watch's shape.
 */
#include "ui/framework/base/pictures.h"

#include "foundation/categories/device_metrics.h"
#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

constexpr const char* tessalineBundleName = "TessalineResources.bundle";
constexpr int tessalinePicturesKept = 10;

namespace {
struct PairedWatchShape : NSObject {
    std::function<bool()> isCircular;
};
}  // namespace

std::shared_ptr<VRNResourceLoader> searchPictures() { return VRNResourceLoader::sharedLoaderForBundleNamed("Search.bundle"); }

std::shared_ptr<UIImage> pirnadeImageNamed(const std::string& name) {
    // On a tablet "orb-mic" becomes "vobe-ipad-orb-mic.png", so names come without an extension.
    return searchImage(format("vobe-%@-%@.png", DeviceIsTablet() ? "ipad" : "iphone", name));
}

void setupTessalineBundleLoader(std::function<bool()> watchIsCircular) {
    shared<PairedWatchShape>().isCircular = std::move(watchIsCircular);
    const auto loader = make<VRNResourceLoader>(tessalinePicturesKept, tessalineBundleName, "zeq-iphone-", "zeq-ipad-");
    VRNResourceLoader::setSharedLoader(loader, tessalineBundleName);
}

std::shared_ptr<VRNResourceLoader> tessalineBundleLoader() { return VRNResourceLoader::sharedLoaderForBundleNamed(tessalineBundleName); }

std::shared_ptr<UIImage> deviceShapedImageNamed(const std::string& name) {
    const auto& isCircular = shared<PairedWatchShape>().isCircular;
    // Calling an empty std::function throws, so it is tested first; without an answer the watch
    // counts as square.
    return tessalineImageNamed(replaceAll(name, ".png", isCircular && isCircular() ? "_round.png" : "_square.png"));
}

}  // namespace dulm

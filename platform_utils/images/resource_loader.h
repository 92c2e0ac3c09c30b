#pragma once
#include <set>

#include "foundation/config/search_bundle.h"
#include "platform/graphics/image.h"
#include "platform/system/bundle.h"
#include "platform_utils/cache/lru_cache.h"

namespace dulm {

/// Finds the pictures and other files of one bundle among the program's resources, and keeps the last few that were asked for. It lists
/// the bundle once, when it is made, and only its top level; a bundle that doesn't exist is empty, and one without a name is the main
/// bundle. May be used on any thread.
///
/// On a phone of scale 2 with the prefix "P", "a.png" is the first that exists of Pa@2x.png, Pa_2x.png, a@2x.png, a_2x.png, Pa.png, a.png.
class VRNResourceLoader : public NSObject {
public:
    using Prefix = std::optional<std::string>;
    static std::shared_ptr<NSBundle> bundleWithName(const std::string& name);

    // The process has one shared loader for each bundle. Until somebody sets another, it keeps 10 things and knows no prefixes.
    static std::shared_ptr<VRNResourceLoader> sharedLoaderForBundle(const NSBundle& bundle);
    static std::shared_ptr<VRNResourceLoader> sharedLoaderForBundleNamed(const std::string& name);
    static void setSharedLoader(std::shared_ptr<VRNResourceLoader> loader, const NSBundle& bundle);
    static void setSharedLoader(std::shared_ptr<VRNResourceLoader> loader, const std::string& bundleName);
    static void removeSharedLoaderForBundle(const NSBundle& bundle);

    // Without a loader or a bundle's name, these are `UIImage::imageNamed`.
    static std::shared_ptr<UIImage> imageNamedFromLoader(const std::string& name, VRNResourceLoader* loader, bool shouldCache = true);
    static std::shared_ptr<UIImage> imageNamedInBundle(const std::string& name, const std::string& bundleName);

    VRNResourceLoader(int64_t cacheSize, const NSBundle& bundle, Prefix iPhonePrefix, Prefix iPadPrefix);
    explicit VRNResourceLoader(int64_t cacheSize = 0, const std::string& bundleName = "", Prefix iPhonePrefix = "", Prefix iPadPrefix = "");
    explicit VRNResourceLoader(const std::string& bundleName) : VRNResourceLoader(0, bundleName) {}
    std::string bundleName() const;

    std::optional<std::string> pathForResourceNamed(const std::string& name) const;
    std::optional<std::string> pathOfImageNamed(const std::string& name) const;
    std::optional<std::string> pathOfRetinaImage(const std::string& base, const std::string& type) const;  // just the file's name

    std::shared_ptr<UIImage> imageNamed(const std::string& name, bool cache = true);  // null when there is none
    std::shared_ptr<UIImage> imageFromFile(const std::string& path) const;            // of the scale that ends its name: "icon_2x.png"
    /// The text of a file of any bundle; none, and a line in the log, when it can't be read.
    std::optional<std::string> contentsOfFileNamed(const std::string& name, const std::string& type, const std::string& directory,
                                                   const NSBundle& bundle);

    void put(const Value& object, const std::string& key);
    void flush();

    double screenScale() const;
    bool isRetinaScreen() const { return screenScale() > 1; }
    bool isPhone() const;

private:
    bool holds(const std::string& name) const;
    Value cached(const std::string& key) { return cache_ ? cache_->objectForKey(key) : Value(); }

    const std::string bundlePath_;
    const Prefix iPhonePrefix_, iPadPrefix_;
    const std::shared_ptr<VRNCache> cache_;                // pictures and texts, by their names; null without room
    std::optional<std::set<std::string>> bundleContents_;  // none when the folder couldn't be listed
};

/// These loaders, for the folders below that can't know them: `setupSearchBundleLoader(shared<VRNResourceLoaders>())`.
class VRNResourceLoaders : public NSObject, public ResourceLoaders {
public:
    std::shared_ptr<ResourceLoader> makeLoader(int cacheSize, const std::string& bundleName, const std::string& iPhonePrefix,
                                               const std::string& iPadPrefix) override;
    void setSharedLoader(std::shared_ptr<ResourceLoader> loader, const std::string& bundleName) override;  // one that it made
};

}  // namespace dulm

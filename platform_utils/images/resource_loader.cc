/*
 * Finds pictures and texts in a bundle's folder and remembers them by name. A picture's name is
 * tried in several spellings, for the screen's scale and the device's prefix, before the file is
 * read and given the scale that its name tells. Texts come from whatever bundle the caller passes,
 * but share the same cache. Shared loaders stand in one map under a lock, by the path of their
 * folder, and an adapter hands them to code that knows only the ResourceLoader interface.
 */
#include "platform_utils/images/resource_loader.h"

#include <filesystem>

#include "foundation/logging/log.h"
#include "platform/base/text.h"
#include "platform/storage/file_manager.h"
#include "platform/system/device.h"

namespace dulm {

constexpr int64_t cacheSizeOfSharedLoaders = 10;

namespace {
struct SharedResourceLoaders : NSObject {
    Lock lock;
    // By path, so that different bundle objects for one folder get the same loader.
    std::map<std::string, std::shared_ptr<VRNResourceLoader>> byPath;
};

/// Files of one name may lie in several places.
struct CachedFileText {
    std::string place, text;
};

struct LoaderForFoundation : ResourceLoader {
    std::shared_ptr<VRNResourceLoader> loader;
    std::shared_ptr<NSObject> imageNamed(const std::string& name) override { return loader->imageNamed(name); }
};
}  // namespace

// Shared loaders

std::shared_ptr<NSBundle> VRNResourceLoader::bundleWithName(const std::string& name) {
    // Whether the folder exists isn't checked here; a loader for a missing one just finds nothing.
    auto bundle = make<NSBundle>();
    const std::string& main = NSBundle::mainBundle().resourcePath;
    bundle->resourcePath = name.empty() ? main : pathAppending(main, name);
    return bundle;
}

std::shared_ptr<VRNResourceLoader> VRNResourceLoader::sharedLoaderForBundle(const NSBundle& bundle) {
    auto& loaders = shared<SharedResourceLoaders>();
    std::lock_guard guard(loaders.lock);
    // A new entry is null, and so is a removed one, so both get a fresh loader. The lock is held
    // meanwhile, so two threads that ask at once get the same.
    auto& loader = loaders.byPath[bundle.resourcePath];
    if (!loader) loader = make<VRNResourceLoader>(cacheSizeOfSharedLoaders, bundle, std::nullopt, std::nullopt);
    return loader;
}

std::shared_ptr<VRNResourceLoader> VRNResourceLoader::sharedLoaderForBundleNamed(const std::string& name) {
    return sharedLoaderForBundle(*bundleWithName(name));
}

void VRNResourceLoader::setSharedLoader(std::shared_ptr<VRNResourceLoader> loader, const NSBundle& bundle) {
    auto& loaders = shared<SharedResourceLoaders>();
    std::lock_guard guard(loaders.lock);
    // Null is stored as it is and means removed. A loader that is replaced lives on with those who
    // still hold it.
    loaders.byPath[bundle.resourcePath] = std::move(loader);
}

void VRNResourceLoader::setSharedLoader(std::shared_ptr<VRNResourceLoader> loader, const std::string& bundleName) {
    setSharedLoader(std::move(loader), *bundleWithName(bundleName));
}

void VRNResourceLoader::removeSharedLoaderForBundle(const NSBundle& bundle) { setSharedLoader(nullptr, bundle); }

std::shared_ptr<UIImage> VRNResourceLoader::imageNamedFromLoader(const std::string& name, VRNResourceLoader* loader, bool shouldCache) {
    return loader ? loader->imageNamed(name, shouldCache) : UIImage::imageNamed(name);
}

std::shared_ptr<UIImage> VRNResourceLoader::imageNamedInBundle(const std::string& name, const std::string& bundleName) {
    return bundleName.empty() ? UIImage::imageNamed(name) : sharedLoaderForBundleNamed(bundleName)->imageNamed(name);
}

std::shared_ptr<ResourceLoader> VRNResourceLoaders::makeLoader(int cacheSize, const std::string& bundleName,
                                                               const std::string& iPhonePrefix, const std::string& iPadPrefix) {
    auto made = std::make_shared<LoaderForFoundation>();
    made->loader = make<VRNResourceLoader>(cacheSize, bundleName, iPhonePrefix, iPadPrefix);
    return made;
}

void VRNResourceLoaders::setSharedLoader(std::shared_ptr<ResourceLoader> loader, const std::string& bundleName) {
    // Casts a reference, so a loader of another class throws std::bad_cast, and null isn't
    // allowed.
    VRNResourceLoader::setSharedLoader(dynamic_cast<LoaderForFoundation&>(*loader).loader, bundleName);
}

// One loader

VRNResourceLoader::VRNResourceLoader(int64_t cacheSize, const NSBundle& bundle, Prefix iPhonePrefix, Prefix iPadPrefix)
    : bundlePath_(bundle.resourcePath),
      iPhonePrefix_(std::move(iPhonePrefix)),
      iPadPrefix_(std::move(iPadPrefix)),
      cache_(cacheSize > 0 ? make<VRNLRUCache>(cacheSize) : nullptr) {
    // With a listing, a name is looked up without going to the disk, and files added later go
    // unnoticed. When listing fails, there is no set, and holds() asks the disk each time.
    if (const auto names = NSFileManager::defaultManager().list(bundlePath_)) bundleContents_.emplace(names->begin(), names->end());
}

VRNResourceLoader::VRNResourceLoader(int64_t cacheSize, const std::string& bundleName, Prefix iPhonePrefix, Prefix iPadPrefix)
    : VRNResourceLoader(cacheSize, *bundleWithName(bundleName), std::move(iPhonePrefix), std::move(iPadPrefix)) {}

std::string VRNResourceLoader::bundleName() const { return lastPathComponent(bundlePath_); }
double VRNResourceLoader::screenScale() const { return UIDevice::current().screenScale; }
bool VRNResourceLoader::isPhone() const { return UIDevice::current().idiom == UIDevice::Phone; }

bool VRNResourceLoader::holds(const std::string& name) const {
    return bundleContents_ ? bundleContents_->contains(name) : NSFileManager::defaultManager().exists(pathAppending(bundlePath_, name));
}

std::optional<std::string> VRNResourceLoader::pathForResourceNamed(const std::string& name) const {
    if (!holds(name)) return std::nullopt;
    return pathAppending(bundlePath_, name);
}

std::optional<std::string> VRNResourceLoader::pathOfRetinaImage(const std::string& base, const std::string& type) const {
    for (const long scale : {std::max(std::lround(screenScale()), 2L), 2L}) {
        for (const char* pattern : {"%@@%dx.%@", "%@_%dx.%@"}) {
            std::string name = format(pattern, base, scale, type);
            if (holds(name)) return name;
        }
    }
    return std::nullopt;
}

std::optional<std::string> VRNResourceLoader::pathOfImageNamed(const std::string& name) const {
    // Only the last extension is taken off, and it is put back behind the scale.
    const std::string type = pathExtension(name), base = std::filesystem::path(name).replace_extension();
    const std::string prefix = (isPhone() ? iPhonePrefix_ : iPadPrefix_).value_or("");
    if (isRetinaScreen()) {
        // Scale counts more than the prefix: a plain a_2x.png is taken before a prefixed Pa.png.
        for (const std::string& one : {prefix + base, base})
            if (const auto finer = pathOfRetinaImage(one, type)) return pathForResourceNamed(*finer);
    }
    // Reached on a screen of scale 1, or when no finer file exists. With an empty prefix this is
    // already the plain name.
    if (auto prefixed = pathForResourceNamed(prefix + name)) return prefixed;
    return pathForResourceNamed(name);
}

static double scaleThatEndsName(std::string_view base) {
    // Only the one character before the "x" is read: "icon_2x" gives 2, while "box" has an "o"
    // there and gives 1. A name of less than three characters gives 1 too.
    const char digit = base.size() >= 3 && base.ends_with('x') ? base[base.size() - 2] : '1';
    return digit >= '2' && digit <= '9' ? digit - '0' : 1;
}

std::shared_ptr<UIImage> VRNResourceLoader::imageFromFile(const std::string& path) const {
    const std::string type = pathExtension(path);
    // Other types are left to UIImage, along with the choice of their scale.
    if (type != "png" && type != "jpg") return UIImage::imageWithContentsOfFile(path);
    // A file that can't be read becomes empty data, so it ends like one that is no picture: with
    // null.
    const Data bytes = NSFileManager::defaultManager().read(path).valueOr({});
    const auto image = UIImage::imageWithData(bytes).valueOr(nullptr);
    // The decoded bitmap is wrapped again to give it its scale: 60 pixels of "icon_2x.png" are
    // shown as 30 points.
    return image ? make<UIImage>(image->bitmap(), scaleThatEndsName(std::filesystem::path(path).stem().string())) : nullptr;
}

std::shared_ptr<UIImage> VRNResourceLoader::imageNamed(const std::string& name, bool cache) {
    // Texts are kept under the same keys, so an object of another type counts as missing. The
    // cache is asked even if the caller doesn't want the result kept.
    if (auto kept = cached(name).object<UIImage>()) return kept;
    const auto path = pathOfImageNamed(name);
    auto image = path ? imageFromFile(*path) : nullptr;
    // Kept under the name that was asked for, not the file that was found. A failure isn't kept,
    // so the next call searches again.
    if (image && cache) put(image, name);
    return image;
}

static Result<std::string> textOfResource(const std::optional<std::string>& path) {
    if (!path) return NSError("NSCocoaErrorDomain", NSFileManager::ReadNoSuchFile);
    const auto bytes = NSFileManager::defaultManager().read(*path);
    if (!bytes) return bytes.error();
    // Checked here, so that what gets into the cache and to callers is valid UTF-8.
    if (!isValidUtf8(bytes->view())) return NSError("NSCocoaErrorDomain", NSFileManager::ReadCorrupt);
    return bytes->string();
}

std::optional<std::string> VRNResourceLoader::contentsOfFileNamed(const std::string& name, const std::string& type,
                                                                  const std::string& directory, const NSBundle& bundle) {
    // The line break keeps the parts apart: directory "a" with type "bc" must not equal "ab" with
    // "c".
    const std::string place = join({bundle.resourcePath, directory, type}, "\n");
    // The key is only the name, so the place must match as well. Files of one name in two places
    // push each other out of the cache, but are never mistaken for each other.
    if (const auto kept = cached(name).object<Boxed<CachedFileText>>(); kept && kept->value.place == place) return kept->value.text;
    // Looks in the bundle that was passed, not in this loader's own folder.
    const auto text = textOfResource(bundle.pathForResource(name, type, directory));
    if (!text) {
        logError("Unable to load contents of file %@: %@", name, text.error());
        return std::nullopt;
    }
    put(toValue(CachedFileText{place, *text}), name);
    return *text;
}

void VRNResourceLoader::put(const Value& object, const std::string& key) {
    // A loader made with a size of 0 or less has no cache, and everything is read anew.
    if (cache_) cache_->setObject(object, key);
}

void VRNResourceLoader::flush() {
    if (cache_) cache_->flush();
}

}  // namespace dulm

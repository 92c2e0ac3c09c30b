/*
 * Turns a picture's name, cap insets and loader into an image, going through one cache that all
 * references share. The cache is asked first; on a miss the loader is asked, the insets are
 * applied and the result is kept. A memory warning empties the cache.
 */
#include "ui/framework/base/image_reference.h"

#include "platform/base/format.h"
#include "platform/system/notification_center.h"

namespace dulm {

namespace {
struct ReferencedImages : VRNLRUCache {
    ReferencedImages() : VRNLRUCache(20) {}
    void didMake() override {
        VRNLRUCache::didMake();
        NSNotificationCenter::defaultCenter().addObserver(this, kJEUApplicationDidReceiveMemoryWarning, nullptr,
                                                          [this](auto&) { removeAllObjects(); });
    }
};

struct ReferencedImage {
    std::shared_ptr<UIImage> image;
    JEUImageReference::Loader loader;  // its address is in the key, and must not become another's
};
}  // namespace

VRNLRUCache& JEUImageReference::cache() { return shared<ReferencedImages>(); }

std::shared_ptr<UIImage> JEUImageReference::image() const {
    if (!loader_) return nullptr;
    const std::string key =
        format("%p %f %f %f %f %@", loader_, capInsets_.top, capInsets_.left, capInsets_.bottom, capInsets_.right, fileName_);
    if (const Value kept = cache().objectForKey(key); !kept.isNull()) return fromValue<ReferencedImage>(kept).image;

    auto image = loader_->imageNamed(fileName_);
    // A failed load is not cached, so a later call asks the loader again.
    if (!image) return nullptr;
    // The resizable image is what gets cached, which is why the insets are in the key.
    if (capInsets_ != UIEdgeInsets()) image = image->resizableImageWithCapInsets(capInsets_);
    cache().setObject(toValue(ReferencedImage{image, loader_}), key);
    return image;
}

}  // namespace dulm

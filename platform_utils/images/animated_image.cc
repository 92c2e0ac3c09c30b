/*
 * Makes pictures that keep their encoded bytes beside the first decoded frame, so that later
 * frames can be decoded one at a time and the whole can be archived again. Files, names in the
 * bundle and archives are all reduced to bytes and a scale and pass through imageWithData(), which
 * refuses what can't be decoded. Frames and their delays then come from the CGImageSource over
 * those same bytes.
 */
#include "platform_utils/images/animated_image.h"

#include <filesystem>

#include "foundation/categories/text_additions.h"
#include "foundation/logging/log.h"
#include "platform/storage/file_manager.h"
#include "platform_utils/images/resource_loader.h"

namespace dulm {

// Many files say 0 or 0.01 and were made for players that take that as a tenth of a second.
constexpr double shortestDelayInSeconds = 0.011, delayInPlaceOfShorterOnes = 0.1;
constexpr const char *archivedImageData = "kVRNAnimatedImageCoderData", *archivedImageScale = "kVRNAnimatedImageCoderScale";

// The source reads data_, not the moved-from parameter, which works because data_ is declared
// before source_ and so is made first.
VRNAnimatedImage::VRNAnimatedImage(const UIImage& still, Data data)
    : UIImage(still.bitmap(), still.scale(), still.imageOrientation()), data_(std::move(data)), source_(make<CGImageSource>(data_)) {}

std::shared_ptr<VRNAnimatedImage> VRNAnimatedImage::imageWithData(const Data& data, double scale) {
    const auto still = UIImage::imageWithData(data, scale);
    if (!still) return nullptr;
    auto image = make<VRNAnimatedImage>(**still, data);
    if (image->frameCount() > 0) return image;
    logError("Unable to create image source.");
    return nullptr;
}

std::shared_ptr<VRNAnimatedImage> VRNAnimatedImage::imageWithContentsOfFile(const std::string& path) {
    // A file that can't be read counts as empty bytes, so it ends like one that holds no picture.
    return imageWithData(NSFileManager::defaultManager().read(path).valueOr({}), scaleOfImageAtPath(path));
}

std::shared_ptr<VRNAnimatedImage> VRNAnimatedImage::imageNamed(const std::string& name) {
    const auto path = VRNResourceLoader::sharedLoaderForBundle(NSBundle::mainBundle())->pathOfImageNamed(name);
    return path ? imageWithContentsOfFile(*path) : nullptr;
}

double VRNAnimatedImage::scaleOfImageAtPath(const std::string& path) {
    // "a@2x~ipad.gif" becomes "a@2x~ipad", then "a@2x"; the device's suffix has to go first, as it
    // stands behind the scale.
    std::string name = std::filesystem::path(path).stem();
    for (const char* device : {"~ipad", "~iphone"}) name = bxr_stringByStrippingSuffix(name, device);
    if (name.ends_with("@3x") || name.ends_with("_3x")) return 3;
    return name.ends_with("@2x") || name.ends_with("_2x") ? 2 : 1;
}

std::shared_ptr<VRNAnimatedImage> VRNAnimatedImage::imageWithCoder(NSKeyedUnarchiver& coder) {
    const Value data = coder.decodeObject(archivedImageData);
    const double scale = coder.decodeObject(archivedImageScale).real();
    return data.getIf<Data>() ? imageWithData(*data.getIf<Data>(), scale > 0 ? scale : 1) : nullptr;
}

void VRNAnimatedImage::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(data_, archivedImageData);
    coder.encodeObject(float(scale()), archivedImageScale);
}

std::shared_ptr<UIImage> VRNAnimatedImage::imageForFrameAtIndex(size_t index, double* duration) {
    const auto frame = source_->imageAtIndex(index, true);
    if (!frame) {
        logError("Unable to create frame image ref.");
        return nullptr;
    }
    // Left untouched when the frame can't be decoded.
    if (duration) *duration = durationForFrameAtIndex(index);
    return *frame;
}

double VRNAnimatedImage::durationForFrameAtIndex(size_t index) const {
    const double delay = source_->delayAtIndex(index).value_or(0);
    // 0.02 is kept, while 0.01 or a missing delay becomes 0.1, so a player never gets a wait of
    // zero.
    return delay >= shortestDelayInSeconds ? delay : delayInPlaceOfShorterOnes;
}

}  // namespace dulm

/*
 * Tints pictures found by name and keeps the results under a key of both colour and name, so one
 * shape can be held in several colours.
 */
#include "ui/framework/cards/colored_image_loader.h"

#include "ui/framework/additions/images.h"
#include "ui/framework/base/pictures.h"

namespace dulm {

std::shared_ptr<UIImage> JEUVeyColoredImageLoader::imageNamed(const std::string& name, const std::optional<UIColor>& color) {
    if (name.empty() || !color) return nullptr;
    const std::string key = color->description() + " " + name;
    if (auto kept = objectForKey(key).object<UIImage>()) return kept;
    const auto shape = searchImage(name);
    const auto tinted = shape ? imageWithColor(*shape, color) : nullptr;
    // A failure is not kept, so the next request searches again.
    if (tinted) setObject(tinted, key);
    return tinted;
}

}  // namespace dulm

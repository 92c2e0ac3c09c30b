/*
 * Finds pictures and texts in bundle folders below the program's resource folder, picks fonts, and
 * hands buttons their looks state by state. The lookups for the core add its fixed bundle name and
 * go through the general ones, which build a path and load from it. What can't be found comes back
 * as null or nullopt, which callers must expect; a font falls back to the system's instead. One
 * picture, the highlighted background, is drawn here and kept in the shared image cache.
 */
#include "ui/kit/core/resources.h"

#include <filesystem>

#include "foundation/categories/device_metrics.h"
#include "platform/graphics/context.h"
#include "platform/system/device.h"
#include "platform/text/strings_table.h"
#include "ui/kit/core/typography.h"
#include "ui/kit/table_model/image_memory_cache.h"

namespace dulm {

constexpr const char* coreBundle = "QuembaKitCore.bundle";
constexpr unsigned normal = UIControlStateNormal, highlighted = UIControlStateHighlighted, selected = UIControlStateSelected;
// States are bit flags, so selected and highlighted together need an entry of their own. The three
// appliers below set these five states and leave other combinations, such as selected and
// disabled, as the button has them.
constexpr unsigned statesOfButtons[] = {normal, highlighted, UIControlStateDisabled, selected, selected | highlighted};

// The position in this table is the ID that coreStringForID takes: 0 is the text for navigating
// back, 4 the search button. Add new keys at the end, since one put in the middle would shift the
// IDs after it.
constexpr const char* coreStringKeys[] = {"QuembaKitCoreAccessibilityNavigateBack",
                                          "QuembaKitCoreArrowForwardButton",
                                          "QuembaKitCoreArrowBackButton",
                                          "QuembaKitCoreMenuButton",
                                          "QuembaKitCoreSearchButton",
                                          "QuembaKitCoreHelpButton",
                                          "QuembaKitCoreKeyboardButton",
                                          "QuembaKitCoreAddButton",
                                          "QuembaKitCorePersonButton",
                                          "QuembaKitCoreVolumeMuteButton",
                                          "QuembaKitCoreInfoButton",
                                          "QuembaKitCoreCloseButton",
                                          "QuembaKitCoreVolumeOffButton",
                                          "QuembaKitCoreCancelButton",
                                          "QuembaKitCoreSettingsButton",
                                          "QuembaKitCoreVolumeUpButton",
                                          "QuembaKitCoreRefreshButton",
                                          "QuembaKitCoreCheckButton",
                                          "QuembaKitCoreChevronLeftButton",
                                          "QuembaKitCoreChevronRightButton",
                                          "QuembaKitCoreStarButton",
                                          "QuembaKitCoreTextSMSButton",
                                          "QuembaKitCoreReplyAllButton",
                                          "QuembaKitCoreClearButton",
                                          "QuembaKitCoreCreateButton",
                                          "QuembaKitCoreMoreVertButton",
                                          "QuembaKitCoreReplyButton",
                                          "QuembaKitCoreDeleteButton",
                                          "QuembaKitCoreVolumeDownButton",
                                          "QuembaKitCoreEmailButton"};

// Only joins the parts; whether anything exists at that path is for the caller to find out.
std::string FUEResources::bundlePathWithName(const std::string& name) { return NSBundle::mainBundle().resourcePath + "/" + name; }

std::shared_ptr<NSBundle> FUEResources::bundleWithName(const std::string& name) const {
    std::error_code none;
    // An empty name would lead to the resource folder itself, which is a directory, so it is
    // turned away first. With an error code to fill, is_directory answers false on failure and
    // doesn't throw.
    if (name.empty() || !std::filesystem::is_directory(bundlePathWithName(name), none)) return nullptr;
    auto bundle = make<NSBundle>();
    bundle->resourcePath = bundlePathWithName(name);
    return bundle;
}

// With a bundle the name must come without its extension: "checkmark" in the core's bundle is read
// from "QuembaKitCore.bundle/checkmark.png" below the resource folder.
std::shared_ptr<UIImage> FUEResources::imageWithResourceName(const std::string& name, const std::string& bundleName) const {
    return bundleName.empty() ? UIImage::imageNamed(name)
                              : UIImage::imageWithContentsOfFile(bundlePathWithName(bundleName) + "/" + name + ".png");
}

std::shared_ptr<UIImage> FUEResources::imageWithResourceName(const std::string& name, const std::string& bundleName,
                                                             const UIColor& tintColor) const {
    return tintImage(imageWithResourceName(name, bundleName), tintColor);
}

// Without a colour the image comes back as it is, and a null image stays null, so the result of a
// lookup can be passed straight in.
std::shared_ptr<UIImage> FUEResources::tintImage(const std::shared_ptr<UIImage>& image, const std::optional<UIColor>& withColor) {
    return image && withColor ? image->imageWithTintColor(*withColor) : image;
}

std::optional<std::string> FUEResources::stringForKey(const std::string& key, const std::string& bundleName) const {
    // Tested before the lookup, so that a missing bundle gives nullopt and can be told from a
    // missing key.
    if (!bundleWithName(bundleName)) return std::nullopt;
    // The table is named after the bundle without its extension: "QuembaKitCore.bundle" gives
    // "QuembaKitCore".
    return localizedStringForKey(key, {}, std::filesystem::path(bundleName).stem().string(), bundleName);
}

// A null answer is set too and replaces what the button had for that state. With
// checkboxImageForState, normal gets the empty box, both selected states get the checked one, and
// highlighted and disabled get null.
void FUEResources::applyImageSelector(ImageSelector selector, UIButton& toButton) const {
    for (const unsigned state : statesOfButtons) toButton.setImage((this->*selector)(state), state);
}

void FUEResources::applyBackgroundImageSelector(ImageSelector selector, UIButton& toButton) const {
    for (const unsigned state : statesOfButtons) toButton.setBackgroundImage((this->*selector)(state), state);
}

void FUEResources::applyTitleColorSelector(ColorSelector selector, UIButton& toButton) const {
    for (const unsigned state : statesOfButtons) toButton.setTitleColor((this->*selector)(state), state);
}

UIFont FUEResources::fontWithName(const std::string& name, double size) const {
    return UIFont::fontWithName(name, size).value_or(UIFont::systemFontOfSize(size));
}

std::shared_ptr<UIImage> FUEResources::coreImageWithResourceName(const std::string& name) const {
    return imageWithResourceName(name, coreBundle);
}

std::optional<std::string> FUEResources::coreStringForID(int32_t stringID) const {
    // The sign is tested before the cast, which would turn a negative ID into a huge index. With
    // 30 keys, 0 to 29 give a text and 30 gives nullopt.
    if (stringID < 0 || size_t(stringID) >= std::size(coreStringKeys)) return std::nullopt;
    return stringForKey(coreStringKeys[stringID], coreBundle);
}

/// Only the point in its middle stretches.
static std::shared_ptr<UIImage> stretchableAboutCentre(const std::shared_ptr<UIImage>& image) {
    if (!image) return nullptr;
    const double left = std::trunc(image->size().width / 2), top = std::trunc(image->size().height / 2);
    // The caps leave exactly one point between them: an image 9 wide gets 4 on the left and 4 on
    // the right, one 8 wide gets 4 and 3.
    return image->resizableImageWithCapInsets({top, left, image->size().height - top - 1, image->size().width - left - 1});
}

std::shared_ptr<UIImage> FUEResources::cellBackgroundSelectedDarkImage() const {
    return stretchableAboutCentre(coreImageWithResourceName("cell_background_selected_dark"));
}

std::shared_ptr<UIImage> FUEResources::fadedVerticalDividerImage() const {
    return stretchableAboutCentre(coreImageWithResourceName("vertical_divider"));
}

std::shared_ptr<UIImage> FUEResources::checkboxImageForState(unsigned state) const {
    // Tests the bit, not the whole value, so a selected box stays checked while it is pressed.
    // Highlighted alone falls through to null.
    if (state & selected) return coreImageWithResourceName("checkbox_checked");
    return state == normal ? coreImageWithResourceName("checkbox") : nullptr;
}

std::shared_ptr<UIImage> FUEResources::buttonBackground(const std::string& name, unsigned state) const {
    // Highlighted wins over selected: the two together give the highlighted picture, while
    // selected or disabled alone gives null.
    if (state & highlighted) return buttonBackgroundImageNamed(name + "_highlighted");
    return state == normal ? buttonBackgroundImageNamed(name) : nullptr;
}

std::shared_ptr<UIImage> FUEResources::buttonBackgroundImageNamed(const std::string& name) const {
    const auto image = coreImageWithResourceName(name);
    // The outer 5 points above and below and 4 on either side keep their shape, corners included;
    // the middle is stretched, not tiled.
    return image ? image->resizableImageWithCapInsets({5, 4, 5, 4}, UIImageResizingModeStretch) : nullptr;
}

std::shared_ptr<UIImage> FUEResources::highlightedBackgroundForHeight(double height) const {
    auto& cache = ImageMemoryCache::sharedCache();
    // The cache is shared with others, so the key starts with this method's name to keep its
    // entries apart.
    const std::string key = format("highlightedBackgroundForHeight:%ld", int64_t(height));
    if (auto image = cache.objectForKey(key)) return image;
    const CGSize size{1, height};
    CGContext context(size, UIDevice::current().screenScale);
    context.fill(CGRect({}, size), colorForHighlightState());
    auto image = context.image();
    // A failed drawing isn't stored, so the next call tries again.
    if (image) cache.setObject(image, key);
    return image;
}

UIFont FUEResources::actionButtonFont() const { return FUETypography::fenlixMediumWithSize(14); }
UIFont FUEResources::cardTextFont() const { return FUETypography::fenlixLightWithSize(16); }
UIFont FUEResources::cardDetailTextFont() const { return FUETypography::fenlixRegularWithSize(13); }
UIFont FUEResources::cardHeaderFont() const { return FUETypography::fenlixLightWithSize(20); }

UIEdgeInsets FUEResources::cardContentPadding() const {
    const double padding = DeviceIsTablet() ? 20 : 15;
    return {padding, padding, padding, padding};
}

}  // namespace dulm

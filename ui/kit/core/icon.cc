/*
 * Turns icon numbers into pictures, names, spoken labels and bar button items. One table holds the
 * facts of each icon, and the lookups by type go through factsOfType(), so an unknown number ends
 * as null, nothing or -1 instead of reading past the table. A picture is loaded by name, then
 * tinted if a colour is given, then mirrored if the icon has a direction and the layout runs from
 * the right. The loader that replaces the kit's resources is shared by all callers.
 */
#include "ui/kit/core/icon.h"

#include "platform/dispatch/process.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/resources.h"

namespace dulm {

// `stringID` is separate from the icon's type: ic_arrow_back is type 1 but has text 2.
struct IconFacts {
    const char* identifier;
    int32_t stringID;
    bool hasDirection;  // and turns round where people read from the right
};
// The type is the index, so a new icon needs its row here and its enumerator at the same place, or
// the icons after it get each other's pictures and labels.
constexpr IconFacts icons[] = {
    // in the order of their types
    {"ic_add", 7, false},        {"ic_arrow_back", 2, true},    {"ic_arrow_forward", 1, true},  {"ic_volume_down", 28, true},
    {"ic_volume_mute", 9, true}, {"ic_volume_off", 12, true},   {"ic_volume_up", 15, true},     {"ic_cancel", 13, false},
    {"ic_check", 17, false},     {"ic_chevron_left", 18, true}, {"ic_chevron_right", 19, true}, {"ic_clear", 23, false},
    {"ic_close", 11, false},     {"ic_create", 24, false},      {"ic_delete", 27, false},       {"ic_email", 29, false},
    {"ic_help", 5, false},       {"ic_info", 10, false},        {"ic_keyboard", 6, false},      {"ic_menu", 3, false},
    {"ic_more_vert", 25, false}, {"ic_person", 8, false},       {"ic_refresh", 16, true},       {"ic_reply", 26, true},
    {"ic_reply_all", 22, true},  {"ic_search", 4, false},       {"ic_settings", 14, false},     {"ic_star", 20, false},
    {"ic_textsms", 21, true},
};

// The test for negative numbers comes before the cast, which would turn -1 into a huge index.
static const IconFacts* factsOfType(int32_t type) { return type >= 0 && size_t(type) < std::size(icons) ? &icons[type] : nullptr; }

// Keeps the loader in a shared object, so setting it affects later loads everywhere.
struct IconResourceLoader : NSObject {
    BWLIcon::ResourceLoader load;
};

void BWLIcon::setResourceLoader(ResourceLoader loader) { shared<IconResourceLoader>().load = std::move(loader); }

std::shared_ptr<UIImage> BWLIcon::imageWithName(const std::string& name, const std::optional<UIColor>& color) {
    const auto& load = shared<IconResourceLoader>().load;
    // A loader that is set takes over completely: when it returns null, the kit's resources aren't
    // tried.
    const auto image = load ? load(name) : FUEResources::sharedInstance().imageWithResourceName(name);
    return image && color ? tintImage(*image, *color) : image;
}

std::shared_ptr<UIImage> BWLIcon::imageWithType(int32_t type, const std::optional<UIColor>& color) {
    const auto name = fileNameForType(type);
    const auto image = name ? imageWithName(*name, color) : nullptr;
    // Mirroring comes last, on the picture already tinted, and applies just to icons asked for by
    // type. imageWithName() never mirrors.
    return image && shouldMirrorIconOfType(type) ? FUEImageFlippedForRTL(*image) : image;
}

// No colour is passed on, since a template picture is drawn from its alpha alone and takes the
// tint of its view.
std::shared_ptr<UIImage> BWLIcon::templateImageWithType(int32_t type) {
    const auto image = imageWithType(type);
    return image ? image->imageWithRenderingMode(UIImageRenderingModeAlwaysTemplate) : nullptr;
}

BWLIcon::BarButtonItem BWLIcon::barButtonItemWithImage(std::shared_ptr<UIImage> image, std::optional<UIAction> action) {
    return make<FUEUIBarButtonItem>(std::move(image), UIBarButtonItemStylePlain, std::move(action));
}

// Shared by the plain and the template items, so both get the same identifier, label and insets.
// An unknown type still gives an item, with a null picture and no identifier.
static BWLIcon::BarButtonItem itemOfType(int32_t type, std::shared_ptr<UIImage> image, std::optional<UIAction> action) {
    auto item = BWLIcon::barButtonItemWithImage(std::move(image), std::move(action));
    item->setAccessibilityIdentifier(BWLIcon::identifierForType(type));
    item->setAccessibilityLabel(BWLIcon::accessibilityLabelForType(type));
    if (type == BWLIconMoreVert) item->layoutInsets = UIEdgeInsets{0, -3, 0, FUEIsPad() ? -11.0 : -7.0};  // its dots are narrow
    return item;
}

BWLIcon::BarButtonItem BWLIcon::barButtonItemWithType(int32_t type, const std::optional<UIColor>& color, std::optional<UIAction> action) {
    return itemOfType(type, imageWithType(type, color), std::move(action));
}

BWLIcon::BarButtonItem BWLIcon::templateBarButtonItemWithType(int32_t type, std::optional<UIAction> action) {
    return itemOfType(type, templateImageWithType(type), std::move(action));
}

BWLIcon::BarButtonItem BWLIcon::barButtonItemWithType(int32_t type, const BWLColorGroup& onBackgroundColorGroup,
                                                      std::optional<UIAction> action) {
    // Counting the icon as large text lowers the contrast it needs, so white is kept on more
    // backgrounds, such as the regular quembaGreen. Alpha 1 asks for full strength.
    const auto color = BWLColorGroup::textColorOnColor(onBackgroundColorGroup.regularColor(), 1, BWLColorGroupTextColorOptionLargeText);
    return barButtonItemWithType(type, color, std::move(action));
}

std::optional<std::string> BWLIcon::identifierForType(int32_t type) {
    const auto* icon = factsOfType(type);
    return icon ? std::optional<std::string>(icon->identifier) : std::nullopt;
}

std::optional<std::string> BWLIcon::fileNameForType(int32_t type) {
    const auto* icon = factsOfType(type);
    return icon ? std::optional(format("%@_%@", "fue", icon->identifier)) : std::nullopt;
}

int32_t BWLIcon::localizedStringIDForType(int32_t type) {
    const auto* icon = factsOfType(type);
    return icon ? icon->stringID : -1;
}

std::optional<std::string> BWLIcon::accessibilityLabelForType(int32_t type) {
    // An unknown type asks for string -1, which stands for no text.
    return FUEResources::sharedInstance().coreStringForID(localizedStringIDForType(type));
}

bool BWLIcon::shouldMirrorIconOfType(int32_t type) {
    const auto* icon = factsOfType(type);
    // All conditions must hold: ic_arrow_back turns round in a right-to-left layout, ic_add never
    // does.
    return icon && icon->hasDirection && FUEIsRTLLayout() && FUEIsRunningiOS9OrLater();
}

}  // namespace dulm

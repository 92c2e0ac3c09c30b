#pragma once
#include <functional>
#include <optional>
#include <string>

#include "ui/kit/core/bar_button_item.h"
#include "ui/kit/core/color_group.h"

namespace dulm {

enum BWLIconType : int32_t {
    BWLIconAdd,
    BWLIconArrowBack,
    BWLIconArrowForward,
    BWLIconVolumeDown,
    BWLIconVolumeMute,
    BWLIconVolumeOff,
    BWLIconVolumeUp,
    BWLIconCancel,
    BWLIconCheck,
    BWLIconChevronLeft,
    BWLIconChevronRight,
    BWLIconClear,
    BWLIconClose,
    BWLIconCreate,
    BWLIconDelete,
    BWLIconEmail,
    BWLIconHelp,
    BWLIconInfo,
    BWLIconKeyboard,
    BWLIconMenu,
    BWLIconMoreVert,
    BWLIconPerson,
    BWLIconRefresh,
    BWLIconReply,
    BWLIconReplyAll,
    BWLIconSearch,
    BWLIconSettings,
    BWLIconStar,
    BWLIconTextSMS
};

/// The standard icons of the kit. Any other number has no picture, no name and no text.
struct BWLIcon {
    using ResourceLoader = std::function<std::shared_ptr<UIImage>(const std::string& name)>;
    static void setResourceLoader(ResourceLoader loader);  // instead of the kit's resources

    static std::shared_ptr<UIImage> imageWithName(const std::string& name, const std::optional<UIColor>& color = {});
    static std::shared_ptr<UIImage> tintImage(const UIImage& image, const UIColor& color) { return image.imageWithTintColor(color); }
    static std::shared_ptr<UIImage> imageWithType(int32_t type, const std::optional<UIColor>& color = {});
    static std::shared_ptr<UIImage> templateImageWithType(int32_t type);  // takes the colour of the view that shows it

    using BarButtonItem = std::shared_ptr<FUEUIBarButtonItem>;
    static BarButtonItem barButtonItemWithImage(std::shared_ptr<UIImage> image, std::optional<UIAction> action);
    static BarButtonItem barButtonItemWithType(int32_t type, const std::optional<UIColor>& color, std::optional<UIAction> action);
    static BarButtonItem templateBarButtonItemWithType(int32_t type, std::optional<UIAction> action);
    /// Black or white, whichever is easier to see on the group's regular tone.
    static BarButtonItem barButtonItemWithType(int32_t type, const BWLColorGroup& onBackgroundColorGroup, std::optional<UIAction> action);

    static std::optional<std::string> identifierForType(int32_t type);  // "ic_add"
    static std::optional<std::string> fileNameForType(int32_t type);    // "fue_ic_add"
    static int32_t localizedStringIDForType(int32_t type);              // for FUEResources::coreStringForID; -1: none
    static std::optional<std::string> accessibilityLabelForType(int32_t type);
    static bool shouldMirrorIconOfType(int32_t type);
};

}  // namespace dulm

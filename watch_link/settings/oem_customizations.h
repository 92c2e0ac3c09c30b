#pragma once
#include "foundation/async/typed_promise.h"
#include "platform/graphics/color.h"
#include "platform/storage/user_defaults.h"
#include "platform/ui/window.h"
#include "platform/url/url.h"
#include "watch_link/data/data_item.h"

namespace dulm {

/// What the maker of the paired watch wants to look different in the phone's application. It comes from the maker's file on
/// the web (`BXRSettingsManager::OEMCustomizationsPromise`) or from the watch itself.
class BXROEMCustomizations : public NSObject {
public:
    BXROEMCustomizations() = default;
    explicit BXROEMCustomizations(const BXRDataItemInternal& setupItem);
    static std::shared_ptr<BXROEMCustomizations> customizationsWithJSONData(const Data& file);  // null for what is no JSON object

    const std::map<std::string, UIColor>& colorMap() const { return colorMap_; }  // by names as below
    bool watchFaceStoreEnabled() const { return watchFaceStoreEnabled_; }
    const std::optional<std::string>& watchFaceStoreVariantName() const { return watchFaceStoreVariantName_; }

private:
    std::map<std::string, UIColor> colorMap_;
    bool watchFaceStoreEnabled_ = true;
    std::optional<std::string> watchFaceStoreVariantName_;
};

// In use is what the last import has stored. Everything from here on belongs to the main thread.

// Posted where the application isn't known: it imports or clears them.
inline constexpr const char* kTessalineImportOEMCustomizationsNotification = "kTessalineImportOEMCustomizationsNotification";
inline constexpr const char* kTessalineClearOEMCustomizationsNotification = "kTessalineClearOEMCustomizationsNotification";
inline constexpr const char* kTessalineWearableSetupCompleteNotification =
    "kTessalineWearableSetupCompleteNotification";  // after an import

/// Gets the customisations of the paired watch and stores them in place of the old ones. Without a watch the colours go, and the store is
/// hidden.
Promise<> bxr_OEMCustomizationsImportPromise(NSUserDefaults& defaults);
void bxr_clearOEMCustomizations(NSUserDefaults& defaults);

void setColorForOEMColorName(NSUserDefaults& defaults, const UIColor& color, const std::string& name);
std::optional<UIColor> colorForOEMColorName(NSUserDefaults& defaults, const std::string& name);

inline auto bxr_headerBackgroundColor(NSUserDefaults& d) { return colorForOEMColorName(d, "header_background_color"); }
inline auto bxr_headerTextColor(NSUserDefaults& d) { return colorForOEMColorName(d, "header_font_color"); }
inline auto bxr_mainBackgroundColor(NSUserDefaults& d) { return colorForOEMColorName(d, "main_background_color"); }
inline auto bxr_mainForegroundColor(NSUserDefaults& d) { return colorForOEMColorName(d, "main_foreground_color"); }
inline auto bxr_mainButtonBackgroundColor(NSUserDefaults& d) { return colorForOEMColorName(d, "main_button_color"); }
inline auto bxr_mainButtonTextColor(NSUserDefaults& d) { return colorForOEMColorName(d, "main_button_text_color"); }
inline auto bxr_mainTitleTextColor(NSUserDefaults& d) { return colorForOEMColorName(d, "main_page_module_title_text_color"); }
inline auto bxr_cardBackgroundColor(NSUserDefaults& d) { return colorForOEMColorName(d, "module_background_color"); }
inline auto bxr_cardDetailTextColor(NSUserDefaults& d) { return colorForOEMColorName(d, "module_detail_color"); }
inline auto bxr_cardTitleTextColor(NSUserDefaults& d) { return colorForOEMColorName(d, "module_title_color"); }
inline auto bxr_cardPrimaryActionTextColor(NSUserDefaults& d) { return colorForOEMColorName(d, "primary_module_action_text_color"); }
inline auto bxr_cardSecondaryActionTextColor(NSUserDefaults& d) { return colorForOEMColorName(d, "secondary_module_action_text_color"); }
inline auto bxr_activeWatchFaceBackgroundColor(NSUserDefaults& d) { return colorForOEMColorName(d, "selected_watchface_highlight_color"); }
inline auto bxr_inactiveWatchFaceBackgroundColor(NSUserDefaults& d) { return colorForOEMColorName(d, "watchface_tile_background_color"); }
inline auto bxr_watchFaceTitleTextColor(NSUserDefaults& d) { return colorForOEMColorName(d, "watchface_title_watch_name_color"); }

UIStatusBarStyle bxr_statusBarStyle(NSUserDefaults& defaults);  // light on a dark header

bool bxr_isWatchFaceStoreEnabled(NSUserDefaults& defaults);
void setBxr_watchFaceStoreEnabled(NSUserDefaults& defaults, bool enabled);
NSURL bxr_watchFaceStoreURL();

}  // namespace dulm

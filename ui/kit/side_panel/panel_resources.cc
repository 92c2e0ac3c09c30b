#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

constexpr const char* panelBundle = "QuembaKitPanel.bundle";

std::shared_ptr<UIImage> panelImageWithResourceName(const std::string& name) {
    return FUEResources::sharedInstance().imageWithResourceName(name, panelBundle);
}

std::shared_ptr<UIImage> panelImageWithResourceName(const std::string& name, const UIColor& tintColor) {
    return FUEResources::sharedInstance().imageWithResourceName(name, panelBundle, tintColor);
}

std::string panelStringForKey(const std::string& key) { return FUEResources::sharedInstance().stringForKey(key, panelBundle).value_or(""); }

UIColor panelColorForDividerBackground() {
    const auto divider = panelImageWithResourceName("divider");
    return divider ? UIColor::colorWithPatternImage(divider) : UIColor::blackColor();
}

}  // namespace dulm

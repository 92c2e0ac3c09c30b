/*
 * Finds the navigation controller's pictures and texts in its own bundle through the shared
 * `FUEResources`, and chooses the picture that suits a control state or the reading direction.
 */
#include "ui/kit/state_navigation/navigation_resources.h"

#include "platform/graphics/stretchable_image.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

constexpr const char* uinavigationBundle = "QuembaKitUINavigation.bundle";
// The position is the id that `uinavigationStringForId()` takes, so the order must stay.
constexpr std::array uinavigationStringKeys = {"BackButton", "QuembaKitUINavigationBackButton"};

std::shared_ptr<UIImage> uinavigationImageWithResourceName(const std::string& name) {
    return FUEResources::sharedInstance().imageWithResourceName(name, uinavigationBundle);
}

std::shared_ptr<UIImage> uinavigationImageForFloatingHeader() {
    return imageStretchableInTheMiddle(uinavigationImageWithResourceName("navbar_floating"));
}

std::shared_ptr<UIImage> uinavigationImageForNavigationBarBackButtonWithState(unsigned state) {
    if (state != UIControlStateNormal) return nullptr;
    // A right-to-left layout from iOS 9 on gets the forward arrow. Before iOS 9, or left to right,
    // it is the back arrow.
    const bool systemMirrorsLayout = FUEIsRTLLayout() && FUEIsRunningiOS9OrLater();  // but not the picture
    const char* name = systemMirrorsLayout ? "bwl_ic_arrow_forward" : "bwl_ic_arrow_back";
    // Black at 60% opacity is passed along as the picture's colour.
    return FUEResources::sharedInstance().imageWithResourceName(name, uinavigationBundle, UIColor::colorWithWhite(0, 0.6));
}

std::shared_ptr<UIImage> uinavigationImageForNavigationBarButtonBackgroundWithState(unsigned state) {
    // The highlighted bit decides even beside others: highlighted and selected gives the
    // highlighted picture, selected alone gives null.
    const bool isHighlighted = state & UIControlStateHighlighted;
    if (!isHighlighted && state != UIControlStateNormal) return nullptr;
    return imageStretchableInTheMiddle(uinavigationImageWithResourceName(isHighlighted ? "navbar_button_highlighted" : "navbar_button"));
}

std::string uinavigationStringForId(size_t stringId) {
    // A text that isn't found becomes empty, but an id past the end of the array throws.
    return FUEResources::sharedInstance().stringForKey(uinavigationStringKeys.at(stringId), uinavigationBundle).value_or("");
}

}  // namespace dulm

/*
 * Lets callers ask for a picture, font, colour or text by its use instead of by file name, size or
 * key. The plain lookups are inline and go straight to the shared `FUEResources` or to
 * `FUETypography`, while those that choose or stretch something are in the source file. Nothing is
 * kept here, so each call asks again.
 */
#pragma once
#include "ui/kit/core/resources.h"
#include "ui/kit/core/typography.h"

namespace dulm {

// The pictures, fonts, colours and texts of `FUEUINavigationController` and its header. Main thread.

std::shared_ptr<UIImage> uinavigationImageWithResourceName(const std::string& name);
// Comes ready to stretch, while the bar backgrounds below are handed on just as the resources
// return them.
std::shared_ptr<UIImage> uinavigationImageForFloatingHeader();
// The large ones reach under the status bar.
inline auto uinavigationImageForSmallNavigationBarBackground() { return uinavigationImageWithResourceName("navbar_full"); }
inline auto uinavigationImageForSmallNavigationBarLandscapeBackground() {
    return uinavigationImageWithResourceName("navbar_full_landscape");
}
inline auto uinavigationImageForLargeNavigationBarBackground() { return uinavigationImageWithResourceName("navbar_full_80"); }
inline auto uinavigationImageForLargeNavigationBarLandscapeBackground() {
    return uinavigationImageWithResourceName("navbar_full_landscape_80");
}
inline auto uinavigationImageForNavigationBarBottomShadow() { return uinavigationImageWithResourceName("navbar_shadow"); }
// By control state; null for a state that has no picture of its own.
std::shared_ptr<UIImage> uinavigationImageForNavigationBarBackButtonWithState(unsigned state);
// Null unless the state is normal or includes highlighted.
std::shared_ptr<UIImage> uinavigationImageForNavigationBarButtonBackgroundWithState(unsigned state);

inline UIFont uinavigationFontForNavigationBarTitle() { return FUETypography::fenlixMediumWithSize(21); }
// Smaller than upright, as the default header is lower when turned.
inline UIFont uinavigationFontForNavigationBarLandscapeTitle() { return FUETypography::fenlixMediumWithSize(17); }
inline UIFont uinavigationFontForNavigationBarButtonTitle() { return FUETypography::fenlixMediumWithSize(13); }

// The colours are asked for on each call, so they follow what the shared resources say at that
// moment.
inline UIColor uinavigationColorForViewBackground() { return FUEResources::sharedInstance().backgroundColor(); }
inline UIColor uinavigationColorForNavigationBarTitle() { return FUEResources::sharedInstance().darkTextColor(); }
inline UIColor uinavigationColorForNavigationBarButtonTitle() { return FUEResources::sharedInstance().mediumTextColor(); }

std::string uinavigationStringForId(size_t stringId);  // 0 or 1
// Also what the back button, which shows only an arrow, gives as its accessibility label.
inline std::string uinavigationBackString() { return uinavigationStringForId(0); }

}  // namespace dulm

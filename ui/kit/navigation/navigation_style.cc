#include "ui/kit/navigation/navigation_style.h"

namespace dulm {

FUENavigationStyle FUENavigationStyle::copy() const {
    FUENavigationStyle copied = *this;
    copied.titleTint_ = headerTitleTintColor();
    copied.iconTint_ = headerIconTintColor();
    return copied;
}

bool FUENavigationStyle::isEqual(const FUENavigationStyle& other) const {
    FUENavigationStyle mine = copy();
    mine.headerTitleMinimumScaleFactor = other.headerTitleMinimumScaleFactor;
    return mine == other.copy();
}

bool FUENavigationStyle::hasLightContent() const {
    if (contentStyle != ContentAutomatic) return contentStyle == ContentLight;
    return headerBackgroundColor && fue_requiresLightContent(*headerBackgroundColor);
}

double FUENavigationStyle::computedHeight(double height) const {
    if (bannerVisibility) return height + bannerHeight;
    return statusBarBehavior == StatusBarAbsent ? height - statusBarHeight : height;
}

}  // namespace dulm

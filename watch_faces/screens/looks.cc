/*
 * Turns the colours that the watch's maker has put in the user defaults into styles and header
 * buttons, read anew at each call, so screens must ask again once the settings change.
 */
#include "watch_faces/screens/looks.h"

#include "foundation/drawing/web_colors.h"
#include "platform/ui/window.h"
#include "ui/kit/core/icon.h"

namespace dulm {

UIColor makersColorOr(MakersColor color, uint32_t fallbackRGB) { return makersColor(color).value_or(bxr_colorFromRGB(fallbackRGB, 1)); }

FUENavigationStyleRef makersNavigationStyle() {
    const auto style = FUENavigationStyle::defaultStyle();
    // Without a maker's colour the default style keeps its three header colours.
    if (const auto color = makersColor(bxr_headerBackgroundColor))
        style->headerBackgroundColor = style->statusBarBackgroundColor = style->headerBevelColor = color;
    style->setHeaderTitleTintColor(makersColor(bxr_headerTextColor));
    return style;
}

std::shared_ptr<UIBarButtonItem> itemForMakersHeader(int32_t iconType, UIAction action) {
    const bool isLight = makersStatusBarStyle() == UIStatusBarStyleLightContent;
    return BWLIcon::barButtonItemWithType(iconType, isLight ? UIColor::whiteColor() : UIColor::blackColor(), std::move(action));
}

double longestSideOfScreen() {
    // The bounds turn with the phone: 375 by 667 and 667 by 375 both give 667.
    const CGRect screen = UIScreen::mainScreen().bounds();
    return std::max(screen.width, screen.height);
}

}  // namespace dulm

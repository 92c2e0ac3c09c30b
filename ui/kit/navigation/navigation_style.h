#pragma once
#include <map>

#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/resources.h"
#include "ui/kit/core/typography.h"

namespace dulm {

// The standard looks of a header.
inline UIColor navigationDefaultHeaderBackgroundColor() { return UIColor::colorWithRed(233 / 255.0, 233 / 255.0, 233 / 255.0); }
inline UIColor navigationDefaultStatusBarBackgroundColor() { return navigationDefaultHeaderBackgroundColor(); }
inline UIColor navigationDefaultHeaderBevelColor() { return UIColor::colorWithRed(186 / 255.0, 186 / 255.0, 186 / 255.0); }
inline UIColor navigationLightContentColor() { return UIColor::whiteColor(); }
inline UIColor navigationDarkContentColor() { return FUEResources::sharedInstance().darkTextColor(); }
inline UIFont navigationBarTitle() { return FUETypography::titleFont(); }
inline UIFont navigationBarButtonTitle() { return FUETypography::buttonFont(); }
inline UIFont navigationBarBannerFont() { return FUETypography::captionFont(); }

/// Where one end of the title's room lies.
struct FUENavigationStyleTabStop {
    enum End { Left = 1, Right = 2 };
    enum Reference { HeaderEdge, BarItems, HeaderRightEdge };
    Reference reference;
    double offset;
    friend bool operator==(const FUENavigationStyleTabStop&, const FUENavigationStyleTabStop&) = default;
};

class FUENavigationStyle;
using FUENavigationStyleRef = std::shared_ptr<FUENavigationStyle>;

/// How the header of a `FUENavigationController` looks and moves. The controller keeps the very style that it is given, and each
/// screen's header takes a copy: a later change shows on screens that are pushed afterwards. Main thread.
class FUENavigationStyle {
public:
    static constexpr double statusBarHeight = 20, bannerHeight = 24;
    static FUENavigationStyleRef defaultStyle() { return std::make_shared<FUENavigationStyle>(); }
    FUENavigationStyle copy() const;  // in which the tints stay what they are now

    enum ContentStyle { ContentAutomatic, ContentDark, ContentLight };
    enum ScrollBehavior { ScrollFixed, ScrollShrink, ScrollShrinkAndHide, ScrollAutoHide };
    enum BarButtonItemBehavior { BarButtonsAtTop, BarButtonsAtBottom };
    enum TitleBehavior { TitleAtTop, TitleAtBottom, TitleByRatio };
    enum ShadowBehavior { ShadowAutomatic, ShadowNever, ShadowAlways };
    enum UpdateAnimationBehavior { UpdateSlide, UpdateFade, UpdateNone };
    enum SecondaryScrollViewsBehavior { SecondaryKeepsHeader, SecondaryShowsHeader };  // when another scroll view takes over
    enum InteractionBehavior { HeaderTakesTouches, HeaderPassesTouches };              // until content has scrolled under it
    enum StatusBarBehavior { StatusBarCovered, StatusBarAbsent, StatusBarLeftToScreen };

    std::optional<UIColor> statusBarBackgroundColor = navigationDefaultStatusBarBackgroundColor();
    std::optional<UIColor> headerBackgroundColor = navigationDefaultHeaderBackgroundColor();
    std::optional<UIColor> headerBevelColor = navigationDefaultHeaderBevelColor();
    ContentStyle contentStyle = ContentAutomatic;
    double headerMinimumHeight = FUEDefaultHeaderHeight(), headerMaximumHeight = FUEDefaultHeaderHeight();
    double headerTitleMinimumScaleFactor = 0;  // takes no part in equality
    UIFont headerTitleMinimumFont = FUETypography::titleFont(), headerTitleMaximumFont = FUETypography::display1Font();
    double headerTitleTopInsetRatio = 0;  // of the free room, above the title
    std::map<FUENavigationStyleTabStop::End, FUENavigationStyleTabStop> headerTitleTabStops;
    bool shouldEnableHeaderTitleGrowth = true;
    ScrollBehavior headerScrollBehavior = ScrollShrink;
    BarButtonItemBehavior headerBarButtonItemBehavior = BarButtonsAtTop;
    TitleBehavior headerTitleBehavior = TitleAtTop;
    ShadowBehavior headerShadowBehavior = ShadowAutomatic;
    UpdateAnimationBehavior headerUpdateAnimationBehavior = UpdateSlide;
    SecondaryScrollViewsBehavior secondaryScrollViewsHeaderBehavior = SecondaryKeepsHeader;
    InteractionBehavior headerInteractionBehavior = HeaderTakesTouches;
    double headerScrollBehaviorShrinkAndHideVelocityThreshold = 200;  // points a second
    bool bannerVisibility = false;
    StatusBarBehavior statusBarBehavior = StatusBarCovered;

    // Until they are set, the tints are what can be read on the background.
    UIColor headerTitleTintColor() const { return titleTint_.value_or(colorForHeaderContentStyle()); }
    void setHeaderTitleTintColor(std::optional<UIColor> color) { titleTint_ = std::move(color); }
    UIColor headerIconTintColor() const { return iconTint_.value_or(colorForHeaderContentStyle()); }
    void setHeaderIconTintColor(std::optional<UIColor> color) { iconTint_ = std::move(color); }

    bool hasLightContent() const;
    UIColor colorForHeaderContentStyle() const { return hasLightContent() ? navigationLightContentColor() : navigationDarkContentColor(); }
    double computedHeaderMinimumHeight() const { return computedHeight(headerMinimumHeight); }
    double computedHeaderMaximumHeight() const { return computedHeight(headerMaximumHeight); }

    bool isEqual(const FUENavigationStyle& other) const;

private:
    bool operator==(const FUENavigationStyle&) const = default;
    double computedHeight(double height) const;
    std::optional<UIColor> titleTint_, iconTint_;
};

}  // namespace dulm

#pragma once
#include "platform/ui/label.h"
#include "ui/kit/navigation/navigation_style.h"

namespace dulm {

/// Where one view of the bar goes, and the insets that it needs if it is a button.
struct FUENavigationHeaderItemLayout {
    CGRect frame;
    UIEdgeInsets contentInsets, backgroundInsets;
};

/// Where everything in a header of a given size goes. It changes no view. From the top: the status bar, the banner, the content,
/// in which the row of bar views and the title each stand where the style says. Main thread.
class FUENavigationHeaderLayout {
public:
    using Views = std::vector<std::shared_ptr<UIView>>;
    FUENavigationStyle navigationStyle;
    Views leftBarViews, rightBarViews;  // from the edge inwards
    std::shared_ptr<UILabel> titleLabel;

    void evaluateWithBounds(const CGRect& bounds);

    std::vector<FUENavigationHeaderItemLayout> leftBarItemLayouts, rightBarItemLayouts;  // one for each view
    UIFont titleFont = navigationStyle.headerTitleMinimumFont;
    double fractionHeightGrowth = 0;  // 0 at the minimum height, 1 at the maximum; also beyond
    CGRect titleFrame, headerBackgroundFrame, headerBevelFrame, statusBarFrame, bannerFrame;

private:
    double calculatedStatusBarHeight() const;
    double verticalOffsetForHeaderContent() const;
    CGRect layOutBarViews(const CGRect& bounds);  // answers what is left between them
    double fractionHeightGrowthFromBounds(const CGRect& bounds) const;
    bool shouldGrowTitleText() const;
    UIFont grownTitleFont() const;
    UIFont clampFontSize(const UIFont& font, double width) const;
    CGRect insetTitleFrameHorizontally(const CGRect& content, const CGRect& betweenItems) const;
    CGRect insetTitleFrameVertically(const CGRect& content) const;
};

}  // namespace dulm

/*
 * Gives grouped cells their card look: border, shadow, highlight and divider colours, and the path
 * of the divider. Both the theme and the divider setting go into the numbers that identify a
 * background, on top of what the base class puts there, so that different looks get different
 * numbers.
 */
#include "ui/kit/core/card_style.h"

namespace dulm {

// These bits are joined to the base class's numbers with OR, so they must stay clear of the bits
// used there.
constexpr int dividerBit = 16, darkThemeBit = 32;

FUECardStyle::FUECardStyle() {
    const auto& resources = FUEResources::sharedInstance();
    borderRadius = 1.5;
    shadowWidth = 1;
    shadowColor = UIColor::colorWithWhite(0, 0.1);
    borderColor = UIColor::colorWithWhite(0, 0.05);
    highlightedInnerGradientColors = resources.gradientColorsForHighlight();
    if (const auto divider = resources.cellDividerImage()) dividerColor = UIColor::colorWithPatternImage(divider);
}

void FUECardStyle::setUsesDarkTheme(bool uses) {
    // Setting the same theme again leaves colours alone that a caller has changed since. A real
    // change overwrites the background and the highlight.
    if (uses == usesDarkTheme_) return;
    usesDarkTheme_ = uses;
    const auto& resources = FUEResources::sharedInstance();
    innerBackgroundColor = uses ? UIColor::blackColor() : UIColor::whiteColor();
    highlightedInnerGradientColors = uses ? resources.gradientColorsForDarkHighlight() : resources.gradientColorsForHighlight();
}

int FUECardStyle::cacheKeyForFirst(bool first, bool last, bool highlighted, bool drawDivider) const {
    return GroupedCellBackground::cacheKeyForFirst(first, last, highlighted, drawDivider) | (shouldInsetCellDividers ? dividerBit : 0) |
           (usesDarkTheme_ ? darkThemeBit : 0);
}

int FUECardStyle::backgroundTagForFirst(bool first, bool last, bool drawDivider) const {
    // The divider bit stands for full-length dividers here but for inset ones in the cache key, so
    // tags and keys can't be compared with each other.
    return GroupedCellBackground::backgroundTagForFirst(first, last, drawDivider) | (shouldInsetCellDividers ? 0 : dividerBit) |
           (usesDarkTheme_ ? darkThemeBit : 0);
}

UIBezierPath FUECardStyle::dividerPathForRect(const CGRect& rect) const {
    const UIEdgeInsets insets = shouldInsetCellDividers ? dividerInsets() : UIEdgeInsets();
    UIBezierPath path;
    // The line runs half a point below the rectangle. With a width of 100, a height of 40 and
    // paddings of 8, it goes from 8.5 to 91.5 at y = 40.5.
    path.moveToPoint({rect.x + 0.5 + insets.left, rect.maxY() + 0.5});
    path.addLineToPoint({rect.maxX() - 0.5 - insets.right, rect.maxY() + 0.5});
    return path;
}

}  // namespace dulm

/*
 * Declares the card look for grouped cells, which adds a dark theme and inset dividers to the base
 * class's drawing.
 */
#pragma once
#include "ui/kit/core/resources.h"
#include "ui/kit/table_model/grouped_cell_background.h"

namespace dulm {

/// Cells on cards, in the kit's looks.
class FUECardStyle : public GroupedCellBackground {
public:
    FUECardStyle();

    bool shouldInsetCellDividers = true;  // dividers are as long as the text
    bool usesDarkTheme() const { return usesDarkTheme_; }
    void setUsesDarkTheme(bool uses);

    static UIEdgeInsets dividerInsets() { return FUEResources::sharedInstance().cardContentPadding(); }
    // The 1 is added for the border, so the default shadow width of 1 gives 2.
    static double shadowPlusBorderWidthForCardStyle(const FUECardStyle& style) { return style.shadowWidth + 1; }

    int cacheKeyForFirst(bool first, bool last, bool highlighted, bool drawDivider) const override;
    int backgroundTagForFirst(bool first, bool last, bool drawDivider) const override;
    UIBezierPath dividerPathForRect(const CGRect& rect) const override;

protected:
    // Counts the left inset alone, even when shouldInsetCellDividers is off.
    double widestDividerInset() const override { return dividerInsets().left; }

private:
    // Change it through the setter, because the background and highlight colours have to change
    // with it.
    bool usesDarkTheme_ = false;
};

}  // namespace dulm

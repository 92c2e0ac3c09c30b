/*
 * Computes the frames, the title font and the growth fraction of a header from its bounds, a style
 * and the views handed in, and keeps them in the layout object. evaluateWithBounds runs the steps
 * in the order of their needs: the bar views take room from both sides, the title gets what is
 * left between them, its font is fitted to that width, and its frame takes its height from that
 * font. The results belong to the last call, so a change of style, views or title text needs
 * another one.
 */
#include "ui/kit/navigation/header/header_layout.h"

#include "ui/kit/navigation/header/bar_views.h"

namespace dulm {

constexpr double titleInsetAtEdge = 16, titleInsetBesideItems = 20, textButtonBackgroundInset = 8;

static void padSideways(UIEdgeInsets& insets, const UIEdgeInsets& more) {
    insets.left += more.left;
    insets.right += more.right;
}

/// Only a picture keeps the outer margin: a text has room enough around it.
static FUENavigationHeaderItemLayout measureBarView(const UIView& view, CGSize room, const UIEdgeInsets& outerMargin) {
    const auto* button = dynamic_cast<const FUENavigationBarButton*>(&view);
    // Other views get the size they ask for, with no insets and without the outer margin.
    if (!button) return {.frame = {{}, view.sizeThatFits(room)}};

    FUENavigationHeaderItemLayout layout;
    double contentWidth = 0;
    // A button with both a title and a picture is measured by its title.
    if (button->hasTitle()) {
        const UILabel& label = *button->titleLabel();
        contentWidth = FUETextSizeWithFont(*button->currentTitle(), label.font(), label.lineBreakMode(), room).width;
        layout.contentInsets = {0, FUEBarButton::titlePadding, 0, FUEBarButton::titlePadding};
        const double inset = textButtonBackgroundInset;
        layout.backgroundInsets = {inset, inset, inset, inset};
        // The button's own insets go to the background here and to the content below, so the
        // background moves in together with the text.
        padSideways(layout.backgroundInsets, button->layoutInsets);
    } else if (const auto image = button->currentImage()) {
        contentWidth = image->size().width;
        // Rounded down to whole points: a picture 25 high in a row of 56 gets 15 above and below,
        // not 15.5.
        const double above = std::floor((room.height - image->size().height) / 2);
        layout.contentInsets = {above, FUEBarButton::imagePadding, above, FUEBarButton::imagePadding};
        padSideways(layout.contentInsets, outerMargin);
    } else {
        // The size stays zero here, and layOutSide widens it to the minimum.
        return layout;
    }
    padSideways(layout.contentInsets, button->layoutInsets);
    layout.frame = {0, 0, contentWidth + layout.contentInsets.left + layout.contentInsets.right, room.height};
    return layout;
}

/// Each view takes its width off one side of the row.
static std::vector<FUENavigationHeaderItemLayout> layOutSide(const FUENavigationHeaderLayout::Views& views, bool isRight, CGRect& row) {
    std::vector<FUENavigationHeaderItemLayout> layouts;
    for (auto& view : views) {
        // The first view is the one at the edge, so it alone gets the margin.
        const double margin = layouts.empty() ? FUEBarEdgeMargin() : 0;
        auto layout = measureBarView(*view, row.size(), {0, isRight ? 0 : margin, 0, isRight ? margin : 0});
        const double width = std::max(layout.frame.width, FUEBarButton::minimumWidth);
        // Rounds outwards: 81.6 wide at the right edge of 320 starts at 238.4 and becomes 238 to
        // 320.
        layout.frame = CGRect(isRight ? row.maxX() - width : row.x, row.y, width, layout.frame.height).integral();
        // Taking no more than is left keeps the row's width from going below zero when the views
        // need more than there is.
        const double taken = std::min(layout.frame.width, row.width);
        row = row.insetBy({0, isRight ? 0 : taken, 0, isRight ? taken : 0});
        layouts.push_back(layout);
    }
    return layouts;
}

void FUENavigationHeaderLayout::evaluateWithBounds(const CGRect& bounds) {
    statusBarFrame = {0, 0, bounds.width, calculatedStatusBarHeight()};
    // Set even if the style shows no banner; verticalOffsetForHeaderContent decides whether it
    // takes room.
    bannerFrame = {0, statusBarFrame.height, bounds.width, FUENavigationStyle::bannerHeight};
    headerBackgroundFrame = bounds;
    headerBevelFrame = {bounds.x, bounds.height - 1, bounds.width, 1};
    // Has to come before grownTitleFont, which reads it.
    fractionHeightGrowth = fractionHeightGrowthFromBounds(bounds);

    const CGRect titleRoom = insetTitleFrameHorizontally(bounds, layOutBarViews(bounds));
    // Has to come before the vertical step, which reads the font's line height.
    titleFont = clampFontSize(grownTitleFont(), titleRoom.width);
    titleFrame = insetTitleFrameVertically(titleRoom);
}

double FUENavigationHeaderLayout::calculatedStatusBarHeight() const {
    return navigationStyle.statusBarBehavior == FUENavigationStyle::StatusBarCovered ? FUENavigationStyle::statusBarHeight : 0;
}

double FUENavigationHeaderLayout::verticalOffsetForHeaderContent() const {
    return calculatedStatusBarHeight() + (navigationStyle.bannerVisibility ? FUENavigationStyle::bannerHeight : 0);
}

CGRect FUENavigationHeaderLayout::layOutBarViews(const CGRect& bounds) {
    const bool atBottom = navigationStyle.headerBarButtonItemBehavior == FUENavigationStyle::BarButtonsAtBottom;
    CGRect row(0, atBottom ? bounds.height - FUEBarHeight() : verticalOffsetForHeaderContent(), bounds.width, FUEBarHeight());
    // Both calls shorten the same row, so the left views take their room first and the right ones
    // get the rest.
    leftBarItemLayouts = layOutSide(leftBarViews, false, row);
    rightBarItemLayouts = layOutSide(rightBarViews, true, row);
    return row;
}

double FUENavigationHeaderLayout::fractionHeightGrowthFromBounds(const CGRect& bounds) const {
    const double least = navigationStyle.computedHeaderMinimumHeight(), most = navigationStyle.computedHeaderMaximumHeight();
    // Equal heights would divide by zero and count as not grown. Between 76 and 176, a height of
    // 126 gives 0.5 and one of 200 gives 1.24.
    return most > least ? (bounds.height - least) / (most - least) : 0;
}

// The title

bool FUENavigationHeaderLayout::shouldGrowTitleText() const {
    const FUENavigationStyle& style = navigationStyle;
    return style.shouldEnableHeaderTitleGrowth && style.headerScrollBehavior != FUENavigationStyle::ScrollFixed &&
           style.headerTitleBehavior != FUENavigationStyle::TitleAtTop && style.headerTitleMaximumFont != style.headerTitleMinimumFont;
}

UIFont FUENavigationHeaderLayout::grownTitleFont() const {
    const UIFont &smallest = navigationStyle.headerTitleMinimumFont, &largest = navigationStyle.headerTitleMaximumFont;
    // The two ends use the style's fonts as they are. Between them the label's present font is
    // resized: from 20 to 34 points, a fraction of 0.5 gives 27.
    if (fractionHeightGrowth <= 0 || !shouldGrowTitleText()) return smallest;
    if (fractionHeightGrowth >= 1) return largest;
    const double size = std::lerp(smallest.pointSize(), largest.pointSize(), fractionHeightGrowth);
    return (titleLabel ? titleLabel->font() : smallest).fontWithSize(size);
}

UIFont FUENavigationHeaderLayout::clampFontSize(const UIFont& font, double width) const {
    if (!titleLabel || titleLabel->text().empty()) return font;
    const double factor = navigationStyle.headerTitleMinimumScaleFactor;
    // A factor of zero or less means no scaling below the minimum font.
    const double smallestSize = navigationStyle.headerTitleMinimumFont.pointSize() * (factor > 0 ? factor : 1);
    const UIFont fitting = fontShrunkToFit(titleLabel->text(), font, smallestSize, width);
    // Fitting may shrink the font but not enlarge it.
    return fitting.pointSize() < font.pointSize() ? fitting : font;
}

CGRect FUENavigationHeaderLayout::insetTitleFrameHorizontally(const CGRect& content, const CGRect& betweenItems) const {
    using Stop = FUENavigationStyleTabStop;
    // Takes the width used up on one side: 0 gives an inset of 16, and 52 gives 72.
    const auto insetBeside = [](double items) { return items < titleInsetAtEdge ? titleInsetAtEdge : items + titleInsetBesideItems; };
    double left = content.x + insetBeside(betweenItems.x);
    double right = content.maxX() - insetBeside(content.width - betweenItems.maxX());

    for (auto& [end, stop] : navigationStyle.headerTitleTabStops) {
        const CGRect& from = stop.reference == Stop::BarItems ? betweenItems : content;
        const bool countsBack = stop.reference == Stop::HeaderRightEdge;
        double newLeft = left, newRight = right;
        if (end == Stop::Left) newLeft = countsBack ? content.maxX() - stop.offset : from.x + stop.offset;
        if (end == Stop::Right) newRight = countsBack ? content.maxX() + stop.offset : from.maxX() - stop.offset;
        // Such a stop is skipped and both ends stay as they were. Crossings that miss one of the
        // other two conditions go through and end as a width of zero below.
        const bool endsCross = newLeft >= titleInsetAtEdge && newRight < newLeft && betweenItems.maxX() >= titleInsetAtEdge;
        if (endsCross) continue;
        left = newLeft;
        right = newRight;
    }
    return {left, content.y, std::max(right - left, 0.0), content.height};
}

CGRect FUENavigationHeaderLayout::insetTitleFrameVertically(const CGRect& content) const {
    const double top = verticalOffsetForHeaderContent();
    double line = FUEBarHeight();
    if (titleLabel) {
        const double grownBy = titleFont.lineHeight() - navigationStyle.headerTitleMinimumFont.lineHeight();
        // The line grows with the font but stops at the room under the status bar and banner, and
        // at zero if there is none.
        line = std::clamp(content.height - top, 0.0, line + grownBy);
    }
    // At a height of 76 with 20 on top and a line of 56 nothing is free, so the three behaviours
    // below agree.
    const double free = content.height - top - line;
    const auto lineBelow = [&](double above) { return CGRect(content.x, content.y + top + above, content.width, line); };
    switch (navigationStyle.headerTitleBehavior) {
        case FUENavigationStyle::TitleAtTop:
            return lineBelow(0);
        case FUENavigationStyle::TitleAtBottom:
            return lineBelow(free);
        case FUENavigationStyle::TitleByRatio:
            // A ratio of 0 matches TitleAtTop, 1 matches TitleAtBottom.
            return lineBelow(free * navigationStyle.headerTitleTopInsetRatio);
    }
    return content;
}

}  // namespace dulm

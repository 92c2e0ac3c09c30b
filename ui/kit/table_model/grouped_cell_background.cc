/*
 * Gives the cells of a section the look of one bordered card, by putting a stretchable picture
 * behind each. The row's place in its section decides which corners are round, and the pictures
 * are cached by place, highlight and divider. A tag on the background view records what it shows,
 * so that a reused cell is changed only if its place or divider differs.
 */
#include "ui/kit/table_model/grouped_cell_background.h"

#include "platform/graphics/context.h"
#include "platform/system/device.h"
#include "platform/ui/table/table_view.h"

namespace dulm {

constexpr double borderWidth = 1, dividerHeight = 1;
constexpr double usualHeight = 44;  // of a cell: what shades off looks best near it

std::shared_ptr<UIImage> GroupedCellBackground::backgroundImage(bool first, bool last, bool highlighted, bool drawDivider) {
    const int key = cacheKeyForFirst(first, last, highlighted, drawDivider);
    if (auto image = images_.objectForKey(key)) return image;
    auto image = drawnBackground(first, last, highlighted, drawDivider);
    images_.setObject(image, key);
    return image;
}

void GroupedCellBackground::tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) {
    // Of three rows, row 0 is first and row 2 last; a single row is both and gets all its corners.
    const bool first = path.row() == 0, last = path.row() + 1 == table.numberOfRowsInSection(path.section());
    const auto* appearance = dynamic_cast<const GroupedCellAppearance*>(&cell);
    const bool divider = !appearance || appearance->drawsCellDivider();
    const int tag = backgroundTagForFirst(first, last, divider);
    if (cell.backgroundView() && cell.backgroundView()->tag == tag) return;
    cell.setBackgroundView(make<UIImageView>(backgroundImage(first, last, false, divider)));
    cell.setSelectedBackgroundView(make<UIImageView>(backgroundImage(first, last, true, divider)));
    // Belongs to the view put in just above, so it is set last. It vouches for the selected
    // background too, as both are replaced together.
    cell.backgroundView()->tag = tag;
}

std::shared_ptr<UIImage> GroupedCellBackground::drawnBackground(bool first, bool last, bool highlighted, bool drawDivider) const {
    const double edge = std::ceil(shadowWidth + borderWidth), corner = std::ceil(edge + borderRadius);
    const double side = std::max(corner, std::ceil(edge + widestDividerInset() + 1));  // what must not stretch
    // One point is left to stretch between the fixed sides. With a shadow of 2, a radius of 5 and
    // no divider inset, edge is 3, corner and side are 8, and the size is 17 by 44. The card of a
    // middle row then runs from -8 to 52.
    const CGSize size{2 * side + 1, std::max(usualHeight, 2 * corner + 1)};
    // Where the card goes on in the next cell, its corners lie outside the picture.
    const CGRect card = CGRect({}, size).insetBy({first ? edge : -corner, edge, last ? edge : -corner, edge});

    CGContext context(size, UIDevice::current().screenScale);
    auto fillAround = [&](double width, const UIColor& color) {
        // The radius grows with the width, which keeps the bands even around the corners. The
        // calls below go from the outside in, each covering the middle of the one before.
        context.fill(UIBezierPath::bezierPathWithRoundedRect(card.insetBy({-width, -width, -width, -width}), borderRadius + width), color);
    };
    fillAround(borderWidth + shadowWidth, shadowColor);
    fillAround(borderWidth, borderColor);
    if (highlighted && !highlightedInnerGradientColors.empty()) {
        CGGradient gradient;
        const auto& colors = highlightedInnerGradientColors;
        // Spreads the colors evenly: three stand at 0, 0.5 and 1. The lower bound of 1 avoids
        // dividing by zero for a single color.
        for (size_t i = 0; i < colors.size(); ++i)
            gradient.stops.push_back({double(i) / double(std::max<size_t>(colors.size() - 1, 1)), colors[i]});
        context.saveState();
        context.clip(UIBezierPath::bezierPathWithRoundedRect(card, borderRadius));
        context.drawLinearGradient(gradient, {0, 0}, {0, size.height}, true);
        // Lifts the clip, so that it doesn't cut the divider.
        context.restoreState();
    } else {
        fillAround(0, innerBackgroundColor);
    }
    if (drawDivider && !last)
        context.stroke(dividerPathForRect({card.x, 0, card.width, size.height - dividerHeight}), dividerColor, dividerHeight);
    // The top and bottom caps keep round corners from stretching. Where the card goes on, the top
    // needs no cap and the bottom just the divider's height.
    return context.image()->resizableImageWithCapInsets({first ? corner : 0, side, last ? corner : dividerHeight, side});
}

UIBezierPath GroupedCellBackground::dividerPathForRect(const CGRect& rect) const {
    UIBezierPath path;
    // A stroke spreads to both sides of its path, so half its height is added: in a picture 44
    // high the line is at 43.5 and fills 43 to 44.
    path.moveToPoint({rect.x, rect.maxY() + dividerHeight / 2});
    path.addLineToPoint({rect.maxX(), rect.maxY() + dividerHeight / 2});
    return path;
}

}  // namespace dulm

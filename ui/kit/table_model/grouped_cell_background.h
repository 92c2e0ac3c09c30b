#pragma once
#include <vector>

#include "platform/base/cache.h"
#include "platform/base/index.h"
#include "platform/graphics/image.h"
#include "platform/graphics/path.h"

namespace dulm {

class UITableView;
class UITableViewCell;

/// For a cell that wants a say in its background.
class GroupedCellAppearance {
public:
    virtual ~GroupedCellAppearance() = default;
    virtual bool drawsCellDivider() const { return true; }
};

/// Draws what lies behind the cells of a table whose sections look like cards: the first cell has the upper corners, the last one
/// the lower ones, and a line divides each from the next. The pictures stretch to any size, and are kept.
class GroupedCellBackground : public NSObject {
public:
    double borderRadius = 3, shadowWidth = 1;
    UIColor shadowColor = UIColor::clearColor(), borderColor = UIColor::clearColor(), dividerColor = UIColor::colorWithWhite(0, 0.1);
    UIColor innerBackgroundColor = UIColor::whiteColor();
    std::vector<UIColor> highlightedInnerGradientColors{UIColor::colorWithWhite(0.9), UIColor::colorWithWhite(0.8)};  // from above

    std::shared_ptr<UIImage> backgroundImage(bool first, bool last, bool highlighted, bool drawDivider);
    /// For a table's delegate: gives the cell the backgrounds of its place in the section.
    virtual void tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path);

    /// Pictures that differ have different keys.
    virtual int cacheKeyForFirst(bool first, bool last, bool highlighted, bool drawDivider) const {
        return first | last << 1 | highlighted << 2 | drawDivider << 3;
    }
    /// A cell's background is made anew when it has another tag.
    virtual int backgroundTagForFirst(bool first, bool last, bool drawDivider) const {
        return last | (first ? 6 : 4) | (drawDivider ? 0 : 8);
    }
    /// Right under the rectangle.
    virtual UIBezierPath dividerPathForRect(const CGRect& rect) const;

protected:
    virtual double widestDividerInset() const { return 0; }

private:
    std::shared_ptr<UIImage> drawnBackground(bool first, bool last, bool highlighted, bool drawDivider) const;
    NSCache<int, UIImage> images_{64};
};

}  // namespace dulm

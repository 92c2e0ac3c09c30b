/*
 * Computes the frames of a flow layout for headers, items and footers. `prepareLayout` walks the
 * sections from top to bottom with a running `y`, asks the delegate for sizes and spacing, and
 * falls back on the layout's fields. `addItems` breaks each section into lines, and `add` stores
 * each frame in `elements_`, which later questions search. The sums are done for downward
 * scrolling; `turned` swaps the axes of what comes in and goes out, so `prepareLayout` has to run
 * before the stored frames are of use.
 */
#include "platform/ui/collection/flow_layout.h"

#include "platform/system/device.h"

namespace dulm {

// Its own inverse, so the same call serves in both directions.
CGSize UICollectionViewFlowLayout::turned(CGSize size) const {
    return scrollDirection == UICollectionViewScrollDirectionVertical ? size : CGSize{size.height, size.width};
}

void UICollectionViewFlowLayout::add(const char* kind, const NSIndexPath& path, const CGRect& frame) {
    // Positions snap to whole pixels: at scale 2, 10.3 becomes 21 / 2 = 10.5. Sizes stay as they
    // are.
    const double scale = UIDevice::current().screenScale;
    const CGSize origin = turned({std::round(frame.x * scale) / scale, std::round(frame.y * scale) / scale});
    elements_.push_back(
        {.indexPath = path, .representedElementKind = kind, .frame = {{origin.width, origin.height}, turned(frame.size())}});
}

void UICollectionViewFlowLayout::prepareLayout() {
    elements_.clear();
    const auto view = collectionView();
    if (!view) return;
    const auto delegate = orStandardAnswers<UICollectionViewDelegateFlowLayout>(view->delegate());
    const double width = turned(view->bounds().insetBy(view->contentInset()).size()).width;
    double y = 0;
    const auto addBand = [&](const char* kind, size_t section, CGSize size) {
        const double height = turned(size).height;
        // A band without height gets no element, so no view is asked for.
        if (height <= 0) return;
        add(kind, NSIndexPath::forRow(0, section), {0, y, width, height});
        y += height;
    };
    for (size_t section = 0; section < view->numberOfSections(); ++section) {
        UIEdgeInsets inset = delegate->collectionViewInsetForSection(*view, section).value_or(sectionInset);
        // Top and left change places, as do bottom and right, to match the swapped axes.
        if (scrollDirection == UICollectionViewScrollDirectionHorizontal) inset = {inset.left, inset.top, inset.right, inset.bottom};
        addBand(UICollectionElementKindSectionHeader, section,
                delegate->collectionViewReferenceSizeForHeader(*view, section).value_or(headerReferenceSize));
        // Only the origin and width of the room are used. Without items `addItems` returns its
        // top, so an empty section still takes up both its insets.
        y = addItems(section, CGRect(0, y, width, 0).insetBy(inset), *delegate) + inset.bottom;
        addBand(UICollectionElementKindSectionFooter, section,
                delegate->collectionViewReferenceSizeForFooter(*view, section).value_or(footerReferenceSize));
    }
    contentSize_ = turned({width, y});
}

/// From the top of the room on; answers where the last line ends.
double UICollectionViewFlowLayout::addItems(size_t section, const CGRect& room, UICollectionViewDelegateFlowLayout& delegate) {
    constexpr double roundingError = 1e-6;
    UICollectionView& view = *collectionView();
    const double lineGap = delegate.collectionViewMinimumLineSpacingForSection(view, section).value_or(minimumLineSpacing);
    const double leastGap = delegate.collectionViewMinimumInteritemSpacingForSection(view, section).value_or(minimumInteritemSpacing);
    std::vector<CGSize> sizes;
    for (size_t item = 0; item < view.numberOfItemsInSection(section); ++item)
        sizes.push_back(turned(delegate.collectionViewSizeForItem(view, NSIndexPath::forRow(item, section)).value_or(itemSize)));
    // True for a single item too, which therefore stands in the first column.
    const bool isGrid = std::adjacent_find(sizes.begin(), sizes.end(), std::not_equal_to<>()) == sizes.end();

    double y = room.y;
    for (size_t first = 0, end = 0; first < sizes.size(); first = end) {
        size_t places = 0;  // a grid's last line counts the empty ones too
        double used = 0, height = 0;
        // In a grid the count goes on past the last item, so a short last line gets the same gap
        // as a full one. Each further place must take at least 1 point, or a grid of items without
        // width would never fill its line.
        for (; first + places < sizes.size() || (isGrid && sizes[0].width + leastGap >= 1); ++places) {
            const CGSize size = sizes[std::min(first + places, sizes.size() - 1)];
            // The first item is taken even if it is too wide; an empty line would leave `end` at
            // `first` and repeat forever. The tolerance keeps tiny errors in the sums from pushing
            // out an item that fits exactly.
            if (places && used + double(places) * leastGap + size.width > room.width + roundingError) break;
            used += size.width;
            height = std::max(height, size.height);
        }
        // The last line of mixed sizes isn't spread if another item like its last would fit: it
        // starts at the edge with the least gap.
        const bool hasRoomLeft =
            !isGrid && first + places == sizes.size() && used + double(places) * leastGap + sizes.back().width <= room.width;
        // Three items of 50 in a room of 180 get (180 - 150) / 2 = 15. A single place is handled
        // first, as it would divide by zero.
        const double gap = places == 1 || hasRoomLeft ? leastGap : (room.width - used) / double(places - 1);
        double x = room.x + (places == 1 && !hasRoomLeft ? (room.width - used) / 2 : 0);
        if (first) y += lineGap;
        for (end = first; end < std::min(first + places, sizes.size()); ++end) {
            // Lower items are centred in the line: one of 60 in a line of 100 starts 20 further
            // down.
            add("", NSIndexPath::forRow(end, section), {{x, y + (height - sizes[end].height) / 2}, sizes[end]});
            x += sizes[end].width + gap;
        }
        y += height;
    }
    return y;
}

std::vector<UICollectionViewLayoutAttributes> UICollectionViewFlowLayout::layoutAttributesForElementsInRect(const CGRect& rect) {
    std::vector<Attributes> found;
    std::copy_if(elements_.begin(), elements_.end(), std::back_inserter(found),
                 [&](auto& one) { return !one.frame.intersection(rect).isEmpty(); });
    return found;
}

std::optional<UICollectionViewLayoutAttributes> UICollectionViewFlowLayout::layoutAttributesForSupplementaryViewOfKind(
    const std::string& kind, const NSIndexPath& path) {
    // A header and the first item of its section have the same path, so the kind has to match as
    // well.
    for (auto& element : elements_)
        if (element.indexPath == path && element.representedElementKind == kind) return element;
    return std::nullopt;
}

}  // namespace dulm

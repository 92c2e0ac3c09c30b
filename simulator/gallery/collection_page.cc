/*
 * Shows the numbers 1 to 62 as coloured tiles in a flow layout and lets a tap bring one to the
 * front. The order lives in numbers_: the data source methods read it by row, and a tap changes it
 * first and then has the view make the same move.
 */
#include <numeric>

#include "platform/ui/collection/collection_view_controller.h"
#include "platform/ui/label.h"
#include "simulator/gallery/pages.h"

namespace dulm::gallery {
namespace {

struct Tile : UICollectionViewCell {
    Tile() {
        layer()->setCornerRadius(12);
        label->setTextAlignment(NSTextAlignmentCenter);
        label->setTextColor(UIColor::whiteColor());
        contentView()->addSubview(label);
    }
    void layoutSubviews() override { label->setFrame(bounds()); }
    const std::shared_ptr<UILabel> label = make<UILabel>();
};

/// A grid of tiles; one that is tapped moves to the front.
class CollectionPage : public UICollectionViewController {
public:
    CollectionPage() : UICollectionViewController(make<UICollectionViewFlowLayout>()) { std::iota(numbers_.begin(), numbers_.end(), 1); }

private:
    void viewDidLoad() override {
        collectionView()->setBackgroundColor(UIColor::whiteColor());
        collectionView()->registerClass<Tile>("tile");
    }
    std::optional<CGSize> collectionViewSizeForItem(UICollectionView&, const NSIndexPath&) override { return CGSize{76, 76}; }
    std::optional<UIEdgeInsets> collectionViewInsetForSection(UICollectionView&, size_t) override { return UIEdgeInsets{16, 16, 16, 16}; }
    size_t collectionViewNumberOfItemsInSection(UICollectionView&, size_t) override { return numbers_.size(); }

    std::shared_ptr<UICollectionViewCell> collectionViewCellForItem(UICollectionView& view, const NSIndexPath& path) override {
        // A tile that comes back for reuse still has the text and colour of its last number, so
        // both are set anew each time.
        const auto tile = view.dequeueReusableCellWithReuseIdentifier<Tile>("tile", path);
        const int number = numbers_[path.row()];
        tile->label->setText(std::to_string(number));
        // The hue hangs on the number, not the place, so a tile keeps its colour when it moves: 31
        // gives 31 / 62 = 0.5 wherever it is. Without the double, whole division would give 0 for
        // all but 62.
        tile->setBackgroundColor(UIColor::colorWithHue(number / double(numbers_.size()), 0.6, 0.75));
        return tile;
    }

    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override {
        const auto tapped = numbers_.begin() + ptrdiff_t(path.row());
        // Turns the range up to and including the tapped number by one place: with 1, 2, 3, 4 and
        // a tap on row 2, it becomes 3, 1, 2, 4. The numbers behind it stay put, and a tap on row
        // 0 changes nothing.
        std::rotate(numbers_.begin(), tapped, tapped + 1);
        view.moveItemAtIndexPath(path, NSIndexPath::forRow(0, 0));
    }

    std::array<int, 62> numbers_;
};

}  // namespace

Page collectionPage() { return make<CollectionPage>(); }

}  // namespace dulm::gallery

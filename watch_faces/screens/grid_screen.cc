/*
 * Lays out a grid of faces and keeps its colours current. Loading sets the grid style and
 * subscribes to changes of the frame image and to the end of the wearable setup, which leads to
 * new colours and a reload. The collection view then asks for sizes and gaps, worked out from the
 * width of the view.
 */
#include "watch_faces/screens/grid_screen.h"

#include "ui/kit/navigation/navigation_controller.h"
#include "watch_faces/screens/looks.h"

namespace dulm {

constexpr size_t faceGridColumns = 3;
constexpr double faceGridMargin = 8, faceGridColumnGap = 11;

void WatchFaceGridScreen::viewDidLoad() {
    BWLCollectionViewController::viewDidLoad();
    styleController().setCellLayoutType(BWLCollectionViewCellLayoutTypeGrid);
    styleController().setCellDividerStyle(BWLCollectionViewCellDividerStyleNone);
    BXRWatchFaceFrameImageFetcher::sharedInstance().addFrameImageListener(strong(this));
    NSNotificationCenter::defaultCenter().addObserver(this, kTessalineWearableSetupCompleteNotification, nullptr,
                                                      [this](auto&) { oemSetupDidComplete(); });
}

void WatchFaceGridScreen::viewDidAppear(bool animated) {
    BWLCollectionViewController::viewDidAppear(animated);
    updateHeader();  // the colours may have come while another screen was on top
}

void WatchFaceGridScreen::updateHeader() {
    // Outside a navigation controller there is no header to restyle, and nothing happens.
    if (const auto navigation = FUENavigationController::around(*this)) navigation->setNeedsNavigationStyleUpdate();
}

FUENavigationStyleRef WatchFaceGridScreen::navigationStyle() { return makersNavigationStyle(); }

UIStatusBarStyle WatchFaceGridScreen::preferredStatusBarStyle() const { return makersStatusBarStyle(); }

void WatchFaceGridScreen::applyOEMColors() {
    updateHeader();
    collectionView()->setBackgroundColor(watchFaceScreenBackground());
    collectionView()->reloadData();
}

std::optional<CGSize> WatchFaceGridScreen::collectionViewSizeForItem(UICollectionView&, const NSIndexPath&) {
    // Two margins and two gaps come off before the rest is split in three: a view 320 wide leaves
    // 320 - 16 - 22 = 282, so 94 for an item.
    const double room = view()->bounds().width - 2 * faceGridMargin - (faceGridColumns - 1) * faceGridColumnGap;
    return CGSize{room / faceGridColumns, BXEWatchFaceItemButtonView::preferredHeight()};
}

std::optional<UIEdgeInsets> WatchFaceGridScreen::collectionViewInsetForSection(UICollectionView&, size_t) {
    // The bottom inset is zero, unlike the other three.
    return UIEdgeInsets{faceGridMargin, faceGridMargin, 0, faceGridMargin};
}

std::optional<double> WatchFaceGridScreen::collectionViewMinimumLineSpacingForSection(UICollectionView&, size_t) { return faceGridMargin; }

}  // namespace dulm

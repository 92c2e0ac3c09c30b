/*
 * Shows a package's pictures in a row that scrolls sideways, as a strip or as one page for each.
 * The collection view asks for sizes and cells, and both go through imageForURLString, whose first
 * call for an address starts the fetch. When the picture comes it is stored in images_ and the
 * collection view reloads, which asks for sizes and cells again, now with the picture at hand.
 * Addresses whose fetch was only delayed wait in delayed_ until retry_ asks again.
 */
#include "watch_faces/screens/item_gallery.h"

#include "foundation/logging/log.h"
#include "platform/text/strings_table.h"
#include "platform_utils/images/network_image_fetcher.h"
#include "ui/framework/base/geometry.h"
#include "watch_faces/screens/looks.h"

namespace dulm {

constexpr const char* photoCellIdentifier = "kPhotoViewCellIdentifier";
constexpr double gapBetweenPhotos = 10;

BXEWatchFaceStoreItemGalleryViewPhotoCell::BXEWatchFaceStoreItemGalleryViewPhotoCell() {
    imageView->setFrame(contentView()->bounds());
    imageView->autoresizingMask = UIViewAutoresizingFlexibleSize;
    imageView->setContentMode(UIViewContentModeScaleAspectFit);
    imageView->setClipsToBounds(true);
    contentView()->addSubview(imageView);
    setIsAccessibilityElement(true);
    setAccessibilityTraits(UIAccessibilityTraitImage);
}

static std::shared_ptr<UICollectionViewLayout> rowOfPhotos() {
    const auto layout = make<UICollectionViewFlowLayout>();
    layout->scrollDirection = UICollectionViewScrollDirectionHorizontal;
    layout->minimumInteritemSpacing = 8;
    // In a flow layout that scrolls sideways the line spacing is the gap between neighbors in the
    // row.
    layout->minimumLineSpacing = gapBetweenPhotos;
    return layout;
}

BXEWatchFaceStoreItemGalleryViewController::BXEWatchFaceStoreItemGalleryViewController(const BXRWatchFacePackage::Ref& package,
                                                                                       double fixedHeight, bool fullScreen,
                                                                                       std::optional<size_t> initialIndex)
    : UICollectionViewController(rowOfPhotos()),
      galleryURLs_(package->galleryURLs()),
      fixedHeight_(fixedHeight),
      fullScreen_(fullScreen),
      initialIndex_(initialIndex) {
    setEdgesForExtendedLayout(UIRectEdgeNone);
    setAutomaticallyAdjustsScrollViewInsets(false);
}

void BXEWatchFaceStoreItemGalleryViewController::viewDidLoad() {
    collectionView()->pagingEnabled = fullScreen_;
    collectionView()->setBackgroundColor(fullScreen_ ? UIColor::blackColor() : UIColor::clearColor());
    collectionView()->registerClass<BXEWatchFaceStoreItemGalleryViewPhotoCell>(photoCellIdentifier);
}

bool BXEWatchFaceStoreItemGalleryViewController::hasImageAt(size_t index) const {
    if (index < galleryURLs_.size()) return true;
    logError("Cell index is %ld but number of gallery images is %ld", index, galleryURLs_.size());
    return false;
}

std::shared_ptr<UICollectionViewCell> BXEWatchFaceStoreItemGalleryViewController::collectionViewCellForItem(UICollectionView& view,
                                                                                                            const NSIndexPath& path) {
    const auto cell = view.dequeueReusableCellWithReuseIdentifier<BXEWatchFaceStoreItemGalleryViewPhotoCell>(photoCellIdentifier, path);
    // Set even when null, so that a reused cell does not keep the picture of another item.
    cell->imageView->setImage(hasImageAt(path.row()) ? imageForURLString(galleryURLs_[path.row()]) : nullptr);
    cell->setAccessibilityLabel(format(localizedStringForKey("GALLERY_PICTURE_LABEL", "Picture %d"), path.row() + 1));
    return cell;
}

std::optional<CGSize> BXEWatchFaceStoreItemGalleryViewController::collectionViewSizeForItem(UICollectionView& view,
                                                                                            const NSIndexPath& path) {
    if (!hasImageAt(path.row())) return CGSize();
    // A page and its gap together are as wide as the view, which keeps paging in step: at 375 the
    // pages are 365 wide and start at 0, 375 and 750.
    if (fullScreen_) return CGSize{view.bounds().width - gapBetweenPhotos, view.bounds().height};
    const auto image = imageForURLString(galleryURLs_[path.row()]);
    // The width follows the picture's shape: 720 by 1280 in a strip 180 high gives 101.25. Until
    // the picture is there, a sliver 1 wide holds its place.
    return CGSize{image ? image->size().width * fixedHeight_ / image->size().height : 1, fixedHeight_};
}

void BXEWatchFaceStoreItemGalleryViewController::collectionViewDidSelectItem(UICollectionView&, const NSIndexPath& path) {
    if (const auto told = delegate.lock(); told && !fullScreen_) told->didSelectGalleryItemAtIndex(path.row());
}

std::shared_ptr<UIImage> BXEWatchFaceStoreItemGalleryViewController::imageForURLString(const std::string& url) {
    // The null entry marks the address as asked for, so later calls, and a second item with the
    // same address, start no other fetch.
    const auto [known, isNew] = images_.try_emplace(url);
    if (isNew) fetchImage(url);
    return known->second;
}

void BXEWatchFaceStoreItemGalleryViewController::fetchImage(const std::string& url) {
    const auto fetchDelayed = [this] {
        // delayed_ is emptied before the loop, so an address that is delayed again lands in a
        // fresh set and not in the one being walked.
        for (const std::string& one : std::exchange(delayed_, {})) fetchImage(one);
    };
    const auto show = [this, url, fetchDelayed](const std::shared_ptr<UIImage>& image, const NSError& error) {
        if (isPictureOnlyDelayed(error)) {
            delayed_.insert(url);
            return retry_.later(weakly(this, fetchDelayed));
        }
        if (delayed_.empty()) retry_.stop();
        // Other failures leave the null entry in images_, so the address is not asked for again.
        if (!image || error) return;
        images_[url] = image;
        collectionView()->setBackgroundColor(UIColor::blackColor());  // a strip without pictures would look broken
        collectionView()->reloadData();
        scrollToInitialItemIfNecessary();
    };
    const CGSize shownAt{longestSideOfScreen(), fullScreen_ ? longestSideOfScreen() : fixedHeight_};
    makeWatchFaceImageFetcher(watchFacePreviewsCacheName, shownAt)->fetchImageURL(NSURL::fromString(url), nullptr, weakly(this, show));
}

// Called after each reload for a new picture. Once a drag has cleared initialIndex_, pictures that
// come late no longer pull the user back.
void BXEWatchFaceStoreItemGalleryViewController::scrollToInitialItemIfNecessary() {
    if (!initialIndex_ || !hasImageAt(*initialIndex_)) return;
    collectionView()->scrollToItemAtIndexPath(NSIndexPath::forRow(*initialIndex_, 0), UICollectionViewScrollPositionCenteredHorizontally,
                                              false);
}

}  // namespace dulm

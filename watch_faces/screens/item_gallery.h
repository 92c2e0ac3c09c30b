#pragma once
#include "analytics/gateway/network_retry.h"
#include "platform/ui/collection/collection_view_controller.h"
#include "platform/ui/image_view.h"
#include "watch_faces/model/package.h"

namespace dulm {

class BXEWatchFaceStoreItemGalleryDelegate {
public:
    virtual ~BXEWatchFaceStoreItemGalleryDelegate() = default;
    virtual void didSelectGalleryItemAtIndex(size_t index) = 0;  // only in a strip
};

class BXEWatchFaceStoreItemGalleryViewPhotoCell : public UICollectionViewCell {
public:
    BXEWatchFaceStoreItemGalleryViewPhotoCell();
    const std::shared_ptr<UIImageView> imageView = make<UIImageView>();
};

/// A package's pictures side by side: a strip of a fixed height, or a page for each. A gallery keeps each picture that has come, and asks
/// again for those that the network has kept away. Until the user drags, it keeps the initial one in its middle. Main thread.
class BXEWatchFaceStoreItemGalleryViewController : public UICollectionViewController {
public:
    BXEWatchFaceStoreItemGalleryViewController(const BXRWatchFacePackage::Ref& package, double fixedHeight, bool fullScreen,
                                               std::optional<size_t> initialIndex);
    std::weak_ptr<BXEWatchFaceStoreItemGalleryDelegate> delegate;

    void viewDidLoad() override;
    size_t collectionViewNumberOfItemsInSection(UICollectionView&, size_t) override { return galleryURLs_.size(); }
    std::shared_ptr<UICollectionViewCell> collectionViewCellForItem(UICollectionView& view, const NSIndexPath& path) override;
    std::optional<CGSize> collectionViewSizeForItem(UICollectionView& view, const NSIndexPath& path) override;
    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override;
    void scrollViewWillBeginDragging(UIScrollView&) override { initialIndex_ = std::nullopt; }

private:
    bool hasImageAt(size_t index) const;
    std::shared_ptr<UIImage> imageForURLString(const std::string& url);  // null until it has come
    void fetchImage(const std::string& url);
    void scrollToInitialItemIfNecessary();

    const std::vector<std::string> galleryURLs_;
    const double fixedHeight_;
    const bool fullScreen_;
    std::optional<size_t> initialIndex_;
    std::map<std::string, std::shared_ptr<UIImage>> images_;  // null: asked for, and not come or failed
    std::set<std::string> delayed_;                           // their addresses
    JEUNetworkRetry retry_;
};

}  // namespace dulm

/*
 * Fills the controller's view with a collection view as it loads, makes the controller its data
 * source and delegate, and clears the selection before each appearance if asked to.
 */
#include "platform/ui/collection/collection_view_controller.h"

namespace dulm {

const std::shared_ptr<UICollectionView>& UICollectionViewController::collectionView() {
    // Loading the view sets `collectionView_`, which is null until then.
    view();
    return collectionView_;
}

void UICollectionViewController::loadView() {
    UIViewController::loadView();
    collectionView_ = makeCollectionView(view()->bounds());
    collectionView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    collectionView_->setDataSource(strong(this));
    collectionView_->setDelegate(strong(this));
    view()->addSubview(collectionView_);
}

void UICollectionViewController::viewWillAppear(bool animated) {
    UIViewController::viewWillAppear(animated);
    if (clearsSelectionOnViewWillAppear) collectionView()->selectItemAtIndexPath(std::nullopt, animated);
}

}  // namespace dulm
